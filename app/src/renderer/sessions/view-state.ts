// How the window looked when the user left each session. The records outlast a reload of the page.

import { fieldsOf } from '../../foundation/base/unknown-value.ts'
import { readStoredJson, writeStored } from '../core/stored-keys.ts'
import type { SidePanelTab } from '../frame/side-panel.ts'
import { closeSidePanelSilently, getSidePanelTab, isPaneVisible, openSidePanel } from '../frame/side-panel.ts'
import { restoreBrowserPane } from '../panes/browser/pane-opening.ts'
import { leaveTerminal } from '../panes/terminal/terminal-sessions.ts'
import { currentSessionId } from './chat-state.ts'

export interface SessionViewState {
  /** The chat scrolls along with new output. */
  chatAutoFollow: boolean
  sidePanelTab: SidePanelTab
  sidePanelOpen: boolean
  browser: {
    url: string
    title: string
    /** The pane was opened for a turn that has not ended yet. */
    openedByAgent: boolean
    pinnedByUser: boolean
  }
}

const DEFAULT_VIEW_STATE: SessionViewState = {
  chatAutoFollow: true,
  sidePanelTab: 'files',
  sidePanelOpen: false,
  browser: { url: '', title: '', openedByAgent: false, pinnedByUser: false },
}

let sessionViewStates: Map<string, Partial<SessionViewState>> | undefined

/** All stored records are read at once, so that writing one never loses another. */
function records() {
  sessionViewStates ??= new Map(
    Object.entries(fieldsOf(readStoredJson('sessionViewState'))).map(([id, record]) => [id, fieldsOf(record)]),
  )
  return sessionViewStates
}

const storeRecords = () => writeStored('sessionViewState', JSON.stringify(Object.fromEntries(records())))

export const getSessionViewState = (sessionId = currentSessionId): SessionViewState => ({
  ...DEFAULT_VIEW_STATE,
  ...records().get(sessionId),
})

export function patchSessionViewState(sessionId: string, patch: Partial<SessionViewState>) {
  records().set(sessionId, { ...getSessionViewState(sessionId), ...patch })
  storeRecords()
}

export const getChatAutoFollow = (sessionId = currentSessionId) => records().get(sessionId)?.chatAutoFollow !== false

/** Called on every scroll; the storage is written only for a change. */
export function setChatAutoFollow(chatAutoFollow: boolean, sessionId = currentSessionId) {
  if (chatAutoFollow !== getChatAutoFollow(sessionId)) patchSessionViewState(sessionId, { chatAutoFollow })
}

/** Chat follow is not read here: the scroll handler keeps it, and by now the list may hold only the placeholder. */
function captureSessionViewState(sessionId: string) {
  const sidePanelTab = getSidePanelTab()
  patchSessionViewState(sessionId, { sidePanelTab, sidePanelOpen: isPaneVisible(sidePanelTab) })
}

function restoreSessionViewState(sessionId: string) {
  const { sidePanelOpen, sidePanelTab } = getSessionViewState(sessionId)
  if (sidePanelOpen) openSidePanel({ tab: sidePanelTab })
  else closeSidePanelSilently()
  restoreBrowserPane(sessionId)
}

export function activateSessionViewState(previous: string | null, next: string) {
  if (previous && previous !== next) captureSessionViewState(previous)
  if (previous !== next) leaveTerminal()
  restoreSessionViewState(next)
}

export function cleanupSessionViewState(sessionId: string) {
  if (records().delete(sessionId)) storeRecords()
}
