// The wire between the host and zolvar-core: one JSON object per line in both directions. Every method, event and
// reverse call stands here with its types, and both ends import them.
//
//   host → core   {id, method, params}            core → host   {id, result} or {id, error: {code, message}}
//   core → host   {type: "event", event}          core → host   {type: "call", id, method, params}
//   host → core   {type: "reply", id, result} or {type: "reply", id, error: {code, message}}
//
// Answers come in any order. Times are milliseconds since the epoch unless a field says otherwise.
import type {
  PlannerStartParams,
  PlannerState,
  PlannerStep,
  WorkerLoopParams,
  WorkerLoopSpec,
} from './planner-protocol.ts'

// ---- Chat messages and tool calls ------------------------------------------------------------------------------

/** What a service signs a tool round with. It wants them back as they came, or refuses the next round. */
export interface Signatures {
  extra_content?: unknown
  reasoning_details?: object[]
}

export interface ChatToolCall extends Pick<Signatures, 'extra_content'> {
  id: string
  type: 'function'
  /** `arguments` is JSON text, exactly as the model wrote it. */
  function: { name: string; arguments: string }
}

/** A part of a message: text, an image, or whatever else the endpoint accepts. */
export interface ChatContentPart {
  type: string
  text?: string
  image_url?: { url: string; detail?: string }
  [field: string]: unknown
}

export interface ChatMessage extends Signatures {
  role: 'system' | 'user' | 'assistant' | 'tool'
  content: string | ChatContentPart[] | null
  /** The reasoning as the ledger keeps it; it never leaves the machine under this name. */
  reasoning?: string | null
  reasoning_content?: string | null
  tool_calls?: ChatToolCall[]
  tool_call_id?: string
  name?: string
}

/** A tool schema as the model is offered it. */
export interface CoreToolSchema {
  type: 'function'
  function: { name: string; description?: string; parameters?: object }
}

/** The usage record of the model service, passed on exactly as it was sent. */
export type LlmUsage = Record<string, unknown>

// ---- Configuration ---------------------------------------------------------------------------------------------

export interface LlmTransport {
  baseUrl?: string
  apiKey?: string
  /** The complete header map of a request: nothing is added to it, authentication included. */
  headers?: Record<string, string>
  authMode?: string
  model?: string
}

export interface CoreEmbeddingConfig {
  disabled?: boolean
  provider?: 'auto' | 'local' | 'remote'
  baseUrl?: string
  apiKey?: string
  model?: string
  dimensions?: number
  headers?: Record<string, string>
  authMode?: string
  localModelDir?: string
  localRuntimeLib?: string
}

export interface CoreConfig {
  data_dir?: string
  workspace_roots?: string[]
  embedding?: CoreEmbeddingConfig
  llm?: LlmTransport & { textModel?: string }
  /** The variables of the user's terminals, where the program's own environment names no proxy. */
  terminal_proxy?: Record<string, string> | undefined
  /** SSH hosts only: the place of the index database. */
  index_db_path?: string
}

// ---- Runs ------------------------------------------------------------------------------------------------------

export type ContentChannel = 'answer' | 'reasoning'

/** What comes with every request of a run; later values replace earlier ones. */
export interface RunTransport {
  runId: string
  url: string
  stream?: boolean
  llm?: LlmTransport
  contentChannel?: ContentChannel
  echoReasoning?: boolean
  includeRaw?: boolean
  /** Empty: the field is not sent. */
  reasoningEffort?: string
}

export interface RunStartParams extends RunTransport {
  model: string
  messages: ChatMessage[]
  tools?: CoreToolSchema[]
  maxToolCalls: number
  maxRounds: number
  /** Absent or 0: the transcript is never folded. */
  tokenBudget?: number
  triggerRatio?: number
  workspaceRoot?: string
  taskTier?: string
  temperature?: number
  max_tokens?: number
  /** Callers pass further fields of their own; they are ignored. */
  [field: string]: unknown
}

export interface ToolResultInput {
  id: string
  result: unknown
  error?: string
}

