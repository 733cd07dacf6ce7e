// The blocks about the workspace's code: index search, git diff, changed files, open files and repo map.

import { fenced } from '../../foundation/base/fenced-text.ts'
import { withSlashes } from '../../foundation/base/slashes.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import type { InvokeRpc } from '../../gateway/methods.ts'
import { formatCodebaseBlock, shouldAutoCodebaseSearch, textHasCodebaseMention } from './context-signals.ts'
import type { ChangeRow, PrepLimits, SystemPromptPrepSnapshot } from './prep-snapshot.ts'
import { blockOrNothing, callScopeOf, workspaceRootOf } from './recall.ts'

const CODEBASE_TIMEOUT_MS = 15_000
const REPO_MAP_TIMEOUT_MS = 25_000
const DIFF_FOCUS_FILES = 12
const DIFF_MAX_CHARS = 12_000
const DIFF_MAX_FILES = 8
const ENRICH_LIMIT = 16
/**
 * A snapshot's own 0 is kept, and gives paths without text.
 */
const DEFAULT_MAX_PREVIEWS = 4
/** The ordinary states of a workspace without a ready index. */
const EXPECTED_SEARCH_CODES: unknown[] = ['INDEX_REQUIRED', 'INDEXING_IN_PROGRESS', 'EMBEDDING_DISABLED']

/**
 * An explicit mention overrides `skipAuto` and the automatic choice, but neither way is a search
 * tried unless the snapshot says that the index is ready.
 */
export async function fetchCodebaseBlock(
  snapshot: SystemPromptPrepSnapshot,
  invokeRpc: InvokeRpc,
  lim: PrepLimits,
): Promise<string> {
  const { userQuery, workspaceInfo, editor } = snapshot
  const wanted = (userQuery ?? '').trim()
  const isExplicit = textHasCodebaseMention(wanted)
  const query = (isExplicit && wanted.replace(/@codebase/gi, '').trim()) || wanted
  if (!query || !snapshot.indexOk) return ''
  if (!isExplicit && (snapshot.skipAuto || !shouldAutoCodebaseSearch(wanted, workspaceInfo, editor))) return ''
  const limit = isExplicit ? lim.CODEBASE_MENTION_LIMIT : lim.CODEBASE_AUTO_LIMIT
  try {
    const answer = await withTimeout(
      invokeRpc('codebase.search', { ...callScopeOf(snapshot), query, limit }),
      CODEBASE_TIMEOUT_MS,
      { message: 'codebase.search 超时' },
    )
    const label = isExplicit ? '【Codebase 检索】' : '【相关代码 · 自动检索】'
    return formatCodebaseBlock(query, answer, lim.CODEBASE_SNIPPET_MAX, label)
  } catch (error) {
    // Anything can be thrown, null included, which could not be destructured. An error without a
    // code is not among the expected ones and is logged.
    const { code, message } = (error ?? {}) as { code?: unknown; message?: string }
    if (!EXPECTED_SEARCH_CODES.includes(code))
      console.warn('[zolvar:agent] codebase.search 召回失败，本轮不注入代码块:', message ?? String(error))
    return ''
  }
}

export function fetchGitDiffBlock(snapshot: SystemPromptPrepSnapshot, invokeRpc: InvokeRpc): Promise<string> {
  return blockOrNothing(async () => {
    const workspaceRoot = workspaceRootOf(snapshot)
    if (!workspaceRoot) return ''
    const answer = await invokeRpc('workspace.git_diff', {
      ...callScopeOf(snapshot),
      workspaceRoot,
      files: (snapshot.openFilePaths ?? []).slice(0, DIFF_FOCUS_FILES),
      maxChars: DIFF_MAX_CHARS,
      maxFiles: DIFF_MAX_FILES,
    })
    return (answer?.ok && answer.text) || ''
  })
}

export function formatRecentChanges(rows: readonly ChangeRow[] | null | undefined, max: number): string {
  if (!rows?.length) return ''
  // The first rows are kept, so the caller's order decides which files show. A missing count
  // becomes 0: `{ added: 3 }` gives ` +3 -0`.
  const lines = rows
    .slice(0, max)
    .map(({ path, diff }) => `- ${path}${diff ? ` +${diff.added ?? 0} -${diff.removed ?? 0}` : ''}`)
  return ['【本会话变更文件】', ...lines].join('\n')
}

