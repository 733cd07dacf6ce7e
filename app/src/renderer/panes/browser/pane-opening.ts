// When the pane opens and closes by itself: for the agent during a turn, and for the session that comes into view.
import { bridge } from '../../core/bridge.ts'
import { gatewayCall } from '../../core/gateway.ts'
import {
  closeSidePanelSilently,
  getSidePanelTab,
  isOtherPaneInUse,
  isPaneVisible,
  isSidePanelOpen,
  openSidePanel,
  type SidePanelTab,
} from '../../frame/side-panel.ts'
import { currentSessionId, isCurrentSessionSending } from '../../sessions/chat-state.ts'
import { getSessionViewState, patchSessionViewState, type SessionViewState } from '../../sessions/view-state.ts'
import { setPreviewAlias, updateBrowserChrome, urlInput } from './chrome.ts'

type BrowserRecord = SessionViewState['browser']

const recordOf = (sessionId: string) => getSessionViewState(sessionId).browser

/** The storage is written only for a change. */
function patchRecord(sessionId: string, patch: Partial<BrowserRecord>) {
  const before = recordOf(sessionId)
  const browser = { ...before, ...patch }
  if (JSON.stringify(browser) !== JSON.stringify(before)) patchSessionViewState(sessionId, { browser })
}

export const rememberPage = (page: Pick<BrowserRecord, 'url' | 'title'>) => patchRecord(currentSessionId, page)

function openBrowserPanel() {
  if (!isPaneVisible('browser')) openSidePanel({ tab: 'browser' })
}

/** The user has worked the pane's controls, so it stays open after the agent's turns. */
export const pinBrowserPanel = () => patchRecord(currentSessionId, { pinnedByUser: true })

/** In whose place the agent's pane has come. */
let paneBefore: SidePanelTab | null = null

export function openForAgent() {
  if (isPaneVisible('browser') || isOtherPaneInUse('browser')) return
  paneBefore = isSidePanelOpen() ? getSidePanelTab() : null
  openBrowserPanel()
  if (isCurrentSessionSending()) patchRecord(currentSessionId, { openedByAgent: true })
}

/** Whatever pane the user had open, or has opened since, stays. */
export function autoCloseBrowserAfterAgentRun(sessionId: string) {
  const { openedByAgent, pinnedByUser } = recordOf(sessionId)
  const isDue = openedByAgent && !pinnedByUser && sessionId === currentSessionId && isPaneVisible('browser')
  if (isDue && paneBefore) openSidePanel({ tab: paneBefore })
  else if (isDue) closeSidePanelSilently()
  patchRecord(sessionId, { openedByAgent: false })
}

/** Loads the address in the viewed session, and shows what came of it. */
export async function openAddress(address: string) {
  const sessionId = currentSessionId
  const { url, title, engine, displayUrl } = await gatewayCall('browser.navigate', { url: address, sessionId })
  if (sessionId !== currentSessionId) return
  setPreviewAlias(url, displayUrl)
  updateBrowserChrome({ url, title, engine })
  if (displayUrl) rememberPage({ url: displayUrl, title: title ?? '' })
}

/** For the session that has come into view. */
export function restoreBrowserPane(sessionId: string) {
  bridge.browserSetActiveSession?.({ sessionId }).catch(() => {}) // the switch of the workspace tells it too
  const { url, title, pinnedByUser, openedByAgent } = recordOf(sessionId)
  urlInput().value = url
  updateBrowserChrome({ title })
  if (pinnedByUser && url) {
    openBrowserPanel()
    // A turn that is under way keeps the page that it works on.
    if (!isCurrentSessionSending()) openAddress(url).catch(() => {}) // the badge tells
  } else if (openedByAgent && !pinnedByUser) closeSidePanelSilently()
}