export interface RunToolsParams extends RunTransport {
  results: ToolResultInput[]
}

export interface LoopDelegate {
  id: string
  name: string
  arguments: Record<string, unknown>
}

export type FoldTrigger = 'usage' | 'estimate'

export interface FoldFact {
  /** 0: nothing was folded. */
  level: number
  tokensBefore: number
  tokensAfter: number
  tokensBeforeEstimated?: number
  triggerSource: FoldTrigger
  foldedToolResults: number
  foldedTexts: number
  foldedImages: number
}

export interface CoreTraceTool {
  /** That of the call, which no other call of the run has. */
  id: string
  name: string
  args: Record<string, unknown>
  result?: unknown
  error?: string
}

/** One round of a finished run. */
export interface CoreTraceRow {
  /** From 1. */
  round: number
  thought: string
  fullThought: string
  /** The answer text of a round that went on to call tools. */
  visibleContent?: string
  tools: CoreTraceTool[]
}

export interface RunNeedTools {
  phase: 'need_tools'
  runId: string
  delegates: LoopDelegate[]
  compacted?: FoldFact
  /** The service has ended the model's answer of this round before its end. */
  cutOff?: boolean
}

export interface RunDone {
  phase: 'done'
  runId: string
  content: string
  trace: CoreTraceRow[]
  messages: ChatMessage[]
  /** True when `maxRounds` or `maxToolCalls` ended the run. */
  hitRoundLimit: boolean
  compacted?: FoldFact
  /** The service has ended the model's answer of this round before its end. */
  cutOff?: boolean
  /** The service has read only so many tokens of the run's first request, and cut away its beginning. */
  promptCutTo?: number
}

export type RunAnswer = RunNeedTools | RunDone

// ---- One model call, folding, vectors --------------------------------------------------------------------------

export interface LlmCompleteParams {
  url: string
  /** Sent as it is, apart from `stream`. */
  body: Record<string, unknown>
  stream?: boolean
  includeRaw?: boolean
  /** Not empty: a streamed call emits `agent.delta` under this id. */
  runId?: string
  llm?: LlmTransport
}

export interface LlmCompleteResult {
  content: string
  reasoning: string | null
  /** `arguments` is JSON text. */
  toolCalls: { id: string; name: string; arguments: string }[]
  finishReason: string | null
  usage: LlmUsage | null
  model: string | null
  raw: string | null
}

export interface CompactionFoldParams {
  messages: ChatMessage[]
  tokenBudget: number
  triggerRatio: number
  observedPromptTokens?: number | null
  force?: boolean
}

export interface CompactionFoldResult extends Omit<FoldFact, 'tokensBeforeEstimated'> {
  messages: ChatMessage[]
  compacted: boolean
  triggered: boolean
  tokensBeforeEstimated: number
  foldSkipped?: string
  foldError?: string
}

// ---- The session ledger ----------------------------------------------------------------------------------------

export type TitleSource = 'heuristic' | 'ai' | 'user'

export interface SessionRow {
  id: string
  title: string
  titleSource: TitleSource
  /** Exactly as it was given. */
  workspacePath: string | null
  archived: 0 | 1
  createdAt: number
  updatedAt: number
  /** The first user message: its envelope line whole, its body shortened. */
  preview: string
  triggerKind?: string
}

export type MessageRole = 'user' | 'assistant' | 'system'

export interface MessageRow {
  /** Rises over the whole ledger and is never used again. */
  id: number
  sessionId: string
  role: MessageRole
  content: string
  reasoning: string | null
  createdAt: number
}

export interface HandoffRow {
  sessionId: string
  title: string
  payload: string
  workspacePath: string | null
  createdAt: number
}

export type MemoryKind = 'normal' | 'private' | 'secret'

export interface MemoryRow {
  id: number
  content: string
  kind: MemoryKind
  /** 1 to 5. */
  importance: number
  scope: string
  source: string
  sessionId: string | null
  metadata: object | null
  createdAt: number
  /** From recall only: the rank among the results. */
  score?: number
  /** From recall only: 0 to 1, comparable between the ways of recall. */
  injectScore?: number
}

