// The table of the operations that work on the shown page, and what each needs of that page before it begins.

import { codeOf } from '../../../foundation/base/unknown-value.ts'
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

type Work<Args> = (call: ViewCall, args: Args) => Promise<EngineResult>

export function createPageOperations(
  table: TabTable,
  emulation: ReturnType<typeof createEmulation>,
  surroundings: ViewSurroundings,
) {
  /** `onDialog` is the answer when a dialog that waits for the agent opens meanwhile. */
  function onPage<Args extends CallArgs>(work: Work<Args>, onDialog: EngineResult) {
    return async (args: Args): Promise<EngineResult> => {
      const before = table.activeTab()?.page
      const page = await table.ensureView()
      if (page.isHeld()) return DIALOG_PENDING
      if (!(await page.formIsAnswered(numberOr(args.timeoutMs, FORM_WAIT_MS)))) return FORM_PENDING
      await page.view.display.atRest()
      const result = await work(createViewCall(page, args, surroundings), args).catch((error) => {
        if (codeOf(error) !== DIALOG_PENDING.errorCode) throw error
        return onDialog
      })
      const isReplaced = before && before !== page && !page.state.url
      return page.news.tell(isReplaced ? { ...result, note: joinNotes(result.note, REPLACED_NOTE) } : result)
    }
  }
  const reads = <Args extends CallArgs>(work: Work<Args>) => onPage(work, DIALOG_PENDING)
  const acts = <Args extends CallArgs>(work: Work<Args>) => onPage(work, { ok: true, note: DIALOG_NOTE })

  /** It opens no page. */
  function needsPage(work: Work<CallArgs>, refusal: EngineResult) {
    return async (args: CallArgs) => (table.shownPage()?.state.url ? reads(work)(args) : refusal)
  }

  /** Also the way out of a page that hangs or waits on a dialog. */
  function leaves(work: Work<LoadArgs>) {
    return async (args: LoadArgs) => {
      await table.shownPage()?.prepareToLeave()
      return acts(work)(args)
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

    click: acts(click),
    typeText: acts(typeText),
    selectOption: acts(selectOption),
    scroll: acts(scroll),
    pressKey: acts(pressKey),
    hover: acts(hover),
    drag: acts(drag),
    uploadFile: acts(uploadFile),

    snapshot: reads(snapshot),
    a11ySnapshot: reads(a11ySnapshot),
    screenshot: reads(screenshot),
    observe: reads(observe),
    pdf: reads(pdf),
    evaluateScript: reads(evaluateScript),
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
