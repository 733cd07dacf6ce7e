// A page that hangs, has crashed or waits in a dialog costs one call its time, and never the calls after it.
import type { Page } from 'playwright-core'
import { LONGEST_TIMER_MS, withTimeout } from '../../../foundation/base/with-timeout.ts'
import type { Session } from './session.ts'

/** Lets the driver's own time-out, which says more, come first. */
const GRACE_MS = 5000
const ANSWER_WAIT_MS = 5000

export const HELD_BY_DIALOG = Symbol('held by a dialog')

export type PageGuard = ReturnType<typeof createPageGuard>

export function createPageGuard() {
  /** A call on it has failed or outlasted its time. */
  const suspects = new WeakSet<Page>()
  const held = new WeakSet<Page>()
  /** Whose form the server has not answered yet. */
  const sending = new Map<Page, PromiseWithResolvers<true>>()
  const waiting = new Set<{ page: Page; interrupt(): void }>()

  /** Until the answered function is called. The page's calls end at once: only the agent's answer lets it go on. */
  function holdByDialog(page: Page) {
    held.add(page)
    for (const call of waiting) if (call.page === page) call.interrupt()
    return () => void held.delete(page)
  }

  function sendsForm(page: Page, isSending: boolean) {
    if (isSending) return void sending.getOrInsertComputed(page, () => Promise.withResolvers<true>())
    sending.get(page)?.resolve(true)
    sending.delete(page)
  }

  async function formIsAnswered(page: Page, ms: number): Promise<boolean> {
    const form = sending.get(page)
    if (!form) return true
    if (!(await withTimeout(form.promise, ms, { mode: 'null' }))) return false
    await page.waitForLoadState('domcontentloaded', { timeout: ms }).catch(() => {}) // what there is will do
    return true
  }

  const answers = async (page: Page) =>
    (await withTimeout(page.evaluate('true'), ANSWER_WAIT_MS, { mode: 'null' })) === true

  /** True when the page had to give way to an empty one. The session keeps its other tabs and its cookies. */
  async function replaceIfDead({ context }: Session, page: Page): Promise<boolean> {
    if (held.has(page) || sending.has(page) || !suspects.delete(page)) return false
    // The first question may fail only because the page is just changing its document.
    const asked = Date.now()
    if ((await answers(page)) || (Date.now() - asked < ANSWER_WAIT_MS && (await answers(page)))) return false
    await context.newPage()
    await withTimeout(page.close(), ANSWER_WAIT_MS, { mode: 'null' })
    return true
  }

  /** `limit` counts from `since`, so a caller that gives up at the same time finds the page already in doubt. */
  async function watch<T>(page: Page, { limit, since }: { limit: number; since: number }, work: Promise<T>) {
    const { promise: interrupted, resolve } = Promise.withResolvers<typeof HELD_BY_DIALOG>()
    const call = { page, interrupt: () => resolve(HELD_BY_DIALOG) }
    waiting.add(call)
    const overdue = setTimeout(
      () => suspects.add(page),
      Math.min(LONGEST_TIMER_MS, Math.max(0, since + limit - Date.now() - 50)),
    )
    try {
      const timeOut = { code: 'PAGE_TIMEOUT', message: `页面无响应（${limit}ms）` }
      return await withTimeout(Promise.race([work, interrupted]), limit + GRACE_MS, timeOut)
    } catch (error) {
      suspects.add(page)
      throw error
    } finally {
      clearTimeout(overdue)
      waiting.delete(call)
    }
  }

  return {
    holdByDialog,
    sendsForm,
    formIsAnswered,
    isHeld: (page: Page) => held.has(page),
    suspect: (page: Page) => void suspects.add(page),
    replaceIfDead,
    watch,
  }
}
