// What the tests of the files pane do in the window.
import type { Page } from 'playwright-core'
import { pageReady } from '../../../fixtures/desktop/desktop-program.ts'
import { seedSession } from '../../../fixtures/desktop/window-ledger.ts'

/** Starts the page anew on a session of this folder, which opens the files pane. */
export async function startInFolder(page: Page, workspacePath: string) {
  const sessionId = await seedSession(page, 'project', { workspacePath })
  await page.evaluate(`localStorage.setItem('zolvia.active.session.v1', '${sessionId}')`)
  await page.reload()
  await pageReady(page)
  await page.waitForSelector('#artifacts-file-list .artifacts-file-item')
  return sessionId
}

export const fileRow = (page: Page, name: string) =>
  page.locator('#artifacts-file-list .artifacts-file-item', { has: page.getByText(name, { exact: true }) })

export const listedNames = (page: Page) => page.locator('#artifacts-file-list .artifacts-file-name').allTextContents()

export const fileView = (page: Page) => page.locator('#artifacts-file-view')

export const shownText = async (page: Page) => (await fileView(page).innerText()).replaceAll('\u00a0', ' ')