/** `skipPaths`: files that the search block shows already. `room`: for all texts together. */
export function fetchOpenFilesBlock(
  snapshot: SystemPromptPrepSnapshot,
  invokeRpc: InvokeRpc,
  lim: PrepLimits,
  skipPaths: readonly string[] = [],
  room = Number.POSITIVE_INFINITY,
): Promise<string> {
  const maxPreviews = snapshot.maxPreviews ?? DEFAULT_MAX_PREVIEWS
  // The room is split evenly in advance: 10000 for four previews allows 2500 each, or less if the
  // limit is lower. Without a given room the limit alone decides. When previews are wanted but no
  // room is left, this is 0, and the loop below stops before its first entry.
  const maxChars = Math.min(lim.FILE_PREVIEW_MAX_CHARS, Math.max(0, Math.floor(room / maxPreviews)))
  // A failed read becomes null, so that one missing file does not reject `Promise.all` and lose
  // the others.
  const read = async (filePath: string, index: number) => {
    try {
      // Goes by the place in the list. When an earlier file fails or is binary, the loop below may
      // still show text of one that was requested with 0.
      const shownChars = index < maxPreviews ? maxChars : 0
      const params = { ...callScopeOf(snapshot), filePath, maxBytes: lim.FILE_PREVIEW_MAX_BYTES, shownChars }
      return await invokeRpc('fs.read_file', params)
    } catch {
      return null
    }
  }

  return blockOrNothing(async () => {
    const skipped = new Set(skipPaths.map(withSlashes))
    // Skipped files go before the list is cut, and so take no place from the others.
    const paths = (snapshot.openFilePaths ?? [])
      .filter((path) => path && !skipped.has(withSlashes(path)))
      .slice(0, lim.OPEN_FILES_MAX)
    // All at once: on an SSH host each read costs a trip.
    const files = await Promise.all(paths.map(read))

    const entries: string[] = []
    let previews = 0
    let previewChars = 0
    for (const [index, path] of paths.entries()) {
      if (previews >= maxPreviews) {
        entries.push(`- ${path}`)
        continue
      }
      // Notes about cuts count here too, so with tiny shares the total can be reached early. The
      // paths that remain are then not even listed.
      if (previewChars >= maxChars * maxPreviews) break
      const file = files[index]
      if (!file) {
        entries.push(`- ${path}（读取失败）`)
        continue
      }
      const text = String(file.data ?? '')
      // A NUL character marks content that is not text. Such a file is named but does not count as
      // a preview, which leaves its turn to the next one.
      if (file.encoding === 'base64' || text.includes('\0') || !text.trim()) {
        entries.push(`- ${path}（二进制或空，未注入全文）`)
        continue
      }
      const isCut = text.length > maxChars
      // Cut before fencing, since a later cut would take off the closing fence.
      const shown = isCut ? `${text.slice(0, maxChars)}\n\n…（已截断，原文 ${text.length} 字符）` : text
      entries.push(`### ${path}${file.truncated ? ' [文件未完，可用 offset 续读]' : ''}\n${fenced(shown)}`)
      previews++
      previewChars += shown.length
    }
    if (!entries.length) return ''
    return ['【当前关注文件 · 会话上下文】', '用户/Agent 最近触及的文件（类似编辑器里打开的文件）：', ...entries].join(
      '\n\n',
    )
  })
}

/** The root when the symbol graph may be used in this turn, else ''. */
function graphRootOf(snapshot: SystemPromptPrepSnapshot): string {
  // The repo map and the enrichment both pass through here, so a turn that skips the fast index
  // uses the graph for neither.
  const isUsable = snapshot.graphIndexOk && !snapshot.skipAuto && !snapshot.skipFastIndex
  return isUsable ? workspaceRootOf(snapshot) : ''
}

export function fetchGraphRepoMapBlock(
  snapshot: SystemPromptPrepSnapshot,
  invokeRpc: InvokeRpc,
  lim: PrepLimits,
): Promise<string> {
  return blockOrNothing(async () => {
    const workspaceRoot = graphRootOf(snapshot)
    // `allowCodebase` is enough for the map, while `kickGraphLspEnrich` insists on `injectCode`.
    if (!workspaceRoot || !(snapshot.injectCode || snapshot.allowCodebase)) return ''
    const request = { ...callScopeOf(snapshot), workspaceRoot, limit: lim.GRAPH_REPO_MAP_LIMIT }
    const { markdown } = await withTimeout(invokeRpc('graph.repo_map', request), REPO_MAP_TIMEOUT_MS)
    if (!markdown.trim()) return ''
    const max = lim.GRAPH_REPO_MAP_MAX_CHARS
    return markdown.length > max ? `${markdown.slice(0, max)}\n…` : markdown
  })
}

/** Lets the language servers complete the symbol graph in the background; later turns profit. */
export function kickGraphLspEnrich(snapshot: SystemPromptPrepSnapshot, invokeRpc: InvokeRpc): void {
  const workspaceRoot = graphRootOf(snapshot)
  if (!workspaceRoot || !snapshot.injectCode) return
  // Nobody awaits this call, so its failure has to be caught here, or it would surface as an
  // unhandled rejection.
  invokeRpc('graph.lsp_enrich', { ...callScopeOf(snapshot), workspaceRoot, limit: ENRICH_LIMIT }).catch(() => {}) // the graph stays as it is
}
