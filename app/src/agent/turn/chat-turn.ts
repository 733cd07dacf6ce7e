// What a page and the main process say to each other about one segment of a chat turn.

import type { ApiConfig } from '../../foundation/settings/model-api-config.ts'
import type { ContextAudit } from '../context/completion-fold.ts'
import type { GoalTurnVerdict } from '../goals/session-goal.ts'
import type { TurnReadiness } from '../review/turn-reviewer.ts'
import type { LoopPhase, LoopPhases, LoopResult, StartParams } from '../run/loop-runner.ts'
import type { SubagentReport } from '../subagents/subagent-relay.ts'

/** Where a run works: the first of these that is not empty, else the folder of its session. */
export interface RunPlace {
  sessionId?: string | null
  runWorkspaceRoot?: string | null
  workspaceRoot?: string | null
  workspacePath?: string | null
  startParams?: StartParams
}

export interface ChatTurnRequest extends RunPlace {
  /** Names the run in every phase message and in a stop. A token serves one run. */
  cancelToken?: string
  /** Without an address, the stored default endpoint serves. */
  apiConfig?: Partial<ApiConfig> | null
  model?: string
  modelRoute?: string
  contextTierId?: string
  taskTier?: string
  worktreePath?: string
  undoTurnId?: string | null
  /** The model takes images. */
  browserVision?: boolean
  contextAudit?: ContextAudit | null
  turnEndSynthesis?: boolean
  useStream?: boolean
}

export interface ChatTurnReply extends Omit<LoopResult, 'runId'> {
  runId?: string
  /** The run was stopped, or a newer one of its session took over. Nothing else of the reply says anything then. */
  aborted?: true
  readiness?: TurnReadiness | null
  goal?: GoalTurnVerdict | null
}

/** A page keeps a trace of its own, and the reply brings the run's trace and messages: no phase carries them too. */
export interface PagePhases extends Omit<LoopPhases, 'done' | 'synthesis_start' | 'synthesis_done'> {
  done: Omit<LoopPhases['done'], 'trace' | 'messages'>
  synthesis_start: Omit<LoopPhases['synthesis_start'], 'trace'>
  synthesis_done: Omit<LoopPhases['synthesis_done'], 'trace'>
}

/** One phase on its way to a page, which finds the turn by the token. Testing `phase` tells the type of `data`. */
export type LoopPhaseMessage = { [P in LoopPhase]: { cancelToken: string; phase: P; data: PagePhases[P] } }[LoopPhase]

export interface SubagentTraceMessage extends SubagentReport {
  /** Of the parent's run. */
  cancelToken: string
}

export interface ChatTurnCancel {
  cancelToken?: string
  /** The core's id of the run; all that is known of a run after a restart. */
  runId?: string | null
}

export interface SessionTitleMessage {
  sessionId: string
  title: string
}

/** One tool call that the user asks for again, outside any loop. */
export interface RetryToolRequest extends RunPlace {
  name: string
  args?: object
  model?: string
  contextTierId?: string
  runId?: string
  undoTurnId?: string | null
}
