// The ledger of this process's planner runs: their tasks, role messages and events. It records facts and decides nothing;
// not even a task that has timed out is stopped.
import { codedError } from '../../foundation/base/coded-error.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { LONGEST_TIMER_MS } from '../../foundation/base/with-timeout.ts'
import {
  type CoordinatorMessage,
  type CoordinatorTask,
  createMessage,
  type MessageInput,
  messagesForRole,
  newId,
  normalizeTask,
  type TaskSpec,
} from './coordinator-records.ts'

/**
 * The shortest wait before a timeout, also for a task whose deadline has already passed when it
 * starts.
 */
const MIN_TIMER_MS = 1000

export interface RunMeta {
  /** Of a run that is resumed. */
  runId?: string
  userText?: string
}

export interface CoordinatorEvent {
  id: string
  type: string
  detail: object
  at: number
}

/**
 * `timers` is keyed by task id and has an entry only while a started task awaits its outcome.
 * `pendingArbitration` has room for one task: a later escalation replaces an earlier one.
 */
interface CoordinatorRun {
  runId: string
  status: 'running' | 'cancelled' | 'completed'
  meta: RunMeta
  tasks: Map<string, CoordinatorTask>
  messages: CoordinatorMessage[]
  events: CoordinatorEvent[]
  timers: Map<string, NodeJS.Timeout>
  pendingArbitration: { taskId: string; reason: string } | null
  abortReason: string | null
  startedAt: number
  finishedAt: number | null
}

/**
 * Returned by `cancelRun` and `getTrace`, which accept an unknown run; methods that go through
 * `#run` throw instead.
 */
const NOT_FOUND = { ok: false, error: 'not_found' } as const

function logEvent(run: CoordinatorRun, type: string, detail: object = {}) {
  run.events.push({ id: newId('evt'), type, detail, at: Date.now() })
}

/**
 * The event repeats only the message's head. The payload is kept once, in `messages`, and the
 * shared id links the two.
 */
function post(run: CoordinatorRun, input: MessageInput): CoordinatorMessage {
  const message = createMessage(run.runId, input)
  const { id, type, fromRole, toRole, taskId } = message
  run.messages.push(message)
  logEvent(run, 'message', { id, type, fromRole, toRole, taskId })
  return message
}

/**
 * Without ids it clears every timer of the run; a Map lets entries be deleted while its keys are
 * walked. A task that never started has no timer, and `clearTimeout(undefined)` does nothing.
 */
function clearTimers({ timers }: CoordinatorRun, taskIds: Iterable<string> = timers.keys()) {
  for (const taskId of taskIds) {
    clearTimeout(timers.get(taskId))
    timers.delete(taskId)
  }
}

/**
 * The timer goes first, so a task that has its outcome cannot time out afterwards.
 */
function finishTask(run: CoordinatorRun, task: CoordinatorTask, outcome: Partial<CoordinatorTask>) {
  clearTimers(run, [task.taskId])
  Object.assign(task, outcome, { finishedAt: Date.now() })
}

/** True when the task asks for arbitration. */
function applyExceptionPolicy(run: CoordinatorRun, task: CoordinatorTask, reason: string): boolean {
  const { taskId } = task
  // Here the status stays as the caller set it, "timeout" or "failed", and the run notes which
  // task waits for a decision.
  if (task.exceptionPolicy === 'escalate') {
    run.pendingArbitration = { taskId, reason }
    logEvent(run, 'arbitration_required', { taskId, reason })
    return true
  }
  // This overwrites "timeout" too: under the "fail" policy a timed-out task ends as "failed", and
  // only `lastError` and the `task_timeout` event still tell why.
  task.status = 'failed'
  logEvent(run, 'task_failed', { taskId, error: reason })
  return false
}

/**
 * The error message goes to the worker's role, not to the planner. The policy comes last because
 * it may replace the status set here.
 */
