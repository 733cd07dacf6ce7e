// What the host and the core say to each other while the host steps a planner run.
import type { TraceEntry } from '../messages/run-events.ts'
import type { ChatMessage } from './core-protocol.ts'

/** Decides the tools: reading only, commands as well, or everything. */
export const AGENT_TYPES = ['explore', 'shell', 'build'] as const
export type AgentType = (typeof AGENT_TYPES)[number]

export interface PlannerSubtask {
  id: string
  title: string
  /** Names the files that the subtask will change. */
  instruction: string
  expectedOutput: string
  /** A letter from A to F. The subtasks of one worker run in their order, in one copy of the repository. */
  worker: string
  agentType: AgentType
}

export interface Plan {
  planSummary: string
  todos: string[]
  subtasks: PlannerSubtask[]
  /** So many attempts has each worker that writes; 0 is one. */
  bestOfN: number
  /** By worker, once its attempts have been compared. */
  chosen: Record<string, ChosenAttempt>
}

export interface ChosenAttempt {
  /** The role whose copy holds it. The copies of the others are gone. */
  role: string
  /** Of the model; empty where it gave none. */
  reason: string
}

export interface PlannerWorkerJob {
  worker: string
  tasks: PlannerSubtask[]
  retryReason?: string
}

export interface PlannerWorkerResult {
  /** Of the subtask. */
  id: string
  worker: string
  /** These two are null when the job has failed. */
  subagentId: string | null
  output: string | null
  error: string | null
  /** The worker's copy held changes when the subtask was done. */
  hasChanges?: boolean
}

export interface PlanReview {
  accepted: boolean
  notes: string
}

/** What the workers have really changed. Empty where they have no copies to look at. */
export interface WorktreeContext {
  ok?: boolean
  changes?: { repoPath: string; kind: string; roleId: string; conflict?: boolean }[]
}

/** What a run needs to go on after it was cut off. */
export interface PlannerProgress {
  /** The request with which the run began: the one that resumes it only says "go on". */
  userText?: string
  /** That of the turn in which the run began. Taking that back ends the run. */
  undoTurnId?: string
  plan: Plan
  completedOutputs: PlannerWorkerResult[]
  exploreNotes: string
}

export interface PlannerStartParams {
  model: string
  sysContent: string
  userText: string
  chatHistoryBlock: string
  hasImages: boolean
  /** There the work is merged into the session's copy at the end; elsewhere the user reviews it first. */
  isOnHost: boolean
  hasExploreTools: boolean
  /** Files of the workspace that the workers' copies begin without, or with an older text. */
  uncommitted: string[]
  maxWorkerRetries: number
  bestOfN: number
  maxOutputTokens: number
  temperature: number
  maxToolCalls: number
  maxRounds: number
  /** With what its copies hold now, for a run that has only its review left. */
  resumeCheckpoint: (PlannerProgress & { worktreeCtx?: WorktreeContext }) | null
}

export interface WorkerLoopParams {
  runId: string
  worker: string
  taskId: string
  subagentId: string
  worktreePath?: string
  /** What the worker's earlier subtasks have found. */
  priorSummary: string
}

export interface WorkerLoopSpec {
  messages: ChatMessage[]
  model?: string
  maxToolCalls?: number
  maxRounds?: number
}

export type PlannerLlmBody = { model: string; messages: ChatMessage[]; temperature: number; max_tokens: number }

/** The one thing that the core needs next, or the end. */
export type PlannerNeed =
  | { phase: 'need_explore_loop'; loopStart: WorkerLoopSpec }
  | { phase: 'need_plan_llm'; llmBody: PlannerLlmBody }
  | { phase: 'need_workers' | 'need_retry_workers'; workerJobs: PlannerWorkerJob[] }
  | { phase: 'need_best_of_n_attempt'; workerJob: PlannerWorkerJob; worktreeRole: string }
  | { phase: 'need_best_of_n_pick_llm' | 'need_review_llm' | 'need_synthesize_llm'; llmBody: PlannerLlmBody }
  | {
      phase: 'done'
      content: string
      hitRoundLimit: boolean
      results: PlannerWorkerResult[]
      review: PlanReview | null
    }
  | { phase: 'cancelled'; message: string }

export type PlannerState = PlannerNeed & {
  runId: string
  /** The whole trace so far. */
  trace: TraceEntry[]
  plan?: Plan
}

/** Of a loop that has used up its rounds or tool calls. */
export interface LoopLimit {
  hitRoundLimit?: boolean
  partialContent?: string
}

export interface AttemptOutcome {
  /** A subtask that was not finished has none, or one with an error. */
  workerResults: PlannerWorkerResult[]
  worktreeCtx: WorktreeContext
  /** By role, of this attempt and of the first. */
  patches: Record<string, string>
}

/** What the host has done about a need. */
export type PlannerStep =
  | ({ step: 'explore_loop'; content: string } & LoopLimit)
  | ({ step: 'worker_batch'; workerResults: PlannerWorkerResult[]; worktreeCtx: WorktreeContext } & LoopLimit)
  | ({ step: 'best_of_n_attempt' } & AttemptOutcome)
  | { step: 'plan_llm' | 'best_of_n_pick_llm' | 'review_llm' | 'synthesize_llm'; content: string }

export const workersOf = ({ subtasks }: Pick<Plan, 'subtasks'>) => [...new Set(subtasks.map(({ worker }) => worker))]

/** The roles of a worker's attempts, each with a copy of its own. The first is the ordinary work. */
export const attemptRolesOf = (worker: string) => [worker, `${worker}-BN2`, `${worker}-BN3`]

export function splitRole(role: string) {
  const [worker = '', attempt = 1] = role.split('-BN')
  return { worker, attempt: Number(attempt) }
}

/** Whose copy holds the work of the worker that counts. */
export const roleOfWorker = ({ chosen }: Plan, worker: string) => chosen[worker]?.role ?? worker
