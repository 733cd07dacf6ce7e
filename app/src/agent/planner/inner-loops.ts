// The agent loops inside a planner run: the survey, its researchers and the workers. Each has its card, and none is
// continued when it reaches its limit.

import { isRecord } from '../../foundation/base/unknown-value.ts'
import type { CoreToolSchema } from '../../foundation/core-client/core-protocol.ts'
import type { AgentType, WorkerLoopSpec } from '../../foundation/core-client/planner-protocol.ts'
import { abortRun, clearRunAbortController } from '../../foundation/core-client/run-cancel.ts'
import { locateCopy } from '../../services/worktree/layout.ts'
import { factsOf } from '../catalog/groups.ts'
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
import { FAN_OUT_TOOL_NAME } from '../turn/turn-delivery.ts'
import type { PlannerRun } from './planner-run.ts'

export interface InnerLoop extends WorkerLoopSpec {
  tools: CoreToolSchema[]
  worktreePath?: string
  /** Of a loop that only reads: the tool gate refuses all others. */
  allowedToolNames?: string[]
  /** Of a loop that may send out researchers. */
  coordinate?(executeOther: ToolExecutor): ToolExecutor
}

/** The index is that of the main checkout. */
const INDEX_TOOLS: ReadonlySet<string> = new Set(['codebase_search', 'graph'])
const NAMED_FILES = 40
/** The session has one page and one screen: what a worker typed there would land in what another has opened. */
const ON_SCREEN_RE = /^(?:browser_|computer$)/
const LEFT_OUT_NOTE =
  'git 忽略这个文件，或者它在子模块里：它只留在你的副本里，用户得不到它。需要交付时，在报告里说明它没有交付，请用户自己建立，并写出内容（不要写密钥）。'

const TOOL_SETS = { explore: buildExploreTools, shell: buildShellTools, build: buildBuildTools }

/** Without `fan_out`: nobody would take over from a worker that called it and ended its turn. */
export function filterTools(
  allTools: CoreToolSchema[],
  agentType: AgentType,
): Pick<InnerLoop, 'tools' | 'allowedToolNames'> {
  const tools = TOOL_SETS[agentType](allTools).filter((tool) => tool.function.name !== FAN_OUT_TOOL_NAME)
  return { tools, ...(agentType === 'explore' && { allowedToolNames: tools.map((tool) => tool.function.name) }) }
}

/** A worker would else take the code of the main checkout for that of its copy. */
async function withFilesOfCopy({ copies, runId }: PlannerRun, worktreePath: string, answer: Promise<unknown>) {
  const result = await answer
  if (!isRecord(result) || result.error) return result
  const { changes = [] } = await copies.worktreePreviewRun(runId)
  const role = locateCopy(worktreePath)?.roleId
  const changed = changes.flatMap(({ repoPath, roleId }) => (roleId === role ? repoPath : []))
  if (!changed.length) return result
  const named = changed.slice(0, NAMED_FILES).join('、') + (changed.length > NAMED_FILES ? ' 等' : '')
  const copyNote = `以上来自主工作区的索引。你的副本里有 ${changed.length} 个文件与它不同，这些文件请用 grep / fs_read_file 读：${named}`
  return { ...result, copyNote }
}

/** The worker would else report as done what nobody gets. */
async function withFateOfFile({ copies }: PlannerRun, worktreePath: string, answer: Promise<unknown>) {
  const result = await answer
  if (!isRecord(result) || result.error || typeof result.path !== 'string') return result
  const isLost = await copies.worktreeLeavesOut(worktreePath, result.path).catch(() => false)
  return isLost ? { ...result, copyNote: LEFT_OUT_NOTE } : result
}

function withCopyNote(run: PlannerRun, worktreePath: string, tool: string, answer: Promise<unknown>) {
  if (INDEX_TOOLS.has(tool)) return withFilesOfCopy(run, worktreePath, answer)
  return factsOf(tool).writes ? withFateOfFile(run, worktreePath, answer) : answer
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
        return deny(
          `没有执行：浏览器和屏幕只有一份，执行器 ${run.atScreen.worker} 正在用。先做别的，或用命令验证，过后再试；最后仍用不上，就在报告里说明。`,
        )
    }
    const undoTurnId = worktreePath ? undefined : request.undoTurnId
    const context = { ...run.toolContext, workspacePath, worktreePath, runId, taskTier, allowedToolNames, undoTurnId }
    const answer = run.toolBridge.executeAgentTool(name, args, context)
    const told = worktreePath ? withCopyNote(run, worktreePath, meant, answer) : answer
    const call = told.finally(() => toolCallsInFlight.delete(call))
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
  const { tools, allowedToolNames } = filterTools(request.tools, 'explore')
  const loop = { ...loopStart, tools: [...tools, SUBAGENT_TOOL, SUBAGENT_STATUS_TOOL], allowedToolNames, coordinate }
  return runToolLoopFromSpec(run, loop, { ...namer.next('plan'), worker: 'explore', label: '', parallel: false })
}