export type RecallMode = 'semantic' | 'keyword' | 'recent' | 'none'

export interface MemoryAdded {
  localMemoryId: number
  vector: { indexed: boolean }
  duplicate?: boolean
  skipped?: boolean
}

export interface MemoryInput {
  content: string
  kind?: MemoryKind
  importance?: number
  metadata?: object
}

export interface ProjectRow {
  id: number
  rootPath: string
  gitOrigin: string | null
  /** How many other paths and memories belong to it. */
  aliases: number
  memories: number
}

export interface CompactionArchiveRow {
  id: number
  sessionId: string
  workspacePath: string | null
  tokensBefore: number
  tokensAfter: number
  summaryText: string | null
  createdAt: number
}

export interface MessageHit {
  id: number
  sessionId: string
  title: string
  role: MessageRole
  createdAt: number
  snippet: string
}

export interface FoldedHit {
  /** `turn_delete` for the text of a deleted turn. */
  kind: string
  sessionId: string
  createdAt: number
  chars: number
  snippet: string
}

export interface RequestSnapshotInput {
  sessionId: string
  runId: string | null
  round: number | null
  source: string
  model: string | null
  stream: boolean | number | null
  messagesJson: string
  messagesChars: number
  messageCount: number
  messagesHash: string
  truncated: boolean | number
  systemHash: string | null
  systemChars: number | null
  /** Null with a number of characters: too long to be stored. */
  systemText: string | null
  toolsHash: string | null
  toolsNames: string | null
  toolsJson: string | null
  estTokens: number | null
  compacted: boolean | number | null
  tokensBefore: number | null
  tokensAfter: number | null
  compactionArchiveId: number | null
  tokenBudget: number | null
  triggerRatio: number | null
  compactionRoundCount: number | null
  reason: string
  contextAuditJson: string | null
}

/** A round's request is the last one with some messages added: only those travel, and only those are stored. */
export interface SnapshotContinuation {
  /**
   * The snapshot whose messages come before those of `messagesJson`, and whose system text and tools hold for this one
   * too. Fails with SNAPSHOT_NOT_CONTINUABLE when that is gone or has been continued already.
   */
  continues?: number
}

/** Obeyed after the insert and not stored: the newest rows of the session, compacted rows beyond them, all rows. */
export interface SnapshotPruning {
  keepPerSession?: number
  keepCompacted?: number
  keepTotalRows?: number
}

export interface RequestSnapshotRow extends RequestSnapshotInput {
  id: number
  createdAt: number
}

export type RequestSnapshotHead = Omit<RequestSnapshotRow, 'messagesJson' | 'systemText' | 'toolsJson'>

// ---- Run records and traces ------------------------------------------------------------------------------------

export type RunStatus =
  'running' | 'completed' | 'pending_apply' | 'blocked' | 'awaiting_user' | 'stopped' | 'failed' | 'interrupted'

export interface RunRecordInput {
  id: string
  /** An absent field keeps what is stored. */
  sessionId?: string
  userMessageId?: number | null
  assistantMessageId?: number | null
  status?: RunStatus
  summary?: string | null
  stateSnapshot?: object | null
}

export interface RunState {
  runId: string
  sessionId: string
  status: RunStatus
  summary: string | null
  stateSnapshot: object | null
  userMessageId: number | null
  assistantMessageId: number | null
  updatedAt: number
  /** The run's newest plan. */
  plan: { id: string; summary: string | null } | null
  steps: { step_key: string; step_number: number; title: string; status: string }[]
}

export interface PlanInReview {
  /** That of the planner, which names the plan's copies. */
  runId: string
  /** The turn with which an apply is taken back. */
  undoTurnId: string | null
}

export interface TraceSaveParams {
  runId: string
  sessionId: string
  messageId?: number | null
  userMessageId?: number | null
  /** The entries from `traceFrom` on; 0 replaces the whole trace. */
  trace: unknown[]
  traceFrom?: number
  phase?: string
  status?: RunStatus
  summary?: string | null
  stateSnapshot?: object | null
}

