// Runs the agent service's tasks in this process, where there is no window to hand them to.
import { createPlanRunTrace } from '../agent/plans/plan-run-trace.ts'
import type { AgentServiceTask } from '../agent/turn/agent-service-task.ts'
import { runMainTurn } from '../agent/turn/main-turn.ts'
import { fieldsOf, messageOf, stackOf } from '../foundation/base/unknown-value.ts'
import type { GatewayCaller } from '../gateway/methods.ts'
import type { AgentService } from './agent-service.ts'
import type { Services } from './services.ts'

/** Each report carries the whole trace, to every phone and to the peer that asked. */
const PROGRESS_FLUSH_MS = 120
const SUMMARY_CHARS = 400
/** Paths and other details stay in the log. */
const FAILED = '执行失败，请查看服务端日志'

export interface LocalExecutorDeps extends Pick<Services, 'gateway' | 'turnContext'> {
  agentService: Pick<AgentService, 'acceptTask' | 'progressTask' | 'completeTask'>
  /** For a session that has none. */
  workspacePath: string
  model?: string
  route?: string
  log(line: string): void
}

async function resolveSessionWorkspace(gateway: GatewayCaller, sessionId: string, fallback: string) {
  const row = await gateway.invokeRpc('memory.session_get', { sessionId }).catch(() => null)
  return row?.workspacePath || fallback
}

export function createLocalExecutor(deps: LocalExecutorDeps) {
  const { agentService, gateway, model, route, log } = deps
  const active = new Map<string, { stop: AbortController; ended: Promise<void> }>()

  async function runTask({ requestId, sessionId, text }: AgentServiceTask, signal: AbortSignal) {
    const task = { requestId, sessionId }
    agentService.acceptTask(task)
    let timer: NodeJS.Timeout | undefined
    const live = createPlanRunTrace({ phaseLabel: '执行任务', onUpdate: () => (timer ??= scheduleFlush()) })
    const scheduleFlush = () => setTimeout(flush, PROGRESS_FLUSH_MS).unref()
    function flush(streamContent = live.getStreamContent()) {
      clearTimeout(timer)
      timer = undefined
      agentService.progressTask({ ...task, trace: live.snapshot(), streamContent })
    }

    try {
      const { aborted, stopReason, content, trace, runId } = await runMainTurn({
        ...deps.turnContext(),
        sessionId,
        workspacePath: await resolveSessionWorkspace(gateway, sessionId, deps.workspacePath),
        userText: text,
        turnGroup: requestId,
        runSource: 'headless',
        model,
        route,
        signal,
        onPhase: live.handlePhase,
      })
      flush(aborted ? undefined : content) // a peer is sent this text, which a last round without words has not streamed
      const summary = content.slice(0, SUMMARY_CHARS)
      const status = aborted ? 'stopped' : stopReason ? 'awaiting_user' : 'completed'
      agentService.completeTask({ ...task, status, summary, trace, runId })
    } catch (error) {
      clearTimeout(timer)
      const { userSafe } = fieldsOf(error)
      if (!userSafe) log(`headless 回合失败：${stackOf(error)}`)
      const reason = userSafe ? messageOf(error) : FAILED
      agentService.completeTask({ ...task, status: 'failed', error: reason, trace: live.snapshot() })
    }
  }

  return {
    /** Returns at once; the rest is reported to the agent service. */
    executor(task: AgentServiceTask) {
      const stop = new AbortController()
      const ended = runTask(task, stop.signal)
        .catch((error) => log(`headless 回合异常：${stackOf(error)}`))
        .finally(() => active.delete(task.requestId))
      active.set(task.requestId, { stop, ended })
    },
    canceller: ({ requestId }: { requestId: string }) => active.get(requestId)?.stop.abort(),
    /** Settles when each task has noted its end in its session. */
    async abortAll() {
      const tasks = [...active.values()]
      active.clear()
      for (const { stop } of tasks) stop.abort()
      await Promise.all(tasks.map(({ ended }) => ended))
    },
  }
}
