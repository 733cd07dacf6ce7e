// The progress of a run as live views receive it, and the rows of its thinking trace. The page and the main process
// make, read and apply these records with the same functions.
import { fieldsOf, isRecord, textOf } from '../base/unknown-value.ts'

// ---- Event types -------------------------------------------------------------------------------------------------

const AGENT_RUN_EVENT_TYPES = Object.freeze({
  RUN_START: 'run_start',
  PREP: 'prep',
  TRACE: 'trace',
  STREAM: 'stream',
  TOOL: 'tool',
  ROUND_LIMIT: 'round_limit',
  DONE: 'done',
  ERROR: 'error',
  STOPPED: 'stopped',
})
export type AgentRunEventType = (typeof AGENT_RUN_EVENT_TYPES)[keyof typeof AGENT_RUN_EVENT_TYPES]

const TERMINAL_TYPES: ReadonlySet<unknown> = new Set<AgentRunEventType>(['done', 'error', 'stopped'])
const KNOWN_TYPES: ReadonlySet<unknown> = new Set(Object.values(AGENT_RUN_EVENT_TYPES))
const isKnownType = (type: unknown): type is AgentRunEventType => KNOWN_TYPES.has(type)

// ---- The thinking trace ------------------------------------------------------------------------------------------

export interface AgentPrepStep {
  id: string
  label: string
  status: 'pending' | 'active' | 'done' | 'skipped' | 'failed'
  detail?: string
}

export interface LineCounts {
  added: number
  removed: number
}

/** Lines with their sign in front: ' ', '-' or '+'. A number stands for so many unchanged ones that are left out. */
export type ChangedLines = readonly (string | number)[]

export interface TraceToolDiff extends LineCounts {
  created: boolean
  textTruncated: boolean
  beforeSnippet?: string
  afterSnippet?: string
  /** The whole texts while the turn runs; a text above the cap is left out, never cut. */
  beforeText?: string
  afterText?: string
  /** In their place once the trace is stored. */
  lines?: ChangedLines
  /** Then also: what somebody else changed in the file after the turn's edit before this one. */
  since?: ChangedLines
  /** The texts were emptied for display. */
  textTrimmed?: boolean
  /** Then also: what the edit adds to all that its turn changes in the file. The fix of a new line adds nothing. */
  share?: LineCounts
}

/** Some rows tell only their counts. */
export type EditDiff = LineCounts & Partial<TraceToolDiff>

/** One tool call. */
export interface TraceTool {
  /** That of the call, which no other call of its run has. Missing in rows that earlier versions stored. */
  id?: string
  name: string
  /** With `filePath` filled in. */
  toolArgs?: Record<string, unknown>
  /** Where the file really lies, when it is a copy that waits for the user's review. */
  path?: string
  /** Of a change to the agent's own set-up: what its receipt names. */
  target?: string
  argsBrief?: string
  /** Empty while the call is pending. */
  summary?: string
  pending?: boolean
  failed?: boolean
  errorCode?: string
  suggestedFix?: string
  imagePaths?: string[]
  diff?: TraceToolDiff
  /** Of a command that has ended. */
  exitCode?: number
  /** What a check of a page found wrong, or why it could not check. */
  unmet?: string
  startedAt?: number
  endedAt?: number
  ms?: number

  // What follows stands only in rows that earlier versions stored.
  args?: Record<string, unknown>
  result?: unknown
  error?: string
  filePath?: string
}

/** One round of the model, or a row with a `phase` of its own. */
export interface TraceEntry {
  /** From 1; 0 for the preparation row. */
  round: number
  phase?: string
  thought: string
  fullThought: string
  tools: TraceTool[]
  /** `thought` is a status text of the program, not of the model. */
  placeholder?: boolean
  /** What the model said in a round that also called tools. */
  visibleContent?: string
  answerPhase?: boolean
  /** What the running round waits for; shown, never stored. */
  liveNote?: string
  prepSteps?: AgentPrepStep[]
  bootSteps?: (AgentPrepStep & { optional?: boolean })[]
  checkpointId?: string
  /** 0 or absent: not recorded. */
  startedAt?: number
  endedAt?: number
  fullThoughtTruncated?: boolean
  fullThoughtChars?: number
  /** The row is the card of a whole sub-agent. */
  isolated?: boolean
}

