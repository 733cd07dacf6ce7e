// What the tests of sessions do in the window.
import type { Page } from 'playwright-core'
import type { ReceivedRequest } from '../../fixtures/agent/model-service.ts'
import { until } from '../../fixtures/waiting.ts'

/**
 * Being attached is enough here, since an idle indicator need not be visible.
 */
export const settled = (page: Page) => page.waitForSelector('#boot-chat-progress.is-idle', { state: 'attached' })

export async function started(page: Page) {
  await page.waitForSelector('#history-list > *')
  await settled(page)
}

export async function reload(page: Page) {
  await page.reload()
  await started(page)
}

export const viewedSession = (page: Page): Promise<string> =>
  page.evaluate(`localStorage.getItem('zolvia.active.session.v1')`)

export const rowOf = (page: Page, sessionId: string) => page.locator(`.history-row[data-session-id="${sessionId}"]`)

export const questions = (page: Page) => page.locator('#chat-list .msg.user').allInnerTexts()

/**
 * The row must be visible to be clicked, so a collapsed folder has to be opened first.
 */
export async function view(page: Page, sessionId: string) {
  await rowOf(page, sessionId).locator('.history-item-main').click()
  await settled(page)
}

export async function newChat(page: Page, click: () => Promise<unknown> = () => page.click('#chat-new')) {
  // Read before the click, because a change of this id is the sign that the new session has come
  // into view.
  const before = await viewedSession(page)
  await click()
  await until(() => viewedSession(page)).not.toBe(before)
  // Answered after the calls that bind the new session, of which one waits for the other.
  await page.evaluate('zolvia.getWorkspace().then(() => zolvia.getWorkspace())')
  return viewedSession(page)
}

export async function send(page: Page, text: string) {
  await page.fill('#chat-input', text)
  await page.press('#chat-input', 'Enter')
}

/** Waits until the answer stands and its turn has ended. */
export async function answered(page: Page, text: string) {
  // The same text may stand in earlier answers too, so the last match is the one awaited.
  await page.locator('#chat-list .msg.assistant:not(.loading)', { hasText: text }).last().waitFor()
  await page.waitForSelector('#composer-send-btn:not(.stopping)', { state: 'attached' })
  await page.waitForSelector('.history-row.active:not(.thinking)')
}

/**
 * The messages as JSON text, in which line breaks and quotes are escaped. A test that looks for a
 * line break has to search for a backslash followed by n.
 */
export const textOfRequest = ({ body }: ReceivedRequest) => JSON.stringify(body.messages)
