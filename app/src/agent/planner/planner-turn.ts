// What a page and the main process say to each other about a planner run.
import type { CoreToolSchema } from '../../foundation/core-client/core-protocol.ts'
import type {
  Plan,
  PlannerNeed,
  PlannerWorkerResult,
  PlanReview,
} from '../../foundation/core-client/planner-protocol.ts'
import type { UsageStats } from '../../foundation/llm/llm-usage-stats.ts'
import type { TraceEntry } from '../../foundation/messages/run-events.ts'
import type { ChatTurnReply, ChatTurnRequest } from '../turn/chat-turn.ts'

type SharedWithChat =
  'cancelToken' | 'sessionId' | 'workspacePath' | 'apiConfig' | 'model' | 'modelRoute' | 'contextTierId' | 'taskTier'

export interface PlannerRunRequest extends Pick<ChatTurnRequest, SharedWithChat> {
  userText: string
  sysContent: string
  chatHistoryBlock?: string
  hasImages?: boolean
  tools: CoreToolSchema[]
  /** Records what workers write where they get no copy of their own. */
  undoTurnId?: string
  resumeFromRunId?: string
  /** Why the turn went to the planner: the first row of its trace. */
  plannerRouteReason?: string
  plannerRouteThinking?: string
  plannerRoutePhase?: string
}

export interface PlannerRunResult extends Pick<ChatTurnReply, 'readiness' | 'goal'> {
  content: string
  trace: TraceEntry[]
  hitRoundLimit: boolean
  tokenUsage: UsageStats
  /** The coordinator's: it names the run's copies and its checkpoint. */
  runId: string
  plan: Plan | null
  results: PlannerWorkerResult[]
  review: PlanReview | null
  /** The changes wait in their copies for the user's review. */
  deferWorktreeCleanup: true
}

/** The plan had one worker only: the request goes back to the ordinary loop. */
export interface PlannerFallback {
  plannerFallback: { reason: string; plan: Plan }
  trace: TraceEntry[]
}

export type PlannerRunReply = PlannerRunResult | PlannerFallback | { aborted: true }

export interface PlannerProgressReport {
  trace: TraceEntry[]
  plan: Plan | null
}

export type PlannerPhase =
  | { phase: 'started'; data: { runId: string; coordinatorRunId: string } }
  | { phase: PlannerNeed['phase']; data: { runId: string } }
  | { phase: 'llm_reconnect_wait'; data: { runId: string; attempt: number; waitMs: number; error: string } }
  | { phase: 'workers_serial_fallback'; data: { runId: string; jobs: number; note: string } }
  | { phase: 'progress'; data: PlannerProgressReport }

export type PlannerPhaseMessage = PlannerPhase & { cancelToken: string }
