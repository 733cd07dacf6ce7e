// Which files an answer shows in place: those that its text names, and those that its tools produced.

import { traceToolsOf } from '../../../agent/turn/turn-delivery.ts'
import { withSlashes } from '../../../foundation/base/slashes.ts'
import { fieldsOf, listOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import type { TraceEntry, TraceTool } from '../../../foundation/messages/run-events.ts'
import { mediaKindForPath } from '../../../foundation/workspace/media-types.ts'
import { type Html, html } from '../../ui/markup.ts'

const ANSWER_FIGURE_MAX = 3
const ANSWER_FIGURE_SCAN_MAX = 24
const ANSWER_FIGURE_FILE_ARG_TOOLS = new Set(['browser_screenshot', 'browser_observe'])
const READ_IMAGE_TOOL_NAMES = new Set(['fs_read_file', 'fs.read_file'])

export const IMAGE_ARTIFACT_RE = /\.(?:png|jpe?g|gif|webp|bmp|svg|heic|tiff?|ico|avif)$/i
/** Says that a path lies on the machine of the window; it is no URL scheme. */
export const LOCAL_MARKER_RE = /^local:/i
const ADDRESS_RE = /^(?:[a-z][a-z\d+.-]*:|\/\/)/i
const DRIVE_RE = /^[a-z]:[\\/]/i

const hasMediaExtension = (path: string) => IMAGE_ARTIFACT_RE.test(path) || Boolean(mediaKindForPath(path))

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

/** A model shows the user a picture by reading it as base64. */
export function previewedImagePaths({ name, toolArgs = {}, result }: TraceTool) {
  if (!READ_IMAGE_TOOL_NAMES.has(name.toLowerCase()) || trimmed(toolArgs.encoding).toLowerCase() !== 'base64') return []
  const path = trimmed(fieldsOf(result).filePath || toolArgs.filePath || toolArgs.path)
  return IMAGE_ARTIFACT_RE.test(path) ? [path] : []
}

/** A model may look at a scan in TIFF, but no browser draws one. */
export const traceToolMediaPaths = (tool: TraceTool) => mediaPathsOf(tool).filter((path) => !/\.tiff?$/i.test(path))

function mediaPathsOf(tool: TraceTool): string[] {
  if (tool.failed || tool.pending) return []
  // Stored traces have no results; what the host lifted onto the row and the arguments outlive them.
  const { imagePaths, path, savePath } = fieldsOf(tool.result)
  const isScreenshot = ANSWER_FIGURE_FILE_ARG_TOOLS.has(tool.name.toLowerCase())
  const screenshot = isScreenshot ? tool.toolArgs?.filePath : ''
  const paths = [...listOf(tool.imagePaths), ...listOf(imagePaths), path, savePath, screenshot]
    .map(trimmed)
    .filter(hasMediaExtension)
  if (isScreenshot) return paths.slice(0, 1) // one picture, under the names of its copy, its file and its argument
  return paths.length ? [...new Set(paths)] : previewedImagePaths(tool)
}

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
