// What the card of a sub-agent is called, and how far it is.
import { splitRole } from '../../../foundation/core-client/planner-protocol.ts'
import type { IsolatedCard } from '../../../foundation/messages/run-events.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'

const KIND_TITLES: Partial<Record<string, LabelKey>> = {
  plan: 'card_title_plan',
  explore: 'card_title_explore',
  shell: 'card_title_shell',
  build: 'card_title_build',
}

/** Empty for the first attempt, which is the ordinary work of a worker. */
export function attemptLabel(role: string): string {
  const { attempt } = splitRole(role)
  return attempt > 1 ? t('card_attempt', attempt) : ''
}

/** The stored title, with its kind and number in the window's language. */
export function cardTitle({ phase = '', subagentKind, subagentIndex, worker = '' }: IsolatedCard): string {
  const key = KIND_TITLES[subagentKind]
  const name = key && [t(key, subagentIndex), attemptLabel(worker)].filter(Boolean).join(' · ')
  return (name ? phase.replace(/^[^#]*#\d+/, name) : phase).trim() || t('card_title')
}

export const isolatedCardRunning = ({ runDone }: IsolatedCard, runIsLive: boolean) => runIsLive && !runDone

export function cardStatus(card: IsolatedCard, runIsLive: boolean, { withRounds = false } = {}): string {
  if (isolatedCardRunning(card, runIsLive)) return t('card_running')
  const { rounds, runDone, cutShort, discarded } = card
  const steps = rounds.flatMap(({ tools }) => tools).length
  return [
    t(discarded ? 'card_discarded' : runDone && !cutShort ? 'card_done' : 'card_cut_short'),
    withRounds && rounds.length > 1 && t('card_rounds', rounds.length),
    steps > 0 && t(steps === 1 ? 'card_one_step' : 'card_steps', steps),
  ]
    .filter(Boolean)
    .join(' · ')
}
