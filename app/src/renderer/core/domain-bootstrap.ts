// What the page initialises at its start, domain by domain. A domain may rely on those above it.

import { initChatRenderUI } from '../chat/init-chat.ts'
import { initComposer } from '../composer/init-composer.ts'
import { initConnectDialog } from '../dialogs/connect/connect-dialog.ts'
import { initExecuteDialog } from '../dialogs/execute/execute-dialog.ts'
import { initHelpUI } from '../dialogs/help/help-dialog.ts'
import { initPaneResizers } from '../frame/pane-layout.ts'
import { initSidePanel, type Pane } from '../frame/side-panel.ts'
import { setupTitlebar } from '../frame/titlebar.ts'
import { initUpdateUI } from '../frame/update/update-display.ts'
import { initChatState } from '../sessions/chat-state.ts'
import { initChatHistoryUI } from '../sessions/list/session-list.ts'
import { initSettingsShell, type SettingsPage } from '../settings/settings-shell.ts'
import { initShortcuts } from '../settings/shortcuts/shortcuts.ts'
import { initTracePrefs } from '../trace/trace-prefs.ts'
import { initAgentLoopUI } from '../turn/agent-service-tasks.ts'
import { initPageTools } from '../turn/tools/page-tools.ts'
import type { Domains } from './bootstrap.ts'
import { publishNamespaces } from './namespace-register.ts'

/**
 * Lays out the page's start-up as a table of named domains, each with a list of functions to call.
 * Nothing in the table runs while it is built: the caller passes it on to be run from top to
 * bottom. The panes and settings pages come in as parameters, so this module needs only their
 * types.
 */
export interface PageTables {
  panes: readonly Pane[]
  settingsPages: readonly SettingsPage[]
}

/**
 * The order of keys and of list entries is the order of the calls. When an initialiser throws, the
 * rest of its own domain is skipped but the later domains still run, so they can find an earlier
 * one half done. Initialisers are called without arguments, which is why those that need a table
 * are wrapped in arrows.
 */
export function pageDomains({ panes, settingsPages }: PageTables): Domains {
  return {
    ZolvarApp: [publishNamespaces, setupTitlebar],
    ZolvarChat: [initChatState, initTracePrefs, initChatRenderUI, initChatHistoryUI],
    ZolvarSettings: [
      () => initSettingsShell(settingsPages),
      initHelpUI,
      initUpdateUI,
      initExecuteDialog,
      initConnectDialog,
      initShortcuts,
    ],
    ZolvarWorkspace: [() => initSidePanel(panes), initPaneResizers],
    ZolvarComposer: [initComposer],
    ZolvarAgent: [initAgentLoopUI, initPageTools],
  }
}
