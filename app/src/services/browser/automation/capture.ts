// What a page looks like: as a picture, as a picture with its elements, and in print.

import { messageOf, textOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { hasTarget, joinNotes } from '../call-args.ts'
import { refLifecycleNote } from '../element-refs.ts'
import { type EngineResult, type ObserveArgs, type PdfArgs, type ScreenshotArgs, savedPdf } from '../engine.ts'
import { buildAnnotateScript, buildClearAnnotationScript } from '../in-page/interactions.ts'
import { buildPdfFileScript } from '../in-page/observation.ts'
import { pngSize } from '../png.ts'
import { type FrameEntry, framesInScope, runIn, tryIn } from './frames.ts'
import type { PageCall } from './session.ts'
import { snapshot } from './snapshot.ts'
import { locateTarget } from './targets.ts'

/** Answers the frames in which it has drawn. */
async function drawRefs({ page }: PageCall, args: ScreenshotArgs): Promise<FrameEntry[]> {
  if (!args.annotate) return []
  const entries = await framesInScope(page, args.frame).catch(() => []) // a picture without labels is still one
  // A picture of one element is cut at its edges, so a label drawn outside the element would be
  // lost.
  const script = buildAnnotateScript(args.annotate, { absolute: false, labelInside: hasTarget(args) })
  const drawn = await Promise.all(entries.map((entry) => tryIn(entry, script)))
  // `tryIn` gives null for a frame that failed, and `Promise.all` keeps the order, so each index
  // still matches its entry. With three frames of which the second fails, the first and third come
  // back, and those are the ones to clear later.
  return entries.filter((_, index) => drawn[index]?.ok)
}

export async function screenshot(call: PageCall, args: ScreenshotArgs) {
  const { page, timeout } = call
  const target = hasTarget(args) ? await locateTarget(call, args) : null
  // A target wins over `fullPage`: a call with both a ref and `fullPage: true` gets the element
  // alone and reports `fullPage: false`.
  const fullPage = !target && Boolean(args.fullPage)
  // The labels stay where they were drawn, so the element comes into view first.
  if (args.annotate) await target?.locator.scrollIntoViewIfNeeded({ timeout })
  const marked = await drawRefs(call, args)
  try {
    const png = await (target ? target.locator.screenshot({ timeout }) : page.screenshot({ fullPage, timeout }))
    return {
      ok: true,
      mime: 'image/png',
      base64: png.toString('base64'),
      ...pngSize(png),
      fullPage,
      element: target ? textOf(args.ref || args.selector) : undefined,
      annotate: marked.length ? { drawn: true, frames: marked.length } : undefined,
    }
  } finally {
    // Runs after a failed shot too, or the labels would stay in the page. `tryIn` turns a failing
    // frame into null, so the clean-up does not replace the picture or the original error.
    await Promise.all(marked.map((entry) => tryIn(entry, buildClearAnnotationScript())))
  }
}

/**
 * Only an explicit `false` skips the picture; leaving the argument out takes one. A failure
 * becomes a warning beside `screenshot: null`, so `observe` can still answer with its text and
 * refs.
 */
async function pictureOf(call: PageCall, { fullPage, annotate, frame, screenshot: isWanted }: ObserveArgs) {
  if (isWanted === false) return { screenshot: null }
  try {
    const { mime, base64, width, height, ...shot } = await screenshot(call, { fullPage, annotate, frame })
    return { screenshot: { mime, base64, width, height, annotate: shot.annotate } }
  } catch (error) {
    return { screenshot: null, warning: `截图失败（页面文本与 refs 仍可用）: ${messageOf(error)}` }
  }
}

/**
 * The snapshot is finished before the picture starts. If it fails, the whole call fails, whereas a
 * failed picture costs only itself. In the answer the later spreads win, so `viewport` and `note`
 * here replace fields of the same name from the snapshot.
 */
export async function observe(call: PageCall, args: ObserveArgs) {
  const seen = await snapshot(call, args)
  const { omitted } = seen.coverage
  const note = joinNotes(
    `observe 同时返回页面文本、ref、覆盖率与截图；${refLifecycleNote()}`,
    omitted > 0 && `本次有 ${omitted} 个元素因 maxElements 未纳入`,
    'Playwright 已跨 frame 采集（含跨域 iframe）',
  )
  return { ...seen, ...(await pictureOf(call, args)), viewport: call.page.viewportSize(), note }
}

export async function pdf({ page }: PageCall, args: PdfArgs): Promise<EngineResult> {
  // The script in the top document may yield a PDF file itself, which is then answered through
  // `savedPdf`. Only when it yields nothing is the page printed.
  const file = await runIn(page.mainFrame(), buildPdfFileScript())
  if (file) return savedPdf(file)
  // With no arguments this prints A4, upright and with backgrounds; backgrounds are left out only
  // on an explicit `false`.
  const document = await page.pdf({
    format: trimmed(args.format) || 'A4',
    landscape: Boolean(args.landscape),
    printBackground: args.printBackground !== false,
  })
  // `bytes` counts the raw PDF, not the text that carries it: 3000 bytes travel as 4000 base64
  // characters.
  return { ok: true, mime: 'application/pdf', bytes: document.length, base64: document.toString('base64') }
}
