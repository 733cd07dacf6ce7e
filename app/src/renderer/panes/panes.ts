// The panes of the side panel, in the order of the rail.
import type { Pane } from '../frame/side-panel.ts'
import { initContextPane, onContextPanelHidden, onContextPanelShown } from './context/context-pane.ts'
import { contextRingHtml } from './context/context-ring.ts'

export const PANES: Pane[] = [
  {
    tab: 'context',
    label: 'context_title',
    icon: contextRingHtml,
    init: initContextPane,
    onShown: onContextPanelShown,
    onHidden: onContextPanelHidden,
  },
]
