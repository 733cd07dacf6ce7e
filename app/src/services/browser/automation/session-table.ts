// The automation browser and its sessions: each made at first need, made anew when lost, and closed when idle.

import type { Browser, BrowserContextOptions, Page } from 'playwright-core'
import { clamp } from '../../../foundation/base/clamp.ts'
import { isFilled, messageOf } from '../../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import type { CallArgs } from '../call-args.ts'
import type { EngineDeps } from '../engine.ts'
import { VIEW_OWNER_KEY } from '../journals/journal-scope.ts'
import { normalizeSessionId } from '../session-scope.ts'
import { createPageNews } from '../shared/page-news.ts'
import { type Channel, launchBrowser } from './launch.ts'
import { DEFAULT_SESSION, type Session } from './session.ts'

const DEFAULT_IDLE_SESSION_MS = 600_000
const IDLE_SWEEP_INTERVAL_MS = 60_000
const OPEN_LIMIT_MS = 60_000
const NOT_OPENED = '浏览器页面未能打开'

/** The driver would wait for ever on a browser that has started but can't make a page. */
const inTime = <T>(step: Promise<T>) => withTimeout(step, OPEN_LIMIT_MS, { message: NOT_OPENED })

export interface SessionTableDeps extends Pick<EngineDeps, 'log' | 'journals' | 'kitOf'> {
  contextOptions(journalKey: string): BrowserContextOptions
  /** Prepares a new context, which has no page yet, and opens the first. */
  equip(session: Session): Promise<unknown>
}

/** 0 switches the closing of idle sessions off. */
export function resolveIdleSessionMs(raw: string | undefined): number {
  const ms = isFilled(raw?.trim()) ? Number(raw) : Number.NaN
  return Number.isFinite(ms) && ms >= 0 ? ms : DEFAULT_IDLE_SESSION_MS
}

