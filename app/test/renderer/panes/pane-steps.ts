// What the tests of the side panel's panes do in the window.
import type { Page } from 'playwright-core'
import { reload, viewedSession } from '../sessions/session-steps.ts'

/** Binds the viewed session, as its next start finds it. */
export async function workIn(page: Page, workspacePath: string) {
  const params = { sessionId: await viewedSession(page), workspacePath }
  await page.evaluate(async (params) => {
    await zolvia.gatewayRpc({ method: 'memory.session_workspace_set', params })
    await zolvia.setActiveSessionWorkspace?.(params)
  }, params)
  await reload(page)
}

export async function showPane(page: Page, tab: string) {
  const pane = page.locator(`#artifacts-panel.is-open [data-side-pane="${tab}"]:not([hidden])`)
  if (!(await pane.count())) await page.click(`#side-tab-${tab}`)
  await pane.waitFor()
}
