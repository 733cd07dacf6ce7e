// The browser pane: where the view is to be seen, whose pages it shows, and what it shows now.
import type { BrowserServiceStatus } from '../../services/browser/browser-service.ts'
import type { ViewStatePush } from '../../services/browser/view/controller.ts'
import type { PanelState } from '../../services/browser/view/panel.ts'
import { push, request } from '../channel.ts'

export const BROWSER_CHANNELS = {
  browserSetPanelState: request<PanelState | undefined, { ok: true; panelOpen: boolean }>()('browser:set-panel-state'),
  browserSetActiveSession: request<{ sessionId?: string | null } | undefined, { ok: true }>()(
    'browser:set-active-session',
  ),
  browserGetStatus: request<void, BrowserServiceStatus>()('browser:get-status'),
  onBrowserState: push<ViewStatePush>()('browser:state'),
  /** The agent works in the view, and wants it seen. */
  onBrowserAutoOpen: push()('browser:auto-open'),
}
