// The one object behind the agent's browser tools. It owns both engines and what is known of each chat session's page,
// and touches no file: pictures and documents leave it as text.

import { codedError } from '../../foundation/base/coded-error.ts'
import { isGiven, messageOf } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { getStopOfCall } from '../../foundation/core-client/run-cancel.ts'
import { createPlaywrightRunner } from './automation/playwright-runner.ts'
import { actionOf, type CallArgs, joinNotes, scriptTimeoutOf } from './call-args.ts'
import { mintSnapshotId, normalizeSnapshotId } from './element-refs.ts'
import type {
  PageOperationArgs as Args,
  DialogArgs,
  DownloadsArgs,
  EngineDeps,
  ExpectArgs,
  RouteArgs,
  TypeArgs,
} from './engine.ts'
import { applyTarget, type BrowserTarget, ENGINE_BROWSERVIEW, ENGINE_PLAYWRIGHT } from './engine-target.ts'
import { normalizeAssertions, shapeExpectResult } from './in-page/assertions.ts'
import { buildContentSignalsScript } from './in-page/observation.ts'
import { createJournalScope } from './journals/journal-scope.ts'
import { exportCookies } from './partition-cookies.ts'
import { type BrowserResult, createDispatch } from './service/dispatch.ts'
import { createJournalQueries } from './service/journal-queries.ts'
import { createLoginState, type LoginStateConfirmations } from './service/login-state.ts'
import { runVisualDiff, type VisualDiffArgs } from './service/visual-diff.ts'
import { createBrowserSessionScope } from './session-scope.ts'
import { createSessionKit, type SessionKit } from './shared/session-kit.ts'
import type { ViewEngine } from './view/controller.ts'

export interface BrowserServiceDeps extends LoginStateConfirmations {
  log(line: string): void
  createView(deps: EngineDeps): ViewEngine
}

export type BrowserService = ReturnType<typeof createBrowserService>
export type BrowserServiceStatus = ReturnType<BrowserService['status']>

/**
 * The order of construction matters: the journals resolve their default session through sessions,
 * the view comes before the automation engine because that borrows its cookieStore, and dispatch
 * needs both engines.
 */
