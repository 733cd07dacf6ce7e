// Whether a page failed to render. Black pixels alone only say that it is dark: blank is a black page that is known to
// have no content. A wrong verdict would move the call to another browser and leave its refs and its login behind.
import { isRecord, messageOf } from '../../foundation/base/unknown-value.ts'

const PIXEL_DARK_BRIGHTNESS = 8
const PIXEL_DARK_RATIO = 0.985
const LEAST_SAMPLES = 4096

const HEALTH_REASON = {
  RENDERED: 'rendered',
  DARK_WITH_CONTENT: 'dark_theme_with_content',
  DARK_UNVERIFIED: 'dark_pixels_content_unknown',
  BLANK: 'all_black_pixels_and_no_visible_content',
} as const

const BLANK_WARNING =
  '画面全黑且页面无可见内容（无文本 / 无可见交互元素 / 无媒体），判断为未渲染。可先用 browser_status 确认；确实要换实现再显式用 engine=playwright。'
const DARK_UNVERIFIED_WARNING =
  '画面接近全黑，但页面内容信号未取到，无法确认是否真的空白（可能只是深色主题）。不要据此切换引擎；可用 browser_evaluate 检查 document.body.innerText.length。'

/** Four bytes for each pixel, row after row; the fourth is alpha. */
export interface Bitmap {
  width: number
  height: number
  data: Uint8Array
}

export interface PixelStatistics {
  width: number
  height: number
  sampleCount: number
  avgBrightness: number
  darkRatio: number
  contrast: number
}

/** What a page says of itself. */
export interface ContentSignals {
  readyState: string
  title: string
  url: string
  textLength: number
  interactiveCount: number
  interactiveScanned: number
  canvasCount: number
  svgCount: number
  imageCount: number
  bodyBackground: string
}

export interface ContentFacts {
  textLength: number
  interactiveCount: number
  mediaCount: number
  hasContent: boolean
}

export interface RenderHealth {
  darkPixels: boolean
  content: ContentFacts | null
  contentKnown: boolean
  likelyBlank: boolean
  blankReason: (typeof HEALTH_REASON)[keyof typeof HEALTH_REASON]
}

export const roundTo = (value: number, decimals: number) => Math.round(value * 10 ** decimals) / 10 ** decimals

export const isUsableBitmap = ({ width, height, data }: Bitmap) =>
  width * height > 0 && data.length >= width * height * 4

/** Reads fewer than 8,192 evenly spaced pixels, whatever the size. */
export function analyzeImage(bitmap: Bitmap): PixelStatistics {
  const { width, height, data } = bitmap
  if (!isUsableBitmap(bitmap)) return { width, height, sampleCount: 0, avgBrightness: 0, darkRatio: 0, contrast: 0 }
  const pixels = width * height
  const stride = Math.max(1, Math.floor(pixels / LEAST_SAMPLES))
  const samples: number[] = []
  for (let at = 0; at < pixels * 4; at += stride * 4) samples.push((data[at]! + data[at + 1]! + data[at + 2]!) / 3)
  return {
    width,
    height,
    sampleCount: samples.length,
    avgBrightness: roundTo(samples.reduce((sum, sample) => sum + sample) / samples.length, 1),
    darkRatio: roundTo(samples.filter((sample) => sample < PIXEL_DARK_BRIGHTNESS).length / samples.length, 3),
    contrast: roundTo(Math.max(...samples) - Math.min(...samples), 1),
  }
}

const pixelsAllBlack = ({ sampleCount, darkRatio, avgBrightness }: PixelStatistics) =>
  sampleCount > 0 && darkRatio >= PIXEL_DARK_RATIO && avgBrightness < PIXEL_DARK_BRIGHTNESS

function readContentSignals(page: unknown): ContentFacts | null {
  if (!isRecord(page) || !Object.keys(page).length) return null
  const count = (name: keyof ContentSignals) => Math.max(0, Math.round(Number(page[name])) || 0)
  const textLength = count('textLength')
  const interactiveCount = count('interactiveCount')
  const mediaCount = count('canvasCount') + count('imageCount') + count('svgCount')
  return { textLength, interactiveCount, mediaCount, hasContent: textLength + interactiveCount + mediaCount > 0 }
}

/** `page` is what the page answered for its content signals; null when it did not. */
export function classifyRenderHealth({ visual, page }: { visual: PixelStatistics; page: unknown }): RenderHealth {
  const darkPixels = pixelsAllBlack(visual)
  const content = readContentSignals(page)
  const likelyBlank = darkPixels && content?.hasContent === false

  function blankReason() {
    if (likelyBlank) return HEALTH_REASON.BLANK
    if (!darkPixels) return HEALTH_REASON.RENDERED
    return content ? HEALTH_REASON.DARK_WITH_CONTENT : HEALTH_REASON.DARK_UNVERIFIED
  }

  return { darkPixels, content, contentKnown: content !== null, likelyBlank, blankReason: blankReason() }
}

/** '' when there is nothing to warn of, and for a probe that failed. */
export function renderHealthWarning(health: ({ ok?: boolean } & Partial<RenderHealth>) | null): string {
  if (!health || health.ok === false) return ''
  if (health.likelyBlank) return BLANK_WARNING
  return health.darkPixels && !health.contentKnown ? DARK_UNVERIFIED_WARNING : ''
}

/** The view has nothing to draw on yet; the same capture may succeed a moment later. */
export const isBrowserCaptureSurfaceError = (error: unknown) =>
  /display surface not available|not available for capture|no current surface|unknownvizerror|unable to capture screenshot/i.test(
    messageOf(error),
  )