/** One round of a sub-agent. Its tool rows have no results. */
export type CardRound = Pick<
  TraceEntry,
  'round' | 'thought' | 'fullThought' | 'placeholder' | 'tools' | 'startedAt' | 'endedAt'
>

export interface CardIdentity {
  subagentId: string
  subagentKind: string
  /** Its number within its run, from 1. */
  subagentIndex: number
  /** The role of a planner's worker, whose copy it writes in, or "explore". */
  worker: string
  /** What it is doing; may be empty. */
  label: string
  /** It ran beside others. */
  parallel: boolean
  /** What it wrote is in the workspace, and not in a copy that may still be given up. */
  inWorkspace?: boolean
}

/** The row of a whole sub-agent or worker. Its `phase` is its title, its texts are those of its last round. */
export interface IsolatedCard extends TraceEntry, CardIdentity {
  isolated: true
  rounds: CardRound[]
  runDone?: boolean
  /** It has ended without its answer: failed, stopped, or at its limit. */
  cutShort?: boolean
  /** Its copy was emptied for a retry, or removed for a better attempt: nothing that it wrote is left. */
  discarded?: boolean
}

export const isIsolatedCardEntry = (row: TraceEntry): row is IsolatedCard => row.isolated === true && 'rounds' in row

type TraceInput = readonly TraceEntry[] | null | undefined

const cloneRow = (row: TraceEntry): TraceEntry => ({
  ...row,
  tools: (Array.isArray(row?.tools) ? row.tools : []).map((tool) => ({ ...tool })),
})

/** A page that is served over plain HTTP has no UUID source. */
export function createTraceRunId(): string {
  return `trace-${crypto.randomUUID?.() ?? `${Date.now()}-${Math.random().toString(16).slice(2)}`}`
}

/** Rows and tool rows are copied, what they hold is shared. */
export function cloneTrace(trace: TraceInput): TraceEntry[] {
  return (trace ?? []).map(cloneRow)
}

/** A row that can't change is handed on without a copy, and whoever has seen it knows it again by its identity. */
export function sealTraceRow(row: TraceEntry): TraceEntry {
  for (const tool of row.tools) Object.freeze(tool)
  Object.freeze(row.tools)
  return Object.freeze(row)
}

const snapshotOf = (trace: TraceEntry[]) => trace.map((row) => (row && Object.isFrozen(row) ? row : cloneRow(row)))

// ---- Events ------------------------------------------------------------------------------------------------------

export interface AgentRunEvent {
  type: AgentRunEventType
  at: number
  sessionId: string | null
  runId: string | null
  /** The phone task that the event belongs to. */
  requestId: string | null
  trace?: TraceEntry[]
  /** The whole answer text so far. */
  streamContent: string
  hitRoundLimit: boolean
  stopped: boolean
  error: string
  summary: string
  mode: string
  phase: string
  tool: Record<string, unknown> | null
  meta: Record<string, unknown> | null
}

/** What a producer gives; whatever is missing or of the wrong kind gets its default. */
export type AgentRunEventInput = { readonly [K in keyof AgentRunEvent]?: unknown }

const idOf = (value: unknown) => (value === undefined || value === null ? null : textOf(value))
const copyOf = (value: unknown) => (isRecord(value) ? { ...value } : null)

export function createAgentRunEvent(type: unknown, given?: AgentRunEventInput | null): AgentRunEvent {
  const fields = given ?? {}
  const { at, trace, streamContent } = fields
  return {
    type: isKnownType(type) ? type : 'trace',
    at: typeof at === 'number' && at > 0 ? at : Date.now(),
    sessionId: idOf(fields.sessionId),
    runId: idOf(fields.runId),
    requestId: idOf(fields.requestId),
    ...(Array.isArray(trace) && { trace: snapshotOf(trace) }),
    streamContent: typeof streamContent === 'string' ? streamContent : '',
    hitRoundLimit: Boolean(fields.hitRoundLimit),
    stopped: Boolean(fields.stopped),
    error: textOf(fields.error),
    summary: textOf(fields.summary),
    mode: textOf(fields.mode),
    phase: textOf(fields.phase),
    tool: copyOf(fields.tool),
    meta: copyOf(fields.meta),
  }
}

