// The card that stands for one whole inner loop in a trace: its name, its rows, and how its live and final forms join.

import { clipped } from '../../foundation/base/clipped.ts'
import type { ChatMessage } from '../../foundation/core-client/core-protocol.ts'
import type { CardIdentity, CardRound, IsolatedCard } from '../../foundation/messages/run-events.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../foundation/settings/agent-limits-schema.ts'
import type { LoopResult } from '../run/loop-runner.ts'
import { stoppedToolRow } from '../tool-results/tool-row.ts'

const SUBAGENT_KIND_LABELS = { plan: '勘察', explore: '调研', shell: '命令', build: '写入' }
export type SubagentKind = keyof typeof SUBAGENT_KIND_LABELS

export interface CardMeta extends CardIdentity {
  subagentKind: SubagentKind
}

export type SubagentNamer = ReturnType<typeof createSubagentNamer>

const GIVEN_ID_RE = /"subagentId":"sa-[a-z]+-(\d{1,6})"/g
const numbersIn = ({ role, content }: ChatMessage) =>
  role === 'tool' && typeof content === 'string' ? [...content.matchAll(GIVEN_ID_RE)].map(([, n]) => Number(n)) : []

/**
 * One for each run, so that the number in a card's title and the id under which it is kept always agree. A run that goes
 * on from `messages` counts on: its model knows the ids in them, and would ask another sub-agent by the same one.
 */
export function createSubagentNamer(messages: readonly ChatMessage[] = []) {
  let count = messages.flatMap(numbersIn).reduce((most, n) => Math.max(most, n), 0)
  return {
    next: (kind: SubagentKind) => ({ subagentId: `sa-${kind}-${++count}`, subagentIndex: count, subagentKind: kind }),
  }
}

function subagentCardTitle({ subagentKind, subagentIndex, label }: CardMeta): string {
  const name = `${SUBAGENT_KIND_LABELS[subagentKind]}子 Agent #${subagentIndex}`
  return label ? `${name} · ${clipped(label, AGENT_LIMITS_DEFAULTS.subagentCardLabelMaxChars)}` : name
}

export function buildIsolatedCard(meta: CardMeta, rounds: readonly CardRound[]): IsolatedCard {
  const { subagentId, subagentKind, subagentIndex, worker, label, parallel, inWorkspace } = meta
  const { round = 1, thought = '', fullThought = '', placeholder = false } = rounds.at(-1) ?? {}
  const starts = rounds.flatMap(({ startedAt }) => startedAt || [])
  const ends = rounds.flatMap(({ endedAt }) => endedAt || [])
  return {
    ...{ isolated: true, subagentId, subagentKind, subagentIndex, worker, label, parallel, inWorkspace },
    ...{ round, phase: subagentCardTitle(meta), thought, fullThought, placeholder, tools: [] },
    ...(starts.length > 0 && { startedAt: Math.min(...starts) }),
    ...(ends.length > 0 && { endedAt: Math.max(...ends) }),
    rounds: rounds.map((row) => ({ ...row, tools: [...row.tools] })),
  }
}

/** No row of a finished card is pending. The final round also has the calls that the core has refused. */
function mergeRounds(live?: CardRound, final?: CardRound): CardRound {
  const said = live?.placeholder ? undefined : live
  return {
    ...live,
    round: final?.round ?? live?.round ?? 1,
    thought: said?.thought || final?.thought.trim() || '',
    fullThought: said?.fullThought || final?.fullThought.trim() || '',
    placeholder: false,
    tools: (final ?? live)?.tools.map(stoppedToolRow) ?? [],
  }
}

/** The card of a loop that has ended. One that failed has no trace, and keeps what was seen of it. */
export function finishIsolatedCard(
  meta: CardMeta,
  live: readonly CardRound[],
  ended?: Pick<LoopResult, 'trace' | 'hitRoundLimit'>,
) {
  const final = ended?.trace ?? []
  const rounds = Array.from({ length: Math.max(live.length, final.length) }, (_, at) =>
    mergeRounds(live[at], final[at]),
  )
  return { ...buildIsolatedCard(meta, rounds), runDone: true, cutShort: !ended || ended.hitRoundLimit === true }
}
