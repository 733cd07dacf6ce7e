// All that the steps of one planner run share, from its request to its ledger, copies, trace and checkpoint.
import type { CoreBridge } from '../../foundation/core-client/core-bridge.ts'
import type { LlmUsage } from '../../foundation/core-client/core-protocol.ts'
import { zolvarHome } from '../../foundation/home/agent-home.ts'
import { addUsageStats, emptyUsageStats, extractUsageStats } from '../../foundation/llm/llm-usage-stats.ts'
import { type AgentLimits, getAgentLimits, resolveAgentLoopSpec } from '../../foundation/settings/agent-limits.ts'
import { loadModelSettings } from '../../foundation/settings/model-settings.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import type { CompactionAgent } from '../context/compaction-agent.ts'
import { type CardMeta, createSubagentNamer } from '../subagents/isolated-card.ts'
import type { MainToolBridge } from '../tool-calls/tool-bridge-main.ts'
import { buildTurnLoopOptions } from '../turn/loop-options.ts'
import { apiConfigOf } from '../turn/session-runs.ts'
import type { AgentRunCoordinator } from './coordinator.ts'
import type { PlannerMainBridge } from './main-bridge.ts'
import { createPlannerCheckpoint, loadPlannerProgress } from './planner-checkpoint.ts'
import { createPlannerTrace } from './planner-trace.ts'
import type { PlannerPhase, PlannerRunRequest } from './planner-turn.ts'

const RUN_NAME_CHARS = 500

/** 0 is off. */
const plannerBestOfNFromLimits = ({ plannerBestOfN }: AgentLimits) => (plannerBestOfN >= 2 ? plannerBestOfN : 0)

export interface PlannerRunDeps {
  userData: string
  gateway: GatewayCaller
  coreBridge: CoreBridge
  compactionAgent: CompactionAgent
  coordinator: AgentRunCoordinator
  /** Bound to the workspace of the run. */
  copies: PlannerMainBridge
  toolBridge: Pick<MainToolBridge, 'executeAgentTool'>
  log: { warn(line: string): void }
  signal: AbortSignal
  emit(phase: PlannerPhase): void
}

export type PlacedPlannerRequest = PlannerRunRequest & { workspacePath: string; contextTierId: string }

export type PlannerRun = ReturnType<typeof openPlannerRun>

/** A resumed run keeps its id, and with it its copies and their branches. */
export function openPlannerRun(deps: PlannerRunDeps, request: PlacedPlannerRequest) {
  const { userData, coordinator, emit } = deps
  const { workspacePath, contextTierId, modelRoute } = request
  const settings = loadModelSettings(userData)
  const apiConfig = apiConfigOf(request, settings)
  const place = { sessionId: request.sessionId || undefined, workspacePath, contextTierId, modelRoute }
  const { loopOptions, toolContext } = buildTurnLoopOptions({ ...deps, ...place, settings, apiConfig })
  const limits = getAgentLimits(userData, contextTierId)
  const warn = (line: string) => deps.log.warn(`[zolvar:planner] ${line}`)

  const resumed = loadPlannerProgress(zolvarHome(), request.resumeFromRunId, workspacePath)
  const { runId } = coordinator.startRun({
    ...(resumed && { runId: request.resumeFromRunId?.trim() }),
    userText: request.userText.slice(0, RUN_NAME_CHARS),
  })
  const checkpoint = createPlannerCheckpoint(zolvarHome(), runId, request, resumed, warn)
  let usage = emptyUsageStats()

  return {
    ...deps,
    request,
    runId,
    /** Known once the core has answered the start. */
    coreRunId: '',
    resumed,
    checkpoint,
    limits,
    loopOptions,
    toolContext,
    warn,
    model: apiConfig.model,
    loopSpec: resolveAgentLoopSpec(loopOptions.settings, userData, contextTierId),
    bestOfN: plannerBestOfNFromLimits(limits),
    namer: createSubagentNamer(),
    trace: createPlannerTrace(request, (trace) => emit({ phase: 'progress', data: { trace, plan: checkpoint.plan } })),
    /** A stop does not wait for them; whoever then removes a copy must. */
    toolCallsInFlight: new Set<Promise<unknown>>(),
    /** The worker that has begun to use the browser or the screen, until its subtask ends. */
    atScreen: null as CardMeta | null,
    getUsage: () => usage,
    addPlannerUsage(record: LlmUsage, model: string) {
      usage = addUsageStats(usage, extractUsageStats(record, model))
    },
  }
}