export function createSessionTable({ log, journals, kitOf, contextOptions, equip }: SessionTableDeps) {
  const idleSessionMs = resolveIdleSessionMs(process.env.ZOLVAR_PW_IDLE_MS)
  const sessions = new Map<string, Session>()
  const inFlightOps = new Map<string, number>()
  let running: { browser: Browser; channel: Channel } | null = null
  let headless = true
  let activeKey = DEFAULT_SESSION
  let sweep: NodeJS.Timeout | undefined
  let lastChange: Promise<unknown> = Promise.resolve()

  /** Launching, opening and closing take turns, so that two calls never make two of one thing. */
  function inTurn<T>(change: () => Promise<T>): Promise<T> {
    const done = lastChange.then(change)
    lastChange = done.catch(() => {})
    return done
  }

  const keyOf = ({ sessionId }: CallArgs) => normalizeSessionId(sessionId) ?? activeKey

  /** Creates nothing. */
  function find(args: CallArgs): { session: Session; page: Page } | null {
    const session = sessions.get(keyOf(args))
    return session?.page && running?.browser.isConnected() ? { session, page: session.page } : null
  }

  /** Closing the last tab is no loss: the session then has no page because it wants none. */
  const hasLost = (args: CallArgs) => !running?.browser.isConnected() || !sessions.has(keyOf(args))

  async function connectedBrowser(): Promise<Browser> {
    if (running?.browser.isConnected()) return running.browser
    sessions.clear() // their contexts went with the browser; their journals stay
    await closeBrowser()
    running = await launchBrowser(headless, log)
    return running.browser
  }

  async function open(key: string) {
    const stale = sessions.get(key)
    await stale?.context.close().catch(() => {}) // it has no page left
    const sessionId = key === DEFAULT_SESSION ? null : key
    const journalKey = sessionId ?? VIEW_OWNER_KEY
    const context = await inTime((await connectedBrowser()).newContext(contextOptions(journalKey)))
    const facts = { sessionId, journalKey, context, news: createPageNews(), lastUsedAt: Date.now() }
    const session: Session = { ...facts, page: null, snapshot: null }
    try {
      await inTime(equip(session))
      if (!session.page) throw new Error(NOT_OPENED)
    } catch (error) {
      await inTime(context.close()).catch(() => {})
      throw error
    }
    sessions.set(key, session)
    ensureIdleSweep()
    return { session, page: session.page }
  }

  async function ensurePage(args: CallArgs) {
    const key = keyOf(args)
    const found = find(args) ?? (await inTurn(async () => find({ sessionId: key }) ?? open(key)))
    found.session.lastUsedAt = Date.now()
    return found
  }

  /** A session with a call under way is never idle, however long the call takes. */
  async function whileBusy<T>(args: CallArgs, work: () => Promise<T>): Promise<T> {
    const key = keyOf(args)
    inFlightOps.set(key, (inFlightOps.get(key) ?? 0) + 1)
    try {
      return await work()
    } finally {
      const left = (inFlightOps.get(key) ?? 1) - 1
      if (left) inFlightOps.set(key, left)
      else inFlightOps.delete(key)
    }
  }

  /** It leaves the table before anything is awaited: a call that comes meanwhile gets a new one. */
  async function closeSession(key: string) {
    const session = sessions.get(key)
    if (!session) return
    sessions.delete(key)
    await session.context.close().catch(() => {}) // gone already
    if (!sessions.has(key)) journals.drop(session.journalKey)
  }

  /** A page costs processor time even while nobody looks at it. */
  async function reapIdleSessions() {
    const idle = [...sessions]
      .filter(([key]) => key !== activeKey && !inFlightOps.has(key))
      .filter(([, { lastUsedAt }]) => Date.now() - lastUsedAt >= idleSessionMs)
      .filter(([, { journalKey }]) => !kitOf(journalKey).downloads.isBusy())
      .map(([key]) => key)
    await Promise.all(idle.map(closeSession))
    if (idle.length) log(`browser idle: 已回收 ${idle.length} 个空闲会话（${idleSessionMs}ms）: ${idle.join(', ')}`)
  }

  function ensureIdleSweep() {
    if (idleSessionMs > 0)
      sweep ??= setInterval(reapIdleSessions, clamp(idleSessionMs, 1000, IDLE_SWEEP_INTERVAL_MS)).unref()
  }

  async function closeBrowser() {
    const ending = running
    running = null
    await ending?.browser.close().catch((error) => log(`browser close: ${messageOf(error)}`))
  }

  const close = () =>
    inTurn(async () => {
      clearInterval(sweep)
      sweep = undefined
      await Promise.all([...sessions.keys()].map(closeSession))
      await closeBrowser()
    })

  /** A browser keeps the mode in which it started, so a change closes it. */
  async function setHeaded(headed: boolean) {
    if (headless !== headed) return
    headless = !headed
    await close()
  }

  function status() {
    const activePage = find({})?.page
    return {
      url: activePage?.url() ?? '',
      headless,
      headed: !headless,
      channel: running?.channel ?? null,
      hasPage: Boolean(activePage),
      hasBrowser: running?.browser.isConnected() ?? false,
      activeSessionId: activeKey,
      sessionCount: sessions.size,
      idleSessionMs,
      sessions: [...sessions].map(([id, { page, lastUsedAt }]) => ({
        id,
        active: id === activeKey,
        url: page?.url() ?? '',
        lastUsedAt,
        inFlight: inFlightOps.has(id),
      })),
    }
  }

  return {
    find,
    hasLost,
    ensurePage,
    whileBusy,
    activateSession(sessionId: string | null) {
      activeKey = sessionId ?? DEFAULT_SESSION
    },
    channel: () => running?.channel ?? null,
    isHeadless: () => headless,
    setHeaded,
    /** The browser ends with its last session. */
    closeSession: (sessionId: string) =>
      inTurn(async () => {
        await closeSession(keyOf({ sessionId }))
        if (!sessions.size) await closeBrowser()
      }),
    status,
    close,
  }
}