export function createBrowserService({ log, createView, ...confirmations }: BrowserServiceDeps) {
  const sessions = createBrowserSessionScope()
  const journals = createJournalScope({ resolveDefaultSessionId: sessions.getActiveViewSessionId })
  /** The view has turned to this session, and does not show its page yet. */
  let arriving: { sessionId: string } | null = null
  // Rules and kits outlive closeSession and close, and go only in removeSession, so they also hold
  // for a session's later pages.
  const fileRules = new Map<string, (fileUrl: string) => boolean>()
  const kits = new Map<string, SessionKit>()
  // Makes the kit at first need; later calls for the same key get the same one, so the engines and
  // ofSession share its routes, dialogs and downloads.
  const kitOf = (sessionId: string | null) => kits.getOrInsertComputed(journals.keyOf(sessionId), createSessionKit)
  const engineDeps: EngineDeps = {
    log,
    journals,
    kitOf,
    mayLoadFile: (sessionId, fileUrl) => fileRules.get(journals.keyOf(sessionId))?.(fileUrl) ?? false,
  }
  const view = createView(engineDeps)
  const automation = createPlaywrightRunner({ ...engineDeps, cookieStore: view.cookieStore, showsMereCopy })
  const dispatch = createDispatch({ view, automation, sessions, journals, log })
  const { engines, targetFor, prepare, plain, inspect, interaction, capture, history } = dispatch

  // False when no copy time is recorded. Otherwise a background session still counts as a copy,
  // and the foreground one does until the view has been used since that time.
  function showsMereCopy(sessionId: string | null) {
    const shownAt = sessions.getMeta(journals.keyOf(sessionId))?.copyShownAt
    return shownAt !== undefined && (sessions.isBackgroundSession(sessionId) || !view.isUsedSince(shownAt))
  }

  /** From now on only the refs of this snapshot count in its session. */
  function stampSnapshotIdentity(result: BrowserResult): BrowserResult {
    // A failed result, or one without a usable id, passes through and leaves the session's last
    // recorded snapshot as it was.
    const id = normalizeSnapshotId(result.snapshotId)
    if (!result.ok || !id) return result
    const key = journals.keyOf(result.target.sessionId)
    const { epoch } = sessions.recordSnapshot(key, { id, engine: result.engine, url: result.url ?? '' })
    return { ...result, refEpoch: epoch }
  }

  /** The other engine takes the size too, so that a change of engine changes no verdict. */
  async function setViewport(args: Args['setViewport']) {
    const target = await prepare(args)
    // The owner goes first, and its failure ends the call before the other engine is touched. A
    // failed mirror is only logged, and mirroredTo is then null, as it is for a background
    // session.
    const result = await dispatch.runAsOwner('setViewport', args, target)
    const mirroredTo = target.backgroundSession ? null : await stageOnOtherEngine(args, target)
    const note = joinNotes(result.note, mirroredTo && `视口已同步到 ${mirroredTo}，换引擎后仍按同一尺寸渲染。`)
    return applyTarget({ ...result, mirroredTo, note }, target)
  }

  async function stageOnOtherEngine(args: Args['setViewport'], target: BrowserTarget) {
    const other = target.engine === ENGINE_PLAYWRIGHT ? ENGINE_BROWSERVIEW : ENGINE_PLAYWRIGHT
    try {
      await dispatch.run(other, 'stageViewport', args, target)
      return other
    } catch (error) {
      log(`browser viewport mirror (${other}): ${messageOf(error)}`)
      return null
    }
  }

  /** Needs no page: what it sets holds for those to come. */
  async function ofSession<Result extends object>(args: CallArgs, operate: (kit: SessionKit) => Promise<Result>) {
    const target = targetFor(args)
    return applyTarget(await operate(kitOf(target.sessionId)), target)
  }

  const route = (args: RouteArgs) =>
    ofSession(args, async ({ routes }) => {
      // The kit's rules change first, because applyRoutes gets only the session id and no rules.
      // Telling both engines keeps the rules in force when the session changes engine.
      const result = routes.operate(args)
      const { sessionId } = targetFor(args)
      await Promise.all([view, automation].map((engine) => engine.applyRoutes(sessionId)))
      return result
    })

  const withinScriptLimit = <T>(work: Promise<T>, args: CallArgs, what: string) =>
    withTimeout(work, scriptTimeoutOf(args), { code: 'EVALUATE_TIMEOUT', message: (ms) => `${what}（${ms}ms）` })

  async function evaluate(args: Args['evaluateScript']) {
    // The page is prepared outside the limit, so the time measured is that of the script and not
    // of opening a browser. The same holds in expect.
    const target = await prepare(args)
    const work = dispatch.run(target.engine, 'evaluateScript', args, target)
    return dispatch.finish(await withinScriptLimit(work, args, '脚本执行超时'), target)
  }

  async function expect(args: ExpectArgs) {
    const assertions = normalizeAssertions(args.assertions)
    const target = await prepare(args)
    const { engine, sessionId } = target
    const work = engines[engine].expect(assertions, { ...args, sessionId })
    const report = await withinScriptLimit(work, args, '断言执行超时')
    // An errorCode means that the assertions could not be judged, so results is an empty list. A
    // report that is not ok but has no errorCode goes through the same shaping as a passing one.
    const isRefused = !report.ok && report.errorCode
    return dispatch.finish(isRefused ? { ...report, results: [] } : shapeExpectResult(report, { engine }), target)
  }

  /** Null stands for signals that could not be had, never for an empty page. */
  async function probePageContent(args: CallArgs): Promise<unknown> {
    try {
      // frame is cleared after the spread, so the signals come from the main document even if the
      // caller named a frame.
      const { json } = await evaluate({ ...args, frame: undefined, script: `return ${buildContentSignalsScript()}` })
      return json ? JSON.parse(json) : null
    } catch (error) {
      log(`Browser content probe: ${messageOf(error)}`)
      return null
    }
  }

  /** The engine is named for each step, so a comparison never changes it. */
  async function visualDiff(args: VisualDiffArgs, baseline: Uint8Array | null) {
    // Engine and session are settled once and given to both steps. Without a picture the
    // comparison ends in an error that carries the whole answer as diagnostics; missing signals do
    // not stop it.
    const target = targetFor(args)
    const { engine, sessionId } = target
    const { ref, selector, fullPage, timeoutMs } = args
    const shot = await capture('screenshot', { engine, sessionId, ref, selector, fullPage })
    if (!shot.base64) throw codedError('DIFF_NO_SCREENSHOT', '视觉差异需要先拿到当前截图', { diagnostics: shot })
    const page = await probePageContent({ engine, sessionId, timeoutMs })
    return applyTarget(await runVisualDiff({ screenshot: shot.base64, page, baseline }, args), target)
  }

  function engineStates(sessionId: unknown) {
    const playwright = automation.status()
    const activeEngine = dispatch.ownerEngine(sessionId)
    return { ok: true, activeEngine, playwrightHeaded: playwright.headed, browserview: view.status(), playwright }
  }

  async function configure({ playwrightHeaded, sessionId }: CallArgs<'playwrightHeaded'>) {
    // Leaving playwrightHeaded out only reads the states, whereas false asks for headless. A
    // change of mode closes the automation browser with its sessions, as session-table.ts shows,
    // so pages open there are lost.
    if (isGiven(playwrightHeaded)) await automation.setHeaded(Boolean(playwrightHeaded))
    return engineStates(sessionId)
  }

  /** Of the foreground session. */
  function status() {
    const viewSessionId = sessions.getActiveViewSessionId()
    const target = targetFor({})
    const snapshot = sessions.getMeta(journals.keyOf(viewSessionId))?.snapshot ?? null
    const { backgroundSession } = target
    return { ...engineStates(viewSessionId), target, viewSessionId, backgroundSession, snapshot }
  }

  /** The user may close the agent's tab as soon as he reads 'Booked' there, and the agent would book again. */
  async function tabs(args: Args['tabs']) {
    // Read before the call, since afterwards the view may already show another tab. Closing a tab
    // that was not on show leaves activeTabId alone, so no work counts as lost.
    const shown = view.status().activeTabId
    const result = await plain('tabs', args)
    const isClosedByUser = !getStopOfCall() && actionOf(args) === 'close' && result.activeTabId !== shown
    if (isClosedByUser) sessions.loseWork(journals.keyOf(result.target.sessionId))
    return result
  }

  /** The pages of one session: another's may hold a form half filled in, or a login that is nowhere else. */
  async function closeSession(args: CallArgs) {
    const { sessionId } = targetFor(args)
    const key = journals.keyOf(sessionId)
    // The view is closed only for a session that is not in the background; otherwise the second
    // entry is just false. Page facts and journal go after both closings, which takes in what was
    // recorded during them.
    await Promise.all([
      automation.closeSession(sessionId ?? ''),
      !sessions.isBackgroundSession(sessionId) && view.close(),
    ])
    sessions.forgetPage(key)
    journals.drop(key)
    return { ok: true }
  }

  /** The journals go too: their entries would pass for evidence of a later page. */
  async function close() {
    await Promise.all([automation.close(), view.close()])
    sessions.forgetPages()
    journals.reset()
    return { ok: true }
  }

  /** The view turns to another session, and shows the page that this one had. */
  function setActiveViewSessionId(sessionId: unknown) {
    const previous = sessions.getActiveViewSessionId()
    dispatch.followUser(previous)
    // Once the user has worked in the view it is no mere copy. Clearing the time keeps that
    // verdict when the session goes into the background, where showsMereCopy no longer asks the
    // view; so this must run before the active id changes.
    if (previous && !showsMereCopy(previous)) sessions.updateMeta(previous, { copyShownAt: undefined })
    sessions.setActiveViewSessionId(sessionId)
    const next = sessions.getActiveViewSessionId()
    // While the previous session is still arriving, the view's address is not yet its own. On a
    // move from A to B and on to C before B has loaded, B keeps the url it had instead of taking
    // over A's.
    if (previous && previous !== next && previous !== arriving?.sessionId) {
      const { url, title } = view.status()
      sessions.updateMeta(previous, { url, title, engine: dispatch.ownerEngine(previous) })
    }
    const swap = view.activateSession(next)
    const url = swap.swapped && next && sessions.getMeta(next)?.url
    // The view loads the address afresh, so a page that it owned comes back without its state. A
    // page owned by the automation engine lives in that engine's context, and the view shows a
    // copy.
    if (url && dispatch.ownerEngine(next) === ENGINE_BROWSERVIEW) sessions.loseWork(next)
    automation.activateSession(next)
    if (swap.swapped) arriving = null
    // Not awaited, so the caller gets swap at once. showAgain runs up to its first await before it
    // returns, so arriving is set by then; clearing the old mark must therefore come before this
    // call.
    if (url) void showAgain(url, next)
    return swap
  }

  async function showAgain(url: string, sessionId: string) {
    const arrival = { sessionId }
    arriving = arrival
    if (dispatch.ownerEngine(sessionId) === ENGINE_PLAYWRIGHT) dispatch.beginCopy(sessionId)
    await view.navigate(url, { waitUntil: 'domcontentloaded', unasked: true }).catch(() => {}) // the pane tells
    // Compares the object and not the id: when the user leaves B and comes back, the first, slower
    // load must not clear the mark of the second.
    if (arriving === arrival) arriving = null
  }

  /** A deleted session's pages are closed, and its logins leave the disk. */
  async function removeSession(sessionId: string) {
    // The view turns away first, so that the partition is not removed under the session on show.
    // An error in closing is logged, and the records below are dropped all the same.
    if (sessions.getActiveViewSessionId() === sessionId) setActiveViewSessionId(null)
    await Promise.all([automation.closeSession(sessionId), view.removePartition(sessionId)]).catch((error) =>
      log(`browser remove session: ${messageOf(error)}`),
    )
    sessions.forget(sessionId)
    journals.drop(sessionId)
    fileRules.delete(sessionId)
    kits.delete(sessionId)
  }

  return {
    navigate: dispatch.navigate,
    reload: (args: Args['reload']) => history('reload', args),
    goBack: (args: Args['goBack']) => history('goBack', args),
    goForward: (args: Args['goForward']) => history('goForward', args),

    // The id is minted here and overrides one in args; stampSnapshotIdentity then records it from
    // the answer. observe is given none here and is stamped only if its result brings one.
    snapshot: (args: Args['snapshot']) =>
      capture('snapshot', { ...args, snapshotId: mintSnapshotId() }).then(stampSnapshotIdentity),
    observe: (args: Args['observe']) => capture('observe', args).then(stampSnapshotIdentity),
    screenshot: (args: Args['screenshot']) => capture('screenshot', args),
    waitFor: (args: Args['waitFor']) => capture('waitFor', args),
    a11ySnapshot: (args: Args['a11ySnapshot']) => plain('a11ySnapshot', args),
    frames: (args: CallArgs) => inspect('frames', args),
    pdf: dispatch.pdf,
    evaluate,
    expect,
    visualDiff,

    click: (args: Args['click']) => interaction('click', args),
    type: (args: TypeArgs) => interaction('typeText', args),
    // The same action as type; clear stands after the spread, so a value from the caller cannot
    // undo it.
    fill: (args: TypeArgs) => interaction('typeText', { ...args, clear: true }),
    selectOption: (args: Args['selectOption']) => interaction('selectOption', args),
    hover: (args: Args['hover']) => interaction('hover', args),
    drag: (args: Args['drag']) => plain('drag', args),
    scroll: (args: Args['scroll']) => plain('scroll', args),
    pressKey: (args: Args['pressKey']) => plain('pressKey', args),
    uploadFile: (args: Args['uploadFile']) => plain('uploadFile', args),

    tabs,
    downloads: (args: DownloadsArgs) => ofSession(args, ({ downloads }) => downloads.operate(args)),
    dialog: (args: DialogArgs) => ofSession(args, ({ dialogs }) => dialogs.operate(args)),
    route,
    emulate: (args: Args['emulate']) => plain('emulate', args),
    setViewport,

    ...createLoginState({ ...confirmations, dispatch, automation, cookieStore: view.cookieStore }),
    ...createJournalQueries(journals, dispatch),
    /** What a request of the program's own carries when it works for that session. */
    cookiesOf: (sessionId: string | null) => (url: string) => exportCookies(view.cookieStore(sessionId), url),

    resolveEngine: (args: CallArgs) => targetFor(args).engine,
    /** Says which local files the session's pages may load. Until then they load none. */
    setFileRule: (sessionId: unknown, mayLoad: (fileUrl: string) => boolean) =>
      void fileRules.set(journals.keyOf(sessionId), mayLoad),
    configure,
    status,
    closeSession,
    close,
    removeSession,
    setActiveViewSessionId,
    setPanelState: view.setPanelState,
  }
}
