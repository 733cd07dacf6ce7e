// The open files of the files pane. The active tab is the one of the selected path.

import { withSlashes } from '../../../../foundation/base/slashes.ts'
import { confirmDialog } from '../../../ui/dialogs.ts'
import { type LabelKey, t } from '../../../ui/i18n.ts'
import { renderArtifactsList } from '../list/file-list.ts'
import { monacoPathKey } from '../paths.ts'
import { cancelArtifactContentLoads } from '../store/content-loads.ts'
import { selectedArtifactPath, setSelectedArtifactPath } from '../store/session-artifacts.ts'
import { clearArtifactsFileView } from '../view/file-view.ts'
import { loadArtifactContent } from '../view/load-content.ts'
import {
  discardEdits,
  dropSavedDocuments,
  type EditorDocument,
  findDocument,
  isMonacoPathDirty,
  openDocument,
  unsavedDocumentsOfWorkspace,
} from './documents.ts'
import { forgetOpenTabs } from './editor-context.ts'
import { documentInView, resetArtifactsEditorShell, showDocument } from './editor-shell.ts'
import { resetArtifactFollowState } from './follow.ts'
import { guessMonacoLanguage } from './languages.ts'
import { startMonacoLoad } from './preload.ts'
import { renderArtifactsTabStrip } from './tab-strip.ts'

const ARTIFACTS_TAB_MAX = 6

export interface ArtifactTab {
  /** As the user opened it. */
  readonly path: string
  /** Where it was last read. */
  readPath: string
  /** `auto` until it was loaded. Only what is in the editing area is kept; a preview is read each time. */
  kind: 'auto' | 'editor' | 'media'
  /** When it was opened or last activated. */
  at: number
}

export interface OpenTabOptions {
  /** Read the file even though its text is at hand. */
  force?: boolean
  authoritative?: boolean
  /** Not by the user, who may be about to send a message: plain text will do until the editor is there. */
  unasked?: boolean
}

export let artifactsOpenTabs: readonly ArtifactTab[] = []

export const artifactTabName = (path: string) => withSlashes(path).split('/').at(-1) || path

const findArtifactTab = (path: string) =>
  artifactsOpenTabs.find((tab) => monacoPathKey(tab.path) === monacoPathKey(path))

export const activeArtifactTab = () => findArtifactTab(selectedArtifactPath ?? '')

const documentOf = (tab: ArtifactTab | undefined) => tab && findDocument(tab.readPath)

export const isActiveDocument = (doc: EditorDocument) => documentOf(activeArtifactTab()) === doc

/** A dropped tab can be opened again, and unsaved edits can't: those make the strip longer. */
function trimArtifactTabs(added: ArtifactTab) {
  const droppable = artifactsOpenTabs
    .filter((tab) => tab !== added && tab !== activeArtifactTab() && !isMonacoPathDirty(tab.readPath))
    .sort((a, b) => a.at - b.at)
  const dropped = droppable.slice(0, Math.max(0, artifactsOpenTabs.length - ARTIFACTS_TAB_MAX))
  artifactsOpenTabs = artifactsOpenTabs.filter((tab) => !dropped.includes(tab))
}

function addArtifactTab(path: string) {
  const open = findArtifactTab(path)
  if (open) return open
  const tab: ArtifactTab = { path, readPath: path, kind: 'auto', at: performance.now() }
  artifactsOpenTabs = [...artifactsOpenTabs, tab]
  trimArtifactTabs(tab)
  return tab
}

/** Null when the tab's text is not at hand. */
function restoreFromMemory(tab: ArtifactTab) {
  const doc = documentOf(tab)
  if (!doc || !(doc.dirty || tab.kind === 'editor')) return null
  cancelArtifactContentLoads()
  return showDocument(openDocument(tab.readPath))
}

/** True when the tab has no unsaved edits any more. */
async function askToDiscard(tab: ArtifactTab, question: LabelKey) {
  const doc = documentOf(tab)
  if (!doc?.dirty) return true
  // The view may have moved on to another workspace by the time of the answer.
  if (!(await confirmDialog(t(question, artifactTabName(tab.path)))) || !artifactsOpenTabs.includes(tab)) return false
  discardEdits(doc)
  if (doc === documentInView()) void showDocument(doc)
  return true
}

/** Activating the tab that is shown already reads its file again. */
export async function activateArtifactTab(tab: ArtifactTab, { force, authoritative, unasked }: OpenTabOptions = {}) {
  const reloads = force || (tab === activeArtifactTab() && documentInView() === documentOf(tab))
  tab.at = performance.now()
  if (!unasked && guessMonacoLanguage(tab.path) !== 'plaintext') void startMonacoLoad()
  if (reloads && isMonacoPathDirty(tab.readPath) && !(await askToDiscard(tab, 'editor_reload_unsaved'))) return

  setSelectedArtifactPath(tab.path)
  renderArtifactsTabStrip()
  const shown = (!reloads && restoreFromMemory(tab)) || loadArtifactContent(tab.path, { authoritative })
  renderArtifactsList()
  await shown
}

export async function openArtifactTab(filePath: string, options?: OpenTabOptions) {
  const path = filePath.trim()
  if (path) await activateArtifactTab(addArtifactTab(path), options)
}

export async function closeArtifactTab(tab: ArtifactTab) {
  if (!(await askToDiscard(tab, 'editor_close_unsaved'))) return
  const place = artifactsOpenTabs.indexOf(tab)
  const wasActive = tab === activeArtifactTab()
  artifactsOpenTabs = artifactsOpenTabs.filter((other) => other !== tab)
  const neighbour = artifactsOpenTabs[place] ?? artifactsOpenTabs[place - 1]
  if (wasActive && neighbour) return activateArtifactTab(neighbour)
  if (wasActive) {
    setSelectedArtifactPath(null)
    resetArtifactsEditorShell()
    clearArtifactsFileView()
  }
  renderArtifactsTabStrip()
  renderArtifactsList()
}

export function syncArtifactTabAfterLoad(filePath: string, loaded: Pick<ArtifactTab, 'kind' | 'readPath'>) {
  const tab = Object.assign(addArtifactTab(filePath), loaded)
  if (!selectedArtifactPath) setSelectedArtifactPath(tab.path)
  renderArtifactsTabStrip()
}

/** The selected file has a tab, and so has each file of this workspace that was left with unsaved edits. */
export function syncArtifactTabsWithSelection() {
  if (selectedArtifactPath) addArtifactTab(selectedArtifactPath)
  for (const doc of unsavedDocumentsOfWorkspace())
    if (!artifactsOpenTabs.some((tab) => documentOf(tab) === doc)) addArtifactTab(doc.path)
  renderArtifactsTabStrip()
}

/** Brings the active tab's text back after something else has taken the view. */
export function ensureArtifactsEditorMounted() {
  const tab = activeArtifactTab()
  if (tab && !documentInView()) void restoreFromMemory(tab)
}

/** Unsaved edits stay, and get their tabs back when their workspace is shown. */
export function resetArtifactsTabs() {
  artifactsOpenTabs = []
  resetArtifactsEditorShell()
  resetArtifactFollowState()
  dropSavedDocuments()
  forgetOpenTabs()
  renderArtifactsTabStrip()
}
