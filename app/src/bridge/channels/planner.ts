// Runs of the planner: their start and phases, the ledger of their tasks, and their checkpoints.
import type { CheckpointListItem, LoadedCheckpoint } from '../../agent/planner/checkpoint-store.ts'
import type { AgentRunCoordinator, RunMeta } from '../../agent/planner/coordinator.ts'
import type {
  CoordinatorMessage,
  CoordinatorTask,
  MessageInput,
  TaskSpec,
} from '../../agent/planner/coordinator-records.ts'
import type { PlannerPhaseMessage, PlannerRunReply, PlannerRunRequest } from '../../agent/planner/planner-turn.ts'
import type { ChatTurnCancel } from '../../agent/turn/chat-turn.ts'
import { type IpcReply, push, request, shaped } from '../channel.ts'

type OfRun<Fields = object> = { runId: string } & Fields
type TaskReply = IpcReply<{ task: CoordinatorTask; retry?: boolean; needsArbitration?: boolean }>
type MessagesReply = { ok: true; messages: CoordinatorMessage[] }

const ofRun = (runId: string) => ({ runId })

export const PLANNER_CHANNELS = {
  agentPlannerPing: request<void, { ok: boolean; error?: string }>()('agent:planner-ping'),
  /** The bridge turns the reply of a stopped run into an `AbortError`. */
  agentPlannerRun: request<PlannerRunRequest, PlannerRunReply>()('agent:planner-run'),
  agentPlannerCancel: request<ChatTurnCancel, { ok: true }>()('agent:planner-cancel'),
  onAgentPlannerPhase: push<PlannerPhaseMessage>()('agent:planner-phase'),

  agentRunStart: request<RunMeta, { ok: true; runId: string; status: string }>()('agent:run-start'),
  agentRunCancel: shaped(
    request<OfRun<{ reason?: string }>, IpcReply>()('agent:run-cancel'),
    (runId: string, reason?: string) => ({ runId, reason }),
  ),
  agentRunEnd: shaped(request<OfRun, { ok: boolean }>()('agent:run-end'), ofRun),
  agentIsCancelled: shaped(request<OfRun, { cancelled: boolean }>()('agent:is-cancelled'), ofRun),
  agentTrace: shaped(request<OfRun, ReturnType<AgentRunCoordinator['getTrace']>>()('agent:trace'), ofRun),
  agentTaskEnqueue: shaped(
    request<OfRun<{ task: TaskSpec }>, TaskReply>()('agent:task-enqueue'),
    (runId: string, task: TaskSpec) => ({ runId, task }),
  ),
  agentTaskRunning: shaped(
    request<OfRun<{ taskId: string }>, TaskReply>()('agent:task-running'),
    (runId: string, taskId: string) => ({ runId, taskId }),
  ),
  agentTaskComplete: shaped(
    request<OfRun<{ taskId: string; result: unknown }>, TaskReply>()('agent:task-complete'),
    (runId: string, taskId: string, result: unknown) => ({ runId, taskId, result }),
  ),
  agentTaskFail: shaped(
    request<OfRun<{ taskId: string; error: string; cancel?: boolean }>, TaskReply>()('agent:task-fail'),
    (runId: string, taskId: string, error: string, cancel?: boolean) => ({ runId, taskId, error, cancel }),
  ),
  agentMessagePost: shaped(
    request<OfRun<{ message: MessageInput }>, IpcReply<{ message: CoordinatorMessage }>>()('agent:message-post'),
    (runId: string, message: MessageInput) => ({ runId, message }),
  ),
  agentMessagesForRole: shaped(
    request<OfRun<{ roleId: string }>, MessagesReply>()('agent:messages-for-role'),
    (runId: string, roleId: string) => ({ runId, roleId }),
  ),
  agentMessagesForRoleSince: shaped(
    request<OfRun<{ roleId: string; since?: number }>, MessagesReply & { lastAt: number }>()(
      'agent:messages-for-role-since',
    ),
    (runId: string, roleId: string, since?: number) => ({ runId, roleId, since }),
  ),

  agentCheckpointSave: shaped(
    request<OfRun<{ data: object }>, IpcReply<{ path: string }>>()('agent:checkpoint-save'),
    (runId: string, data: object) => ({ runId, data }),
  ),
  agentCheckpointLoad: shaped(request<OfRun, LoadedCheckpoint>()('agent:checkpoint-load'), ofRun),
  agentCheckpointDelete: shaped(request<OfRun, { ok: true }>()('agent:checkpoint-delete'), ofRun),
  agentCheckpointList: shaped(
    request<{ limit?: number; sessionId?: string }, { ok: true; items: CheckpointListItem[] }>()(
      'agent:checkpoint-list',
    ),
    (limit?: number, sessionId?: string) => ({ limit, sessionId }),
  ),
}
