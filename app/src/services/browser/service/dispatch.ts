// The way of a call to an engine: which one runs it, when the other takes over, and what the session remembers of it.
import { setTimeout as sleep } from 'node:timers/promises'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { createKeyedQueue } from '../../../foundation/base/keyed-queue.ts'
import { codeOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import { getAnswerAtWork } from '../../../foundation/core-client/answer-of-call.ts'
import { getStopOfCall } from '../../../foundation/core-client/run-cancel.ts'
import type { AutomationEngine } from '../automation/playwright-runner.ts'
import { type CallArgs, joinNotes, numberOr } from '../call-args.ts'
import { enrichRefFailure, REF_FAILURE } from '../element-refs.ts'
import type { EngineResult, LoadArgs, PageOperation, PageOperationArgs, PageOperations, PdfArgs } from '../engine.ts'
import { FORM_PENDING } from '../engine.ts'
import {
  applyTarget,
  type BrowserTarget,
  ENGINE_BROWSERVIEW,
  ENGINE_PLAYWRIGHT,
  type Engine,
  REASON,
  REASON_NOTE,
  type Reason,
  resolveTarget,
  retarget,
  type TargetFields,
} from '../engine-target.ts'
import type { JournalScope } from '../journals/journal-scope.ts'
import { isBrowserCaptureSurfaceError } from '../render-health.ts'
import type { BrowserSessionScope } from '../session-scope.ts'
import { isPlaceholderPageUrl } from '../url-policy.ts'
import type { ViewEngine } from '../view/controller.ts'

const HAND_OVER_TIMEOUT_MS = 30_000
const NOT_FOUND_CODES: readonly unknown[] = ['TARGET_NOT_FOUND', 'FRAME_NOT_FOUND']

/** What a page keeps only while it stays loaded, such as a form half filled in. */
const ACTS: ReadonlySet<PageOperation> = new Set([
  'click',
  'typeText',
  'selectOption',
  'pressKey',
  'drag',
  'uploadFile',
])
const LOOKS: ReadonlySet<PageOperation> = new Set([
  'snapshot',
  'observe',
  'screenshot',
  'a11ySnapshot',
  'evaluateScript',
])
const WORK_LOST =
  '页面已关闭或重新加载：此前填写的内容不在其中；已经提交的表单（如订单、付款）可能已经生效，重做之前先在网站上核实'
/** A page may be busy with the very thing that a click has set off. */
const OUTCOME_UNKNOWN =
  '页面在操作之后没有响应。操作可能已经执行（例如订单已经提交）：先核实结果，不要直接重做；页面可用 browser_navigate 重新打开'
/** Until its server answers, a page looks as it did before, and the agent would order again. Most answer sooner. */
const ANSWER_WAIT_MS = 500
const LOOK_FIRST = {
  ok: false,
  errorCode: 'PAGE_RELOADED',
  error: `${WORK_LOST}；本次操作未执行，请先 browser_snapshot`,
  retryable: false,
}

export type BrowserResult = EngineResult & TargetFields

export interface DispatchDeps {
  view: ViewEngine
  automation: AutomationEngine
  sessions: BrowserSessionScope
  journals: JournalScope
  log(line: string): void
}

export type Dispatch = ReturnType<typeof createDispatch>

export function createDispatch({ view, automation, sessions, journals, log }: DispatchDeps) {
  const inTurn = createKeyedQueue()
  /** What an answer of the model was refused. All that it does after that was chosen for another page than this. */
  const refusals = new WeakMap<object, EngineResult>()
  const engines = { [ENGINE_BROWSERVIEW]: view, [ENGINE_PLAYWRIGHT]: automation }

  const recordOf = (sessionId: unknown) => sessions.getMeta(journals.keyOf(sessionId))
  const ownerEngine = (sessionId: unknown) => recordOf(sessionId)?.engine ?? ENGINE_BROWSERVIEW

  function targetFor(args: CallArgs): BrowserTarget {
    const sessionId = sessions.resolveEffectiveSessionId(args.sessionId)
    return resolveTarget({
      requested: args.engine,
      sessionId,
      ownerEngine: ownerEngine(sessionId),
      isBackgroundSession: sessions.isBackgroundSession(sessionId),
    })
  }

  /**
   * The call keeps its session, should the window turn to another one meanwhile. Nothing is sent from a page that has
   * lost what the agent did there, before the agent has seen it. Two workers of one session take turns: a page has one
   * focus, and what one types would land in the other's field.
   */
  function run<Name extends PageOperation>(
    engine: Engine,
    name: Name,
    args: PageOperationArgs[Name],
    { sessionId }: BrowserTarget,
  ): Promise<EngineResult> {
    const key = journals.keyOf(sessionId)
    const work = () => runAlone(engine, name, { ...args, sessionId }, key)
    return ACTS.has(name) ? inTurn(key, work) : work()
  }

  async function runAlone<Name extends PageOperation>(
    engine: Engine,
    name: Name,
    args: PageOperationArgs[Name],
    key: string,
  ): Promise<EngineResult> {
    const operations: PageOperations = engines[engine]
    getStopOfCall()?.throwIfAborted() // it may have waited, for its turn or for a page
    const isLost = () => sessions.getMeta(key)?.work === 'lost'
    if (ACTS.has(name) && isLost()) return LOOK_FIRST
    const answer = getAnswerAtWork()
    const refusal = answer && refusals.get(answer)
    if (ACTS.has(name) && refusal) return refusal
    const unanswered = ACTS.has(name) ? journals.network(key).unanswered : undefined
    unanswered?.clear()
    const result = await operations[name](args).catch((error) => {
      // Nobody knows how far it came, and of a page that went away meanwhile nothing is left.
      if (!ACTS.has(name)) throw error
      sessions.updateMeta(key, { work: codeOf(error) === 'BROWSER_GONE' ? 'lost' : 'done' })
      throw codeOf(error) === 'PAGE_TIMEOUT' ? codedError('PAGE_TIMEOUT', OUTCOME_UNKNOWN, { retryable: false }) : error
    })
    const isRedrawn = result.errorCode === REF_FAILURE.EXPIRED && !result.currentSnapshotId // the ref itself counts
    if (answer && (isRedrawn || result.errorCode === 'TARGET_OUTSIDE'))
      refusals.set(answer, { ...result, url: undefined }) // the page may be elsewhere by then
    if (!result.ok) return result
    if (ACTS.has(name) && !isLost()) sessions.updateMeta(key, { work: 'done' })
    for (let waited = 0; unanswered?.size && waited < ANSWER_WAIT_MS; waited += 20) await sleep(20)
    if (unanswered?.size) return { ...result, note: joinNotes(result.note, FORM_PENDING.error) }
    if (!LOOKS.has(name) || !isLost()) return result
    sessions.updateMeta(key, { work: undefined })
    return { ...result, note: joinNotes(WORK_LOST, result.note) }
  }

  function setOwner({ sessionId }: BrowserTarget, engine: Engine, { url, title }: Partial<EngineResult>) {
    const key = journals.keyOf(sessionId)
    sessions.updateMeta(key, { engine, ...(url && { url }), ...(title && { title }) })
    if (engine === ENGINE_BROWSERVIEW) sessions.updateMeta(key, { copyShownAt: undefined })
  }

  function completeRefFailure(result: EngineResult, { engine, instanceId, sessionId }: BrowserTarget): EngineResult {
    const record = recordOf(sessionId)
    return enrichRefFailure(result, {
      engine,
      instanceId,
      url: record?.url,
      refEpoch: record?.snapshot?.epoch,
      navigatedSinceSnapshot: sessions.navigatedSinceSnapshot(journals.keyOf(sessionId), result.url),
    })
  }

  const finish = (result: EngineResult, target: BrowserTarget): BrowserResult =>
    applyTarget(completeRefFailure(result, target), target)

  // ---- From the view to the automation engine --------------------------------------------------------------------

  /** For the page that the session shows, or with `full` all of them. A failure costs the call only its login. */
  async function copyCookies(sessionId: string | null, { full = false } = {}) {
    const url = sessions.isBackgroundSession(sessionId) ? undefined : view.status().url || undefined
    try {
      return await automation.syncSessionFromView({ sessionId, url, full })
    } catch (error) {
      log(`Browser session-sync: ${messageOf(error)}`)
      return { synced: 0, error: messageOf(error) }
    }
  }

  function loadOnAutomation(url: string, { sessionId }: BrowserTarget, args: CallArgs) {
    const timeoutMs = numberOr(args.timeoutMs, HAND_OVER_TIMEOUT_MS)
    return automation.navigate(url, { sessionId, waitUntil: 'domcontentloaded', timeoutMs })
  }

  /**
   * The session's page is loaded again where its calls now go: the user turned to another session while this one's turn
   * goes on, or the automation engine has closed it, idle or with its whole browser.
   */
  async function bringPage(target: BrowserTarget, args: CallArgs) {
    const { engine, url } = recordOf(target.sessionId) ?? {}
    const isAway = engine === ENGINE_PLAYWRIGHT ? automation.hasLost(target) : engine && target.backgroundSession
    if (!isAway || !url || isPlaceholderPageUrl(url)) return
    setOwner(target, ENGINE_PLAYWRIGHT, {})
    sessions.loseWork(journals.keyOf(target.sessionId))
    await loadOnAutomation(url, target, args).catch((error) => log(`browser hand-over: ${messageOf(error)}`))
  }

  /** Where the user has typed into the copy that he sees, that is the page he means from now on. */
  function followUser(requested: unknown) {
    const sessionId = sessions.resolveEffectiveSessionId(requested)
    const { engine, copyShownAt } = recordOf(sessionId) ?? {}
    if (engine !== ENGINE_PLAYWRIGHT || copyShownAt === undefined || sessions.isBackgroundSession(sessionId)) return
    if (!view.isTypedSince(copyShownAt)) return
    sessions.updateMeta(journals.keyOf(sessionId), { engine: ENGINE_BROWSERVIEW, copyShownAt: undefined })
    sessions.loseWork(journals.keyOf(sessionId))
  }

  /** The target of a call that works on the session's page, with its engine ready for it. */
  async function prepare(args: CallArgs): Promise<BrowserTarget> {
    followUser(args.sessionId)
    const target = targetFor(args)
    if (target.engine !== ENGINE_PLAYWRIGHT) return target
    await copyCookies(target.sessionId)
    await bringPage(target, args)
    return target
  }

  const rerouted = (result: EngineResult, target: BrowserTarget, reason: Reason, fields: object): BrowserResult =>
    retarget({ ...result, fallbackFrom: ENGINE_BROWSERVIEW, ...fields }, target, { engine: ENGINE_PLAYWRIGHT, reason })

  // ---- The kinds of calls ----------------------------------------------------------------------------------------

  /** Runs on the target's engine, which thereby owns the session's page. */
  async function runAsOwner<Name extends PageOperation>(
    name: Name,
    args: PageOperationArgs[Name],
    target: BrowserTarget,
  ) {
    const result = await run(target.engine, name, args, target)
    setOwner(target, target.engine, result)
    return result
  }

  async function plain<Name extends PageOperation>(name: Name, args: PageOperationArgs[Name]) {
    const target = await prepare(args)
    return finish(await runAsOwner(name, args, target), target)
  }

  /** Looks at the page and leaves its owner alone. */
  async function inspect<Name extends PageOperation>(name: Name, args: PageOperationArgs[Name]) {
    const target = await prepare(args)
    return finish(await run(target.engine, name, args, target), target)
  }

  /** An element that the view can't find may lie in a frame of another origin. A ref holds in one engine only. */
  async function interaction<Name extends 'click' | 'typeText' | 'selectOption' | 'hover'>(
    name: Name,
    args: PageOperationArgs[Name],
  ) {
    const target = await prepare(args)
    const result = await runAsOwner(name, args, target)
    const mayBeInFrame = result.crossFrameHint && NOT_FOUND_CODES.includes(result.errorCode)
    if (!mayBeInFrame || args.ref) return finish(result, target)
    return (await retryOnPlaywrightForIframe(name, args, target)) ?? finish(result, target)
  }

  async function retryOnPlaywrightForIframe<Name extends PageOperation>(
    name: Name,
    args: PageOperationArgs[Name],
    target: BrowserTarget,
  ) {
    try {
      const { url } = view.status()
      await copyCookies(target.sessionId)
      if (url && automation.pageUrl(target) !== url)
        await automation.navigate(url, {
          sessionId: target.sessionId,
          timeoutMs: HAND_OVER_TIMEOUT_MS,
        })
      const isWorkLost = recordOf(target.sessionId)?.work !== undefined
      const found = await run(ENGINE_PLAYWRIGHT, isWorkLost ? 'hover' : name, args, target)
      if (!found.ok) return null
      setOwner(target, ENGINE_PLAYWRIGHT, found)
      sessions.loseWork(journals.keyOf(target.sessionId))
      const result = isWorkLost ? LOOK_FIRST : found
      const why = '元素在主 frame 未找到且页面存在跨域 iframe，已自动改用 Playwright（支持跨 frame 定位）。'
      const note = joinNotes(found.note, why)
      return rerouted(result, target, REASON.CROSS_FRAME, { fallbackReason: REASON.CROSS_FRAME, note })
    } catch (error) {
      log(`browser iframe fallback: ${messageOf(error)}`)
      return null
    }
  }

  /** Unless the view was asked for by name, the other engine tries when the view has nothing to show. */
  async function capture<Name extends 'snapshot' | 'screenshot' | 'waitFor' | 'observe'>(
    name: Name,
    args: PageOperationArgs[Name],
  ): Promise<BrowserResult> {
    const target = await prepare(args)
    const mayReroute = target.engine === ENGINE_BROWSERVIEW && !target.explicit
    const again = (reason: Reason, fallbackReason: string) =>
      fallbackToPlaywrightAfterBlank(name, args, target, { reason, fallbackReason })

    let result: EngineResult
    try {
      result = await runAsOwner(name, args, target)
    } catch (error) {
      const isCurable = mayReroute && isBrowserCaptureSurfaceError(error)
      const answer = isCurable && (await again(REASON.CAPTURE_SURFACE, messageOf(error)).catch(() => null))
      if (answer) return answer
      throw error
    }
    if (!mayReroute || !result.renderHealth?.likelyBlank) return finish(result, target)
    try {
      return (await again(REASON.BLANK_CAPTURE, 'browserview_blank')) ?? finish(result, target)
    } catch (error) {
      return finish({ ...result, fallbackError: messageOf(error) }, target)
    }
  }

  /** Null when the view has no page to load again. */
  async function fallbackToPlaywrightAfterBlank<Name extends PageOperation>(
    name: Name,
    args: PageOperationArgs[Name],
    target: BrowserTarget,
    { reason, fallbackReason }: { reason: Reason; fallbackReason: string },
  ) {
    const shown = view.status()
    const url = shown.url || shown.renderHealth?.page?.url
    if (!url || isPlaceholderPageUrl(url)) return null
    const sessionSync = await copyCookies(target.sessionId)
    await loadOnAutomation(url, target, args)
    setOwner(target, ENGINE_PLAYWRIGHT, { url })
    sessions.loseWork(journals.keyOf(target.sessionId))
    const result = await run(ENGINE_PLAYWRIGHT, name, args, target)
    const note = joinNotes(
      result.note,
      REASON_NOTE[reason],
      sessionSync.synced > 0 && `已从 BrowserView 同步 ${sessionSync.synced} 条 Cookie 到 Playwright。`,
      automation.status().headed && 'Playwright 可见窗口已启用。',
    )
    return rerouted(result, target, reason, { fallbackReason, sessionSync, note })
  }

  /** After a failed step the old refs may still hold, so it is not recorded. */
  function recordMove(target: BrowserTarget, engine: Engine, result: EngineResult) {
    setOwner(target, engine, result)
    if (!result.ok) return
    const key = journals.keyOf(target.sessionId)
    sessions.recordNavigation(key, result.url ?? '')
    sessions.updateMeta(key, { work: undefined })
  }

  /** Before the view loads it. A login that the user has made there until now is taken over first. */
  function beginCopy(sessionId: string | null) {
    const logFailure = (error: unknown) => log(`Browser session-sync: ${messageOf(error)}`)
    automation.syncSessionFromView({ sessionId, url: '' }).catch(logFailure)
    sessions.updateMeta(journals.keyOf(sessionId), { copyShownAt: performance.now() })
  }

  /** The user sees the page on which the automation engine works for the foreground session. */
  function mirrorToView({ engine, sessionId }: BrowserTarget, { url }: EngineResult, { timeoutMs }: LoadArgs) {
    if (engine !== ENGINE_PLAYWRIGHT || sessions.isBackgroundSession(sessionId) || !url) return
    beginCopy(sessionId)
    view.navigate(url, { waitUntil: 'domcontentloaded', timeoutMs }).catch(() => {}) // it is only a display
  }

  function finishMove(result: EngineResult, target: BrowserTarget, args: LoadArgs) {
    recordMove(target, target.engine, result)
    mirrorToView(target, result, args)
    return finish(result, target)
  }

  async function navigate(url: string, args: LoadArgs): Promise<BrowserResult> {
    followUser(args.sessionId)
    const target = targetFor(args)
    const load = (engine: Engine) => engines[engine].navigate(url, { ...args, sessionId: target.sessionId })
    try {
      return finishMove(await load(target.engine), target, args)
    } catch (error) {
      if (target.engine === ENGINE_PLAYWRIGHT) throw error
      const fallbackReason = messageOf(error)
      log(`BrowserView 导航失败，回退 Playwright: ${fallbackReason}`)
      const sessionSync = await copyCookies(target.sessionId)
      const result = await load(ENGINE_PLAYWRIGHT)
      recordMove(target, ENGINE_PLAYWRIGHT, result)
      return rerouted(result, target, REASON.NAVIGATE_FAILED, { fallbackReason, sessionSync })
    }
  }

  async function history(name: 'reload' | 'goBack' | 'goForward', args: LoadArgs) {
    const target = await prepare(args)
    return finishMove(await run(target.engine, name, args, target), target, args)
  }

  /** The automation engine can't print while it shows a window; the view can, for the session that it shows. */
  async function pdf(args: PdfArgs): Promise<BrowserResult> {
    const target = await prepare(args)
    try {
      return finish(await run(target.engine, 'pdf', args, target), target)
    } catch (error) {
      if (codeOf(error) !== 'PDF_HEADLESS_ONLY' || target.explicit || target.backgroundSession) throw error
      const printed = await run(ENGINE_BROWSERVIEW, 'pdf', args, target)
      return retarget(printed, target, { engine: ENGINE_BROWSERVIEW, reason: REASON.PDF_HEADLESS })
    }
  }

  return {
    engines,
    ownerEngine,
    targetFor,
    prepare,
    followUser,
    copyCookies,
    beginCopy,
    run,
    runAsOwner,
    finish,
    plain,
    inspect,
    interaction,
    capture,
    navigate,
    history,
    pdf,
  }
}
