// The agent loops inside a planner run: the survey, its researchers and the workers. Each has its card, and none is
// continued when it reaches its limit.

import type { CoreToolSchema } from '../../foundation/core-client/core-protocol.ts'
import type { AgentType, WorkerLoopSpec } from '../../foundation/core-client/planner-protocol.ts'
import { abortRun, clearRunAbortController } from '../../foundation/core-client/run-cancel.ts'
import { normalizeAgentToolName } from '../catalog/tool-names.ts'
import {
  buildBuildTools,
  buildExploreTools,
  buildShellTools,
  COORDINATOR_ONLY_TOOL_NAMES,
} from '../catalog/tool-sets.ts'
import { SUBAGENT_STATUS_TOOL, SUBAGENT_TOOL } from '../catalog/tools/subagent-tools.ts'
import { type LoopResult, runAgentLoop } from '../run/loop-runner.ts'
import type { ToolExecutor } from '../run/tool-batch.ts'
import type { CardMeta } from '../subagents/isolated-card.ts'
import { runWithLiveCard } from '../subagents/live-loop-trace.ts'
import { createSubagentRunner } from '../subagents/subagent-runner.ts'
import { deny } from '../tool-calls/worker-write-scope.ts'
import { toolsFor } from '../turn/loop-options.ts'
import { FAN_OUT_TOOL_NAME } from '../turn/turn-delivery.ts'
import type { PlannerRun } from './planner-run.ts'
import type { PlannerRunRequest } from './planner-turn.ts'

export interface InnerLoop extends WorkerLoopSpec {
  tools: CoreToolSchema[]
  worktreePath?: string
  /** Of a loop that only reads: the tool gate refuses all others. */
  allowedToolNames?: string[]
  /** Of a loop that may send out researchers. */
  coordinate?(executeOther: ToolExecutor): ToolExecutor
}

/** The session has one page and one screen: what a worker typed there would land in what another has opened. */
const ON_SCREEN_RE = /^(?:browser_|computer$)/

const TOOL_SETS = { explore: buildExploreTools, shell: buildShellTools, build: buildBuildTools }

/** Without `fan_out`: nobody would take over from a worker that called it and ended its turn. */
export function filterTools(
  request: PlannerRunRequest,
  agentType: AgentType,
): Pick<InnerLoop, 'tools' | 'allowedToolNames'> {
  const own = TOOL_SETS[agentType](request.tools).filter((tool) => tool.function.name !== FAN_OUT_TOOL_NAME)
  const tools = toolsFor({ tools: own, messages: [{ role: 'user', content: request.chatHistoryBlock ?? '' }] })
  return { tools, ...(agentType === 'explore' && { allowedToolNames: tools.map((tool) => tool.function.name) }) }
}

export async function runToolLoopFromSpec(run: PlannerRun, loop: InnerLoop, meta: CardMeta): Promise<LoopResult> {
  const { request, signal, toolCallsInFlight } = run
  const { worktreePath, allowedToolNames, coordinate, ...startParams } = loop
  const { workspacePath, taskTier } = request
  // The loop's own id: that of its card comes again in every run, and a stopped one would stop the next.
  let runId: string | undefined
  const endCommands = () => abortRun(runId)
  signal.addEventListener('abort', endCommands)

  const executeTool: ToolExecutor = (name, args) => {
    const meant = normalizeAgentToolName(name, args).name
    // A model can name a tool that it was not offered, and `worktree` would apply a copy to the workspace.
    if (COORDINATOR_ONLY_TOOL_NAMES.has(meant) || meant === FAN_OUT_TOOL_NAME)
      return deny(`工具 ${meant} 没有执行：它只属于协调者，执行器不能用。`)
    if (!allowedToolNames && ON_SCREEN_RE.test(meant)) {
      run.atScreen ??= meta
      if (run.atScreen !== meta)
        return deny(`没有执行：浏览器和屏幕只有一份，执行器 ${run.atScreen.worker} 正在用。先做别的，过后再试。`)
    }
    const undoTurnId = worktreePath ? undefined : request.undoTurnId
    const context = { ...run.toolContext, workspacePath, worktreePath, runId, taskTier, allowedToolNames, undoTurnId }
    const call = run.toolBridge.executeAgentTool(name, args, context).finally(() => toolCallsInFlight.delete(call))
    toolCallsInFlight.add(call)
    return call
  }

  return runWithLiveCard(meta, run.trace.upsertIsolatedTrace, (showPhase) =>
    runAgentLoop({
      ...run.loopOptions,
      runSource: 'planner',
      startParams: { model: run.model, ...startParams, workspaceRoot: worktreePath ?? workspacePath },
      delegateTool: coordinate?.(executeTool) ?? executeTool,
      onPhase(...event) {
        const [phase, data] = event
        if (phase === 'start') runId = data.runId
        if (phase === 'llm_response' && data.usage) run.addPlannerUsage(data.usage, data.model)
        showPhase(...event)
      },
    }).finally(() => {
      signal.removeEventListener('abort', endCommands)
      clearRunAbortController(runId)
      if (run.atScreen === meta) run.atScreen = null
    }),
  )
}

export function runExploreLoop(run: PlannerRun, loopStart: WorkerLoopSpec): Promise<LoopResult> {
  const { request, limits, signal, namer } = run
  const { coordinate } = createSubagentRunner({
    runChildLoop: (child, meta) => runToolLoopFromSpec(run, child, meta),
    allTools: request.tools,
    limits,
    signal,
    namer,
  })
  const { tools, allowedToolNames } = filterTools(request, 'explore')
  const loop = { ...loopStart, tools: [...tools, SUBAGENT_TOOL, SUBAGENT_STATUS_TOOL], allowedToolNames, coordinate }
  return runToolLoopFromSpec(run, loop, { ...namer.next('plan'), worker: 'explore', label: '', parallel: false })
}
