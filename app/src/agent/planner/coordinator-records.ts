// The tasks and role messages that the run coordinator keeps, made whole from what a caller gives.
import { clampNumber } from '../../foundation/base/clamp.ts'
import { randomSuffix } from '../../foundation/base/random-suffix.ts'
import { trimmed } from '../../foundation/base/unknown-value.ts'
import { AGENT_TYPES, type AgentType } from '../../foundation/core-client/planner-protocol.ts'

/**
 * Fifteen minutes, for a task whose spec names no timeout.
 */
const DEFAULT_TIMEOUT_MS = 900_000
const MIN_TIMEOUT_MS = 5000
const DEFAULT_PRIORITY = 5
/**
 * Tested on the trimmed, upper-cased id: "C", "C-BN2" and "W12" pass, while "G", "W" and "CC" do
 * not.
 */
const WORKER_ID_RE = /^(?:[A-F](?:-BN\d+)?|W\d+)$/

/**
 * The time in base 36 comes first; the random suffix keeps apart ids made within one millisecond.
 */
export const newId = (prefix: 'run' | 'task' | 'msg' | 'evt') =>
  `${prefix}-${Date.now().toString(36)}-${randomSuffix()}`

export interface TaskSpec {
  taskId?: string
  roleId?: string
  worker?: string
  agentType?: string
  title?: string
  instruction?: string
  expectedOutput?: string
  timeoutMs?: number
  deadlineAt?: number
  /** From 1 to 10. Recorded only: nothing orders tasks by it. */
  priority?: number
  exceptionPolicy?: 'fail' | 'escalate'
  worktreePath?: string | null
  worktreeBranch?: string | null
}

/**
 * `Required` takes away undefined, so null is the one mark for "no worktree". The ledger changes
 * these objects in place as the task moves on.
 */
export interface CoordinatorTask extends Required<TaskSpec> {
  agentType: AgentType
  status: 'queued' | 'running' | 'completed' | 'failed' | 'cancelled' | 'timeout'
  createdAt: number
  startedAt: number | null
  finishedAt: number | null
  lastError: string | null
  result: unknown
}

/**
 * Whatever does not fit the pattern lands on worker A: " b-bn2 " becomes "B-BN2", but "G" or a
 * missing id becomes "A".
 */
function normalizeWorkerId(given: string | undefined): string {
  const id = trimmed(given).toUpperCase()
  return WORKER_ID_RE.test(id) ? id : 'A'
}

/**
 * `roleId` and `worker` fill in for each other only when one is empty. With just worker "c", both
 * become "C"; with roleId "x" and worker "c", the role is "A" and the worker "C".
 */
export function normalizeTask(spec: TaskSpec): CoordinatorTask {
  const roleId = normalizeWorkerId(spec.roleId || spec.worker)
  const timeoutMs = clampNumber(spec.timeoutMs, MIN_TIMEOUT_MS, Infinity, DEFAULT_TIMEOUT_MS)
  // The deadline runs from this moment, not from the task's start, so time spent in the queue uses
  // it up. A given `deadlineAt` of 0 counts as none.
  return {
    taskId: spec.taskId || newId('task'),
    roleId,
    worker: normalizeWorkerId(spec.worker || roleId),
    agentType: AGENT_TYPES.find((type) => type === trimmed(spec.agentType).toLowerCase()) ?? 'build',
    title: trimmed(spec.title) || roleId,
    instruction: trimmed(spec.instruction),
    expectedOutput: trimmed(spec.expectedOutput) || '完成子任务并返回可验收的结果摘要',
    timeoutMs,
    deadlineAt: spec.deadlineAt || Date.now() + timeoutMs,
    priority: clampNumber(spec.priority, 1, 10, DEFAULT_PRIORITY),
    exceptionPolicy: spec.exceptionPolicy ?? 'fail',
    worktreePath: spec.worktreePath ?? null,
    worktreeBranch: spec.worktreeBranch ?? null,
    status: 'queued',
    createdAt: Date.now(),
    startedAt: null,
    finishedAt: null,
    lastError: null,
    result: null,
  }
}

export type MsgType = 'task_assign' | 'task_result' | 'review' | 'clarify' | 'error' | 'cancel' | 'heartbeat' | 'plan'

export interface MessageInput {
  id?: string
  taskId?: string | null
  /** A worker's id, "planner", "coordinator" or "system". */
  fromRole?: string
  /** Also "*", for all. */
  toRole?: string
  type?: MsgType
  payload?: object
  createdAt?: number
}

export interface CoordinatorMessage extends Required<MessageInput> {
  runId: string
  traceId: string
}

/**
 * The defaults replace only undefined, so an explicit null `taskId` stays null. `createdAt`
 * differs: 0 also becomes the present time.
 */
export function createMessage(runId: string, input: MessageInput): CoordinatorMessage {
  const {
    id = newId('msg'),
    taskId = null,
    fromRole = 'system',
    toRole = '*',
    type = 'task_assign',
    payload = {},
  } = input
  return {
    id,
    runId,
    taskId,
    traceId: runId,
    fromRole,
    toRole,
    type,
    payload,
    createdAt: input.createdAt || Date.now(),
  }
}

/**
 * `filter` makes a new array, so sorting leaves the run's own log in posting order. The sort is
 * stable: messages of the same millisecond keep that order. `roleId` must match exactly, so "b"
 * does not find what was sent to "B".
 */
export function messagesForRole(messages: readonly CoordinatorMessage[], roleId: string): CoordinatorMessage[] {
  return messages.filter(({ toRole }) => toRole === '*' || toRole === roleId).sort((a, b) => a.createdAt - b.createdAt)
}
