// The card that stands for one whole inner loop in a trace: its name, its rows, and how its live and final forms join.

import { clipped } from '../../foundation/base/clipped.ts'
import { fieldsOf, textOf } from '../../foundation/base/unknown-value.ts'
import type { CardIdentity, CardRound, IsolatedCard, TraceTool } from '../../foundation/messages/run-events.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../foundation/settings/agent-limits-schema.ts'
import type { LoopResult } from '../run/loop-runner.ts'
import { summarizeToolResult } from '../tool-results/tool-result-summary.ts'

const BRIEF_CHARS = 120

const SUBAGENT_KIND_LABELS = { plan: '勘察', explore: '调研', shell: '命令', build: '写入' }
export type SubagentKind = keyof typeof SUBAGENT_KIND_LABELS

export interface CardMeta extends CardIdentity {
  subagentKind: SubagentKind
}

export type SubagentNamer = ReturnType<typeof createSubagentNamer>

/** One for each run, so that the number in a card's title and the id under which it is kept always agree. */
export function createSubagentNamer() {
  let count = 0
  return {
    next: (kind: SubagentKind) => ({ subagentId: `sa-${kind}-${++count}`, subagentIndex: count, subagentKind: kind }),
  }
}

function subagentCardTitle({ subagentKind, subagentIndex, label }: CardMeta): string {
  const name = `${SUBAGENT_KIND_LABELS[subagentKind]}子 Agent #${subagentIndex}`
  return label ? `${name} · ${clipped(label, AGENT_LIMITS_DEFAULTS.subagentCardLabelMaxChars)}` : name
}

/** Never with the result: it can be large, and a card crosses to the window many times while it streams. */
export function mapLoopToolToUi({ name, args = {}, result, error }: TraceTool): TraceTool {
  const filePath = textOf(args.filePath || args.path || args.file || fieldsOf(result).path)
  return {
    name,
    args,
    toolArgs: filePath ? { ...args, filePath } : args,
    argsBrief: filePath || JSON.stringify(args).slice(0, BRIEF_CHARS),
    summary: summarizeToolResult(name, result, error),
    pending: false,
    failed: Boolean(error || fieldsOf(result).error || fieldsOf(result).ok === false),
    ...(error && { error }),
  }
}

export function buildIsolatedCard(meta: CardMeta, rounds: readonly CardRound[]): IsolatedCard {
  const { subagentId, subagentKind, subagentIndex, worker, label, parallel } = meta
  const { round = 1, thought = '', fullThought = '', placeholder = false } = rounds.at(-1) ?? {}
  const starts = rounds.flatMap(({ startedAt }) => startedAt || [])
  const ends = rounds.flatMap(({ endedAt }) => endedAt || [])
  return {
    ...{ isolated: true, subagentId, subagentKind, subagentIndex, worker, label, parallel },
    ...{ round, phase: subagentCardTitle(meta), thought, fullThought, placeholder, tools: [] },
    ...(starts.length > 0 && { startedAt: Math.min(...starts) }),
    ...(ends.length > 0 && { endedAt: Math.max(...ends) }),
    rounds: rounds.map((row) => ({ ...row, tools: [...row.tools] })),
  }
}

function zip<T>(live: readonly T[], final: readonly T[], join: (live?: T, final?: T) => T): T[] {
  return Array.from({ length: Math.max(live.length, final.length) }, (_, at) => join(live[at], final[at]))
}

/** The live row has seen the whole result, of which the core keeps a preview. No row of a finished card is pending. */
function mergeTraceTools(live?: TraceTool, final?: TraceTool): TraceTool {
  const summary = live?.summary || final?.summary || '已停止'
  return { name: 'tool', ...final, ...live, summary, pending: false }
}

function mergeRounds(live?: CardRound, final?: CardRound): CardRound {
  const said = live?.placeholder ? undefined : live
  return {
    ...live,
    round: final?.round ?? live?.round ?? 1,
    thought: said?.thought || final?.thought || '',
    fullThought: said?.fullThought || final?.fullThought || '',
    placeholder: false,
    tools: zip(live?.tools ?? [], final?.tools ?? [], mergeTraceTools),
  }
}

/** The card of a loop that has ended. One that failed has no trace, and keeps what was seen of it. */
export function finishIsolatedCard(
  meta: CardMeta,
  live: readonly CardRound[],
  ended?: Pick<LoopResult, 'trace' | 'hitRoundLimit'>,
) {
  const final = (ended?.trace ?? []).map(({ round, thought, fullThought, tools }) => ({
    round,
    thought: thought.trim(),
    fullThought: (fullThought || thought).trim(),
    tools: tools.map(mapLoopToolToUi),
  }))
  return {
    ...buildIsolatedCard(meta, zip(live, final, mergeRounds)),
    runDone: true,
    cutShort: !ended || ended.hitRoundLimit === true,
  }
}
