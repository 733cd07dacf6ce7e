// The strip of tabs above the editing area.
import { $ } from '../../../ui/dom.ts'
import { t } from '../../../ui/i18n.ts'
import { html } from '../../../ui/markup.ts'
import { bindTabStrip, drawTabStrip, type StripTab } from '../../../ui/tab-strip.ts'
import { isMonacoPathDirty } from './documents.ts'
import {
  type ArtifactTab,
  activateArtifactTab,
  activeArtifactTab,
  artifactsOpenTabs,
  artifactTabName,
  closeArtifactTab,
} from './tabs.ts'

/**
 * Draws the open tabs into their strip and turns the strip's clicks, which arrive as positions,
 * back into tabs to activate or close.
 */
const strip = () => $('artifacts-tabs')

function stripTabOf(tab: ArtifactTab): StripTab {
  // Unsaved edits belong to the file that was read, while the name and tooltip show the path the
  // user opened.
  const isDirty = isMonacoPathDirty(tab.readPath)
  return {
    name: artifactTabName(tab.path),
    tooltip: isDirty ? t('editor_tab_unsaved', tab.path) : tab.path,
    active: tab === activeArtifactTab(),
    mark: isDirty && html`<span class="artifacts-tab-dirty" title="${t('editor_unsaved')}">●</span>`,
  }
}

export function renderArtifactsTabStrip() {
  strip().hidden = !artifactsOpenTabs.length
  drawTabStrip(strip(), artifactsOpenTabs.map(stripTabOf))
}

export function initArtifactsTabStrip() {
  // Looks the tab up when the event comes, as the list is replaced on changes; a position without
  // a tab does nothing.
  const withTab = (act: (tab: ArtifactTab) => unknown) => (index: number) => {
    const tab = artifactsOpenTabs[index]
    return tab && act(tab)
  }
  bindTabStrip(strip(), { activate: withTab(activateArtifactTab), close: withTab(closeArtifactTab) })
}
