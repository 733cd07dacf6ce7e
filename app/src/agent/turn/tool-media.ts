// The pictures and other media that a tool call has brought for the user.
import { fieldsOf, listOf, trimmed } from '../../foundation/base/unknown-value.ts'
import type { TraceTool } from '../../foundation/messages/run-events.ts'
import { mediaKindForPath } from '../../foundation/workspace/media-types.ts'

const ANSWER_FIGURE_FILE_ARG_TOOLS = new Set(['browser_screenshot', 'browser_observe'])
const READ_IMAGE_TOOL_NAMES = new Set(['fs_read_file', 'fs.read_file'])

export const IMAGE_ARTIFACT_RE = /\.(?:png|jpe?g|gif|webp|bmp|svg|heic|tiff?|ico|avif)$/i

export const hasMediaExtension = (path: string) => IMAGE_ARTIFACT_RE.test(path) || Boolean(mediaKindForPath(path))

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
