// Turns of the agent: their prompt, their run and its phases, and the tasks that reach the window from outside.
import type { CompactionTelemetrySummary } from '../../agent/context/compaction-telemetry.ts'
import type { SystemPromptPrepSnapshot } from '../../agent/context/prep-snapshot.ts'
import type { prepSystemPrompt } from '../../agent/context/system-prompt-prep.ts'
import type { SessionHandoff } from '../../agent/sessions/session-handoff.ts'
import type { IndexInjectionSummary, ToolTelemetrySummary } from '../../agent/tool-calls/tool-telemetry.ts'
import type {
  AgentServiceTask,
  AgentServiceTaskCancel,
  AgentServiceTaskCompletion,
  AgentServiceTaskProgress,
  AgentServiceTaskRejection,
  AgentServiceTaskReport,
} from '../../agent/turn/agent-service-task.ts'
import type {
  ChatTurnCancel,
  ChatTurnReply,
  ChatTurnRequest,
  RetryToolRequest,
  SessionTitleMessage,
  SubagentTraceMessage,
} from '../../agent/turn/chat-turn.ts'
import type { WirePhaseMessage } from '../../agent/turn/phase-wire.ts'
import type { PageTurnEnd, PageTurnRequest } from '../../agent/turn/session-turns.ts'
import type { AgentRunEvent } from '../../foundation/messages/run-events.ts'
import { DESKTOP_ONLY, push, request, send, shaped } from '../channel.ts'

type PreparedSystemPrompt = Awaited<ReturnType<typeof prepSystemPrompt>>

export interface ToolUsageSummary extends ToolTelemetrySummary {
  /** Null when the core can't tell, which is not the same as none. */
  indexInjections: IndexInjectionSummary | null
}

export const AGENT_CHANNELS = {
  agentRustLoopPing: request<void, { ok: boolean; error?: string }>()('agent:rust-loop-ping', DESKTOP_ONLY),
  agentPrepSystemPrompt: request<SystemPromptPrepSnapshot, PreparedSystemPrompt>()('agent:prep-system-prompt', {
    web: { call: 'desktop.prep_system_prompt', as: 'snapshot' },
  }),
  /** The bridge turns the reply of a stopped run into an `AbortError`. */
  agentRustLoopRun: request<ChatTurnRequest, ChatTurnReply>()('agent:rust-loop-run', {
    web: { call: 'desktop.loop_run', as: 'payload' },
  }),
  agentRustLoopCancel: request<ChatTurnCancel, { ok: true }>()('agent:rust-loop-cancel', {
    web: { call: 'desktop.loop_cancel' },
  }),
  onAgentRustLoopPhase: push<WirePhaseMessage>()('agent:rust-loop-phase', { web: 'phase' }),
  onAgentSubagentTrace: push<SubagentTraceMessage>()('agent:subagent-trace', { web: { event: 'subagent-trace' } }),
  onAgentSessionTitle: push<SessionTitleMessage>()('agent:session-title', { web: { event: 'session-title' } }),
  /** False when another turn has the session, and the message waits in the composer's queue. */
  agentBeginTurn: request<PageTurnRequest, boolean>()('agent:begin-turn', { web: { call: 'desktop.begin_turn' } }),
  agentEndTurn: request<PageTurnEnd, boolean>()('agent:end-turn', { web: { call: 'desktop.end_turn' } }),
  /** A turn that no page drives, such as that of a chat channel. */
  onBackgroundTurn: push<AgentRunEvent>()('agent:background-turn', DESKTOP_ONLY),
  agentStopBackgroundTurn: request<{ sessionId: string }, boolean>()('agent:stop-background-turn', DESKTOP_ONLY),
  agentRetryTool: request<RetryToolRequest, unknown>()('agent:retry-tool', DESKTOP_ONLY),
  sessionHandoffGenerate: request<{ sessionId: string }, SessionHandoff>()('session:handoff-generate', DESKTOP_ONLY),

  agentToolTelemetrySummary: request<void, ToolUsageSummary>()('agent:tool-telemetry-summary', DESKTOP_ONLY),
  /** Without a session: of all sessions. */
  agentCompactionTelemetrySummary: shaped(
    request<{ sessionId: string }, CompactionTelemetrySummary>()('agent:compaction-telemetry-summary', DESKTOP_ONLY),
    (sessionId?: string | null) => ({ sessionId: sessionId ?? '' }),
  ),

  onAgentServiceSubmitTask: push<AgentServiceTask>()('agent-service:submit-task', DESKTOP_ONLY),
  onAgentServiceCancelTask: push<AgentServiceTaskCancel>()('agent-service:cancel-task', DESKTOP_ONLY),
  agentServiceTaskAccepted: send<AgentServiceTaskReport>()('agent-service:task-accepted', DESKTOP_ONLY),
  agentServiceTaskRejected: send<AgentServiceTaskRejection>()('agent-service:task-rejected', DESKTOP_ONLY),
  agentServiceTaskProgress: send<AgentServiceTaskProgress>()('agent-service:task-progress', DESKTOP_ONLY),
  agentServiceTaskCompleted: send<AgentServiceTaskCompletion>()('agent-service:task-completed', DESKTOP_ONLY),
}