export interface TraceRow {
  runId: string
  sessionId: string
  messageId: number | null
  userMessageId: number | null
  /** Exactly as it was saved. */
  trace: unknown[]
  phase: string | null
  status: string | null
  summary: string | null
  stateSnapshot: object | null
  updatedAt: number
}

export interface PlanStepInput {
  id?: string
  stepNumber?: number
  title?: string
  status?: string
  result?: unknown
}

export interface PlanSaveParams {
  /** Absent: the run's plan of this version is replaced. */
  id?: string
  runId: string
  sessionId?: string
  version?: number
  status?: string
  parentPlanId?: string | null
  summary?: string | null
  plan?: object | null
  steps?: PlanStepInput[]
  stateSnapshot?: object | null
}

// ---- Code index and symbol graph -------------------------------------------------------------------------------

export type SkipReason = 'binary' | 'minified' | 'huge' | 'unreadable' | 'unparsed' | 'beyondLimit'

/** How many files an index would cover and does not, by reason. */
export type SkippedFiles = Partial<Record<SkipReason, number>>

export interface IndexStatus {
  indexed: boolean
  indexing: boolean
  lastError: string
  fileCount: number
  /** Seconds since the epoch; 0: never. */
  indexedAt: number
  phase: string
  filesDone: number
  filesTotal: number
  skipped: SkippedFiles
}

export interface CodebaseStatus extends IndexStatus {
  chunkCount: number
  vectorCount: number
  vectorsReused: number
  vectorsEmbedded: number
  embeddingModel: string
  embeddingDims: number
  /** The stored vectors' model or size differs from the configuration. */
  embeddingStale: boolean
  embeddingEnabled: boolean
}

export interface GraphStatus extends IndexStatus {
  symbolCount: number
  edgeCount: number
  callCount: number
  callsBuilt: boolean
}

export interface IndexStarted {
  started: boolean
  alreadyRunning: boolean
}

/** Paths are relative to the root with "/", lines count from 1. */
export interface SearchHit {
  path: string
  startLine: number
  endLine: number
  snippet: string
  score: number
}

export interface CodeSymbol {
  id: number
  name: string
  qualifiedName: string
  kind: string
  path: string
  startLine: number
  endLine: number
}

export interface CallerSite {
  callerPath: string
  callerSymbol: string
  calleeName: string
  line: number
  confidence: number
}

export interface CalleeSite {
  calleeName: string
  calleePath: string
  line: number
  callerSymbol: string
  callerPath: string
}

export interface ImportEdge {
  from: string
  to: string
}

/** What an answer of the graph lacks, if anything. */
export interface GraphRemarks {
  truncated?: boolean
  note?: string
}

/** Names a symbol by its id, or by its name and perhaps its file. */
export interface SymbolQuery {
  workspaceRoot: string
  path?: string
  name?: string
  symbolId?: number
}

// ---- Files -----------------------------------------------------------------------------------------------------

/** One bounded read. Offsets and sizes count bytes. */
export interface CoreFileRead {
  data: string
  /** `base64`, or the text encoding of `data`. */
  encoding: string
  path: string
  /** Of the whole file. */
  size: number
  offset: number
  /** Bytes of the file remain after the window. */
  truncated: boolean
}

export interface DirEntry {
  name: string
  isDirectory: boolean
  size: number
  mtimeMs: number
}

// ---- The tables ------------------------------------------------------------------------------------------------

type NoParams = Record<string, never>
type Ok = { ok: boolean }
type Pong = { ok: true; version: string }

export interface CoreMethods {
  'core.ping': (params: NoParams) => Pong
  'agent.ping': (params: NoParams) => Pong
  'planner.ping': (params: NoParams) => Pong
  'core.configure': (params: CoreConfig) => Ok
  'rpc.cancel': (params: { runId?: string; ids?: number[] }) => Ok

  'agent.run.start': (params: RunStartParams) => RunAnswer
  'agent.run.tools': (params: RunToolsParams) => RunAnswer
  'agent.run.cancel': (params: { runId: string }) => Ok

