// The engine's tabs, of which one is shown. A window that a page asks for becomes a pending tab: an address and no view.
import { codedError } from '../../../foundation/base/coded-error.ts'
import { isPlaceholderPageUrl } from '../url-policy.ts'
import type { PageState, ViewPage } from './view-page.ts'

const BROWSER_TAB_MAX = 6
/** Many a site opens one to fill it with an invoice or a payment, and does nothing more when it gets none. */
const NO_EMPTY_WINDOW =
  '页面要打开一个空白窗口，浏览器面板打不开它：先核实操作是否已经生效，需要重做时用 browser_navigate（engine=playwright）打开本页'
const NO_PAGE: PageState = { url: '', title: '', loading: false, loadError: null }

export interface TabRecord {
  id: string
  /** Kept when it has died, until the next call replaces it. */
  page?: ViewPage
  opening?: Promise<ViewPage>
  /** Of a pending tab. */
  url?: string
  /** The order of the tabs' last creation or activation. */
  at: number
}

export interface TabRow {
  id: string
  active: boolean
  pending: boolean
  url: string
  title: string
}

export interface TabTableDeps {
  openPage(listeners: { onChange(): void; onPopup(url: string): void }): Promise<ViewPage>
  onChange(): void
}

export type TabTable = ReturnType<typeof createTabTable>

export const addressOf = (tab: TabRecord | undefined) => tab?.url ?? tab?.page?.state.url ?? ''

export function createTabTable({ openPage, onChange }: TabTableDeps) {
  const tabEntries = new Map<string, TabRecord>()
  let active: TabRecord | undefined
  let tabSeq = 0
  let clock = 0

  function addTab(url?: string) {
    const tab: TabRecord = { id: `tab-${tabSeq++}`, url, at: ++clock }
    tabEntries.set(tab.id, tab)
    return tab
  }

  function trimTabsToLimit() {
    const others = [...tabEntries.values()].filter((tab) => tab !== active).sort((a, b) => a.at - b.at)
    for (const tab of others.slice(0, Math.max(0, tabEntries.size - BROWSER_TAB_MAX))) closeTab(tab)
    onChange()
  }

  function addPopup(opener: ViewPage, url: string) {
    if (isPlaceholderPageUrl(url || 'about:blank')) opener.news.add(NO_EMPTY_WINDOW)
    if (!/^https?:/i.test(url)) return
    const { id } = addTab(url)
    opener.news.add(`页面要在新标签打开 ${url}：用 browser_tabs（action=switch，tabId=${id}）前往`)
    trimTabsToLimit()
  }

  /** Its view is made by the next `ensureView`. */
  function addActiveTab() {
    const tab = addTab()
    active = tab
    trimTabsToLimit()
    return tab
  }

  async function openIn(tab: TabRecord) {
    const page = await openPage({ onChange, onPopup: (url) => addPopup(page, url) })
    if (!tabEntries.has(tab.id)) {
      page.view.close()
      throw codedError('BROWSER_GONE', '浏览器视图不可用')
    }
    tab.page = page
    onChange()
    return page
  }

  async function ensureView(): Promise<ViewPage> {
    const tab = active ?? addActiveTab()
    await tab.page?.revived()
    if (tab.page?.isAlive()) return tab.page
    tab.opening ??= openIn(tab).finally(() => {
      tab.opening = undefined
    })
    return tab.opening
  }

  function activate(tab: TabRecord) {
    active = tab
    tab.at = ++clock
    onChange()
  }

  function closeTab(tab: TabRecord) {
    tabEntries.delete(tab.id)
    if (tab === active) active = [...tabEntries.values()].findLast(({ page }) => page?.isAlive())
    tab.page?.view.close()
    onChange()
  }

  function closeAll() {
    const pages = livePages()
    tabEntries.clear()
    active = undefined
    for (const { view } of pages) view.close()
    onChange()
  }

  const livePages = () => [...tabEntries.values()].flatMap(({ page }) => (page?.isAlive() ? [page] : []))

  function tabListResult() {
    const rowOf = (tab: TabRecord): TabRow => ({
      id: tab.id,
      active: tab === active,
      pending: tab.url !== undefined,
      url: addressOf(tab),
      title: tab.page?.state.title ?? '',
    })
    return { activeTabId: active?.id ?? null, tabs: [...tabEntries.values()].map(rowOf) }
  }

  return {
    ensureView,
    addActiveTab,
    activate,
    closeTab,
    closeAll,
    livePages,
    tabListResult,
    find: (id: string) => tabEntries.get(id),
    activeTab: () => active,
    /** Of the active tab, while it lives. */
    shownPage: () => (active?.page?.isAlive() ? active.page : undefined),
    shownState: () => active?.page?.state ?? NO_PAGE,
  }
}
