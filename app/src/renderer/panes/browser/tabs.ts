// The pane's tab strip. It keeps no list of its own: it shows what the engine last told.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { TabRow } from '../../../services/browser/view/tab-table.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { $ } from '../../ui/dom.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { bindTabStrip, drawTabStrip, type StripTab } from '../../ui/tab-strip.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { browserDisplayUrl, urlInput } from './chrome.ts'
import { rememberPage } from './pane-opening.ts'

/**
 * Draws the tab strip from the engine's rows and turns clicks on it into `browser.tabs` calls,
 * whose replies bring the rows for the next drawing. The strip reports a click by index, which is
 * looked up here for the tab's id, so this array must keep the order that was drawn. A failed call
 * shows a toast and asks for the list again if it threw.
 */
let shownTabs: TabRow[] = []
/** A tab needs an address, so "+" only makes the next one that is entered open in a new tab. */
export let isNewTabMode = false

const activeIdOf = (tabs: TabRow[]) => tabs.find(({ active }) => active)?.id

function browserTabLabel({ title, url, pending }: Pick<TabRow, 'title' | 'url' | 'pending'>): string {
  if (title.trim()) return title.trim()
  if (!url) return t(pending ? 'browser_tab_pending' : 'browser_tab_blank')
  const { hostname, pathname } = URL.parse(url) ?? {}
  return hostname ? hostname + (pathname === '/' ? '' : pathname) : url
}

export function setBrowserNewTabMode(on: boolean) {
  isNewTabMode = on
  urlInput().placeholder = t(on ? 'browser_new_tab_placeholder' : 'browser_url_placeholder')
  $('browser-new-tab').ariaPressed = String(on)
}

function stripTabOf(tab: TabRow): StripTab {
  const { active, pending, url } = tab
  const name = browserTabLabel(tab)
  return {
    name,
    active,
    pending,
    tooltip: pending ? t('browser_tab_pending_tip', name) : browserDisplayUrl(url) || name,
  }
}

export function renderBrowserTabs(tabs = shownTabs) {
  // Both ids are read before the old rows are replaced. Only a change from one active tab to
  // another ends the new-tab mode, so a mere redraw leaves it on.
  const [before, now] = [activeIdOf(shownTabs), activeIdOf(tabs)]
  if (before && now && before !== now) setBrowserNewTabMode(false)
  shownTabs = tabs
  $('browser-tab-strip').hidden = false
  $('browser-empty').hidden = now !== undefined
  drawTabStrip($('browser-tabs'), tabs.map(stripTabOf), t('browser_close_tab'))
}

/** By the engine's name: the strip is the view's, also while the agent works on the other engine. */
async function askForTabs(params: { action: string; tabId?: string; url?: string }) {
  const reply = await gatewayCall('browser.tabs', { ...params, engine: 'browserview' })
  if (Array.isArray(reply.tabs)) renderBrowserTabs(reply.tabs)
  return reply
}

const refreshBrowserTabs = () => askForTabs({ action: 'list' }).catch(() => {}) // the strip stays as it is

/** Answers whether it was done. */
export async function browserTabsCall(params: Parameters<typeof askForTabs>[0], errorTitle: LabelKey) {
  try {
    const { ok, error } = await askForTabs(params)
    if (!ok) showAgentToast(t(errorTitle), error, { variant: 'error' })
    return ok
  } catch (error) {
    showAgentToast(t(errorTitle), messageOf(error), { variant: 'error' })
    // No rows came with the exception, so the strip may be out of date.
    void refreshBrowserTabs()
    return false
  }
}

export const activeTabAddress = () => browserDisplayUrl(shownTabs.find(({ active }) => active)?.url)

function switchTab(index: number) {
  const tab = shownTabs[index]
  if (tab && !tab.active) void browserTabsCall({ action: 'switch', tabId: tab.id }, 'browser_switch_tab_failed')
}

async function closeTab(index: number) {
  await browserTabsCall({ action: 'close', tabId: shownTabs[index]?.id }, 'browser_close_tab_failed')
  // The reply has already replaced the rows here. If a tab is still active, the address stays;
  // otherwise the remembered page is emptied too, or a pinned pane would load it again when the
  // session comes back into view.
  if (activeIdOf(shownTabs)) return
  urlInput().value = ''
  rememberPage({ url: '', title: '' })
}

export function initBrowserTabs() {
  setBrowserNewTabMode(false)
  // Also covers a click on the active tab, which sends no call.
  $('browser-tabs').addEventListener('click', () => setBrowserNewTabMode(false))
  bindTabStrip($('browser-tabs'), { activate: switchTab, close: closeTab })
}
