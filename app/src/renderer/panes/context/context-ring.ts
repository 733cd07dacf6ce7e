// Shows the context estimate: as the ring on the rail, and in figures at the head of the context pane.

import { isPaneVisible, railButtonOf } from '../../frame/side-panel.ts'
import {
  getContextReserveTokens,
  getContextWindowTokens,
  getEffectiveInputBudget,
  getMaxOutputTokens,
} from '../../models/runtime-settings.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { html } from '../../ui/markup.ts'
import { renderMemoryInjectionRows } from './memory-injection.ts'
import { renderSessionUsage } from './session-usage.ts'
import { formatCompactTokenCount, formatTokenCountFull } from './token-format.ts'

/**
 * Turns a breakdown of token counts into one gauge and paints it in two places. The ring and its
 * tooltip on the rail are updated at each paint; the pane's figures follow only while the pane is
 * visible. Both take the share, the level and the remaining percentage from the same gauge, so
 * they agree. The rows of the pane show the breakdown itself, next to limits read from the runtime
 * settings.
 */
const CIRCUMFERENCE = 97.4
/**
 * Keeps small differences between two counts from passing as a compaction: with 1000 tokens to
 * send, 1032 stored do not count as compacted, 1033 do.
 */
const COMPACTED_MARGIN_TOKENS = 32
/**
 * If 50,000 tokens would be sent in all, the note on the stored history appears once the total
 * with that history is above 54,000.
 */
const HISTORY_NOTE_FACTOR = 1.08
/**
 * Share of the input budget, not of the window, above which the history note speaks of compaction.
 */
const COMPACTION_DUE_SHARE = 0.9

export interface ContextBreakdown {
  system: number
  tools: number
  /** The history at the size at which it would be sent. */
  messages: number
  /** The history as it is stored. */
  rawMessages: number
  /** What the live run has produced, and the draft. */
  inflight: number
}

type Gauge = ReturnType<typeof gaugeOf>

/**
 * The dash length belongs to the radius: 2π × 15.5 is about 97.4, so the two have to change
 * together. An offset of the full length draws no arc, which is the state before the first paint.
 */
export const contextRingHtml = () => html`
  <svg class="context-ring" viewBox="0 0 36 36" aria-hidden="true">
    <circle class="track" cx="18" cy="18" r="15.5"/>
    <circle class="used" id="context-ring-arc" cx="18" cy="18" r="15.5"
      stroke-dasharray="${CIRCUMFERENCE} ${CIRCUMFERENCE}" stroke-dashoffset="${CIRCUMFERENCE}"/>
  </svg>`

/** Measured against the whole window, not against the input budget. */
function gaugeOf({ system, tools, messages, rawMessages, inflight }: ContextBreakdown) {
  // At least 1, so that a window size of 0 does not lead to a division by zero.
  const capacity = Math.max(1, Math.floor(getContextWindowTokens()))
  const used = system + tools + messages + inflight
  const rawUsed = system + tools + rawMessages + inflight
  // Only the share is capped. `used` keeps its real size, so the figures can exceed the window
  // while the ring stands at full and the remaining share at 0.
  const ratio = Math.min(1, used / capacity)
  // With a window of 100,000 and 80,000 used, the ratio is 0.8, the level `mid` and 20 percent
  // remain. The limits are exclusive: exactly 0.88 is still `mid`.
  return {
    capacity,
    used,
    ratio,
    level: ratio > 0.88 ? 'warn' : ratio > 0.72 ? 'mid' : 'ok',
    remaining: Math.round((1 - ratio) * 100),
    compacted: messages + COMPACTED_MARGIN_TOKENS < rawMessages,
    /** Only when the stored history is clearly more than what would be sent. */
    accumulated: rawUsed > used * HISTORY_NOTE_FACTOR ? rawUsed : 0,
  }
}

function paintRing({ used, capacity, ratio, level, remaining, compacted, accumulated }: Gauge) {
  const button = railButtonOf('context')
  // The offset is the part left undrawn: at a ratio of 0.25 it is 73.05, and a quarter of the
  // circle shows.
  $('context-ring-arc').setAttribute('stroke-dashoffset', String(CIRCUMFERENCE * (1 - ratio)))
  button.dataset.level = level
  // The attribute is removed rather than set to a false value, since a dataset stores text and the
  // attribute would still be present.
  if (compacted) button.dataset.compacted = '1'
  else delete button.dataset.compacted
  button.title =
    t('context_ring_title', formatTokenCountFull(used), formatTokenCountFull(capacity), remaining) +
    (accumulated ? `\n${t('context_ring_history', formatTokenCountFull(accumulated))}` : '') +
    (compacted ? t('context_ring_compacted') : '')
}

function historyNote(accumulated: number) {
  if (!accumulated) return ''
  const budget = getEffectiveInputBudget()
  // With a budget of 100,000 the wording changes above 90,000 accumulated tokens. A budget of 0
  // gives the plain note.
  const due = budget > 0 && accumulated > budget * COMPACTION_DUE_SHARE
  return t(due ? 'context_history_note_compact' : 'context_history_note', formatTokenCountFull(accumulated))
}

function paintProgressBlock({ used, capacity, ratio, level, remaining, accumulated }: Gauge) {
  const head = t('context_head', formatCompactTokenCount(used), formatCompactTokenCount(capacity), remaining)
  setTextIfChanged($('context-head'), head)
  setTextIfChanged($('context-used'), `${formatTokenCountFull(used)} / ${formatTokenCountFull(capacity)}`)
  setTextIfChanged($('context-remaining'), t('context_remaining', remaining))
  setTextIfChanged($('context-history-note'), historyNote(accumulated))
  $('context-history-note').hidden = !accumulated
  $('context-progress').dataset.level = level
  $('context-progress-fill').style.width = `${ratio * 100}%`
}

function paintRows({ system, tools, messages, rawMessages, inflight }: ContextBreakdown) {
  const show = (cell: HTMLElement, tokens: number) => setTextIfChanged(cell, formatTokenCountFull(tokens))
  show($('context-system'), system)
  show($('context-tools'), tools)
  // The stored size comes first here, so after a compaction the rows can add up to more than the
  // used total above them.
  show($('context-history'), rawMessages || messages)
  show($('context-inflight'), inflight)
  show($('context-input-budget'), getEffectiveInputBudget())
  show($('context-window'), getContextWindowTokens())
  show($('context-output-reserve'), getMaxOutputTokens())
  show($('context-safety-reserve'), getContextReserveTokens())
}

export function paintContextProgressRing(breakdown: ContextBreakdown) {
  const gauge = gaugeOf(breakdown)
  paintRing(gauge)
  if (!isPaneVisible('context')) return // the pane is painted when it is shown
  paintProgressBlock(gauge)
  paintRows(breakdown)
  renderSessionUsage()
  renderMemoryInjectionRows()
}
