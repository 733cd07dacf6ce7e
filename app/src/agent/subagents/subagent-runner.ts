// Carries out `subagent` and `subagent_status` for one run: its budget, its queue and the conversations that can be
// taken up again. The loops themselves are the caller's.
import { clipped } from '../../foundation/base/clipped.ts'
import { messageOf, trimmed } from '../../foundation/base/unknown-value.ts'
import type { ChatMessage, CoreToolSchema } from '../../foundation/core-client/core-protocol.ts'
import { createAbortError } from '../../foundation/llm/llm-reconnect-retry.ts'
import type { AgentLimits } from '../../foundation/settings/agent-limits-schema.ts'
import { normalizeAgentToolName, type ToolArgs } from '../catalog/tool-names.ts'
import { buildExploreTools } from '../catalog/tool-sets.ts'
import type { LoopResult } from '../run/loop-runner.ts'
import type { ToolExecutor } from '../run/tool-batch.ts'
import { noteSubagentActivity } from '../tool-calls/subagent-activity.ts'
import { type CardMeta, createSubagentNamer, type SubagentNamer } from './isolated-card.ts'
import { buildFollowupPrompt, buildSubagentPrompt, summarizeSubagent } from './subagent-texts.ts'

export interface SubagentLoopRequest {
  messages: ChatMessage[]
  tools: CoreToolSchema[]
  maxRounds: number
  maxToolCalls: number
  /** Must go with every tool call: a model can name a tool that it was not offered. */
  allowedToolNames: string[]
}

export interface SubagentRunnerDeps {
  runChildLoop(request: SubagentLoopRequest, meta: CardMeta): Promise<LoopResult>
  /** Those of the coordinator; a sub-agent gets the reading ones. */
  allTools: readonly CoreToolSchema[]
  limits: AgentLimits
  signal: AbortSignal
  namer?: SubagentNamer
}

/**
 * What a later `continueFrom` needs: the task to quote in the prompt, and the conversation to put
 * before it.
 */
interface SubagentFollowup {
  task: string
  messages: ChatMessage[]
}

/**
 * Given back as an ordinary tool result, not thrown, so that the coordinator's turn goes on.
 */
const refusal = (errorCode: string, error: string) => ({ error, errorCode })

/** Waiting calls get their slot in the order in which they came. */
function createSlots(count: number) {
  const waiters: (() => void)[] = []
  let active = 0
  return {
    counts: () => ({ active, queued: waiters.length }),
    async hold<T>(work: () => Promise<T>): Promise<T> {
      // A call that has waited does not count itself: the call that wakes it leaves its own place
      // in `active`.
      if (active < count) active++
      else await new Promise<void>((resolve) => void waiters.push(resolve))
      try {
        return await work()
      } finally {
        // The slot is handed over, not freed. With 2 slots in use and 1 waiting, the end of one
        // leaves `active` at 2 and the queue at 0. Lowering `active` first would let a new call
        // slip in before the woken one resumes, making 3.
        const next = waiters.shift()
        if (next) next()
        else active--
      }
    },
  }
}

