// Loading pages, stepping through their history, and the tabs of a session.

import type { CDPSession, Page, Route } from 'playwright-core'
import { messageOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import { actionOf, waitUntilOf } from '../call-args.ts'
import { DOWNLOAD_NOTE, type LoadArgs, PARTLY_LOADED_NOTE, RESUBMITS_FORM, type TabsArgs } from '../engine.ts'
import { isPlaceholderPageUrl, isSamePlace, isUnderWork } from '../url-policy.ts'
import { type PageCall, type Session, titleOf, withProtocol } from './session.ts'

const STEPS = {
  back: { offset: -1, go: 'goBack', error: '无法后退（历史记录为空）' },
  forward: { offset: 1, go: 'goForward', error: '无法前进（历史记录为空）' },
} as const

const placeOf = async (page: Page) => ({ ok: true, url: page.url(), title: await titleOf(page) })

/** A page that hangs does not answer, and is left all the same. */
const CACHE_SWITCH_MS = 1000
/** The setting ends with its session, which therefore stays open as long as the page. */
const cacheSwitches = new WeakMap<Page, Promise<CDPSession>>()

async function switchCache(page: Page, cacheDisabled: boolean) {
  if (!cacheDisabled && !cacheSwitches.has(page)) return
  const session = await cacheSwitches.getOrInsertComputed(page, () => page.context().newCDPSession(page))
  await session.send('Network.enable')
  await session.send('Network.setCacheDisabled', { cacheDisabled })
}

/** The load tells what is wrong with the page. */
const askAgainForFiles = (page: Page, isWanted: boolean) =>
  withTimeout(
    switchCache(page, isWanted).catch(() => {}),
    CACHE_SWITCH_MS,
    { mode: 'null' },
  )

/** Answers a note on what the driver takes for a failure: the address of a file, or a page of which a part never comes. */
async function load(page: Page, url: string, args: LoadArgs, timeout: number): Promise<string | undefined> {
  await askAgainForFiles(page, isUnderWork(url))
  let isUsable = false
  const onParsed = () => {
    isUsable = true
  }
  page.once('domcontentloaded', onParsed)
  try {
    await page.goto(url, { waitUntil: waitUntilOf(args), timeout })
  } catch (error) {
    if (messageOf(error).includes('Download is starting')) return DOWNLOAD_NOTE
    if (!isUsable || !/Timeout [\d.]+ms exceeded/.test(messageOf(error))) throw error
    return PARTLY_LOADED_NOTE
  } finally {
    page.off('domcontentloaded', onParsed)
  }
}

export async function navigate(call: PageCall, url: string, args: LoadArgs) {
  const { page, timeout, record } = call
  if (isSamePlace(page.url(), url)) return reload(call, args)
  const note = await load(page, url, args, timeout)
  record('navigate', { reason: 'navigate' })
  return { ...(await placeOf(page)), note }
}

export async function reload({ page, timeout }: PageCall, args: LoadArgs) {
  let sendsForm = false
  /** A load that is aborted leaves the page as it is. */
  function stopForm(route: Route) {
    const request = route.request()
    if (request.method() === 'GET' || !request.isNavigationRequest() || request.frame() !== page.mainFrame())
      return route.fallback()
    sendsForm = true
    return route.abort('aborted')
  }
  await page.route('**/*', stopForm)
  try {
    await page.reload({ waitUntil: waitUntilOf(args), timeout })
  } catch (error) {
    if (sendsForm) return { ...RESUBMITS_FORM, action: 'reload' }
    throw error
  } finally {
    await page.unroute('**/*', stopForm).catch(() => {}) // the page has closed
  }
  return { ...(await placeOf(page)), action: 'reload' }
}

/** The driver can't tell: it answers alike for no step, a step inside one document, and one to the empty first page. */
async function hasHistoryAt(page: Page, offset: number): Promise<boolean> {
  const { currentIndex, entries } = await withProtocol(page, (cdp) => cdp.send('Page.getNavigationHistory'))
  const entry = entries[currentIndex + offset]
  return entry !== undefined && !isPlaceholderPageUrl(entry.url)
}

export async function step({ page, timeout }: PageCall, action: keyof typeof STEPS, args: LoadArgs) {
  const { offset, go, error } = STEPS[action]
  if (!(await hasHistoryAt(page, offset))) return { ok: false, action, error, errorCode: 'HISTORY_EMPTY' }
  await askAgainForFiles(page, false) // without the cache the browser sends a form again to show its answer
  await page[go]({ waitUntil: waitUntilOf(args), timeout }).finally(() =>
    askAgainForFiles(page, isUnderWork(page.url())),
  )
  return { ...(await placeOf(page)), action }
}

/** A tab's id is its position, so closing one renumbers those after it. */
const tabIdOf = (index: number) => `tab-${index}`

function tabOf({ context }: Session, tabId: unknown): Page | undefined {
  const id = textOf(tabId)
  return context.pages().find((_, index) => id === tabIdOf(index) || id === String(index))
}

async function listTabs({ context, page: current }: Session) {
  const tabs = await Promise.all(
    context.pages().map(async (page, index) => ({
      id: tabIdOf(index),
      active: page === current,
      url: page.url(),
      title: await titleOf(page),
    })),
  )
  return { ok: true, activeTabId: tabs.find(({ active }) => active)?.id ?? '', tabs }
}

export async function tabs({ session, page, timeout }: PageCall, args: TabsArgs, openTab: () => Promise<Page>) {
  const action = actionOf(args)
  const named = tabOf(session, args.tabId)
  if ((action === 'new' || action === 'open') && args.url) {
    await load(await openTab(), textOf(args.url), args, timeout)
  } else if (action === 'switch' && named) {
    session.page = named
    await named.bringToFront().catch(() => {}) // it is the current one all the same
  } else if (action === 'switch') {
    return { ok: false, action, error: `未找到标签 ${textOf(args.tabId)}` }
  } else if (action === 'close') {
    if (args.tabId && !named) return { ok: false, action, error: `未找到标签 ${textOf(args.tabId)}` }
    await (named ?? page).close()
  }
  return listTabs(session)
}
