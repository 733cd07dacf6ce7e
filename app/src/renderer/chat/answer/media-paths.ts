// Which files an answer shows in place: those that its text names, and those that its tools produced.

import { hasMediaExtension, traceToolMediaPaths } from '../../../agent/turn/tool-media.ts'
import { traceToolsOf } from '../../../agent/turn/turn-delivery.ts'
import { withSlashes } from '../../../foundation/base/slashes.ts'
import type { TraceEntry } from '../../../foundation/messages/run-events.ts'
import { mediaKindForPath } from '../../../foundation/workspace/media-types.ts'
import { type Html, html } from '../../ui/markup.ts'

const ANSWER_FIGURE_MAX = 3
const ANSWER_FIGURE_SCAN_MAX = 24

/** Says that a path lies on the machine of the window; it is no URL scheme. */
export const LOCAL_MARKER_RE = /^local:/i
const ADDRESS_RE = /^(?:[a-z][a-z\d+.-]*:|\/\/)/i
const DRIVE_RE = /^[a-z]:[\\/]/i

export function isRenderableAnswerMediaPath(source: string) {
  const path = source.trim().replace(LOCAL_MARKER_RE, '')
  return (DRIVE_RE.test(path) || !ADDRESS_RE.test(path)) && hasMediaExtension(path)
}

/** A figure that has read nothing yet. It is a span, so that it may stand inside a paragraph. */
export function answerFigureHtml(path: string, caption: string, imageClass = ''): Html {
  const kind = mediaKindForPath(path)
  const captionHtml = caption && html`<span class="answer-figure-cap">${caption}</span>`
  const source = html`data-answer-figure-src="${path}"`
  if (kind)
    return html`<span class="answer-figure answer-figure-media" ${source} data-answer-media-kind="${kind}">${captionHtml}</span>`
  const image = html`<img class="answer-figure-img" alt="${caption}" decoding="async">`
  return html`<span class="answer-figure ${imageClass}" ${source}>${image}${captionHtml}</span>`
}

export const answerFigurePlaceholderHtml = (alt: string, source: string) =>
  isRenderableAnswerMediaPath(source) ? answerFigureHtml(source, alt, 'msg-md-figure') : null

/** The last few media of a turn, and how many came before them. */
export function answerMediaPathsForTrace(trace: readonly TraceEntry[]) {
  const found = new Map<string, string>()
  for (const path of traceToolsOf(trace).values().flatMap(traceToolMediaPaths)) {
    const key = withSlashes(path).toLowerCase()
    if (!found.has(key)) found.set(key, path)
    if (found.size === ANSWER_FIGURE_SCAN_MAX) break
  }
  const paths = [...found.values()].slice(-ANSWER_FIGURE_MAX)
  return { paths, hidden: found.size - paths.length }
}
