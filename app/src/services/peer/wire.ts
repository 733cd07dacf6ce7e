// What agents on one network say to each other, and the limits that hold for whatever another machine sends.
//
// One JSON object per WebSocket message, one envelope per connection:
//   hello → hello_ok | hello_err,   msg → ack,   close
// A hello also names the port of the sender's own server: the way back.
// Over TLS both ends are known by their keys, whatever the greetings say (peer-key.ts).
// The answer to a message comes later, as a `reply` envelope on a connection that the other side opens.
import { clampNumber } from '../../foundation/base/clamp.ts'
import { randomSuffix } from '../../foundation/base/random-suffix.ts'
import { fieldsOf, listOf, oneLine, parseJsonOrUndefined, textOf } from '../../foundation/base/unknown-value.ts'
import type { AgentLimits } from '../../foundation/settings/agent-limits-schema.ts'

export const PROTO_VERSION = 1
export const PEER_PATH = '/peer'
export const MAX_FRAME_BYTES = 1024 * 1024
/** Of who has not proved to be allowed. */
export const STRANGER_FRAME_BYTES = 64 * 1024
export const MAX_ID_LEN = 96
export const MAX_NAME_LEN = 64
export const MAX_ROLE_LEN = 32
export const MAX_CLAIMS_PER_PEER = 256
const MAX_WORKSPACE_NAME_LEN = 160
const MAX_WORKSPACE_PATH_LEN = 1024
const MAX_CLAIM_KEY_LEN = 512
const MAX_CLAIM_NOTE_LEN = 400
const MAX_HOPS = 64
const MAX_CLAIM_TTL_MS = 3_600_000

const ENVELOPE_TYPES = ['message', 'reply', 'claim', 'claim_reply', 'release', 'presence'] as const

export interface WorkspaceDescriptor {
  /** The only field that is compared between machines. */
  key: string
  name: string
  path: string
}

/** What a peer declares about itself. Only the id enters a decision. */
export interface PeerIdentityFrame {
  peerId: string
  name: string
  role: string
}

export interface Introduction extends PeerIdentityFrame {
  workspace: WorkspaceDescriptor
  claims: PeerClaim[]
}

export interface PeerClaim {
  kind: 'file' | 'task'
  key: string
  /** Of the project; '' from a peer that does not tell it. */
  workspaceKey: string
  peerId: string
  peerName: string
  sessionId: string
  note: string
  createdAt: number
  expiresAt: number
}

export interface PeerEnvelope {
  id: string
  type: (typeof ENVELOPE_TYPES)[number]
  text: string
  /** How many agents the chain of messages has passed. */
  hops: number
  createdAt: number
  from: PeerIdentityFrame & { sessionId: string }
  to: { peerId: string; sessionId: string }
  inReplyTo: string | null
  claim: Partial<PeerClaim> | null
  decision: 'grant' | 'deny' | null
  note: string
  roomId: string
}

/** The receiver's answer to one envelope. */
export interface Verdict {
  ok: boolean
  error?: string
  data?: object
}

export type ServerFrame =
  | ({ t: 'hello_ok'; trusted: boolean } & ReturnType<typeof greetingOf>)
  | { t: 'hello_err'; v: number; code: string; message: string }
  | ({ t: 'ack'; id: string | null } & Verdict)
  | { t: 'pong'; at: number }

/** Nothing nested: a stranger's lists in lists would take seconds to write out. */
const plainText = (value: unknown) => (typeof value === 'object' ? '' : textOf(value))

/** A copy: a slice would keep the whole text alive, and a stranger's may be a megabyte long. */
export const cut = (value: unknown, maxChars: number) => structuredClone(plainText(value).slice(0, maxChars))

function integerOf(value: unknown, fallback: number) {
  const number = typeof value === 'number' || (typeof value === 'string' && value.trim()) ? Number(value) : Number.NaN
  return Number.isFinite(number) ? Math.trunc(number) : fallback
}

/** 0 for what is no port. */
export function portOf(value: unknown) {
  const port = typeof value === 'number' || typeof value === 'string' ? Number(value) : 0
  return Number.isInteger(port) && port > 0 && port <= 65535 ? port : 0
}

export const addressOf = ({ host, port }: { host: string; port: number }) => `${host}:${port}`

/** Letters and lists name peers by it, and `static:…` stands for whoever answers at an address: nobody may take that. */
const PEER_ID = /^[\w.-]+$/

export const newMessageId = (prefix = 'pmsg') => `${prefix}_${Date.now().toString(36)}_${randomSuffix(8)}`

/** Null for a text that holds no frame. A list passes, as a frame without a kind. */
export function parseFrame(text: string): Record<string, unknown> | null {
  const value = parseJsonOrUndefined(text)
  return typeof value === 'object' && value !== null ? fieldsOf(value) : null
}

