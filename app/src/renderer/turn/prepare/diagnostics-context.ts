// The block that tells a turn what does not compile in its workspace. Whatever goes wrong, the turn goes on without it.
import { extractPathHintsFromText } from '../../../agent/context/context-signals.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import type { LspDiagnostic } from '../../../services/lsp/diagnostic.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { isMonacoPathDirty } from '../../panes/files/editor/documents.ts'
import { pathBelowRoot } from '../../panes/files/paths.ts'
import { getCachedMonacoDiagnostics } from '../../panes/files/problems/document-sync.ts'
import { getContextFilePathsForAgent, getSessionChangeRowsForAgent } from '../../panes/files/store/change-rows.ts'
import { artifactPathKey, workspacePlaceOf } from '../../panes/files/workspace-mapping.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { ctxLimitsFor } from './context-limits.ts'

/** Beyond the time that the gateway is given. */
const ANSWER_GRACE_MS = 4000
/**
 * Limits the changed files only; the files in play are bounded later by the `maxFiles` setting.
 */
const CHANGED_FILES = 3

const EXPLANATION =
  '说明：语言服务 + 项目级 tsc/pyright/eslint/ruff/prettier 扫描 + 文件 watch/SSH 脏文件轮询（Diagnostic Store 多引擎合并）；修 bug 时优先 error，勿臆造行号。'

interface FileDiagnostics {
  file: string
  diagnostics: LspDiagnostic[]
}

/**
 * Chooses the files to ask about, the most telling first, because the caller cuts the list from
 * its end.
 */
function mergeDiagnosticsFilePaths(userQuery: string, sessionId: string, workspacePath: string) {
  const inPlay = getContextFilePathsForAgent(sessionId)
  const changed = getSessionChangeRowsForAgent(sessionId).slice(0, CHANGED_FILES)
  // Paths are guessed from the question only when no file is in play. Recently changed files are
  // added in either case.
  const paths = [...(inPlay.length ? inPlay : extractPathHintsFromText(userQuery)), ...changed.map(({ path }) => path)]
  const place = workspacePlaceOf(workspacePath)
  // Two spellings of one file share a key and count once, under the spelling that came first. The
  // map keeps the order of first appearance, and a group has at least one path, so `first` is
  // there.
  return [...Map.groupBy(paths, (path) => artifactPathKey(path, place)).values()].map(([first]) => first!)
}

/** A file's section is never split. */
function formatDiagnosticsBlock(origin: string, root: string, items: FileDiagnostics[], maxChars: number) {
  if (!items.length) return ''
  const lines = [`【工作区诊断 · ${origin}】`, `工作区：${root}`, EXPLANATION, '']
  // The heading counts towards the limit too.
  let used = lines.join('\n').length
  for (const { file, diagnostics } of items) {
    const rows = diagnostics.map(
      ({ severity, line, col, code, message }) => `- [${severity}] L${line}:${col}${code && ` ${code}`} — ${message}`,
    )
    // A file for which no path below the root is found is shown with its full path.
    const section = [`### ${pathBelowRoot(file, root) || file}`, ...rows].join('\n')
    // The two extra characters are the line breaks that the join puts around the section and the
    // empty line after it.
    used += section.length + 2
    // Stops at the first section that does not fit, even if a later one would. With a heading of
    // 100 characters and a limit of 1,000, a section of 600 brings the count to 702; one of 400
    // would make it 1,104, so the note takes its place.
    if (used > maxChars) {
      lines.push('…（诊断块已截断）')
      break
    }
    lines.push(section, '')
  }
  return lines.join('\n').trim()
}

/**
 * Asks the gateway first and turns to the editor's cache only when no diagnostics came back. An
 * empty string means there is no block to add.
 */
export async function fetchWorkspaceDiagnosticsContext(userQuery: string, sessionId: string, workspacePath: string) {
  // Settings that can't be read count as switched off.
  const settings = (await gatewayCall('lsp.settings_get', {}).catch(() => null))?.settings
  if (!settings?.enabled) return ''
  const { root } = workspacePlaceOf(workspacePath)!
  const maxChars = ctxLimitsFor({ sessionId }).LSP_DIAG_MAX_CHARS
  const files = mergeDiagnosticsFilePaths(userQuery, sessionId, workspacePath).slice(0, settings.maxFiles)
  const waitMs = settings.timeoutMs
  const asked = gatewayCall('workspace.diagnostics', { files, waitMs, sessionId, runWorkspaceRoot: workspacePath })
  // The gateway is told to take at most `waitMs`, and the page waits longer, so that an answer
  // using the full time can still arrive. With 6,000 ms there, the page gives up after 10,000 and
  // goes on with null.
  const answer = await withTimeout(asked, waitMs + ANSWER_GRACE_MS, { mode: 'null' })
  // Findings of the gateway are used alone and never mixed with the editor's, so a problem is not
  // listed twice.
  if (answer?.items.length) return formatDiagnosticsBlock('Diagnostic Store', root, answer.items, maxChars)
  // The cache is consulted only for the session on screen. The check comes after the waiting, so a
  // switch of session in the meantime counts.
  if (sessionId !== currentSessionId) return ''

  // The gateway knows the saved files better: the editor may remember errors that have been mended since.
  const cached = files
    .filter((file) => !answer?.ok || isMonacoPathDirty(file))
    .map((file) => ({ file, diagnostics: getCachedMonacoDiagnostics(file) }))
    .filter(({ diagnostics }) => diagnostics.length)
  // Has its own label, so that the model can tell cached findings from those of the gateway. With
  // nothing cached the result is empty.
  return formatDiagnosticsBlock('Monaco 缓存', root, cached, maxChars)
}