  'llm.complete': (params: LlmCompleteParams) => LlmCompleteResult
  'compaction.estimate': (params: { messages: ChatMessage[] }) => { tokens: number }
  'compaction.fold': (params: CompactionFoldParams) => CompactionFoldResult
  /** One vector per text, in order, all from one backend. */
  'embedding.query': (params: { texts: string[] }) => { vectors: number[][] }

  'planner.run.start': (params: PlannerStartParams) => PlannerState
  'planner.run.continue': (params: PlannerStep & { runId: string }) => PlannerState
  'planner.run.worker_loop': (params: WorkerLoopParams) => WorkerLoopSpec
  'planner.run.cancel': (params: { runId: string }) => Ok

  'memory.session_create': (params: { title?: string; workspacePath?: string | null }) => SessionRow
  /** Null only for a session that does not exist; a failed read is an error. */
  'memory.session_get': (params: { sessionId: string }) => SessionRow | null
  'memory.sessions_list': (params: { limit?: number; archived?: boolean }) => SessionRow[]
  'memory.touch_session': (params: { sessionId: string; title?: string }) => Ok
  'memory.session_set_title': (params: { sessionId: string; title: string; source: TitleSource }) => Ok
  'memory.session_workspace_set': (params: { sessionId: string; workspacePath: string | null }) => Ok
  'memory.session_archive': (params: { sessionId: string; archived: boolean }) => Ok
  'memory.session_delete': (params: { sessionId: string }) => Ok
  'memory.session_goal_get': (params: { sessionId: string }) => { goalJson: string | null }
  'memory.session_goal_put': (params: { sessionId: string; goalJson: string | null }) => Ok

  'memory.message_append': (params: { sessionId: string; role: MessageRole; content: string; reasoning?: string }) => {
    localMsgId: number
  }
  /** The newest rows, oldest first. */
  'memory.messages_recent': (params: { sessionId: string; limit?: number; opening?: number }) => MessageRow[]
  /** The nearest rows with smaller ids, oldest first. */
  'memory.messages_older': (params: {
    sessionId: string
    beforeId: number
    limit?: number
    opening?: number
  }) => MessageRow[]
  'memory.messages_delete_turn': (params: { sessionId: string; messageId: number[]; removeCount?: number }) => {
    deleted: number
  }
  'memory.messages_search': (params: {
    query: string
    workspacePath?: string
    sessionId?: string
    limit?: number
    snippetChars?: number
  }) => { mode: string; results: MessageHit[] }
  'memory.sessions_with_messages': (params: NoParams) => SessionRow[]
  'memory.messages_after': (params: { afterId?: number; limit?: number }) => MessageRow[]
  'memory.handoff_save': (params: { sessionId: string; title: string; payload: string }) => Ok
  'memory.handoff_get': (params: { sessionId: string }) => HandoffRow | null
  'memory.handoff_latest': (params: { excludeSessionId: string | null }) => HandoffRow | null
  /** Gives a handoff once. */
  'memory.handoff_take': (params: { sessionId: string }) => HandoffRow | null

  'memory.long_add': (
    params: MemoryInput & { source?: string; scope?: string; expiresAt?: number; sessionId?: string },
  ) => MemoryAdded
  'memory.long_add_many': (params: { items: MemoryInput[]; source?: string; scope?: string; sessionId?: string }) => {
    results: MemoryAdded[]
  }
  'memory.long_recent': (params: { limit?: number; scope?: string }) => MemoryRow[]
  'memory.long_recall': (params: { query: string; limit?: number; scope?: string }) => {
    mode: RecallMode
    results: MemoryRow[]
  }
  'memory.long_by_session': (params: { sessionId: string; limit?: number }) => { results: MemoryRow[] }
  'memory.long_forget_session': (params: { sessionId: string }) => { archived: number }
  /** The texts that the user wanted forgotten. */
  'memory.long_forgotten': (params: { scope?: string }) => string[]
  /** `active`, `archived`, or `forgotten`: archived because the user wanted it. */
  'memory.long_status_set': (params: { memoryId: number; status: string }) => Ok
  'memory.long_decay': (params: { staleDays?: number; archiveDays?: number }) => unknown
  'memory.long_reindex': (params: { limit?: number }) => unknown
  'memory.long_keyword_search': (params: { query: string; limit?: number }) => { results: MemoryRow[] }
  'memory.long_vector_status': (params: NoParams) => { total: number; indexed: number }
  'memory.long_memories_after': (params: { afterId?: number; limit?: number }) => MemoryRow[]
  'memory.project_resolve': (params: { path: string; gitOrigin: string | null }) => {
    scope: string
    projectId: number
    rootPath: string
    aliased: boolean
  }
  'memory.project_list': (params: { limit?: number }) => ProjectRow[]
  'memory.project_alias_add': (params: { projectId: number; path: string }) => Ok
  'memory.consolidation_job_create': (params: { scope?: string; reason?: string }) => { jobId: number }
  'memory.consolidation_job_finish': (params: { jobId: number; status: string; error?: string }) => unknown

