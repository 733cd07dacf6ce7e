// What the model gets of a result with a picture or page text: the facts about the picture, never its pixels. Pictures reach
// the model on a road of their own.
import { isGiven, isRecord } from '../../foundation/base/unknown-value.ts'
import { WHOLE_PREVIEW_LENGTH } from '../../services/browser/in-page/text-preview.ts'

/**
 * Strips picture data and shortens page text in a tool result before the model gets it. The tool's
 * name picks the path: a tool in IMAGE_TOOLS has its result rebuilt from a list of fields once it
 * carries base64, while the two page-reading tools keep their fields and have only a long text
 * preview cut. Other results come back as the same object. Where something is taken out, a new
 * object is built and the given one stays unchanged.
 */
type ToolResult = Readonly<Record<string, unknown>>

const isNonEmptyList = (value: unknown) => Array.isArray(value) && value.length > 0

/** When a field that isn't copied in every case is. */
const CONDITIONS: Readonly<Record<string, (value: unknown) => boolean>> = {
  applied: (value) => value === true, // the model tells by this field alone that the system didn't drop the action
  typed: isGiven,
  changed: isGiven,
  stable: isGiven,
  timedOut: isGiven,
  waitedMs: isGiven,
  visionImage: Boolean,
  visionTokens: Boolean,
  imagePaths: isNonEmptyList,
}

interface ImageTool {
  /** Every other field is dropped. */
  fields: readonly string[]
  /**
   * Gets the result's own note, or '' when that is no string; what it returns becomes the note of
   * the stripped result.
   */
  note(own: string): string
}

const CAMERA_FIELDS = ['mime', 'width', 'height', 'capturedAt', 'visionImage', 'visionTokens']
const WITHOUT_IMAGE = '图片本体不随工具结果返回'

const IMAGE_TOOLS: ReadonlyMap<unknown, ImageTool> = new Map<unknown, ImageTool>([
  [
    'computer',
    {
      fields: [
        ...['ok', 'action', 'applied', 'display', 'primary', 'screen', 'cursor', 'activeWindow'],
        ...['typed', 'changed', 'stable', 'timedOut', 'waitedMs'],
        ...['mime', 'width', 'height', 'visionImage', 'visionTokens', 'imagePaths'],
      ],
      // Unlike the other tools, an own note here doesn't replace the remark about the missing
      // picture: the remark is appended to it.
      note: (own) => (own || '已截取当前屏幕画面；') + WITHOUT_IMAGE,
    },
  ],
  [
    'camera_look',
    { fields: ['ok', 'facing', ...CAMERA_FIELDS], note: (own) => own || `手机已拍好一张照片；${WITHOUT_IMAGE}` },
  ],
  [
    'desktop_camera_look',
    { fields: ['ok', 'device', ...CAMERA_FIELDS], note: (own) => own || `本机摄像头已抓好一张照片；${WITHOUT_IMAGE}` },
  ],
  [
    'browser_screenshot',
    {
      fields: [
        ...['ok', 'engine', 'mime', 'width', 'height', 'renderHealth', 'warning'],
        ...['fallbackFrom', 'fallbackReason', 'fallbackError', 'path', 'bytes', 'savePath', 'saveError'],
        ...['visionImage', 'visionTokens', 'imagePaths'],
      ],
      note: (own) => own || 'Screenshot captured; PNG kept out of this tool payload',
    },
  ],
])

export function sanitizeToolResultForApi(name: unknown, result: unknown): unknown {
  if (!isRecord(result)) return result
  const imageTool = IMAGE_TOOLS.get(name)
  // The field list applies only when there are pixels to remove; without base64, such as after a
  // failure, the result passes whole.
  if (imageTool) return result.base64 ? withoutPixels(result, imageTool) : result
  // With an outputFile the preview stays uncut, whatever its length.
  if (name === 'browser_snapshot') return result.outputFile ? { ...result } : withShortPageText(result)
  if (name !== 'browser_observe') return result
  const { screenshot } = result
  if (!isRecord(screenshot) || !screenshot.base64) return withShortPageText(result)
  const { mime, width, height, base64 } = screenshot
  // The screenshot comes after the spread, so it replaces the one that still holds the pixels.
  return { ...withShortPageText(result), screenshot: { mime, width, height, ...omitted(base64) } }
}

/**
 * The length counts base64 characters, not the bytes of the picture.
 */
const omitted = (base64: unknown) => ({ base64Omitted: true, base64Length: String(base64).length })

function withoutPixels(result: ToolResult, { fields, note }: ImageTool): ToolResult {
  const kept: Record<string, unknown> = {}
  for (const field of fields) {
    const value = result[field]
    // A field without a condition passes unless it is undefined, so ok: false is kept, while
    // visionTokens: 0 fails its condition and is left out.
    if (value !== undefined && (CONDITIONS[field]?.(value) ?? true)) kept[field] = value
  }
  return { ...kept, ...omitted(result.base64), note: note(typeof result.note === 'string' ? result.note : '') }
}

function withShortPageText(result: ToolResult): ToolResult {
  const { textPreview } = result
  if (typeof textPreview !== 'string' || textPreview.length <= WHOLE_PREVIEW_LENGTH) return { ...result }
  return { ...result, textPreview: `${textPreview.slice(0, WHOLE_PREVIEW_LENGTH)}…` }
}