function onTaskTimeout(run: CoordinatorRun, task: CoordinatorTask) {
  const { taskId, roleId } = task
  finishTask(run, task, { status: 'timeout', lastError: '任务超时' })
  logEvent(run, 'task_timeout', { taskId, roleId })
  const payload = { error: 'timeout', message: '任务已超时' }
  post(run, { fromRole: 'coordinator', toRole: roleId, type: 'error', taskId, payload })
  applyExceptionPolicy(run, task, 'timeout')
}

function armTaskTimeout(run: CoordinatorRun, task: CoordinatorTask) {
  // A task marked running twice would otherwise keep its first timer, which the map could no
  // longer reach to clear.
  clearTimers(run, [task.taskId])
  // The nearest limit wins: with `timeoutMs` 900000 and a deadline 300000 ms away, the delay is
  // 300000. The cap is needed because Node fires a timer with too large a delay almost at once.
  const delay = Math.max(MIN_TIMER_MS, Math.min(task.timeoutMs, task.deadlineAt - Date.now(), LONGEST_TIMER_MS))
  // `unref` lets the process exit while a task is still being timed.
  run.timers.set(task.taskId, setTimeout(onTaskTimeout, delay, run, task).unref())
}

/**
 * The usual order is `startRun`, `enqueueTask`, `markTaskRunning`, then `completeTask` or
 * `failTask`, and `endRun`. A run stays in the map after its end, so its trace can still be read.
 */
export class AgentRunCoordinator {
  readonly #runs = new Map<string, CoordinatorRun>()

