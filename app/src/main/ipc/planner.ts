// Answers the page's channels about runs of the planner, their ledger and their checkpoints.

import {
  deleteCheckpoint,
  listCheckpoints,
  loadCheckpoint,
  saveCheckpoint,
} from '../../agent/planner/checkpoint-store.ts'
import { AgentRunCoordinator } from '../../agent/planner/coordinator.ts'
import type { PlannerMainBridgeDeps } from '../../agent/planner/main-bridge.ts'
import { createPlannerSegments } from '../../agent/planner/planner-segment.ts'
import type { Handlers } from '../../bridge/channel.ts'
import type { PLANNER_CHANNELS } from '../../bridge/channels/planner.ts'
import { zolvarHome } from '../../foundation/home/agent-home.ts'
import type { Page } from '../../services/shell/shell.ts'
import { type AgentIpcDeps, pingCore } from './agent.ts'
import { replyOf } from './reply.ts'

/**
 * Joins two things to the channels: the planner, which carries out a request, and a coordinator,
 * which holds the runs with their tasks, messages and cancellation. Both work on the same
 * coordinator, so what the planner does in a run can be seen through the ledger channels.
 * Checkpoints bypass it and go to files under the home that `zolvarHome()` gives at each call.
 * Channels wrapped in `replyOf` turn a throw into an `ok: false` reply; in the others a throw
 * reaches the caller as a failed call.
 */
export function createPlannerHandlers(deps: AgentIpcDeps & PlannerMainBridgeDeps) {
  const { sessionRuns, coreBridge, createToolBridge } = deps
  // Made once for each call of createPlannerHandlers. A second call would begin with a separate
  // ledger, and a run id from the first would not be looked up there.
  const coordinator = new AgentRunCoordinator()
  // `coordinator` comes after the spread, so it wins over a field of that name in `deps`.
  // `sessionRuns` is the same object that `agent:planner-cancel` uses below, which is how a cancel
  // can find a run started here.
  const planner = createPlannerSegments({ ...deps, coordinator }, sessionRuns)

  return {
    'agent:planner-ping': () => pingCore(coreBridge, 'planner.ping'),
    'agent:planner-run': (page, request) =>
      planner.run(request, {
        toolBridge: createToolBridge(page),
        // Phases travel on a channel of their own to the page that made the request, while the
        // result of `planner.run` is the reply to the request itself.
        onPhase: (message) => page.send('agent:planner-phase', message),
        gone: page.gone,
      }),
    'agent:planner-cancel': (_page, request) => sessionRuns.cancel(request),

    'agent:run-start': (_page, meta) => ({ ok: true, ...coordinator.startRun(meta) }),
    'agent:run-cancel': (_page, { runId, reason }) => coordinator.cancelRun(runId, reason),
    'agent:run-end': (_page, { runId }) => coordinator.endRun(runId),
    'agent:is-cancelled': (_page, { runId }) => ({ cancelled: coordinator.isRunCancelled(runId) }),
    'agent:trace': (_page, { runId }) => coordinator.getTrace(runId),
    'agent:task-enqueue': (_page, { runId, task }) => replyOf(() => coordinator.enqueueTask(runId, task)),
    'agent:task-running': (_page, { runId, taskId }) => replyOf(() => coordinator.markTaskRunning(runId, taskId)),
    'agent:task-complete': (_page, { runId, taskId, result }) =>
      replyOf(() => coordinator.completeTask(runId, taskId, result)),
    'agent:task-fail': (_page, { runId, taskId, error, cancel }) =>
      replyOf(() => coordinator.failTask(runId, taskId, error, { cancel })),
    'agent:message-post': (_page, { runId, message }) =>
      replyOf(() => ({ message: coordinator.postMessage(runId, message) })),
    'agent:messages-for-role': (_page, { runId, roleId }) => ({
      ok: true,
      messages: coordinator.getMessagesForRole(runId, roleId),
    }),
    'agent:messages-for-role-since': (_page, { runId, roleId, since }) => ({
      ok: true,
      ...coordinator.getMessagesForRoleSince(runId, roleId, since),
    }),

    'agent:checkpoint-save': (_page, { runId, data }) => replyOf(() => saveCheckpoint(zolvarHome(), runId, data)),
    'agent:checkpoint-load': (_page, { runId }) => loadCheckpoint(zolvarHome(), runId),
    'agent:checkpoint-delete': (_page, { runId }) => {
      // Not wrapped in `replyOf`, unlike the save: a throw here skips the reply below and fails
      // the call.
      deleteCheckpoint(zolvarHome(), runId)
      return { ok: true }
    },
    'agent:checkpoint-list': (_page, { limit, sessionId }) => ({
      ok: true,
      items: listCheckpoints(zolvarHome(), limit, sessionId),
    }),
  } satisfies Handlers<typeof PLANNER_CHANNELS, Page>
}
