// Advisory leases on files and tasks. They block no write, and a peer that does not answer in time has no objection.
import { trimmed } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { type Delivery, isStaticPeerId, type PeerTarget } from './client.ts'
import type { PeerHost } from './events.ts'
import type { Sighting } from './peer-list.ts'
import { decisionAbout } from './trust.ts'
import {
  type EnvelopeInput,
  MAX_CLAIMS_PER_PEER,
  normalizeClaim,
  normalizeClaims,
  type PeerClaim,
  type PeerEnvelope,
  type Verdict,
} from './wire.ts'

/** After a peer's last word about its leases. */
const PEER_CLAIMS_KEEP_MS = 30 * 60_000
const PRUNE_EVERY_MS = 60_000

/** The action is `list` when absent; any word but that and `release` acquires. */
export type ClaimInput = Partial<Record<'action' | 'kind' | 'key' | 'note' | 'sessionId' | 'workspacePath', unknown>>

type ClaimResult =
  | { ok: true; claims: PeerClaim[] }
  | { ok: true; released: Pick<PeerClaim, 'kind' | 'key'> }
  | { ok: true; claim: PeerClaim; renewed?: true }
  | { ok: false; error: 'KEY_REQUIRED' | 'CLAIM_CONFLICT'; holders: PeerClaim[] }

export type PeerLeases = ReturnType<typeof createPeerLeases>

const claimKey = ({ workspaceKey, kind, key }: PeerClaim) => `${workspaceKey}:${kind}:${key}`

/** Two projects may each have a file of that name. */
const isSameThing = (one: PeerClaim, other: PeerClaim) =>
  one.kind === other.kind &&
  one.key === other.key &&
  (one.workspaceKey === other.workspaceKey || !one.workspaceKey || !other.workspaceKey)

/** Several programs of a peer may run, each with leases of its own: they differ by the port of their servers. */
type PeerProgram = Pick<Sighting, 'peerId' | 'port'>
const programKey = ({ peerId, port }: PeerProgram) => `${peerId}:${port}`

const isLive = ({ expiresAt }: PeerClaim) => expiresAt > Date.now()