/** On one line each, for they stand in the log and in the head of letters. The id is empty when it is none. */
export function normalizeIdentity({ peerId, name, role }: Partial<Record<keyof PeerIdentityFrame, unknown>>) {
  const id = cut(plainText(peerId).trim(), MAX_ID_LEN)
  return {
    peerId: PEER_ID.test(id) ? id : '',
    name: cut(oneLine(plainText(name)), MAX_NAME_LEN),
    role: cut(oneLine(plainText(role)), MAX_ROLE_LEN),
  }
}

export function normalizeWorkspace(value: unknown): WorkspaceDescriptor {
  const { key, name, path } = fieldsOf(value)
  return { key: cut(key, MAX_ID_LEN), name: cut(name, MAX_WORKSPACE_NAME_LEN), path: cut(path, MAX_WORKSPACE_PATH_LEN) }
}

/** Its key may be empty, which means no lease. */
export function normalizeClaim(value: unknown, maxTtlMs = MAX_CLAIM_TTL_MS): PeerClaim {
  const given = fieldsOf(value)
  const now = Date.now()
  const latest = now + maxTtlMs
  return {
    kind: given.kind === 'task' ? 'task' : 'file',
    key: cut(given.key, MAX_CLAIM_KEY_LEN),
    workspaceKey: cut(given.workspaceKey, MAX_ID_LEN),
    peerId: cut(given.peerId, MAX_ID_LEN),
    peerName: cut(given.peerName, MAX_NAME_LEN),
    sessionId: cut(given.sessionId, MAX_ID_LEN),
    note: cut(given.note, MAX_CLAIM_NOTE_LEN),
    createdAt: integerOf(given.createdAt, now),
    expiresAt: Math.min(integerOf(given.expiresAt, latest), latest),
  }
}

export function normalizeClaims(value: unknown, maxTtlMs?: number): PeerClaim[] {
  return listOf(value)
    .slice(0, MAX_CLAIMS_PER_PEER)
    .map((claim) => normalizeClaim(claim, maxTtlMs))
    .filter(({ key }) => key)
}

export function normalizeIntroduction(given: Partial<Record<keyof Introduction, unknown>>): Introduction {
  return {
    ...normalizeIdentity(given),
    workspace: normalizeWorkspace(given.workspace),
    claims: normalizeClaims(given.claims),
  }
}

/** What both ends say first. Who is not trusted does not learn which files this machine is changing. */
export function greetingOf(self: Introduction, isTrusted: boolean) {
  return {
    v: PROTO_VERSION,
    ...normalizeIntroduction({ ...self, claims: isTrusted ? self.claims : [] }),
    at: Date.now(),
  }
}

export type EnvelopeInput = Pick<PeerEnvelope, 'type'> &
  Partial<Pick<PeerEnvelope, 'id' | 'text' | 'hops' | 'inReplyTo' | 'claim' | 'roomId'>> & {
    fromSessionId?: string
    toSessionId?: string
  }

export function createEnvelope(input: EnvelopeInput, from: PeerIdentityFrame): PeerEnvelope {
  return {
    id: input.id ?? newMessageId(),
    type: input.type,
    text: input.text ?? '',
    hops: input.hops ?? 0,
    createdAt: Date.now(),
    from: { ...normalizeIdentity(from), sessionId: cut(input.fromSessionId, MAX_ID_LEN) },
    to: { peerId: '', sessionId: cut(input.toSessionId, MAX_ID_LEN) },
    inReplyTo: input.inReplyTo ?? null,
    claim: input.claim ?? null,
    decision: null,
    note: '',
    roomId: cut(input.roomId, MAX_ID_LEN),
  }
}

/** The one border for the contents of an envelope. Null when it is refused. */
export function normalizeEnvelope(
  value: unknown,
  limits: Pick<AgentLimits, 'peerMaxMessageChars' | 'peerClaimTtlMs'>,
): PeerEnvelope | null {
  const given = fieldsOf(value)
  const [from, to] = [fieldsOf(given.from), fieldsOf(given.to)]
  const type = ENVELOPE_TYPES.find((known) => known === given.type)
  if (!type || !plainText(from.peerId).trim()) return null
  return {
    id: cut(given.id, MAX_ID_LEN) || newMessageId('pin'),
    type,
    text: cut(given.text, limits.peerMaxMessageChars),
    hops: clampNumber(integerOf(given.hops, 0), 0, MAX_HOPS, 0),
    createdAt: integerOf(given.createdAt, Date.now()),
    from: { ...normalizeIdentity(from), sessionId: cut(from.sessionId, MAX_ID_LEN) },
    to: { peerId: cut(to.peerId, MAX_ID_LEN), sessionId: cut(to.sessionId, MAX_ID_LEN) },
    inReplyTo: given.inReplyTo ? cut(given.inReplyTo, MAX_ID_LEN) : null,
    claim: given.claim ? normalizeClaim(given.claim, limits.peerClaimTtlMs) : null,
    decision: given.decision === 'grant' || given.decision === 'deny' ? given.decision : null,
    note: cut(given.note, MAX_CLAIM_NOTE_LEN),
    roomId: cut(given.roomId, MAX_ID_LEN),
  }
}
