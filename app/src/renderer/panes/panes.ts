// The panes of the side panel, in the order of the rail.

import type { Pane } from '../frame/side-panel.ts'
import { icon } from '../ui/icons.ts'
import { initAlivePane, onAlivePanelHidden, onAlivePanelShown } from './alive/alive-pane.ts'
import { initProductsPane, onProductsPanelShown } from './artifacts/products-pane.ts'
import { initPeerPane, onPeerPaneShown } from './bot/peer-pane.ts'
import { initBrowserPanel, onBrowserPaneShown } from './browser/browser-pane.ts'
import { syncBrowserBounds } from './browser/view-place.ts'
import { initChangesPane, patchChangesPane } from './changes/changes-pane.ts'
import { initContextPane, onContextPanelHidden, onContextPanelShown } from './context/context-pane.ts'
import { contextRingHtml } from './context/context-ring.ts'
import { initFilesPane, onFilesPaneShown } from './files/files-pane.ts'
import { initGoalPanel, refreshGoalPanelIfVisible } from './goal/goal-pane.ts'
import { initIndexPanel, onIndexPanelHidden, onIndexPanelShown } from './index/index-pane.ts'
import { initScmPane, renderScmPane } from './scm/scm-pane.ts'
import { initSshPane, onSshPaneShown } from './ssh/ssh-pane.ts'
import { initSubagentPaneModes, onSubagentsPanelHidden, onSubagentsPanelShown } from './subagents/trace-pane.ts'
import { initTerminalPane } from './terminal/terminal-pane.ts'
import { onTerminalPaneShown } from './terminal/terminal-sessions.ts'

/**
 * Gathers the panes into one table, each entry joining a tab key and its title to an icon, a setup
 * function and the handlers for being shown or hidden. The table holds references and calls no
 * setup itself, so importing it starts no pane. The tab keys are shared with the panes: the goal
 * and index code pass theirs to isPaneVisible, and a key renamed here alone would leave them
 * asking for another tab. The "needs" of the goal entry is likewise the name of the bridge method
 * its pane calls.
 */
export const PANES: Pane[] = [
  {
    tab: 'changes',
    label: 'changes_title',
    // A function instead of finished markup, so the icon is made when asked for. The context entry
    // uses this to pass a ring in place of a fixed icon.
    icon: () => icon('changes'),
    init: initChangesPane,
    onShown: patchChangesPane,
  },
  { tab: 'scm', label: 'scm_title', icon: () => icon('branch'), init: initScmPane, onShown: renderScmPane },
  {
    tab: 'terminal',
    label: 'terminal_title',
    needs: 'terminalStart',
    icon: () => icon('terminal'),
    init: initTerminalPane,
    onShown: onTerminalPaneShown,
  },
  {
    tab: 'ssh',
    label: 'ssh_title',
    needs: 'sshConnect',
    icon: () => icon('server'),
    init: initSshPane,
    onShown: onSshPaneShown,
  },
  {
    tab: 'browser',
    label: 'browser_title',
    needs: 'browserGetStatus',
    icon: () => icon('globe'),
    init: initBrowserPanel,
    onShown: onBrowserPaneShown,
    onHidden: syncBrowserBounds,
  },
  { tab: 'files', label: 'files_title', icon: () => icon('folder'), init: initFilesPane, onShown: onFilesPaneShown },
  {
    tab: 'artifacts',
    label: 'products_title',
    // The label does not follow from the tab key: this tab is "artifacts" but its title is that of
    // the products. The key is the one to use in code.
    icon: () => icon('box'),
    init: initProductsPane,
    onShown: onProductsPanelShown,
  },
  {
    tab: 'context',
    label: 'context_title',
    icon: contextRingHtml,
    init: initContextPane,
    onShown: onContextPanelShown,
    onHidden: onContextPanelHidden,
  },
  { tab: 'bot', label: 'bot_title', icon: () => icon('peers'), init: initPeerPane, onShown: onPeerPaneShown },
  {
    tab: 'goal',
    label: 'goal_title',
    // There is no hide handler because the goal's polling ends by itself: the next timer finds the
    // pane hidden and sets no further one.
    icon: () => icon('target'),
    needs: 'sessionGoalPanel',
    init: initGoalPanel,
    onShown: refreshGoalPanelIfVisible,
  },
  {
    tab: 'alive',
    label: 'settings_alive',
    needs: 'aliveStatus',
    icon: () => icon('pulse'),
    init: initAlivePane,
    onShown: onAlivePanelShown,
    onHidden: onAlivePanelHidden,
  },
  {
    tab: 'subagents',
    label: 'trace_pane_title',
    icon: () => icon('trace'),
    init: initSubagentPaneModes,
    onShown: onSubagentsPanelShown,
    onHidden: onSubagentsPanelHidden,
  },
  {
    tab: 'index',
    label: 'index_title',
    // The hide handler cancels the timer of an idle index at once; without it one more status read
    // would follow after closing. A build in progress goes on being polled.
    icon: () => icon('index'),
    init: initIndexPanel,
    onShown: onIndexPanelShown,
    onHidden: onIndexPanelHidden,
  },
]
