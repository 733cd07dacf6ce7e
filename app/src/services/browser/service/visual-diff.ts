// Whether a page still looks like its baseline, pixel by pixel. Only pictures of one engine at one size compare.
import { isGiven, textOf } from '../../../foundation/base/unknown-value.ts'
import type { ElementArgs } from '../engine.ts'
import type { Engine } from '../engine-target.ts'
import { decodeBitmap, encodePng } from '../png.ts'
import { analyzeImage, type Bitmap, classifyRenderHealth, isUsableBitmap, roundTo } from '../render-health.ts'

const DEFAULT_PIXEL_TOLERANCE = 12
const DEFAULT_RATIO_THRESHOLD = 0.005

export type VisualDiffArgs = ElementArgs<'fullPage' | 'threshold' | 'reset'>

export interface VisualDiffResult {
  ok: boolean
  changed?: boolean
  /** As base64: for the caller to store as the baseline, and to show. */
  baselinePng?: string
  diffPng?: string
  [field: string]: unknown
}

function stableKey(text: string): string {
  let hash = 5381
  for (let at = 0; at < text.length; at++) hash = (Math.imul(hash, 33) + text.charCodeAt(at)) >>> 0
  return hash.toString(36)
}

/** The same target always meets the same file. */
export const defaultBaselineName = ({ ref, selector, fullPage }: VisualDiffArgs) =>
  `zolvar-visual-baseline-${stableKey(`${textOf(ref)}|${textOf(selector)}|${fullPage ? 'full' : 'viewport'}`)}.png`

/** Each engine has a file of its own. The model hands back the path of an earlier answer, which has the tag already. */
export function withEngineTag(pngPath: string, engine: Engine): string {
  const dot = pngPath.lastIndexOf('.')
  const base = pngPath.slice(0, dot)
  return base.endsWith(`.${engine}`) ? pngPath : `${base}.${engine}${pngPath.slice(dot)}`
}

function thresholdOf(value: unknown): number {
  const ratio = isGiven(value) ? Number(value) : Number.NaN
  return ratio >= 0 ? Math.min(1, ratio) : DEFAULT_RATIO_THRESHOLD
}

/** Of two bitmaps of one size. Changed pixels come out red, the others as a pale grey of themselves. */
export function diffBitmaps({ data: before }: Bitmap, { width, height, data: after }: Bitmap) {
  const data = new Uint8Array(after.length).fill(255)
  const differs = (at: number) => Math.abs(before[at]! - after[at]!) > DEFAULT_PIXEL_TOLERANCE
  let changedPixels = 0
  for (let at = 0; at < data.length; at += 4) {
    if (differs(at) || differs(at + 1) || differs(at + 2) || differs(at + 3)) {
      changedPixels++
      data[at + 1] = data[at + 2] = 0
    } else {
      const brightness = (after[at]! + after[at + 1]! + after[at + 2]!) / 3
      data[at] = data[at + 1] = data[at + 2] = Math.round(brightness * 0.35 + 255 * 0.65)
    }
  }
  return { changedPixels, diffBitmap: { width, height, data } }
}

const sizeOf = ({ width, height }: Bitmap) => ({ width, height })

/** A broken or blank picture is neither stored nor compared: black on black would read as no change. */
function refusalOf(current: Bitmap, page: unknown): VisualDiffResult | null {
  if (!isUsableBitmap(current)) {
    const error = '当前截图的像素数据不可用（尺寸或长度异常），无法作为基准比较，请重试或换 engine。'
    return { ok: false, errorCode: 'CAPTURE_INVALID', error }
  }
  const health = classifyRenderHealth({ visual: analyzeImage(current), page })
  if (!health.likelyBlank) return null
  const error =
    '当前截图全黑且页面无可见内容（确认未渲染），视觉比较无意义。请先 browser_status 确认渲染状态；确实要换实现再用 engine=playwright。'
  return { ok: false, errorCode: 'BLANK_CAPTURE', error, renderHealth: { bitmapUsable: true, ...health } }
}

async function compare(previous: Bitmap, current: Bitmap, threshold: number): Promise<VisualDiffResult> {
  const { changedPixels, diffBitmap } = diffBitmaps(previous, current)
  const totalPixels = current.width * current.height
  const ratio = changedPixels / totalPixels
  return {
    ok: true,
    changed: ratio > threshold,
    bitmapMismatch: false,
    changedPixels,
    totalPixels,
    changedRatio: roundTo(ratio, 5),
    changedPercent: roundTo(ratio * 100, 3),
    threshold,
    ...sizeOf(current),
    diffPng: (await encodePng(diffBitmap)).toString('base64'),
    note: '红色为变化像素、浅灰为未变化；只有同引擎 + 同视口的比较才有意义。',
  }
}

export async function runVisualDiff(
  { screenshot, page, baseline }: { screenshot: string; page: unknown; baseline: Uint8Array | null },
  args: VisualDiffArgs,
): Promise<VisualDiffResult> {
  const current = await decodeBitmap(Buffer.from(screenshot, 'base64'))
  const refusal = refusalOf(current, page)
  if (refusal) return refusal
  if (!baseline || args.reset === true) {
    const note = args.reset === true ? '已用当前截图重建基准。' : '已保存为新基准；再次调用即可比较差异。'
    return { ok: true, baselineCreated: true, ...sizeOf(current), baselinePng: screenshot, note }
  }
  const previous = await decodeBitmap(baseline)
  if (previous.width === current.width && previous.height === current.height)
    return compare(previous, current, thresholdOf(args.threshold))
  return {
    ok: true,
    changed: true,
    dimensionChanged: true,
    baselineSize: sizeOf(previous),
    currentSize: sizeOf(current),
    diffPng: screenshot,
    note: '尺寸变化（视口或内容高度不同），已把当前截图写出作为参考；建议先用 browser_viewport 统一视口。',
  }
}
