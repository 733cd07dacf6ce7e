// The table of the operations that work on the shown page, and what each needs of that page before it begins.

import { setTimeout as sleep } from 'node:timers/promises'
import { codeOf } from '../../../foundation/base/unknown-value.ts'
import { getStopOfCall } from '../../../foundation/core-client/run-cancel.ts'
import type { CallArgs } from '../call-args.ts'
import { joinNotes, numberOr } from '../call-args.ts'
import type { EngineResult, ExpectArgs, LoadArgs } from '../engine.ts'
import { FORM_PENDING, FORM_WAIT_MS, REPLACED_NOTE } from '../engine.ts'
import { type Assertion, buildExpectScript } from '../in-page/assertions.ts'
import { normalizeFrameSpec } from '../in-page/frame-spec.ts'
import { buildImportLocalStorageScript, buildReadLocalStorageScript } from '../in-page/interactions.ts'
import { DIALOG_NOTE, DIALOG_PENDING } from '../shared/page-dialogs.ts'
import { assertBrowserLoadUrl } from '../url-policy.ts'
import type { createEmulation } from './emulation.ts'
import { listFrames } from './frames.ts'
import { click, drag, hover, pressKey, scroll, selectOption, typeText, uploadFile } from './interactions.ts'
import { goInHistory, navigate, reload } from './navigation.ts'
import { observe, pdf, screenshot } from './pictures.ts'
import { a11ySnapshot, evaluateScript, snapshot, waitFor } from './reading.ts'
import type { TabTable } from './tab-table.ts'
import { createViewCall, type ViewCall, type ViewSurroundings } from './view-call.ts'
import type { ViewPage } from './view-page.ts'

/** So long after the user's last key or click he is done with them, and the agent waits no longer than the other for it. */
const USER_PAUSE_MS = 1500
const LONGEST_WAIT_MS = 30_000
const USER_ACTED: EngineResult = {
  ok: false,
  errorCode: 'USER_ACTED',
  error: '用户刚刚亲自在这个页面里点击或输入过，可能已经提交；本次操作未执行，请先 browser_snapshot',
  retryable: false,
}

type Work<Args> = (call: ViewCall, args: Args) => Promise<EngineResult>

export function createPageOperations(
  table: TabTable,
  emulation: ReturnType<typeof createEmulation>,
  surroundings: ViewSurroundings,
) {
  /** When the agent has last seen the page, by the clock of the user's input. To wait for a text there shows nothing else. */
  const seenAt = new WeakMap<ViewPage, number>()

  /** What he types would land in the agent's field, and what he has just sent would be sent again. */
  async function hasUserActed(page: ViewPage): Promise<boolean> {
    const { lastInputAt } = page.view.display
    const deadline = performance.now() + LONGEST_WAIT_MS
    if (lastInputAt() <= (seenAt.get(page) ?? 0)) return false
    const stop = getStopOfCall()
    while (!stop?.aborted && performance.now() < Math.min(lastInputAt() + USER_PAUSE_MS, deadline)) await sleep(100)
    return true
  }

  /** `onDialog` is the answer when a dialog that waits for the agent opens meanwhile. */
  function onPage<Args extends CallArgs>(work: Work<Args>, onDialog: EngineResult, does?: 'look' | 'input') {
    return async (args: Args): Promise<EngineResult> => {
      const before = table.activeTab()?.page
      const page = await table.ensureView()
      if (page.isHeld()) return DIALOG_PENDING
      if (!(await page.formIsAnswered(numberOr(args.timeoutMs, FORM_WAIT_MS)))) return FORM_PENDING
      await page.view.display.atRest()
      if (does === 'input' && (await hasUserActed(page))) return page.news.tell(USER_ACTED)
      const startedAt = performance.now()
      const result = await work(createViewCall(page, args, surroundings), args).catch((error) => {
        if (codeOf(error) !== DIALOG_PENDING.errorCode) throw error
        return onDialog
      })
      if (does === 'look') seenAt.set(page, startedAt)
      const isReplaced = before && before !== page && !page.state.url
      return page.news.tell(isReplaced ? { ...result, note: joinNotes(result.note, REPLACED_NOTE) } : result)
    }
  }
  const reads = <Args extends CallArgs>(work: Work<Args>) => onPage(work, DIALOG_PENDING)
  const looks = <Args extends CallArgs>(work: Work<Args>) => onPage(work, DIALOG_PENDING, 'look')
  const acts = <Args extends CallArgs>(work: Work<Args>) => onPage(work, { ok: true, note: DIALOG_NOTE })
  const usesInput = <Args extends CallArgs>(work: Work<Args>) => onPage(work, { ok: true, note: DIALOG_NOTE }, 'input')

  /** It opens no page. */
  function needsPage(work: Work<CallArgs>, refusal: EngineResult) {
    return async (args: CallArgs) => (table.shownPage()?.state.url ? reads(work)(args) : refusal)
  }

  /** Also the way out of a page that hangs or waits on a dialog. */
  function leaves(work: Work<LoadArgs>) {
    return async (args: LoadArgs) => {
      await table.shownPage()?.prepareToLeave()
      return onPage(work, { ok: true, note: DIALOG_NOTE }, 'look')(args)
    }
  }

  async function goTo(address: string, args: LoadArgs) {
    const url = assertBrowserLoadUrl(address)
    return leaves((call) => navigate(call, url, args))(args)
  }

  /** A page that has died is loaded again in a new view. */
  function reloadOrReopen(args: LoadArgs) {
    const { url } = table.shownState()
    return leaves(async (call) =>
      url && !call.page.state.url ? { ...(await navigate(call, url, args)), action: 'reload' } : reload(call, args),
    )(args)
  }

  return {
    navigate: goTo,
    reload: reloadOrReopen,
    goBack: leaves((call, args) => goInHistory(call, args, 'back')),
    goForward: leaves((call, args) => goInHistory(call, args, 'forward')),

    click: usesInput(click),
    typeText: usesInput(typeText),
    selectOption: usesInput(selectOption),
    scroll: acts(scroll),
    pressKey: usesInput(pressKey),
    hover: acts(hover),
    drag: usesInput(drag),
    uploadFile: usesInput(uploadFile),

    snapshot: looks(snapshot),
    a11ySnapshot: looks(a11ySnapshot),
    screenshot: looks(screenshot),
    observe: looks(observe),
    pdf: reads(pdf),
    evaluateScript: looks(evaluateScript),
    waitFor: reads(waitFor),
    emulate: reads(emulation.emulate),
    expect: (assertions: Assertion[], args: ExpectArgs) =>
      reads((call) => call.evaluate(buildExpectScript(assertions, normalizeFrameSpec(args.frame))))(args),
    importLocalStorage: (entries: Record<string, unknown>, args: CallArgs) =>
      reads((call) => call.evaluate(buildImportLocalStorageScript(entries)))(args),
    readLocalStorage: needsPage((call) => call.evaluate(buildReadLocalStorageScript()), {
      ok: false,
      error: '当前没有已打开的页面，无法读取 localStorage',
    }),
    frames: needsPage(listFrames, { ok: false, error: '浏览器尚未打开页面，无法列出 frame', frames: [] }),
  }
}
