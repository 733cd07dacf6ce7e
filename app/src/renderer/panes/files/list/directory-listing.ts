// Lists a folder of the workspace into the pane's cache.

import { fieldsOf, messageOf } from '../../../../foundation/base/unknown-value.ts'
import type { DirEntry } from '../../../../foundation/core-client/core-protocol.ts'
import { AGENT_METADATA_DIR } from '../../../../foundation/workspace/own-folder.ts'
import { gatewayCall, gwState } from '../../../core/gateway.ts'
import { shownReport, t } from '../../../ui/i18n.ts'
import { joinRelPath, resolveBrowseDirAbs } from '../paths.ts'
import { type ArtifactDirEntry, beginListing, type Listing } from '../store/listing-cache.ts'
import { artifactRpcParams, type FilesWorkspaceContext, getWorkspaceContext } from '../workspace-mapping.ts'

/**
 * Reads one folder of the workspace through the gateway and hands the outcome to the listing
 * cache. A refresh first opens a listing there, then resolves the workspace, asks for the entries
 * and turns them into filtered, sorted rows. A missing workspace, a disconnected host and a failed
 * call are stored as outcomes too, the last two with an error text, so the pane has something to
 * tell in place of rows.
 */
const ARTIFACT_SKIP_DIRS = new Set([
  '.git',
  '.agents',
  '.codex',
  'node_modules',
  '__pycache__',
  '.venv',
  'venv',
  'dist',
  'build',
  AGENT_METADATA_DIR,
])
const OFFICE_LOCK_PREFIX = '~$'

/**
 * The folder names are skipped for directories alone: a plain file called `build` is still listed.
 * The lock prefix hides an entry of either kind.
 */
const isListed = ({ name, isDirectory }: DirEntry) =>
  !name.startsWith(OFFICE_LOCK_PREFIX) && !(isDirectory && ARTIFACT_SKIP_DIRS.has(name))

function directoryRows(entries: readonly DirEntry[], { root, kind }: FilesWorkspaceContext, rel: string) {
  // With `base` sensitivity, case and accents don't count: `README` and `readme` compare as equal
  // and keep the order they came in.
  const { compare } = new Intl.Collator(undefined, { sensitivity: 'base' })
  // `filter` makes a new array, so the sort that follows does not reorder the caller's entries.
  // Folders come first, then names in order.
  return entries
    .filter(isListed)
    .sort((a, b) => Number(b.isDirectory) - Number(a.isDirectory) || compare(a.name, b.name))
    .map((entry): ArtifactDirEntry => {
      const relativePath = joinRelPath(rel, entry.name)
      return {
        kind: entry.isDirectory ? 'dir' : 'file',
        name: entry.name,
        path: resolveBrowseDirAbs(root, relativePath, kind),
        relativePath,
        ts: entry.mtimeMs ?? 0,
        remote: fieldsOf(entry).remote === true,
      }
    })
}

async function listDirectory(rel: string): Promise<Listing> {
  const context = await getWorkspaceContext()
  if (!context) return { context, rel }
  // Told before the call, so that the user reads how to reconnect and not a transport error.
  if (context.kind === 'ssh' && !context.sshConnected) return { context, rel, error: t('files_ssh_disconnected') }
  try {
    const dirPath = resolveBrowseDirAbs(context.root, rel, context.kind)
    const entries = await gatewayCall('fs.list_dir', await artifactRpcParams({ dirPath }))
    return { context, rel, rows: directoryRows(entries, context, rel) }
  } catch (error) {
    return { context, rel, error: shownReport(messageOf(error)) }
  }
}

/** False when nothing was stored: the gateway is not ready, or a newer listing has overtaken this one. */
export async function refreshArtifactsDirectory(rel: string) {
  if (!gwState.authed) return false
  // Must come before the await: the cache learns the order in which listings began, not the order
  // in which answers arrive.
  const finishListing = beginListing(rel)
  return finishListing(await listDirectory(rel))
}
