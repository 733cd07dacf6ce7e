// The automation engine: a browser outside the window, with one isolated context for each chat session. It serves the
// background sessions, and takes over where the view can't go on.

import { stripVTControlCharacters } from 'node:util'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { getStopOfCall } from '../../../foundation/core-client/run-cancel.ts'
import { type CallArgs, delayOf, joinNotes, numberOr, scriptTimeoutOf } from '../call-args.ts'
import type { BrowserEngine, EngineDeps, EngineResult, TabsArgs, ViewportArgs } from '../engine.ts'
import { FORM_PENDING, REPLACED_NOTE } from '../engine.ts'
import { ENGINE_PLAYWRIGHT } from '../engine-target.ts'
import { buildEvaluateScript } from '../in-page/evaluation.ts'
import type { AgentAction } from '../journals/timeline.ts'
import { removeCookiesFromView } from '../partition-cookies.ts'
import { DIALOG_NOTE, DIALOG_PENDING } from '../shared/page-dialogs.ts'
import { assertBrowserLoadUrl } from '../url-policy.ts'
import { observe, pdf, screenshot } from './capture.ts'
import { type CookieCopy, type CookieSyncDeps, cookieStoreOf, createCookieSync } from './cookie-sync.ts'
import { createEmulation } from './emulation.ts'
import { listFrames } from './frames.ts'
import { a11ySnapshot, evaluateScript, expect, importLocalStorage, readLocalStorage } from './inspection.ts'
import { click, drag, hover, pressKey, scroll, selectOption, typeText, uploadFile } from './interactions.ts'
import { createInterception } from './interception.ts'
import { isDriverAvailable } from './launch.ts'
import { navigate, reload, step, tabs } from './navigation.ts'
import { watchSession } from './page-events.ts'
import { createPageGuard, HELD_BY_DIALOG } from './page-guard.ts'
import { type PageCall, Refusal, recordAction, type Session } from './session.ts'
import { createSessionTable } from './session-table.ts'
import { snapshot } from './snapshot.ts'
import { waitFor } from './waiting.ts'

const ACTION_TIMEOUT_MS = 15_000
const WAIT_TIMEOUT_MS = 30_000
const LOAD_TIMEOUT_MS = 60_000

/**
 * Matches the driver's own wording, as in "Timeout 15000ms exceeded".
 */
const DRIVER_TIMEOUT = /Timeout [\d.]+ms exceeded/

/** How an operation stands to a dialog that waits for the agent. */
type DialogRule =
  | 'reads' // it can't be done while one is open
  | 'acts' // it may be what opens one, and is done then
  | 'leaves' // it is also a way out of one

type Work<Args> = (call: PageCall, args: Args) => Promise<EngineResult>

export type AutomationEngine = ReturnType<typeof createPlaywrightRunner>

/**
 * One guard and one table serve all sessions: the listeners of page-events report crashes, dialogs
 * and forms to the same guard that onPage asks before it starts work.
 */