export function createPeerLeases(
  { store, limits, isStarted, peers, emit }: PeerHost,
  exchange: (target: PeerTarget, envelope: EnvelopeInput) => Promise<Delivery>,
  workspaceKeyOf: (workspacePath: string) => string,
) {
  const own = new Map<string, PeerClaim>()
  const declared = new Map<string, { peerId: string; claims: PeerClaim[]; at: number }>()
  let pruneTimer: NodeJS.Timeout | undefined

  const leaseOf = (fields: object | null, { peerId, name }: { peerId: string; name: string }) =>
    normalizeClaim({ ...fields, peerId, peerName: name }, limits().peerClaimTtlMs)
  /** A lease names a file and says what is done with it: that is for machines that the user has let in or listed. */
  const mayHear = (peerId: string) => isStaticPeerId(peerId) || decisionAbout(store, peerId) === 'allow'
  const targets = () => (isStarted() ? peers().filter(({ port, peerId }) => port && mayHear(peerId)) : [])
  const ownClaimList = () => [...own.values()].filter(isLive)
  const eachOnce = (claims: PeerClaim[]) => [...Map.groupBy(claims, claimKey).values()].map(([first]) => first!)
  const declaredLive = () => [...declared.values()].flatMap(({ claims }) => claims.filter(isLive))
  const claimsOf = (peerId: string) => eachOnce(declaredLive().filter((claim) => claim.peerId === peerId))
  const announceChange = () => emit({ kind: 'claims-changed', claims: allClaims() })

  function pruneClaims() {
    for (const [key, claim] of own) if (!isLive(claim)) own.delete(key)
    for (const [key, { at }] of declared) if (Date.now() - at > PEER_CLAIMS_KEEP_MS) declared.delete(key)
  }

  /** Each key once: this machine's lease goes before a peer's. */
  function allClaims() {
    pruneClaims()
    return eachOnce([...own.values(), ...declaredLive()])
  }

  const conflictsFor = (wanted: PeerClaim) =>
    allClaims().filter((held) => isSameThing(held, wanted) && held.peerId !== wanted.peerId)

  /** A peer speaks for its own leases only. */
  function setPeerClaims(program: PeerProgram, claims: PeerClaim[]) {
    const { peerId } = program
    const kept = claims.slice(-MAX_CLAIMS_PER_PEER).map((claim) => leaseOf(claim, { peerId, name: claim.peerName }))
    declared.set(programKey(program), { peerId, claims: kept, at: Date.now() })
  }

  function othersOf(program: PeerProgram, lease: PeerClaim) {
    const held = declared.get(programKey(program))?.claims ?? []
    return held.filter((claim) => isLive(claim) && claimKey(claim) !== claimKey(lease))
  }

  function handleClaim(program: PeerProgram, { claim, from }: PeerEnvelope): Verdict {
    const lease = leaseOf(claim, from)
    if (!lease.key) return { ok: false, error: 'BAD_CLAIM' }
    const holders = conflictsFor(lease)
    if (holders.length) return { ok: false, error: 'CLAIM_CONFLICT', data: { holders } }
    setPeerClaims(program, [...othersOf(program, lease), lease])
    announceChange()
    return { ok: true, data: { granted: true } }
  }

  function handleRelease(program: PeerProgram, { claim, from }: PeerEnvelope): Verdict {
    const lease = leaseOf(claim, from)
    if (lease.key && declared.has(programKey(program))) {
      setPeerClaims(program, othersOf(program, lease))
      announceChange()
    }
    return { ok: true }
  }

  /** The holders that were named in time. One peer that is slow or gone does not undo another's objection. */
  async function broadcastClaim(claim: PeerClaim) {
    const { kind, key, workspaceKey } = claim
    const objections: PeerClaim[][] = []
    const asked = targets().map(async (target, place) => {
      const { error, data } = await exchange(target, { type: 'claim', claim })
      if (error !== 'CLAIM_CONFLICT') return
      const named = normalizeClaims(data?.holders)
      objections[place] = named.length ? named : [leaseOf({ kind, key, workspaceKey }, target)]
    })
    await withTimeout(Promise.all(asked), limits().peerClaimWaitMs, { mode: 'null' })
    return [...new Map(objections.flat().map((holder) => [holder.peerId, holder])).values()]
  }

  async function acquire(claim: PeerClaim): Promise<ClaimResult> {
    const known = conflictsFor(claim)
    const held = own.get(claimKey(claim))
    if (held) return { ok: true, claim: held, renewed: true }
    const holders = known.length ? known : await broadcastClaim(claim)
    if (holders.length) return { ok: false, error: 'CLAIM_CONFLICT', holders }
    own.set(claimKey(claim), claim)
    announceChange()
    return { ok: true, claim }
  }

  /** The peers are told also when nothing was held: they may remember a lease of before a restart. */
  async function release(lease: PeerClaim): Promise<ClaimResult> {
    const released = { kind: lease.kind, key: lease.key }
    const claim = own.get(claimKey(lease)) ?? released
    own.delete(claimKey(lease))
    await Promise.all(targets().map((target) => exchange(target, { type: 'release', claim })))
    announceChange()
    return { ok: true, released }
  }

  async function claim({ action, kind, key, note, sessionId, workspacePath }: ClaimInput): Promise<ClaimResult> {
    if (!action || action === 'list') return { ok: true, claims: allClaims() }
    const workspaceKey = workspaceKeyOf(trimmed(workspacePath))
    const lease = leaseOf({ kind, key: trimmed(key), workspaceKey, note, sessionId }, store.identity())
    if (!lease.key) return { ok: false, error: 'KEY_REQUIRED', holders: [] }
    return action === 'release' ? release(lease) : acquire(lease)
  }

  function startPruneTimer() {
    pruneTimer = setInterval(announceChange, PRUNE_EVERY_MS).unref()
  }

  return {
    claim,
    handleClaim,
    handleRelease,
    allClaims,
    ownClaimList,
    claimsOf,
    setPeerClaims,
    startPruneTimer,
    stopPruneTimer: () => clearInterval(pruneTimer),
  }
}
