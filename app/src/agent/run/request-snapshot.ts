// Keeps one row for each model request, so that anyone can see afterwards what the model saw. A failed write costs a log
// line, never the request.
import { createHash, type Hash, hash } from 'node:crypto'
import { codeOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import type {
  ChatMessage,
  CoreInvoke,
  CoreResult,
  CoreToolSchema,
  RequestSnapshotInput,
  SnapshotContinuation,
  SnapshotPruning,
} from '../../foundation/core-client/core-protocol.ts'
import { estimateMessageTokens, estimateToolsTokens } from '../../foundation/llm/token-estimate.ts'
import { AGENT_LIMITS_DEFAULTS, type AgentLimits, getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import type { ContextAudit } from '../context/completion-fold.ts'

const SNAPSHOT_APPEND_RPC = 'memory.request_snapshot_append'
const WRITE_TIMEOUT_MS = 4000
const PREVIEW_CHARS = 2000
const FAILURE_LOG_INTERVAL_MS = 60_000

/** Who started the run. Other names are stored too. */
const SNAPSHOT_SOURCES = Object.freeze({
  CHAT: 'chat',
  SUBAGENT: 'subagent',
  PLANNER: 'planner',
  PLAN: 'plan',
  CHANNEL: 'channel',
  HEADLESS: 'headless',
})

/** Tells the requests of one round apart. */
const SNAPSHOT_REASONS = Object.freeze({
  INITIAL: 'initial',
  OVERFLOW_RETRY: 'overflow-retry',
  IMAGE_REPAIR: 'image-repair',
})

const SNAPSHOT_LIMIT_KEYS = [
  'requestSnapshotEnabled',
  'requestSnapshotKeepPerSession',
  'requestSnapshotKeepCompacted',
  'requestSnapshotMaxTotalRows',
  'requestSnapshotMaxMessagesChars',
  'requestSnapshotSystemMaxChars',
  'requestSnapshotToolsMaxChars',
] as const
export type SnapshotLimits = Pick<AgentLimits, (typeof SNAPSHOT_LIMIT_KEYS)[number]>

/** The fold that the request follows, if there was one. */
export interface SnapshotCompaction {
  compacted?: boolean
  tokensBefore?: number | null
  tokensAfter?: number | null
  archiveId?: number | null
  tokenBudget?: number | null
  triggerRatio?: number | null
  compactionRoundCount?: number | null
}

export interface SnapshotWriteRequest {
  body: { model?: string; messages: readonly ChatMessage[]; tools?: readonly CoreToolSchema[]; stream?: boolean }
  runId?: string
  round?: number
  reason?: string
  compaction?: SnapshotCompaction | null
  contextAudit?: ContextAudit | null
}

export interface SnapshotDescription extends SnapshotWriteRequest {
  sessionId: string
  source?: string
  limits?: SnapshotLimits
}

export interface RequestSnapshotWriterOptions {
  invoke?: CoreInvoke
  sessionId?: string | null
  source?: string
  limits?: SnapshotLimits
  logger?: { warn?: (line: string) => void; info?: (line: string) => void }
}

export type RequestSnapshotWriter = ReturnType<typeof createRequestSnapshotWriter>
type RequestSnapshotParams = RequestSnapshotInput & SnapshotContinuation & SnapshotPruning

const sha256 = (text?: string | null) => hash('sha256', text ?? '')

export function resolveSnapshotLimits(userDataPath?: string | null, tierId?: string): SnapshotLimits {
  const limits = userDataPath ? getAgentLimits(userDataPath, tierId) : AGENT_LIMITS_DEFAULTS
  return Object.fromEntries(SNAPSHOT_LIMIT_KEYS.map((key) => [key, limits[key]])) as unknown as SnapshotLimits
}

/** Only their size: the user is promised that what a camera or the screen shows is not stored. */
function withoutPixels(key: string, value: unknown) {
  const isAddress = (key === 'url' || key === 'image_url') && typeof value === 'string' && /^data:/i.test(value)
  return isAddress ? `${value.slice(0, value.indexOf(',') + 1)}（${value.length} 字符）` : value
}

function jsonOf(value: unknown): string {
  try {
    return JSON.stringify(value, withoutPixels) ?? 'null'
  } catch {
    return 'null'
  }
}

// Each request of a run carries the whole transcript and the same tools again. What was found out about a message or a
// list of tools is kept with it.
function keptWith<T extends object, F>(measure: (value: T) => F): (value: T) => F {
  const known = new WeakMap<T, F>()
  return (value) => {
    let facts = known.get(value)
    if (!facts) known.set(value, (facts = measure(value)))
    return facts
  }
}

const measureMessage = keptWith((message: ChatMessage) => ({
  json: jsonOf(message),
  tokens: estimateMessageTokens(message),
}))

const measureTools = keptWith((tools: readonly CoreToolSchema[]) => {
  const json = jsonOf(tools)
  return { json, hash: sha256(json), names: JSON.stringify(toolNamesOf(tools)), tokens: estimateToolsTokens(tools) }
})

/** The messages of a request as the pieces of one JSON list. */
export interface MessageList {
  pieces: string[]
  /** So many of the pieces are the whole list of the request before; 0 when this one does not begin with that. */
  known: number
  chars: number
  /** Of the list's text up to its closing bracket. */
  openHash: Hash
}

function listMessages(messages: readonly ChatMessage[], before?: MessageList): MessageList {
  const pieces = messages.map((message) => measureMessage(message).json)
  const base = before?.pieces.every((piece, at) => piece === pieces[at]) ? before : undefined
  const known = base?.pieces.length ?? 0
  const added = pieces
    .slice(known)
    .map((piece, at) => (known + at ? ',' : '[') + piece)
    .join('')
  const openHash = (base?.openHash.copy() ?? createHash('sha256')).update(added)
  return { pieces, known, chars: (base?.chars ?? 1) + added.length, openHash }
}

const jsonListOf = (pieces: string[]) => `[${pieces.join(',')}]`

/** In place of a list that is too long: its beginning and end, so that one request can't swell the store. */
function envelopeMessages({ pieces, chars }: MessageList, maxChars: number, hash: string): string {
  const head = jsonListOf(enoughForPreview(pieces)).slice(0, PREVIEW_CHARS)
  const tail = jsonListOf(enoughForPreview(pieces.toReversed()).reverse()).slice(-PREVIEW_CHARS)
  return JSON.stringify({ truncated: true, chars, maxChars, hash, head, tail })
}

function enoughForPreview(pieces: string[]): string[] {
  let chars = 0
  const last = pieces.findIndex((piece) => (chars += piece.length) >= PREVIEW_CHARS)
  return last < 0 ? pieces : pieces.slice(0, last + 1)
}

function systemTextOf(messages: readonly ChatMessage[]): string {
  const content = messages.find((message) => message?.role === 'system')?.content
  if (typeof content === 'string') return content
  if (!Array.isArray(content)) return ''
  return content
    .filter((part) => part?.type === 'text')
    .map((part) => part.text ?? '')
    .join('\n')
}

function toolNamesOf(tools: readonly (CoreToolSchema | { name?: string })[]): string[] {
  return tools
    .map((tool) => ('function' in tool && tool.function?.name) || ('name' in tool && tool.name) || '')
    .filter(Boolean)
}

const finiteOrNull = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : null)
const withinCap = (text: string, cap: number) => (cap > 0 && text.length > cap ? null : text)

/** The store takes 0 at its word and would remove every row, the new one included. */
function pruningOf(limits: SnapshotLimits): SnapshotPruning {
  const numbers = {
    keepPerSession: Math.floor(limits.requestSnapshotKeepPerSession),
    keepCompacted: Math.floor(limits.requestSnapshotKeepCompacted),
    keepTotalRows: Math.floor(limits.requestSnapshotMaxTotalRows),
  }
  return Object.fromEntries(Object.entries(numbers).filter(([, count]) => count >= 1))
}

export interface WrittenSnapshot {
  row: RequestSnapshotParams
  list: MessageList
  /** Once the store has said that the next one may continue it. */
  continuableId?: number
}

/** Null when there is nothing to write. */
export function buildRequestSnapshotPayload(
  desc: SnapshotDescription,
  before?: WrittenSnapshot,
): WrittenSnapshot | null {
  const { body, compaction, contextAudit } = desc
  const limits = desc.limits ?? AGENT_LIMITS_DEFAULTS
  const sessionId = trimmed(desc.sessionId)
  const messages = body?.messages
  if (!sessionId || limits.requestSnapshotEnabled === false || !Array.isArray(messages) || !messages.length) return null

  const list = listMessages(messages, before?.list)
  const messagesHash = list.openHash.copy().update(']').digest('hex')
  const maxChars = limits.requestSnapshotMaxMessagesChars
  const truncated = maxChars > 0 && list.chars > maxChars
  const systemText = systemTextOf(messages)
  const systemHash = systemText ? sha256(systemText) : null
  const tools = Array.isArray(body.tools) && body.tools.length ? measureTools(body.tools) : null
  const toolsHash = tools?.hash ?? null
  const isAlike = list.known > 0 && before?.row.systemHash === systemHash && before.row.toolsHash === toolsHash
  const continues = isAlike && !truncated ? before.continuableId : undefined
  const texts = continues
    ? { continues, messagesJson: jsonListOf(list.pieces.slice(list.known)), systemText: null, toolsJson: null }
    : {
        messagesJson: truncated ? envelopeMessages(list, maxChars, messagesHash) : jsonListOf(list.pieces),
        systemText: (systemText && withinCap(systemText, limits.requestSnapshotSystemMaxChars)) || null,
        toolsJson: tools && withinCap(tools.json, limits.requestSnapshotToolsMaxChars),
      }
  const row: RequestSnapshotParams = {
    sessionId,
    runId: desc.runId || null,
    round: finiteOrNull(desc.round),
    source: desc.source || SNAPSHOT_SOURCES.CHAT,
    model: body.model || null,
    stream: typeof body.stream === 'boolean' ? body.stream : null,
    ...texts,
    messagesChars: list.chars,
    messageCount: messages.length,
    messagesHash,
    truncated,
    systemHash,
    systemChars: systemText.length || null,
    toolsHash,
    toolsNames: tools?.names ?? null,
    estTokens: messages.reduce((sum, message) => sum + measureMessage(message).tokens, tools?.tokens ?? 0) || null,
    compacted: compaction?.compacted === true,
    tokensBefore: finiteOrNull(compaction?.tokensBefore),
    tokensAfter: finiteOrNull(compaction?.tokensAfter),
    compactionArchiveId: finiteOrNull(compaction?.archiveId),
    tokenBudget: finiteOrNull(compaction?.tokenBudget),
    triggerRatio: finiteOrNull(compaction?.triggerRatio),
    compactionRoundCount: finiteOrNull(compaction?.compactionRoundCount),
    reason: desc.reason || SNAPSHOT_REASONS.INITIAL,
    contextAuditJson: contextAudit ? jsonOf(contextAudit) : null,
    ...pruningOf(limits),
  }
  return { row, list }
}

export function createRequestSnapshotWriter({
  invoke,
  sessionId: givenSessionId,
  source,
  limits = AGENT_LIMITS_DEFAULTS,
  logger = console,
}: RequestSnapshotWriterOptions = {}) {
  const sessionId = trimmed(givenSessionId)
  const enabled = typeof invoke === 'function' && sessionId !== '' && limits.requestSnapshotEnabled !== false
  let count = 0
  let last: WrittenSnapshot | undefined
  let lastFailureLogAt = Number.NEGATIVE_INFINITY

  /** A broken store would otherwise fill the log, one line for each request. */
  function logFailure(error: unknown): void {
    const now = Date.now()
    if (now - lastFailureLogAt < FAILURE_LOG_INTERVAL_MS) return
    lastFailureLogAt = now
    const message = (textOf((error as Error | null)?.message) || 'unknown').slice(0, 200)
    const line = `[zolvar:agent] REQUEST_SNAPSHOT_SKIPPED session=${sessionId || '-'} err=${message}`
    try {
      if (logger.warn) logger.warn(line)
      else logger.info?.(line)
    } catch {
      // nowhere left to say it
    }
  }

  async function append(send: CoreInvoke, request: SnapshotWriteRequest, before?: WrittenSnapshot) {
    const snapshot = buildRequestSnapshotPayload({ ...request, sessionId, source, limits }, before)
    if (!snapshot) return null
    last = snapshot
    const answer = await send(SNAPSHOT_APPEND_RPC, snapshot.row, WRITE_TIMEOUT_MS)
    if (answer?.continuable) snapshot.continuableId = answer.id
    count++
    return answer ?? null
  }

  return {
    enabled,
    get count() {
      return count
    },
    /** The store's answer, or null. Never fails. */
    async write(request: SnapshotWriteRequest): Promise<CoreResult<typeof SNAPSHOT_APPEND_RPC> | null> {
      if (!enabled) return null
      try {
        return await append(invoke, request, last).catch((error) => {
          if (codeOf(error) !== 'SNAPSHOT_NOT_CONTINUABLE') throw error
          return append(invoke, request) // other runs of the session have pushed the last one out
        })
      } catch (error) {
        logFailure(error)
        return null
      }
    },
  }
}