export function createPlaywrightRunner(deps: EngineDeps & CookieSyncDeps) {
  const { log, journals, kitOf } = deps
  const guard = createPageGuard()
  const emulation = createEmulation(kitOf)
  const interception = createInterception(deps)
  const copyCookies = createCookieSync(deps)
  const table = createSessionTable({ log, journals, kitOf, contextOptions: emulation.contextOptions, equip })

  async function openTab(session: Session) {
    // The listener in page-events makes the new page the current one. It applies the viewport
    // without waiting, so that is awaited here, before anything is loaded.
    const page = await session.context.newPage()
    await emulation.applyViewportToPage(session, page)
    return page
  }

  // The order matters: without the listeners the first tab would not become session.page, and
  // without the routes its first requests would pass the agent's rules by.
  async function equip(session: Session) {
    await watchSession(session, { log, journals, kitOf, guard, ...emulation })
    await interception.applyRoutesToContext(session)
    await Promise.all([openTab(session), copyCookies(session, {})])
  }

  const signed = (result: EngineResult): EngineResult => ({
    ...result,
    engine: ENGINE_PLAYWRIGHT,
    channel: table.channel(),
  })

  // A Refusal is an answer and becomes a normal result. Other errors are thrown on, a driver
  // time-out with retryable set to false.
  function answerOrThrow(error: unknown): EngineResult {
    if (error instanceof Refusal) return error.body
    if (!(error instanceof Error)) throw error
    error.message = stripVTControlCharacters(error.message) // the driver colours its log
    // It has waited its whole time. By its message it would be tried again, and a click perhaps made twice.
    throw DRIVER_TIMEOUT.test(error.message) ? Object.assign(error, { retryable: false }) : error
  }

  async function livePage(args: CallArgs) {
    const found = await table.ensurePage(args)
    // A replaced page has been closed and an empty one opened, so the current page must be looked
    // up again: found.page is the dead one.
    const isReplaced = await guard.replaceIfDead(found.session, found.page)
    return { ...(isReplaced ? await table.ensurePage(args) : found), isReplaced }
  }

  /** Runs the work on the current page of the call's session, which is made if it is missing. */
  function onPage<Args extends CallArgs & { delayMs?: unknown }>(
    rule: DialogRule,
    work: Work<Args>,
    defaultTimeout = ACTION_TIMEOUT_MS,
  ) {
    return (args: Args) =>
      table.whileBusy(args, async () => {
        // Taken before the page is fetched, so that time counts. With a limit of 15000 and 2000
        // spent here, the guard doubts the page 15000 - 2000 - 50 = 12950 ms after its watch
        // begins.
        const since = Date.now()
        const { session, page, isReplaced } = await livePage(args)
        // A held page answers nothing until its dialog is settled, so the work is not even begun.
        // A load may go ahead, since it can leave the page and its dialog.
        if (rule !== 'leaves' && guard.isHeld(page)) return signed(DIALOG_PENDING)
        // At least 1, because the driver takes a time-out of 0 for none at all.
        const timeout = Math.max(1, numberOr(args.timeoutMs, defaultTimeout))
        // Waiting for the form does not shorten the time given to the work, yet it counts from
        // since, so the guard doubts the page sooner.
        if (rule !== 'leaves' && !(await guard.formIsAnswered(page, timeout))) return signed(FORM_PENDING)
        const record = (type: string, action: AgentAction) =>
          recordAction(journals, session, type, { url: page.url(), ...action })
        const signal = getStopOfCall()
        // Refusals must become results before guard.watch sees them: it marks the page as suspect
        // at a rejection, and the next call would then probe a page that only said no.
        const working = work({ session, page, timeout, signal, record }, args).catch(answerOrThrow)
        const outcome = await guard.watch(page, { since, limit: timeout + delayOf(args) }, working)
        // A dialog does not stop the work; its result is just no longer awaited. A click counts as
        // done, since it may be what opened the dialog, while a read has nothing to show.
        if (outcome === HELD_BY_DIALOG)
          return signed(rule === 'reads' ? DIALOG_PENDING : { ok: true, url: page.url(), note: DIALOG_NOTE })
        const noted = isReplaced ? { ...outcome, note: joinNotes(outcome.note, REPLACED_NOTE) } : outcome
        // News goes out with the result of finished work; the early answers above leave it for a
        // later call.
        return signed(session.news.tell(noted))
      })
  }

  // An undefined timeout falls to the default parameter of onPage, the 15 s of ACTION_TIMEOUT_MS.
  const reads = <Args extends CallArgs>(work: Work<Args>, timeout?: number) => onPage('reads', work, timeout)
  const acts = <Args extends CallArgs>(work: Work<Args>) => onPage('acts', work)
  const loads = <Args extends CallArgs>(work: Work<Args>) => onPage('leaves', work, LOAD_TIMEOUT_MS)

  // Runs inside the work, when the session exists, and must finish before the load: cookies and
  // the file rule would come too late for its first requests.
  const prepareLoad = (session: Session, url: string) =>
    Promise.all([copyCookies(session, { url }), interception.guardFiles(session, url)])

  async function manageTabs(args: TabsArgs) {
    // Checked before a session is touched, so an address that throws here opens no browser.
    const url = args.url ? assertBrowserLoadUrl(args.url) : ''
    return loads(async (call) => {
      if (url) await prepareLoad(call.session, url)
      return tabs(call, args, () => openTab(call.session))
    })(args)
  }

  function stageViewport(args: ViewportArgs) {
    // Looking up makes nothing: without a session the page is undefined and hasPage is false.
    const page = table.find(args)?.page
    return signed({ ...emulation.stageViewport(page, args), hasPage: page !== undefined })
  }

  const withMode = (result: EngineResult) => ({ ...result, headless: table.isHeadless() })

  const operations: BrowserEngine = {
    async navigate(rawUrl, args) {
      const url = assertBrowserLoadUrl(rawUrl)
      return loads(async (call) => {
        await prepareLoad(call.session, url)
        return withMode(await navigate(call, url, args))
      })(args)
    },
    reload: loads(reload),
    goBack: loads((call, args) => step(call, 'back', args)),
    goForward: loads((call, args) => step(call, 'forward', args)),
    tabs: manageTabs,

    snapshot: reads(snapshot),
    observe: reads(observe, WAIT_TIMEOUT_MS),
    // Built for each call, because the time limit depends on fullPage: 60 s for a whole page, else
    // 15 s, unless the caller names its own.
    screenshot: (args) =>
      // While the browser takes a long page whole, that answers nothing, and would pass for hung.
      reads((call) => screenshot(call, args).then(withMode), args.fullPage ? LOAD_TIMEOUT_MS : undefined)(args),
    waitFor: reads(waitFor, WAIT_TIMEOUT_MS),
    a11ySnapshot: reads(a11ySnapshot),
    readLocalStorage: reads(readLocalStorage),
    importLocalStorage: (entries, args) => reads((call) => importLocalStorage(call, entries))(args),
    // The work keeps the caller's arguments; onPage sees the timeoutMs from scriptTimeoutOf, which
    // sets call.timeout and the guard's limit.
    expect: (assertions, args) =>
      reads((call) => expect(call, assertions, args))({ ...args, timeoutMs: scriptTimeoutOf(args) }),
    async evaluateScript(args) {
      const script = buildEvaluateScript(args)
      return reads((call) => evaluateScript(call, args, script))({ ...args, timeoutMs: scriptTimeoutOf(args) })
    },
    async frames(args) {
      if (!table.find(args)) return signed({ ok: false, error: '尚未打开页面，无法列出 frame', frames: [] })
      return reads(({ page }) => listFrames(page))(args)
    },
    async pdf(args) {
      if (table.isHeadless()) return reads(pdf, LOAD_TIMEOUT_MS)(args)
      throw codedError(
        'PDF_HEADLESS_ONLY',
        'Playwright 只在无头模式下导出 PDF：请关闭可见窗口，或改用 engine=browserview。',
      )
    },

    click: acts(click),
    typeText: acts(typeText),
    selectOption: acts(selectOption),
    scroll: acts(scroll),
    pressKey: acts(pressKey),
    hover: acts(hover),
    drag: acts(drag),
    uploadFile: acts(uploadFile),

    async applyRoutes(sessionId) {
      // Without a session there is nothing to change yet: equip applies the rules when one is
      // made.
      const session = table.find({ sessionId })?.session
      if (session) await interception.applyRoutesToContext(session)
    },
    emulate: onPage('leaves', emulation.emulate),
    setViewport: reads(emulation.setViewport),
    stageViewport: async (args) => stageViewport(args),
    close: table.close,
  }

  return {
    ...operations,
    /** Without an address, for the session's own page. It never makes a context. */
    async syncSessionFromView(args: CallArgs & { url?: string; full?: boolean }): Promise<CookieCopy> {
      const found = table.find(args)
      if (!found) return { synced: 0, skipped: true }
      return copyCookies(found.session, { url: args.url ?? found.page.url(), full: args.full })
    },
    async removeCookies(args: CallArgs & { rows: readonly unknown[] }) {
      const found = table.find(args)
      if (found) await removeCookiesFromView(cookieStoreOf(found.session.context), args.rows)
    },
    pageUrl: (args: CallArgs) => table.find(args)?.page.url() ?? '',
    hasLost: table.hasLost,
    activateSession: table.activateSession,
    closeSession: table.closeSession,
    setHeaded: table.setHeaded,
    // The table's status comes last, so its fields win over those named here. isDriverAvailable
    // only looks the driver up, so asking for the status does not load it.
    status: () => ({
      ok: true,
      engine: ENGINE_PLAYWRIGHT,
      available: isDriverAvailable(),
      viewport: kitOf(null).viewport,
      ...table.status(),
    }),
  }
}
