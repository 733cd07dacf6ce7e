// The one beat in which the files, changes and products panes repaint.

import { getAgentLimits } from '../../../foundation/settings/agent-limits.ts'
import { isPaneVisible, isSidePanelOpen } from '../../frame/side-panel.ts'
import { refreshProductsPanelIfActive } from '../artifacts/products-pane.ts'
import { patchChangesPane } from '../changes/changes-pane.ts'
import { relistArtifacts, renderArtifactsList } from './list/file-list.ts'
import { workspaceArtifactsLoaded } from './store/listing-cache.ts'

/** `light` repaints from memory; `full` says that the disk may have changed. */
export type RefreshKind = 'light' | 'full'

let pendingKind: RefreshKind | null = null
let lastRefreshAt = Number.NEGATIVE_INFINITY

/** Keeps a least interval and never postpones: a debounce would stand still for as long as a run streams. */
export function scheduleArtifactsUiRefresh(kind: RefreshKind) {
  if (!isSidePanelOpen()) return // a pane that is shown repaints by itself
  if (!pendingKind)
    setTimeout(runRefresh, Math.max(0, lastRefreshAt + getAgentLimits().artifactsUiFlushMs - performance.now()))
  if (pendingKind !== 'full') pendingKind = kind
}

function runRefresh() {
  const relists = pendingKind === 'full' || !workspaceArtifactsLoaded
  pendingKind = null
  lastRefreshAt = performance.now()
  if (!isSidePanelOpen()) return
  if (isPaneVisible('files')) relists ? void relistArtifacts() : renderArtifactsList()
  patchChangesPane()
  void refreshProductsPanelIfActive()
}
