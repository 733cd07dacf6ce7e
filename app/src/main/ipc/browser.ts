// Hands what the browser pane reports to the browser service.
import type { Handlers } from '../../bridge/channel.ts'
import type { BROWSER_CHANNELS } from '../../bridge/channels/browser.ts'
import type { MainServices } from '../main-services.ts'

export const createBrowserPaneHandlers = ({ browser }: MainServices) =>
  ({
    'browser:set-panel-state': (_page, state = {}) => browser.setPanelState(state),
    'browser:set-active-session'(_page, request) {
      browser.setActiveViewSessionId(request?.sessionId)
      return { ok: true }
    },
    'browser:get-status': () => browser.status(),
  }) satisfies Handlers<typeof BROWSER_CHANNELS>