export function normalizeAgentRunEvent(raw: unknown): AgentRunEvent {
  return isRecord(raw) ? createAgentRunEvent(raw.type, raw) : createAgentRunEvent('trace')
}

export function agentRunEventFromTrace(
  sessionId: string | null | undefined,
  trace: TraceInput,
  streamContent?: string | null,
  extra?: AgentRunEventInput | null,
): AgentRunEvent {
  const type = extra?.hitRoundLimit === true ? 'round_limit' : extra?.type
  return createAgentRunEvent(type, { sessionId, trace, streamContent, ...extra })
}

// ---- Applying events ---------------------------------------------------------------------------------------------

/** What the window shows of a session's running turn, as far as events change it. */
export interface LiveRunState {
  trace?: TraceEntry[]
  streamContent?: string
  inPrepPhase?: boolean
  prepSteps?: AgentPrepStep[]
  hitRoundLimit?: boolean
  finished?: boolean
  error?: string
  lastEvent?: AgentRunEvent
  lastEventAt?: number
}

export function isPrepOnlyTrace(trace: readonly TraceEntry[]): boolean {
  const [row] = trace
  return trace.length === 1 && row?.phase === 'prep' && Boolean(row.prepSteps)
}

const hasThinking = (trace: TraceInput) => Array.isArray(trace) && trace.length > 0 && !isPrepOnlyTrace(trace)

/** Changes `live`. Preparation steps often come late, so they never replace thinking that is already shown. */
export function applyAgentRunEventToLive<L extends LiveRunState | null | undefined>(
  live: L,
  event: AgentRunEvent | null | undefined,
): L {
  if (!live || !event) return live
  const { type, trace, meta } = event
  const thinkingShown = hasThinking(live.trace)
  const incomingThinking = hasThinking(trace)
  const text = typeof event.streamContent === 'string' ? event.streamContent : ''

  if (Array.isArray(trace)) {
    const onlyPreparation = type === 'prep' && isPrepOnlyTrace(trace)
    if (!thinkingShown || (trace.length > 0 && !onlyPreparation)) live.trace = trace
  }
  if (text || !TERMINAL_TYPES.has(type)) live.streamContent = text
  if (text.trim() || incomingThinking) live.inPrepPhase = false

  const rowSteps = type === 'prep' ? trace?.[0]?.prepSteps : undefined
  const steps = rowSteps ?? meta?.prepSteps
  if (Array.isArray(steps)) {
    live.prepSteps = (steps as AgentPrepStep[]).map((step) => ({ ...step }))
    if (!thinkingShown) live.inPrepPhase = true
  }

  if (event.hitRoundLimit || type === 'round_limit') live.hitRoundLimit = true
  else if (type !== 'error' && type !== 'stopped') live.hitRoundLimit = false
  if (TERMINAL_TYPES.has(type)) live.finished = true
  if (type === 'error') live.error = event.error || 'Agent 运行失败'
  live.lastEvent = event
  live.lastEventAt = event.at
  return live
}

// ---- The phone's task events -------------------------------------------------------------------------------------

const MOBILE_SERVICE_EVENT_MAP: Readonly<Record<string, AgentRunEventType>> = Object.freeze({
  'task.started': 'run_start',
  'task.queued': 'run_start',
  'task.progress': 'trace',
  'task.completed': 'done',
  'task.failed': 'error',
  'task.stopped': 'stopped',
  'task.stopping': 'stopped',
})

function mapLegacyServiceEventType(serviceType: unknown): AgentRunEventType {
  const type = textOf(serviceType)
  return Object.hasOwn(MOBILE_SERVICE_EVENT_MAP, type) ? MOBILE_SERVICE_EVENT_MAP[type]! : 'trace'
}

export function agentRunEventFromServicePayload(payload: unknown): AgentRunEvent {
  const { type, sessionId, runId, requestId, trace, error, summary, streamContent } = fieldsOf(payload)
  const text = [streamContent, summary].find((value) => typeof value === 'string') ?? ''
  return createAgentRunEvent(mapLegacyServiceEventType(type), {
    sessionId,
    runId,
    requestId,
    trace,
    streamContent: text,
    error,
    summary: summary || text,
    meta: { serviceType: type },
  })
}