  'memory.compaction_archive': (params: {
    sessionId: string
    workspacePath?: string | null
    tokensBefore?: number
    tokensAfter?: number
    summary?: string | null
    foldedTranscript?: string | null
  }) => { id: number }
  'memory.compaction_recent': (params: { sessionId: string; limit?: number }) => CompactionArchiveRow[]
  'memory.compaction_folded': (params: {
    query: string
    workspacePath?: string
    sessionId?: string
    limit?: number
    snippetChars?: number
  }) => { results: FoldedHit[] }
  'memory.request_snapshot_append': (params: RequestSnapshotInput & SnapshotContinuation & SnapshotPruning) => {
    id: number
    pruned: number
    /** A later request may continue this one. */
    continuable?: boolean
  }
  'memory.request_snapshot_recent': (params: { sessionId: string; limit?: number }) => RequestSnapshotHead[]
  'memory.request_snapshot_get': (params: { id: number }) => RequestSnapshotRow | null
  'memory.request_snapshot_index_audit': (params: { since?: number }) => {
    rounds: number
    total: number
    since: number
    until: number
    repoMap: number
    codeAuto: number
    codeExplicit: number
  }

  'agent.run_upsert': (params: RunRecordInput) => Ok
  /** `stale`: the stored trace is shorter than `traceFrom`; nothing was stored. */
  'agent.trace_save': (params: TraceSaveParams) => { ok: boolean; stale?: boolean }
  'agent.trace_get': (params: { runId?: string; messageId?: number }) => TraceRow | null
  'agent.traces_get': (params: { runIds: string[] }) => { rows: Record<string, TraceRow> }
  /** The session's latest run. */
  'agent.state_get': (params: { sessionId: string }) => RunState | null
  /** The plans whose changes wait for the user, newest first; of every session without an id. */
  'agent.plans_in_review': (params: { sessionId?: string }) => { plans: PlanInReview[] }
  'agent.plan_save': (params: PlanSaveParams) => { id: string }
  'agent.steps_save': (params: {
    planId: string
    runId?: string
    sessionId?: string
    steps: PlanStepInput[]
    status?: string
  }) => unknown

