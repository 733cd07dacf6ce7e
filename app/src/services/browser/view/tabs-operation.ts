// Lists, opens, switches and closes tabs, for the agent and for the pane's tab strip alike.
import { textOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { actionOf } from '../call-args.ts'
import type { EngineResult, TabsArgs } from '../engine.ts'
import { assertBrowserLoadUrl } from '../url-policy.ts'
import { addressOf, type TabTable } from './tab-table.ts'

/**
 * Carries out one tab action and answers with the resulting tab list. A living tab is simply
 * activated; a pending or dead one is replaced by a new active tab that is navigated to its
 * address. Closing without an id takes the active tab, or calls `close` when there is none.
 * Refusals come back as values, while errors from the address check or the navigation are thrown.
 */
export interface TabsOperationDeps {
  table: TabTable
  navigate(url: string, args: TabsArgs): Promise<unknown>
  close(): unknown
}

export async function operateTabs(
  args: TabsArgs,
  { table, navigate, close }: TabsOperationDeps,
): Promise<EngineResult> {
  const action = actionOf(args)
  const tabId = textOf(args.tabId)
  const tab = table.find(tabId)
  const refuse = (error: string) => ({ ok: false, action, error })
  const opens = action === 'new' || action === 'open'

  if ((action === 'switch' || (action === 'close' && tabId)) && !tab) return refuse(`未找到标签 ${tabId}`)
  if (action === 'close') {
    const closed = tab ?? table.activeTab()
    if (closed) table.closeTab(closed)
    else close()
  } else if ((opens || action === 'switch') && tab?.page?.isAlive()) {
    table.activate(tab)
  } else if (opens || action === 'switch') {
    const url = (opens && trimmed(args.url)) || addressOf(tab)
    if (!url) return refuse(opens ? '需要 url（或有效的 tabId）' : '标签没有可打开的地址')
    // Must come before the old tab is closed, so that a rejected address costs no tab.
    assertBrowserLoadUrl(url)
    if (tab) table.closeTab(tab)
    table.addActiveTab()
    await navigate(url, args)
  }
  return { ok: true, ...table.tabListResult() }
}