  #run(runId: string): CoordinatorRun {
    const run = this.#runs.get(runId)
    if (!run) throw codedError('RUN_NOT_FOUND', `Agent 运行不存在: ${runId}`)
    return run
  }

  #task(runId: string, taskId: string) {
    const run = this.#run(runId)
    const task = run.tasks.get(taskId)
    if (!task) throw codedError('TASK_NOT_FOUND', `任务不存在: ${taskId}`)
    return { run, task, roleId: task.roleId }
  }

  startRun(meta: RunMeta) {
    const runId = meta.runId || newId('run')
    const replaced = this.#runs.get(runId)
    // Old timers hold the replaced run itself and would go on writing to a ledger that no one can
    // look up. Its tasks and messages are not carried over.
    if (replaced) clearTimers(replaced)
    const run: CoordinatorRun = {
      runId,
      status: 'running',
      meta: { ...meta },
      tasks: new Map(),
      messages: [],
      events: [],
      timers: new Map(),
      pendingArbitration: null,
      abortReason: null,
      startedAt: Date.now(),
      finishedAt: null,
    }
    this.#runs.set(runId, run)
    logEvent(run, 'run_start', meta)
    return { runId, status: run.status }
  }

  /** The task gets another id when the run has one of its id already. */
  enqueueTask(runId: string, spec: TaskSpec) {
    const run = this.#run(runId)
    if (run.status === 'cancelled') throw codedError('RUN_CANCELLED', '运行已取消')
    const task = normalizeTask(spec)
    if (run.tasks.has(task.taskId)) task.taskId = newId('task')
    // Read only after the id may have changed, so that the map, the event and the assignment all
    // name the same task.
    const { taskId, roleId, title, instruction, expectedOutput, deadlineAt, priority, worktreePath } = task
    run.tasks.set(taskId, task)
    logEvent(run, 'task_enqueue', { taskId, roleId, priority, deadlineAt })
    const payload = { title, instruction, expectedOutput, deadlineAt, priority, worktreePath }
    post(run, { fromRole: 'planner', toRole: roleId, type: 'task_assign', taskId, payload })
    return { task }
  }

  /**
   * Timing begins here: a task still in the queue never times out, even when its deadline passes.
   */
  markTaskRunning(runId: string, taskId: string) {
    const { run, task, roleId } = this.#task(runId, taskId)
    Object.assign(task, { status: 'running', startedAt: Date.now() })
    armTaskTimeout(run, task)
    logEvent(run, 'task_running', { taskId, roleId })
    return { task }
  }

  /**
   * The earlier status is not looked at, so a result that arrives after a timeout still turns the
   * task to "completed".
   */
  completeTask(runId: string, taskId: string, result: unknown) {
    const { run, task, roleId } = this.#task(runId, taskId)
    finishTask(run, task, { status: 'completed', result })
    logEvent(run, 'task_complete', { taskId, roleId })
    post(run, { fromRole: roleId, toRole: 'planner', type: 'task_result', taskId, payload: { ok: true, result } })
    return { task }
  }

  failTask(runId: string, taskId: string, cause: unknown, { cancel = false } = {}) {
    const { run, task, roleId } = this.#task(runId, taskId)
    // An empty cause, such as null or '', is recorded as "unknown", so `lastError` always has text
    // after a failure.
    const error = (cause ? messageOf(cause) : '') || 'unknown'
    finishTask(run, task, { status: cancel ? 'cancelled' : 'failed', lastError: error })
    logEvent(run, 'task_error', { taskId, error, cancel })
    post(run, { fromRole: roleId, toRole: 'planner', type: 'error', taskId, payload: { ok: false, error } })
    // A cancelled task skips the exception policy, which would otherwise mark it "failed" or ask
    // for arbitration.
    if (cancel) return { task, retry: false }
    return applyExceptionPolicy(run, task, error) ? { task, needsArbitration: true } : { task }
  }

  postMessage(runId: string, input: MessageInput) {
    return post(this.#run(runId), input)
  }

  getMessagesForRole(runId: string, roleId: string) {
    return messagesForRole(this.#run(runId).messages, roleId)
  }

  /**
   * For polling: hand `lastAt` back as the next `since`. With messages at 100 and 200, `since` 100
   * gives the second and `lastAt` 200; when nothing is new, `since` comes back unchanged.
   */
  getMessagesForRoleSince(runId: string, roleId: string, since = 0) {
    const messages = this.getMessagesForRole(runId, roleId).filter(({ createdAt }) => createdAt > since)
    return { messages, lastAt: messages.at(-1)?.createdAt ?? since }
  }

  cancelRun(runId: string, reason = '用户取消') {
    const run = this.#runs.get(runId)
    if (!run) return NOT_FOUND
    Object.assign(run, { status: 'cancelled', abortReason: reason, finishedAt: Date.now() })
    // Tasks that already have an outcome keep it; only queued and running ones become cancelled.
    for (const task of run.tasks.values())
      if (task.status === 'queued' || task.status === 'running') finishTask(run, task, { status: 'cancelled' })
    // No `toRole` is given, so the default "*" brings the cancellation to every role.
    post(run, { fromRole: 'coordinator', type: 'cancel', payload: { reason } })
    logEvent(run, 'run_cancel', { reason })
    return { ok: true as const }
  }

  endRun(runId: string) {
    const run = this.#runs.get(runId)
    if (!run) return { ok: false }
    clearTimers(run)
    // A cancelled run stays cancelled when it is ended afterwards, so `isRunCancelled` keeps its
    // answer.
    if (run.status === 'running') run.status = 'completed'
    run.finishedAt = Date.now()
    logEvent(run, 'run_end')
    return { ok: true }
  }

  /** Also for a run that is not known, so that whoever polls comes to an end. */
  isRunCancelled(runId: string) {
    return (this.#runs.get(runId)?.status ?? 'cancelled') === 'cancelled'
  }

  getTrace(runId: string) {
    const run = this.#runs.get(runId)
    if (!run) return NOT_FOUND
    const { status, meta, tasks, messages, events, pendingArbitration, abortReason } = run
    // Only the `tasks` array is new. The task objects, `messages`, `events` and `meta` are the
    // ledger's own: they go on changing with the run, and a caller must not alter them.
    return {
      ok: true as const,
      runId,
      status,
      meta,
      tasks: [...tasks.values()],
      messages,
      events,
      pendingArbitration,
      abortReason,
    }
  }
}