  'codebase.status': (params: { workspaceRoot: string }) => CodebaseStatus
  'codebase.index.start': (params: {
    workspaceRoot: string
    force?: boolean
    skipIfReady?: boolean
    vectors?: boolean
    /** Relative to the root, from whoever has watched it since the last build. Without them all of it is looked at. */
    changedPaths?: string[]
  }) => CodebaseStatus & IndexStarted
  'codebase.index': (params: { workspaceRoot: string; force?: boolean }) => CodebaseStatus
  'codebase.search': (params: { workspaceRoot: string; query: string; limit?: number }) => {
    results: SearchHit[]
    vectorSearch: boolean
    needsIndex: boolean
    totalCandidates: number
  }
  'graph.status': (params: { workspaceRoot: string }) => GraphStatus
  'graph.index.start': (params: {
    workspaceRoot: string
    force?: boolean
    skipIfReady?: boolean
    calls?: boolean
    /** Relative to the root, from whoever has watched it since the last build. Without them all of it is looked at. */
    changedPaths?: string[]
  }) => GraphStatus & IndexStarted
  'graph.index': (params: { workspaceRoot: string; force?: boolean; calls?: boolean }) => GraphStatus
  'graph.symbol_search': (params: { workspaceRoot: string; query: string; kind?: string; limit?: number }) => {
    results: CodeSymbol[]
  }
  'graph.module_deps': (params: { workspaceRoot: string; path?: string; depth?: number }) => {
    path: string
    edges: (ImportEdge & { depth: number })[]
  } & GraphRemarks
  /** `callGraphBuilt` false: an empty list proves nothing. */
  'graph.callers': (params: SymbolQuery) => { sites: CallerSite[]; callGraphBuilt: boolean } & GraphRemarks
  'graph.callees': (params: SymbolQuery) => { sites: CalleeSite[]; callGraphBuilt: boolean } & GraphRemarks
  'graph.impact': (params: { workspaceRoot: string; path: string; depth?: number }) => {
    path: string
    affected: { path: string; depth: number }[]
  } & GraphRemarks
  'graph.repo_map': (params: { workspaceRoot: string; limit?: number }) => {
    ok: true
    indexed: true
    hubFiles: { path: string; importedBy: number; symbols: string[] }[]
    hubSymbols: CodeSymbol[]
    /** Among the hub files. */
    edges: ImportEdge[]
    /** Files that import each other. */
    circular: string[][]
    /** The most important lines first: prompts cut it. */
    markdown: string
  }
  'graph.ingest_lsp_callers': (params: {
    workspaceRoot: string
    calleeSymbolId: number
    calleeName: string
    sites: { callerPath: string; line: number; callerSymbol?: string }[]
  }) => { ingested: number }

  'fs.read_file': (params: { filePath: string; encoding?: string; offset?: number; maxBytes?: number }) => CoreFileRead
  'fs.list_dir': (params: { dirPath: string }) => DirEntry[]
}

export type CoreMethod = keyof CoreMethods
export type IndexMethod = Extract<CoreMethod, `codebase.${string}` | `graph.${string}`>
export type CoreParams<M extends CoreMethod> = Parameters<CoreMethods[M]>[0]
export type CoreResult<M extends CoreMethod> = ReturnType<CoreMethods[M]>

export type CoreInvoke = <M extends CoreMethod>(
  method: M,
  params: CoreParams<M>,
  timeoutMs?: number,
) => Promise<CoreResult<M>>

export interface CoreEvents {
  /** New pieces only; either may be empty. */
  'agent.delta': { runId: string; content: string; reasoning: string }
  /** Once per model response of a run. */
  'agent.usage': { runId: string; usage: LlmUsage | null; model: string }
}

export type CoreEvent = { [T in keyof CoreEvents]: { type: T } & CoreEvents[T] }[keyof CoreEvents]

/** What the core asks of the host. */
export interface CoreCalls {
  /**
   * The messages that one request of a run really sends; the run's transcript stays as it is.
   *
   * A long transcript need not travel twice in every round. A core that gives `known` can read positions in the
   * transcript in place of messages. A host that answers with `known` keeps so many of them, and the next call may bring
   * only those that follow.
   */
  'round.prepare': (params: { runId: string; round: number; messages: ChatMessage[]; known?: number }) => {
    messages: (ChatMessage | number)[] | null
    known?: number
    visionInjected?: number
  }
}

export type CoreCall = keyof CoreCalls

export interface CoreErrorData {
  code: string
  message: string
}

export type CoreRequest = { id: number; method: string; params: object }
export type CoreReply = { type: 'reply'; id: unknown } & ({ result: unknown } | { error: CoreErrorData })

/** Everything that may stand on one line, in either direction. */
export type CoreMessage =
  | CoreRequest
  | { id: number; result: unknown }
  | { id: number; error: CoreErrorData }
  | { type: 'event'; event: CoreEvent }
  | { type: 'call'; id: number; method: string; params: object }
  | CoreReply
