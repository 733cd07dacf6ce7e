// Loads a file into the file view: text into the editor, everything else into a preview.

import { messageOf } from '../../../../foundation/base/unknown-value.ts'
import { gwState } from '../../../core/gateway.ts'
import { t } from '../../../ui/i18n.ts'
import { readFallbackArtifactText } from '../../changes/change-texts.ts'
import { renderArtifactEditor, resetArtifactsEditorShell } from '../editor/editor-shell.ts'
import { syncArtifactTabAfterLoad } from '../editor/tabs.ts'
import { dropArtifactFromWorkspaceFileList } from '../lifecycle.ts'
import { buildPreview, type PreviewKind, previewKindOf } from '../preview/previews.ts'
import { beginArtifactContentLoad, type ContentLoad, isArtifactContentLoading } from '../store/content-loads.ts'
import { markArtifactPathTranslated } from '../store/path-translations.ts'
import { setSelectedArtifactContentMtime, setSelectedArtifactPath } from '../store/session-artifacts.ts'
import {
  absolutePathIn,
  getWorkspaceContext,
  resolveArtifactPathInWorkspace,
  resolveArtifactPathViaGateway,
} from '../workspace-mapping.ts'
import { artifactViewHasPreview, showFileViewLine, showInFileView } from './file-view.ts'
import { renderArtifactPathCandidates } from './path-candidates.ts'
import { isExactText, isMissingArtifactReadError, readArtifactFileRpc } from './read-file.ts'
import { diskTimeOf } from './selected-file.ts'

export interface LoadOptions {
  /** The user has asked for this very path: if it does not map, the SSH host may be searched for it. */
  authoritative?: boolean
}

interface FileLoad extends ContentLoad {
  /** As the tab knows it. */
  tabPath: string
  readPath: string
}

async function showText({ tabPath, readPath, isCurrent }: FileLoad) {
  const { data, truncated, encoding } = await readArtifactFileRpc(readPath)
  const readOnly = !truncated && (encoding !== 'utf8' || !(await isExactText(readPath, data)))
  const note = readOnly ? t('editor_not_utf8') : ''
  if (isCurrent()) await renderArtifactEditor(readPath, data, truncated, note, { tabPath, readOnly })
}

async function showPreview(kind: PreviewKind, { tabPath, readPath, signal }: FileLoad) {
  const preview = await buildPreview(kind, readPath, signal)
  resetArtifactsEditorShell()
  showInFileView(preview)
  syncArtifactTabAfterLoad(tabPath, { kind: 'media', readPath })
}

/** What the session last wrote stands in for the file. */
async function showMissingFile({ tabPath, readPath, isCurrent }: FileLoad) {
  const fallback = await readFallbackArtifactText(tabPath)
  if (!isCurrent()) return
  if (fallback && !previewKindOf(readPath)) {
    const note = t(`files_from_${fallback.source}`)
    return renderArtifactEditor(readPath, fallback.text, fallback.truncated, note, { tabPath })
  }
  showFileViewLine(t('files_deleted', tabPath))
  dropArtifactFromWorkspaceFileList(tabPath)
}

async function showFile(load: FileLoad) {
  // Taken before the read: a write in between then shows as a change.
  const mtime = await diskTimeOf(load.readPath)
  if (!load.isCurrent()) return
  setSelectedArtifactContentMtime(mtime)
  const kind = previewKindOf(load.readPath)
  try {
    await (kind ? showPreview(kind, load) : showText(load))
  } catch (error) {
    if (!load.isCurrent()) return
    if (isMissingArtifactReadError(error)) await showMissingFile(load)
    else showFileViewLine(t('files_read_failed', messageOf(error)))
  }
}

/** Among several files of that name the user chooses. */
async function searchRemoteHost(inputPath: string, load: ContentLoad, refusal: string) {
  showFileViewLine(t('files_searching_remote'))
  const found = await resolveArtifactPathViaGateway(inputPath)
  if (!load.isCurrent()) return
  if (!found.ok) return showFileViewLine(found.reason || refusal)
  const [first, second] = found.candidates
  if (!first) return showFileViewLine(refusal)
  if (second) return renderArtifactPathCandidates(inputPath, found)
  markArtifactPathTranslated(first.path, { inputPath })
  setSelectedArtifactPath(first.path)
  await loadArtifactContent(first.path)
}

/** Overtakes the load before it. What the view shows stays until the new content is there. */
export async function loadArtifactContent(tabPath: string, { authoritative = false }: LoadOptions = {}): Promise<void> {
  if (isArtifactContentLoading(tabPath)) return
  const load = beginArtifactContentLoad(tabPath)
  try {
    if (!gwState.authed) return showFileViewLine(t('gateway_disconnected'))
    if (!artifactViewHasPreview()) showFileViewLine(t('files_loading'))
    const context = await getWorkspaceContext()
    if (!load.isCurrent()) return
    const mapped = resolveArtifactPathInWorkspace(tabPath, context)
    if (mapped.ok) await showFile({ ...load, tabPath, readPath: absolutePathIn(context, mapped.path) })
    else if (authoritative) await searchRemoteHost(tabPath, load, mapped.reason)
    else showFileViewLine(mapped.reason)
  } finally {
    load.end()
  }
}
