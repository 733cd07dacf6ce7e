// Answers the page's channels about turns of the agent.

import { summarizeCompactionTelemetry } from '../../agent/context/compaction-telemetry.ts'
import type { McpServerEntry } from '../../agent/context/service-blocks.ts'
import { buildPrepSystemPromptDeps } from '../../agent/context/system-prompt-prep-main.ts'
import { generateSessionHandoff } from '../../agent/sessions/session-handoff.ts'
import type { MainToolBridge } from '../../agent/tool-calls/tool-bridge-main.ts'
import { describeIndexInjections, summarizeTelemetry } from '../../agent/tool-calls/tool-telemetry.ts'
import { type ChatSegmentDeps, createChatSegments } from '../../agent/turn/chat-segment.ts'
import { createPhaseShortener } from '../../agent/turn/phase-wire.ts'
import type { SessionRuns } from '../../agent/turn/session-runs.ts'
import { beginPageTurn, endPageTurn, stopSessionTurn } from '../../agent/turn/session-turns.ts'
import type { Handlers } from '../../bridge/channel.ts'
import type { AGENT_CHANNELS } from '../../bridge/channels/agent.ts'
import type { AgentService } from '../../entrances/agent-service.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { CoreBridge } from '../../foundation/core-client/core-bridge.ts'
import type { RequestingPage } from '../../foundation/llm/llm-ipc.ts'
import type { SharedMemoryService } from '../../services/memory-shared/shared-memory-service.ts'
import type { Page } from '../../services/shell/shell.ts'

const CORE_QUESTION_TIMEOUT_MS = 10_000

export interface AgentIpcDeps extends ChatSegmentDeps {
  agentService: AgentService
  sessionRuns: SessionRuns
  listMcpServers(): readonly McpServerEntry[]
  sharedMemory: SharedMemoryService
  createToolBridge(page: RequestingPage): Pick<MainToolBridge, 'executeAgentTool'>
}

export async function pingCore(core: CoreBridge | null, method: 'agent.ping' | 'planner.ping') {
  if (!core?.isReady()) return { ok: false, error: 'rust_core_unavailable' }
  return core.invoke(method, {}, CORE_QUESTION_TIMEOUT_MS).catch((error) => ({ ok: false, error: messageOf(error) }))
}

export function createAgentHandlers(deps: AgentIpcDeps) {
  const { userData, gateway, agentService, sessionRuns, listMcpServers, sharedMemory, coreBridge, createToolBridge } =
    deps
  const segments = createChatSegments(deps, sessionRuns)

  async function readIndexInjections(since: number | null) {
    if (!coreBridge?.isReady()) return null
    return coreBridge
      .invoke('memory.request_snapshot_index_audit', { since: since ?? undefined }, CORE_QUESTION_TIMEOUT_MS)
      .then(describeIndexInjections, () => null)
  }

  return {
    'agent:rust-loop-ping': () => pingCore(coreBridge, 'agent.ping'),

    'agent:prep-system-prompt': (_page, snapshot) => {
      const { prepSystemPrompt, deps } = buildPrepSystemPromptDeps({
        gateway,
        userData,
        snapshot,
        listMcpServers,
        sharedMemory,
      })
      return prepSystemPrompt(snapshot, deps)
    },

    'agent:rust-loop-run': (page, request) => {
      const shorten = createPhaseShortener()
      return segments.run(request, {
        toolBridge: createToolBridge(page),
        onPhase: (message) => page.send('agent:rust-loop-phase', shorten(message)),
        onTitle: (message) => page.send('agent:session-title', message),
        onSubagentTrace: (message) => page.send('agent:subagent-trace', message),
        gone: page.gone,
      })
    },
    'agent:rust-loop-cancel': (_page, request) => sessionRuns.cancel(request),
    'agent:begin-turn'(page, request) {
      const { sessionId, taskId: requestId = '' } = request
      const cancel = { requestId, sessionId, reason: '手机端停止' }
      return beginPageTurn(request, page.gone, () => page.send('agent-service:cancel-task', cancel))
    },
    'agent:end-turn': (_page, request) => endPageTurn(request),
    'agent:stop-background-turn': (_page, { sessionId }) => stopSessionTurn(sessionId),
    'agent:retry-tool': (page, request) => segments.retryTool(request, createToolBridge(page)),
    'session:handoff-generate': (_page, request) => generateSessionHandoff({ userData, gateway }, request),

    'agent:tool-telemetry-summary': async () => {
      const summary = summarizeTelemetry(userData)
      return { ...summary, indexInjections: await readIndexInjections(summary.indexUsage.since) }
    },
    'agent:compaction-telemetry-summary': (_page, { sessionId }) =>
      summarizeCompactionTelemetry(userData, undefined, sessionId),

    'agent-service:task-accepted': (_page, report) => agentService.acceptTask(report),
    'agent-service:task-rejected': (_page, report) => agentService.rejectTask(report),
    'agent-service:task-progress': (page, report) => agentService.progressTask(report, page.gone),
    'agent-service:task-completed': (_page, report) => agentService.completeTask(report),
  } satisfies Handlers<typeof AGENT_CHANNELS, Page>
}
