// The folded notice that stands for a turn which nobody typed: a plan, a goal's continuation, the heartbeat.
import type { MessageTrigger } from '../../../foundation/messages/message-meta.ts'
import { fmtClock } from '../../ui/format.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { type IconName, icon } from '../../ui/icons.ts'
import { elementOf, html } from '../../ui/markup.ts'
import { appendTurn, type TurnOptions } from './bubbles.ts'

/**
 * Builds a notice with a header button and a folded body, and hands it to the chat as a turn of
 * its own. The trigger's kind picks icon and title from two tables, each with a fallback, so an
 * unknown kind still gets a full header. The click handler alone opens and closes the body.
 */
const TRIGGER_NOTICE_TITLES = new Map<string, LabelKey>([
  ['schedule', 'chat_trigger_schedule'],
  ['goal', 'chat_trigger_goal'],
  ['alive', 'chat_trigger_alive'],
])

const TRIGGER_NOTICE_ICONS = new Map<string, IconName>([
  ['schedule', 'clock'],
  ['goal', 'target'],
  ['alive', 'pulse'],
  ['peer', 'speech'],
])

/** Null for a kind without an icon of its own. */
export function triggerIconSvg(kind: string) {
  const name = TRIGGER_NOTICE_ICONS.get(kind)
  return name ? icon(name) : null
}

/**
 * A blank plan name is dropped together with its separator, so the title never ends in a dangling
 * dot.
 */
const triggerNoticeTitle = ({ kind, planName }: MessageTrigger) =>
  [t(TRIGGER_NOTICE_TITLES.get(kind) ?? 'chat_trigger_other'), planName?.trim()].filter(Boolean).join(' · ')

export function appendTriggerNotice(
  displayContent: string,
  { trigger, ts, ...options }: TurnOptions & { trigger: MessageTrigger; ts?: number },
) {
  // A time that is missing, zero or negative becomes the present one, so the clock and the
  // datetime attribute always show the same moment.
  const time = ts && ts > 0 ? ts : Date.now()
  const header = elementOf(html`<button type="button" class="msg-trigger-header" aria-expanded="false">
    ${triggerIconSvg(trigger.kind) ?? icon('lines')}
    <span>${triggerNoticeTitle(trigger)}</span>
    <time datetime="${new Date(time).toJSON()}">${fmtClock(time)}</time>
    ${icon('down')}
  </button>`)
  const body = elementOf(html`<div class="msg-trigger-body" hidden>${displayContent}</div>`)
  const notice = elementOf(html`<div class="msg-trigger"></div>`)
  notice.append(header, body)
  header.addEventListener('click', () => {
    // The class holds the open state; toggle returns the new value, and the hidden body and the
    // aria attribute follow it.
    const open = notice.classList.toggle('is-open')
    body.hidden = !open
    header.ariaExpanded = String(open)
  })

  const appended = appendTurn(notice, options)
  appended.turn.classList.add('msg-turn-trigger')
  return appended
}
