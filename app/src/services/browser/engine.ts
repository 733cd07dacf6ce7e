// The operations that both engines have, as the browser service calls them.

import type { CallArgs } from './call-args.ts'
import type { Engine } from './engine-target.ts'
import type { Assertion } from './in-page/assertions.ts'
import type { PdfFile } from './in-page/reports.ts'
import type { JournalScope } from './journals/journal-scope.ts'
import type { RenderHealth } from './render-health.ts'
import type { SessionKit } from './shared/session-kit.ts'

export const CHROME_USER_AGENT =
  'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/120.0.0.0 Safari/537.36'

export const DOWNLOAD_NOTE = '该地址是文件下载，页面未跳转；用 browser_downloads 查看'
/** A picture or an advert that never comes must not make a page that can be read a failure. */
export const PARTLY_LOADED_NOTE = '页面已经可以使用，但在时限内还有内容没有加载完（例如图片、广告）'
export const REPLACED_NOTE = '此前的页面已无响应或已崩溃，已换成空白标签（Cookie 保留）'

/** A browser asks its user before it sends a form again; driven by a program, it would order twice without a word. */
export const RESUBMITS_FORM = {
  ok: false,
  errorCode: 'FORM_RESUBMISSION',
  error: '当前页面是提交表单后的结果，重新加载会把表单再提交一次（可能重复下单或付款），因此没有执行',
  retryable: false,
}

/** A page that waits for this does not hang: stopped or closed, it would leave the agent to order again. */
export const FORM_PENDING = {
  ok: false,
  errorCode: 'FORM_PENDING',
  error: '页面还在等待服务器对上一步的答复：不要重做那一步，也不要重新打开页面，稍后用 browser_snapshot 查看',
  retryable: false, // a click that is tried again by itself would hit the page that comes
}

/** A page that is a PDF document is saved as the site gave it. */
export function savedPdf(file: PdfFile): EngineResult {
  if (file.ok)
    return { ok: true, mime: 'application/pdf', bytes: Buffer.byteLength(file.base64, 'base64'), base64: file.base64 }
  return {
    ok: false,
    errorCode: 'PDF_NOT_SAVED',
    error: `没能取到这个 PDF 文件：${file.error}`,
    retryable: false,
  }
}

/** How long a call waits for that answer, unless it says so itself. */
export const FORM_WAIT_MS = 15_000

/** What both engines are handed. */
export interface EngineDeps {
  log(line: string): void
  journals: JournalScope
  kitOf(sessionId: string | null): SessionKit
  /** Asked for every `file:` address that a page of the session requests: a frame, a link, a script's own move. */
  mayLoadFile(sessionId: string | null, fileUrl: string): boolean
}

/** A refusal that the model can act on has `ok` false; a wrong call is thrown. Named is what the service reads. */
export interface EngineResult {
  ok: boolean
  engine?: Engine
  url?: string
  title?: string
  note?: string
  error?: string
  errorCode?: string
  snapshotId?: string
  /** The target may lie in a frame that this engine can't enter. */
  crossFrameHint?: boolean
  renderHealth?: ({ ok?: boolean } & Partial<RenderHealth>) | null
  /** A picture or a PDF document. */
  base64?: string
  /** The value of an evaluated script. */
  json?: string
  [field: string]: unknown
}

export type ElementArgs<Name extends string = never> = CallArgs<'ref' | 'selector' | 'frame' | Name>
export type LoadArgs = CallArgs<'waitUntil' | 'unasked'>
export type SnapshotArgs = CallArgs<'mode' | 'interactive' | 'maxElements' | 'delayMs' | 'frame' | 'snapshotId'>
export type ClickArgs = ElementArgs<'button' | 'clickCount' | 'force'>
export type TypeArgs = ElementArgs<'text' | 'clear'>
export type SelectArgs = ElementArgs<'value' | 'label'>
export type ScrollArgs = ElementArgs<'direction' | 'amount'>
export type KeyArgs = CallArgs<'key' | 'modifiers' | 'frame'>
export type DragArgs = ElementArgs<'toRef' | 'toSelector' | 'dx' | 'dy'>
export type UploadArgs = ElementArgs<'filePath' | 'mime'>
export type ScreenshotArgs = ElementArgs<'fullPage' | 'annotate'>
export type ObserveArgs = SnapshotArgs & CallArgs<'screenshot' | 'fullPage' | 'annotate'>
export type PdfArgs = CallArgs<'format' | 'landscape' | 'printBackground'>
export type EvaluateArgs = CallArgs<'script' | 'maxChars' | 'frame'>
export type ExpectArgs = CallArgs<'assertions' | 'frame'>
export type A11yArgs = CallArgs<'maxNodes' | 'delayMs' | 'frame'>
export type WaitArgs = CallArgs<
  'kind' | 'type' | 'value' | 'text' | 'selector' | 'url' | 'expression' | 'script' | 'state' | 'intervalMs' | 'frame'
>
export type TabsArgs = CallArgs<'action' | 'tabId' | 'url' | 'waitUntil'>
export type DownloadsArgs = CallArgs<'action'>
export type DialogArgs = CallArgs<'action' | 'policy' | 'accept' | 'promptText'>
export type RouteArgs = CallArgs<
  'action' | 'id' | 'urlPattern' | 'pattern' | 'type' | 'status' | 'body' | 'headers' | 'contentType' | 'errorReason'
>
export type EmulateArgs = CallArgs<'action' | 'geolocation' | 'timezone' | 'locale' | 'permissions'>
export type ViewportArgs = CallArgs<'width' | 'height' | 'deviceScaleFactor' | 'mobile' | 'reset'>

/** The operations that take one record of arguments, each with its record. */
export interface PageOperationArgs {
  reload: LoadArgs
  goBack: LoadArgs
  goForward: LoadArgs
  snapshot: SnapshotArgs
  click: ClickArgs
  typeText: TypeArgs
  selectOption: SelectArgs
  scroll: ScrollArgs
  pressKey: KeyArgs
  hover: ElementArgs
  drag: DragArgs
  uploadFile: UploadArgs
  screenshot: ScreenshotArgs
  observe: ObserveArgs
  pdf: PdfArgs
  evaluateScript: EvaluateArgs
  frames: CallArgs
  waitFor: WaitArgs
  a11ySnapshot: A11yArgs
  readLocalStorage: CallArgs
  tabs: TabsArgs
  emulate: EmulateArgs
  setViewport: ViewportArgs
  /** Takes over a size that was set on the other engine; creates no page. */
  stageViewport: ViewportArgs
}
export type PageOperation = keyof PageOperationArgs
export type PageOperations = { [Name in PageOperation]: (args: PageOperationArgs[Name]) => Promise<EngineResult> }

export interface BrowserEngine extends PageOperations {
  navigate(url: string, args: LoadArgs): Promise<EngineResult>
  /** Answers the page's own report; the service shapes it. */
  expect(assertions: Assertion[], args: ExpectArgs): Promise<EngineResult>
  importLocalStorage(entries: Record<string, unknown>, args: CallArgs): Promise<EngineResult>
  /** Afterwards the session's pages hold their requests for its rules exactly when it has any. */
  applyRoutes(sessionId: string | null): Promise<unknown>
  close(): Promise<unknown>
}