export function createSubagentRunner({
  runChildLoop,
  allTools,
  limits,
  signal,
  namer = createSubagentNamer(),
}: SubagentRunnerDeps) {
  const tools = buildExploreTools(allTools)
  const allowedToolNames = tools.map((tool) => tool.function.name)
  const slots = createSlots(limits.subagentMaxConcurrent)
  /** Oldest first. */
  const followups = new Map<string, SubagentFollowup>()
  // Counts dispatches, also those that wait or fail, and never goes down.
  let issued = 0

  function throwIfCancelled() {
    if (signal.aborted) throw createAbortError('subagent 已取消')
  }

  // Each dispatch has a new id, so going on from an old one does not make that one younger. With a
  // retention of 2, storing a third drops the first. One deletion is enough, as a call adds at
  // most one entry.
  function remember(subagentId: string, followup: SubagentFollowup) {
    if (followup.messages.length) followups.set(subagentId, followup)
    const [oldest] = followups.keys()
    if (oldest && followups.size > limits.subagentFollowupRetention) followups.delete(oldest)
  }

  // Null means that the dispatch may go ahead. Nothing is counted or stored here, so a refused
  // call costs no budget.
  function findRefusal(task: string, continueFrom: string) {
    // Only coordinators get here, and their depth is 0.
    if (limits.subagentMaxDepth < 1)
      return refusal('SUBAGENT_DEPTH_EXCEEDED', '子 Agent 不能再派子 Agent（深度已达上限）')
    if (!task) return refusal('SUBAGENT_TASK_REQUIRED', 'subagent 缺少 task：请给出这次调研要回答的单一问题')
    // The check and `issued++` run with no await between them, so parallel calls can't pass the
    // limit together. With a limit of 3, the fourth call sees 3 and is refused.
    if (issued >= limits.subagentMaxPerRun)
      return refusal(
        'SUBAGENT_BUDGET_EXCEEDED',
        `本次运行已派出 ${issued} 个子 Agent，达到上限（subagentMaxPerRun=${limits.subagentMaxPerRun}）`,
      )
    if (!tools.length) return refusal('SUBAGENT_NO_TOOLS', '当前运行没有可用的只读调研工具，请自己用现有工具完成')
    throwIfCancelled()
    if (!continueFrom || followups.has(continueFrom)) return null
    return refusal(
      'SUBAGENT_FOLLOWUP_NOT_FOUND',
      `continueFrom=${continueFrom} 没有可续用的子 Agent（不在本次运行内或已被留存上限淘汰）；` +
        `当前可续用的：${[...followups.keys()].join('、') || '（无）'}`,
    )
  }

  async function research(meta: CardMeta, task: string, hints: unknown, prior?: SubagentFollowup) {
    // Checked again because the call may have waited long for its slot, and the run may have been
    // stopped meanwhile.
    throwIfCancelled()
    const content = prior ? buildFollowupPrompt(prior.task, task, hints) : buildSubagentPrompt(task, hints)
    // A new array, so the stored conversation does not grow and can be taken up more than once.
    const messages: ChatMessage[] = [...(prior?.messages ?? []), { role: 'user', content }]
    // A continued sub-agent gets the full budgets again, not what its predecessor left.
    const budgets = { maxRounds: limits.subagentMaxRounds, maxToolCalls: limits.subagentMaxToolCalls }
    noteSubagentActivity()
    const child = await runChildLoop({ messages, tools, allowedToolNames, ...budgets }, meta)
    noteSubagentActivity()
    // Stored under the new id, beside the earlier entry. A loop that throws never gets here, so it
    // can't be continued.
    remember(meta.subagentId, { task: prior ? `${prior.task}（含追问）` : task, messages: child.messages ?? [] })
    return summarizeSubagent(child, limits.subagentSummaryMaxChars)
  }

  /** Only a stop of the run makes this fail: one bad dispatch never ends the coordinator's turn. */
  async function runFromCoordinator(args: ToolArgs) {
    const task = trimmed(args.task)
    const label = trimmed(args.label)
    const continuedFrom = trimmed(args.continueFrom)
    const refused = findRefusal(task, continuedFrom)
    if (refused) return refused

    // Counted before the wait for a slot, so queued calls use the budget too.
    issued++
    const meta = { ...namer.next('explore'), worker: 'explore', label, parallel: false }
    // Fetched before the wait: another sub-agent that ends meanwhile may push this entry out of
    // the map.
    const prior = followups.get(continuedFrom)
    try {
      const summary = await slots.hold(() => research(meta, task, args.hints, prior))
      return { ok: true, label, subagentId: meta.subagentId, ...summary, ...(prior && { continuedFrom }) }
    } catch (error) {
      // The two outcomes part here: a stopped run passes the error on, while any other failure
      // becomes a result that the model can read. The slot is free again by now, but the dispatch
      // stays counted.
      if (signal.aborted) throw error
      return refusal('SUBAGENT_FAILED', `子 Agent「${label || meta.subagentId}」失败：${messageOf(error)}`)
    }
  }

  function status() {
    const { subagentMaxPerRun: perRun, subagentMaxConcurrent: concurrent, subagentMaxDepth: maxDepth } = limits
    const continuable = [...followups].map(([subagentId, { task }]) => ({
      subagentId,
      task: clipped(task, limits.subagentStatusTaskMaxChars),
    }))
    // `dispatched` also includes the queued and the finished, so it can be larger than `active`
    // and `queued` together.
    return { ok: true, dispatched: issued, ...slots.counts(), limits: { perRun, concurrent, maxDepth }, continuable }
  }

  /** The executor of a coordinator: the two tools of sub-agents stay here, all others go on. */
  function coordinate(executeOther: ToolExecutor): ToolExecutor {
    // The normalized name only decides the route; other tools get the name and arguments as they
    // came.
    return (name, args) => {
      const meant = normalizeAgentToolName(name, args)
      if (meant.name === 'subagent') return runFromCoordinator(meant.args)
      return meant.name === 'subagent_status' ? status() : executeOther(name, args)
    }
  }

  return { coordinate }
}
