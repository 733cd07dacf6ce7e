// The records that the steps of a turn hand to each other, from the send to its end or its pause.

import type { ContextAudit } from '../../agent/context/completion-fold.ts'
import type { AgentTaskTierResult } from '../../agent/context/task-tier.ts'
import type { PlannerRunResult } from '../../agent/planner/planner-turn.ts'
import type { ReadinessVerdict } from '../../agent/turn/turn-readiness.ts'
import type { ChatMessage, CoreToolSchema } from '../../foundation/core-client/core-protocol.ts'
import type { UsageStats } from '../../foundation/llm/llm-usage-stats.ts'
import type { TraceEntry } from '../../foundation/messages/run-events.ts'
import type { ApiConfig } from '../../foundation/settings/model-api-config.ts'
import { peerWordsIn } from '../../services/peer/letters.ts'
import type { ViewMessage, ViewMessageMeta } from '../sessions/chat-state.ts'

// ---- One segment ---------------------------------------------------------------------------------------------------

/** The request of a segment. */
export interface ChatBody {
  model: string
  messages: ChatMessage[]
  /** Empty sends no reasoning effort. */
  thinkingEffort?: string
  tools?: CoreToolSchema[]
}

/** What a turn has so far, and the request with which it can go on. */
export interface LoopPartialResult {
  runId: string | null
  content: string
  trace: TraceEntry[]
  body: ChatBody
  tokenUsage: UsageStats | null
}

export type PlanRun = Pick<PlannerRunResult, 'runId' | 'plan' | 'results' | 'review'>

export interface SegmentResult extends LoopPartialResult {
  /** The segment used up its rounds or tool calls; `body` then ends with the message that asks to go on. */
  hitRoundLimit: boolean
  /** Those of the run, with its calls and what they have answered. */
  messages?: ChatMessage[]
  /** The context was full before the work was done. */
  overflowStopped?: boolean
  /** As the run has added it to the answer. */
  shortfallNote?: string
  /** Over the whole trace, earlier segments included. */
  toolCallsUsed: number
  readiness?: (Pick<ReadinessVerdict, 'ok' | 'note' | 'surfaceToUser'> & { reason: string | null }) | null
  /** `cont`: the session's goal asks for another turn. */
  goal?: { cont: boolean } | null
  /** Of a segment that the planner ran. It goes on from its checkpoint, not from `body`. */
  planRun?: PlanRun
}

export interface SegmentOutcome {
  /** False: stopped at its budget, and waits for the user. */
  done: boolean
  result: SegmentResult
}

/** Gets the whole trace and the whole answer text so far. */
export type SegmentProgress = (trace: TraceEntry[], streamContent: string) => void

/** What the runner tells the loop client about a segment. */
export interface SegmentOptions {
  sessionId: string
  runId: string
  signal: AbortSignal
  onProgress: SegmentProgress
  apiConfig: ApiConfig
  modelRoute?: string
  runWorkspaceRoot?: string
  undoTurnId?: string
  hasImages: boolean
  /** These two only in the first segment of a turn. */
  taskTier?: AgentTaskTierResult | null
  contextAudit?: ContextAudit | null
  /** These three only in a continued one. `body` stands in for the payload and is changed in place. */
  body?: ChatBody
  trace?: TraceEntry[]
  tokenUsage?: UsageStats | null
}

/** What the loop client adds to the error of a segment. */
export interface SegmentFailure {
  trace?: TraceEntry[]
  /** Only after a loss of the network. */
  partialResult?: LoopPartialResult
}

// ---- One turn ------------------------------------------------------------------------------------------------------

/** How a turn ended, for whoever handed it to the window. */
export interface TurnEndReport {
  status: 'completed' | 'pending_apply' | 'blocked' | 'awaiting_user' | 'stopped' | 'failed'
  trace: TraceEntry[]
  runId?: string
  summary?: string
  error?: string
  /** It was a round of a goal, and the next one begins by itself. */
  goesOn?: boolean
}

/** What every end of a turn needs, however early it comes. */
export interface SendTurnState {
  runSessionId: string
  agentRunId: string
  /** Empty unless the agent service handed the task over. */
  agentServiceRequestId: string
  /** The assistant bubble. */
  placeholder: HTMLElement
  /** Null in a goal turn, which nobody typed. */
  userMessage: ViewMessage | null
  /** What the turn's footer shows and its reply is stored with. Changed through `updateTurnMeta`. */
  turnMeta: ViewMessageMeta
  /** What the prompt's memories and code are recalled for. */
  recallQuery: string
  /** The planner run that the turn takes up again. */
  resumeFromRunId?: string
  /** Null when the message could not be stored. */
  ensureUserLocalMsgId(): Promise<number | null>
  /** Only the first call counts, over all segments of the turn. */
  notifyAgentServiceDone(report: TurnEndReport): void
}

/** It answers another machine's letter, perhaps in the user's own conversation. */
export const answersLetter = ({ recallQuery }: Pick<SendTurnState, 'recallQuery'>) => peerWordsIn(recallQuery) !== null

/** The request of a turn, fixed before its first segment. */
export interface AgentRunFrame {
  payload: ChatBody
  agentTools: CoreToolSchema[]
  apiConfig: ApiConfig
  modelRoute: string
  hasImages: boolean
  /** The part of the prompt that rides on the user's message. */
  turnRide: string
  /** The messages as first built: compaction replaces those of a segment's body. */
  bookPrefixMessages: ChatMessage[]
  /** These three are what the planner is told in place of the messages. */
  userText: string
  sysContent: string
  chatHistoryBlock: string
  /** One request never starts the planner twice. */
  plannerHasRun?: boolean
}

/** A paused turn. It lives in the page's memory only. */
export interface AgentContinueState {
  turn: SendTurnState
  frame: AgentRunFrame
  partialResult: LoopPartialResult
  reason: 'tool_limit' | 'network'
  /** Of a pause at the budget. */
  limitInfo?: { toolCallsUsed: number; maxToolCalls: number; maxRounds: number }
  workspacePath: string | null
}
