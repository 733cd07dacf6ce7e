// The index pane: the snippet index and the structure graph of the workspace in view, and their switches in the settings.
import { gatewayCall } from '../../core/gateway.ts'
import { onPageEvent } from '../../core/page-events.ts'
import { isPaneVisible } from '../../frame/side-panel.ts'
import { saveSettings, settings } from '../../models/settings-store.ts'
import { $ } from '../../ui/dom.ts'
import { resetIndexPanelSearch, runIndexPanelSearch } from './index-search.ts'
import { createStatusSection } from './status-section.ts'
import { codebaseTexts, graphTexts } from './status-texts.ts'

/**
 * Wires up the index pane: a status section for each index, the build buttons, the trial search
 * and the settings switches. Each section receives its gateway read and its text function, and the
 * build functions go through the section's startBuild, which finds the workspace and draws the
 * progress. Nothing here works before initIndexPanel has created the sections. The names in this
 * list serve both as settings fields and as the ends of the switches' element ids, so the two must
 * stay equal.
 */
const SWITCHES = ['codebaseAutoIncremental', 'indexSemanticSearch', 'graphAutoIncremental'] as const

let sections: ReturnType<typeof createSections>

const createSections = () => ({
  codebase: createStatusSection({
    kind: 'codebase',
    read: (scope) => gatewayCall('codebase.status', scope),
    textsOf: codebaseTexts,
  }),
  graph: createStatusSection({
    kind: 'graph',
    read: (scope) => gatewayCall('graph.status', scope),
    textsOf: graphTexts,
  }),
})

const switchOf = (field: (typeof SWITCHES)[number]) => $<HTMLInputElement>(`index-switch-${field}`)

/** For whoever has started a build elsewhere: the rail shows it from then on. */
export const refreshIndexStatus = (kind: 'codebase' | 'graph') => void sections[kind].refresh()

/**
 * Rebuilding and adding vectors call the same gateway method and differ in their flags: this one
 * forces a new index without vectors, buildVectors keeps force off and asks for vectors.
 */
function rebuildSnippets() {
  return sections.codebase.startBuild($('codebase-panel-rebuild'), 'index_rebuilding', (scope) =>
    gatewayCall('codebase.index.start', { ...scope, force: true, skipIfReady: false, vectors: false }),
  )
}

function buildVectors() {
  return sections.codebase.startBuild($('codebase-panel-embed'), 'index_adding_vectors', (scope) =>
    gatewayCall('codebase.index.start', { ...scope, force: false, skipIfReady: false, vectors: true }),
  )
}

function rebuildGraph() {
  return sections.graph.startBuild($('graph-panel-rebuild'), 'index_rebuilding', (scope) =>
    gatewayCall('graph.index.start', { ...scope, force: true, skipIfReady: false }),
  )
}

/**
 * Also the handler for the refresh button and for language and workspace changes, hence the
 * visibility test: behind a closed pane these events cause no read here.
 */
export function onIndexPanelShown() {
  if (isPaneVisible('index')) for (const section of Object.values(sections)) void section.refresh()
}

/**
 * Each section decides for itself whether its polling may stop, since a running build is still
 * followed.
 */
export function onIndexPanelHidden() {
  for (const section of Object.values(sections)) section.onHidden()
}

export function syncIndexSwitches() {
  // Setting checked from code fires no change event, so this does not lead back into saveSwitch.
  for (const field of SWITCHES) switchOf(field).checked = settings[field]
}

async function saveSwitch(field: (typeof SWITCHES)[number]) {
  // Read before the wait, so that a further click during the save cannot alter what this call does
  // afterwards.
  const isOn = switchOf(field).checked
  const isSaved = await saveSettings({ ...settings, [field]: isOn })
  // Vectors are built only when the switch was turned on and the save succeeded.
  if (isSaved && isOn && field === 'indexSemanticSearch') await buildVectors()
}

export function initIndexPanel() {
  sections = createSections()
  $('index-panel-refresh').addEventListener('click', onIndexPanelShown)
  $('codebase-panel-rebuild').addEventListener('click', rebuildSnippets)
  $('codebase-panel-embed').addEventListener('click', buildVectors)
  $('graph-panel-rebuild').addEventListener('click', rebuildGraph)
  $('index-panel-search').addEventListener('submit', (event) => {
    event.preventDefault()
    void runIndexPanelSearch()
  })
  for (const field of SWITCHES) switchOf(field).addEventListener('change', () => saveSwitch(field))
  resetIndexPanelSearch()
  onPageEvent('zolvar:language-change', onIndexPanelShown)
  onPageEvent('zolvar:workspace-change', () => {
    // The reset comes whether or not the pane is visible, and makes a search still running for the
    // earlier workspace out of date.
    resetIndexPanelSearch()
    onIndexPanelShown()
  })
}
