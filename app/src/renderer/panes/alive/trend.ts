// The chart of tension and fatigue over time, with the phases as a strip under it.

import type { AliveHistory } from '../../../bridge/channels/alive.ts'
import type { AliveSample } from '../../../entrances/alive/events.ts'
import { clamp } from '../../../foundation/base/clamp.ts'
import { $ } from '../../ui/dom.ts'
import { fmtClock } from '../../ui/format.ts'
import { t } from '../../ui/i18n.ts'
import { html, setHtmlIfChanged } from '../../ui/markup.ts'
import { aliveWriteText } from './lines.ts'
import { aliveFmtDuration, aliveFmtTokens, phaseText } from './status-texts.ts'

/** Each has its note under it, with the same id and "-note". */
const CHARTS = ['alive-trend', 'alive-pane-trend']
/**
 * Draws one history as the same stretched SVG in two places, and describes the sample under the
 * pointer in the note below. Everything here reads the shared samples, so renderAliveTrend
 * replaces them before it builds any text or drawing. The listeners look at them only when an
 * event comes, so they are attached once and follow each new history. The order of SERIES is also
 * the order of the values handed to the summary and peak labels.
 */
const SERIES = ['tension', 'fatigue'] as const
/**
 * Sizes are units of the viewBox, not pixels; the picture is stretched to the size of its element.
 */
const ALIVE_TREND_W = 100
const ALIVE_TREND_PAD = 3
const ALIVE_TREND_PLOT_H = 34
const ALIVE_TREND_STRIP_GAP = 3
const ALIVE_TREND_STRIP_H = 3
const ALIVE_TREND_H = ALIVE_TREND_PLOT_H + ALIVE_TREND_STRIP_GAP + ALIVE_TREND_STRIP_H
const NARROWEST_BAND = 0.4

type Series = (typeof SERIES)[number]

/** None, or at least two. */
let samples: readonly AliveSample[] = []

/**
 * Spreads the samples evenly by index, not by time, from 3 to 97: with five samples, index 2 lies
 * at 3 + 2 * 94 / 4 = 50. A single sample would divide by zero, hence the rule of none or at least
 * two.
 */
const xOf = (index: number) => ALIVE_TREND_PAD + (index * (ALIVE_TREND_W - 2 * ALIVE_TREND_PAD)) / (samples.length - 1)
/**
 * SVG counts downwards, so 0 lies at 31, 50 at 17 and 100 at 3. Values outside 0 to 100 are held
 * at the edge.
 */
const yOf = (value: number) =>
  ALIVE_TREND_PLOT_H - ALIVE_TREND_PAD - (clamp(value, 0, 100) / 100) * (ALIVE_TREND_PLOT_H - 2 * ALIVE_TREND_PAD)

const pointsOf = (series: Series) =>
  samples.map((sample, index) => `${xOf(index).toFixed(2)} ${yOf(sample[series]).toFixed(2)}`)

function bands() {
  // A band starts wherever the phase differs from the sample before. The first sample has none
  // before it and so opens a band, at 0 instead of the padded 3, so that the strip begins at the
  // edge.
  const starts = samples.flatMap(({ phase }, index) =>
    phase === samples[index - 1]?.phase ? [] : { phase, left: index && xOf(index) },
  )
  return starts.map(({ phase, left }, index) => {
    // A band reaches to the start of the next, the last one to the right edge. With 240 samples
    // the step is 94 / 239, about 0.39, so a phase of one sample is widened to 0.4.
    const width = Math.max(NARROWEST_BAND, (starts[index + 1]?.left ?? ALIVE_TREND_W) - left)
    return html`<rect class="is-${phase.toLowerCase()}" x="${left.toFixed(2)}" y="${ALIVE_TREND_PLOT_H + ALIVE_TREND_STRIP_GAP}"
      width="${width.toFixed(2)}" height="${ALIVE_TREND_STRIP_H}"><title>${phaseText(phase)}</title></rect>`
  })
}

/** A dot is a stroke of no length: a circle would be stretched with the chart. */
const drawing = () => html`<svg viewBox="0 0 ${ALIVE_TREND_W} ${ALIVE_TREND_H}"
  preserveAspectRatio="none" role="img" aria-label="${t('alive_trend_picture')}">
  <path d="M0 ${yOf(50)}H${ALIVE_TREND_W}"/>${bands()}
  ${SERIES.map((series) => html`<path class="is-${series}" d="M${pointsOf(series).join('L')}"/>`)}
  ${SERIES.map((series) => html`<path class="is-${series} is-dot" d="M${pointsOf(series).at(-1)}h0.01"/>`)}</svg>`

const windowText = () => aliveFmtDuration(samples.at(-1)!.ts - samples[0]!.ts)
const changeText = (series: Series) => `${samples[0]![series].toFixed(1)} → ${samples.at(-1)![series].toFixed(1)}`
const peakText = (series: Series) => Math.max(...samples.map((sample) => sample[series])).toFixed(1)

const peaksText = () =>
  t('alive_trend_peaks', windowText(), ...SERIES.flatMap((series) => [changeText(series), peakText(series)]))

function textUnderPointer(chart: HTMLElement, clientX: number) {
  const { left, width } = chart.getBoundingClientRect()
  // Picks the nearest sample by the pointer's share of the width: 50 pixels into a chart of 200,
  // with five samples, is 0.25 * 4, so index 1.
  const index = Math.round(clamp((clientX - left) / width, 0, 1) * (samples.length - 1))
  const { ts, phase, tension, fatigue, tokenToday } = samples[index]!
  const vitals = [tension.toFixed(1), fatigue.toFixed(1), aliveFmtTokens(tokenToday)]
  return t('alive_trend_point', fmtClock(ts), phaseText(phase), ...vitals)
}

export function renderAliveTrend(history: AliveHistory) {
  // Must be read before the samples are replaced: it lets the note be emptied once when a curve
  // goes away.
  const hadCurve = samples.length > 0
  samples = history.samples.length < 2 ? [] : history.samples
  const summary = samples.length ? t('alive_trend_summary', windowText(), history.total, ...SERIES.map(changeText)) : ''
  for (const chart of CHARTS.map((id) => $(id))) {
    delete chart.dataset.i18n
    chart.classList.toggle('is-empty', !samples.length)
    setHtmlIfChanged(chart, samples.length ? drawing() : t('alive_trend_empty'))
    // Under a hovering pointer the note belongs to the sample there, so the summary does not
    // overwrite it.
    if ((summary || hadCurve) && !chart.matches(':hover')) aliveWriteText([`${chart.id}-note`], summary)
  }
}

export function initAliveTrend() {
  for (const chart of CHARTS.map((id) => $(id))) {
    // Takes a function, not a text, because the texts read the first, last or nearest sample and
    // would throw without any.
    const tell = (text: () => string) => samples.length && aliveWriteText([`${chart.id}-note`], text())
    chart.addEventListener('pointermove', ({ clientX }) => tell(() => textUnderPointer(chart, clientX)))
    chart.addEventListener('pointerleave', () => tell(peaksText))
  }
}
