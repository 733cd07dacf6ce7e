// What the shown page looks like: a screenshot, a PDF document, and a screenshot together with a snapshot.
import { setTimeout as sleep } from 'node:timers/promises'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { messageOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { joinNotes } from '../call-args.ts'
import { type EngineResult, type ObserveArgs, type PdfArgs, type ScreenshotArgs, savedPdf } from '../engine.ts'
import {
  buildAnnotateScript,
  buildClearAnnotationScript,
  buildElementBoundsScript,
  targetOf,
} from '../in-page/interactions.ts'
import { buildPdfFileScript } from '../in-page/observation.ts'
import type { Box, ElementBounds } from '../in-page/reports.ts'
import { pngSize } from '../png.ts'
import { isBrowserCaptureSurfaceError, renderHealthWarning } from '../render-health.ts'
import { snapshot } from './reading.ts'
import { orNull, type ViewCall } from './view-call.ts'

/**
 * Takes pictures of the shown page and prints it to PDF. A screenshot passes through fixed stages:
 * ensure a paintable surface, find the element's box, draw labels, capture with retries, remove
 * the labels, and judge the rendering from that same picture. `observe` reads a snapshot first and
 * then runs this whole path, but lets a failed picture become a warning instead of an error. The
 * PDF path shares none of these stages and returns the page's own file when there is one.
 */
const CAPTURE_ATTEMPTS = 3
/**
 * Multiplied by the attempt number: 160 ms after the first failure, 320 ms after the second, and
 * the third failure is thrown.
 */
const CAPTURE_RETRY_MS = 160

/** In inches. */
const A4 = [8.27, 11.7] as const
/**
 * Keys are lower case because `pdf` lowers the format before it looks here.
 */
const PDF_PAGE_SIZES = new Map<string, readonly [width: number, height: number]>([
  ['a3', [11.7, 16.54]],
  ['a4', A4],
  ['a5', [5.83, 8.27]],
  ['legal', [8.5, 14]],
  ['letter', [8.5, 11]],
  ['tabloid', [11, 17]],
])

/**
 * Undefined means that no element was asked for. An element that was asked for but can't be
 * measured throws, so the caller never gets a picture of the viewport in its place.
 */
async function resolveElementClip(call: ViewCall, args: ScreenshotArgs): Promise<ElementBounds | undefined> {
  if (!args.ref && !args.selector) return undefined
  const bounds = await call.evaluate(buildElementBoundsScript(targetOf(args)))
  if (!bounds.ok) throw codedError(bounds.errorCode ?? 'TARGET_REQUIRED', bounds.error, { details: bounds })
  return bounds
}

/** The viewport, or a part of the document. */
function capture(call: ViewCall, area?: Box, captureBeyondViewport = false): Promise<string> {
  // Sizes are rounded up so that no edge is cut, and an empty box still gets one pixel: 10.2 by 0
  // becomes 11 by 1. Without an area there is no clip, and the viewport is taken.
  const clip = area && {
    x: area.x,
    y: area.y,
    width: Math.ceil(area.width) || 1,
    height: Math.ceil(area.height) || 1,
    scale: 1,
  }
  // Kept as a function because long work is handed over unstarted, while the short path starts it
  // on the spot.
  const take = () => call.page.view.display.capture({ format: 'png', clip, captureBeyondViewport })
  return captureBeyondViewport ? call.askForLongWork(take) : call.ask(take())
}

async function captureFullPage(call: ViewCall): Promise<string> {
  try {
    return await capture(call, (await call.send('Page.getLayoutMetrics')).cssContentSize, true)
  } catch (error) {
    // Its result is dropped, so the call matters only for an error that it throws itself; such an
    // error skips the fallback below.
    orNull(error)
    call.log(`browser fullPage CDP fallback to viewport: ${messageOf(error)}`)
    return capture(call)
  }
}

async function capturePageImage(call: ViewCall, element: ElementBounds | undefined, fullPage: boolean) {
  // Has no end condition: the loop leaves by a return or a throw, and the last failure is logged
  // before it is thrown.
  for (let attempt = 1; ; attempt++) {
    try {
      return await (fullPage ? captureFullPage(call) : capture(call, element, element?.inViewport === false))
    } catch (error) {
      // Only errors of the capture surface are worth another try; others leave at once.
      if (!isBrowserCaptureSurfaceError(error)) throw error
      call.log(`browser capture retry ${attempt}: ${messageOf(error)}`)
      if (attempt === CAPTURE_ATTEMPTS) throw error
      await sleep(CAPTURE_RETRY_MS * attempt)
    }
  }
}

export async function screenshot(call: ViewCall, args: ScreenshotArgs) {
  await call.panel.ensurePaintableSurface()
  const element = await resolveElementClip(call, args)
  // An element wins over `fullPage`, and the result then reports `fullPage` as false.
  const fullPage = Boolean(args.fullPage) && !element
  const labels = { absolute: true, labelInside: Boolean(element) }
  const overlay = args.annotate ? await call.evaluate(buildAnnotateScript(args.annotate, labels)).catch(orNull) : null
  // Not awaited here, so that the judge below can share the promise. `finally` waits for the
  // clearing script, so the picture settles only after the labels have been dealt with, whether
  // the capture worked or not.
  const picture = capturePageImage(call, element, fullPage).finally(
    // Also after a stop. It may have gone with its document.
    () => overlay && call.send('Runtime.evaluate', { expression: buildClearAnnotationScript() }).catch(() => {}),
  )
  const [base64, renderHealth] = await Promise.all([picture, call.probe.judge(call.page, picture, 'screenshot')])
  // The size comes from the head of the PNG alone: 64 Base64 characters decode to 48 bytes, and
  // width and height lie in bytes 16 to 23.
  return {
    ok: true,
    mime: 'image/png',
    base64,
    ...pngSize(Buffer.from(base64.slice(0, 64), 'base64')),
    fullPage,
    ...(element && { element: textOf(args.ref || args.selector), framePath: element.framePath }),
    annotate: overlay ? { drawn: overlay.drawn, total: overlay.total } : undefined,
    renderHealth,
    warning: renderHealthWarning(renderHealth) || undefined,
  }
}

export async function pdf(call: ViewCall, args: PdfArgs): Promise<EngineResult> {
  const file = await call.evaluate(buildPdfFileScript())
  if (file) return savedPdf(file)
  const [paperWidth, paperHeight] = PDF_PAGE_SIZES.get(textOf(args.format).toLowerCase()) ?? A4
  // Backgrounds are printed unless the argument is exactly false. Landscape is passed as a flag,
  // and the paper sizes stay upright.
  const layout = { landscape: Boolean(args.landscape), printBackground: args.printBackground !== false }
  const print = () => call.page.view.session.send('Page.printToPDF', { ...layout, paperWidth, paperHeight })
  const { data: base64 } = await call.askForLongWork(print)
  return { ok: true, mime: 'application/pdf', bytes: Buffer.byteLength(base64, 'base64'), base64 }
}

export async function observe(call: ViewCall, args: ObserveArgs) {
  const seen = await snapshot(call, args)
  if (!seen.ok) return seen
  const { requestedFrame: _, ...facts } = seen
  // Set by the catch handler inside `takePicture`, so it must be read only after that call has
  // been awaited.
  let failure = ''
  const takePicture = () =>
    screenshot(call, { fullPage: args.fullPage, annotate: args.annotate }).catch((error) => {
      call.log(`browser observe screenshot: ${messageOf(error)}`)
      failure = `截图失败（页面文本与 refs 仍可用）: ${messageOf(error)}`
      return null
    })
  const shot = args.screenshot === false ? null : await takePicture()
  const { bounds } = call.panel.state()
  const { omitted } = seen.coverage
  // The health judged with the screenshot is the later one and is preferred; the snapshot's stands
  // in when no picture was taken or it failed.
  return {
    ...facts,
    screenshot: shot && {
      mime: shot.mime,
      base64: shot.base64,
      width: shot.width,
      height: shot.height,
      annotate: shot.annotate,
    },
    viewport: bounds && { width: bounds.width, height: bounds.height },
    renderHealth: shot?.renderHealth ?? seen.renderHealth,
    warning: joinNotes(seen.warning, failure),
    note: joinNotes(
      'observe 同时返回页面文本、ref、覆盖率与截图；页面变化后 ref 需重新获取',
      omitted > 0 && `本次有 ${omitted} 个元素因 maxElements 未纳入`,
      '看整个 frame 树用 browser_frames；嵌套 iframe 用 frame 参数',
    ),
  }
}
