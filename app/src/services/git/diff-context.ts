// What the user has changed and not committed, as a bounded text for prompts; and how a new file reads as a patch.
import path from 'node:path'
import { fenced } from '../../foundation/base/fenced-text.ts'
import { type GitStatusEntry, type GitWorkingStatus, readGitStatus } from './git-status.ts'
import { createGitTarget, type GitTarget, PATCH_ARGS, type SshExec } from './git-target.ts'

const MAX_FILES = 8

const MAX_DIFF_CHARS = 12_000
const MAX_CHANGED_PATHS = 16
/**
 * Serves twice: as the byte limit when an untracked file is read, and as the character limit of
 * its patch.
 */
const UNTRACKED_TEXT_MAX_BYTES = 12_000
const NEW_FILE_BODY_MAX_CHARS = 12_000
const DIFF_TIMEOUT_MS = 30_000
/**
 * Tested against the whole path up to its end. An untracked folder is reported as one entry such
 * as `docs/`, whose final slash fails the pattern, so it never counts as a text file.
 */
const TEXT_LIKE =
  /\.(tsx?|jsx?|mjs|cjs|vue|py|go|rs|java|cs|cpp|c|h|hpp|sql|md|json|ya?ml|toml|sh|bash|ps1|s?css|html?)$/i

interface GitPlaceOptions {
  maxFiles?: number | null
  /** An SSH workspace, with `sshExec`. */
  remote?: boolean | null
  sshExec?: SshExec | null
}

export interface GitDiffContextOptions extends GitPlaceOptions {
  maxChars?: number | null
}

export interface GitDiffContext {
  ok: boolean
  /**
   * `ok` is false just for `not_git`, `status_failed` and `diff_failed`; finding nothing to show
   * counts as success.
   */
  reason: 'not_git' | 'status_failed' | 'clean' | 'no_text_changes' | 'diff_failed' | 'empty_diff' | 'ok' | 'truncated'
  /** Empty except for `ok` and `truncated`. */
  text: string
  files?: string[]
}

function chooseTarget(root: string, { remote, sshExec }: GitPlaceOptions): GitTarget {
  // Both are needed for SSH: `remote` without `sshExec` gives a local target.
  return createGitTarget(remote && sshExec ? { kind: 'ssh', root, sshExec } : { root })
}

/** Never fails. The files that the user has open, `focusPaths`, come first. */
export async function getWorkspaceGitDiffContext(
  repoPath: string,
  focusPaths: readonly string[] | null = [],
  options: GitDiffContextOptions = {},
): Promise<GitDiffContext> {
  const root = repoPath?.trim()
  if (!root) return { ok: false, reason: 'not_git', text: '' }
  // `??` keeps a given 0, which picks no files and so ends in `no_text_changes`.
  const maxFiles = options.maxFiles ?? MAX_FILES
  const maxChars = options.maxChars ?? MAX_DIFF_CHARS
  let status: GitWorkingStatus
  let target: GitTarget
  try {
    // Inside the `try` because creating a target can throw too, for an `sshExec` that is no
    // function.
    target = chooseTarget(root, options)
    status = await readGitStatus(target, { untrackedMode: 'normal' })
  } catch {
    return { ok: false, reason: 'status_failed', text: '' }
  }
  // Also the answer where git isn't installed, since the status reading treats that as no
  // repository.
  if (!status.isRepo) return { ok: false, reason: 'not_git', text: '' }
  const { entries } = status
  if (!entries.length) return { ok: true, reason: 'clean', text: '', files: [] }

  const toRelative = target.kind === 'ssh' ? normalizeRemoteRelPath : localRelPath
  const focus = (focusPaths ?? []).map((file) => toRelative(root, file)).filter(Boolean)
  const files = pickFiles(entries, focus, maxFiles)
  if (!files.length) {
    // One path can have two entries: after `git rm --cached a.ts` it is both deleted in the index
    // and untracked.
    const changed = [...new Set(entries.map((entry) => entry.path))].slice(0, maxFiles)
    return { ok: true, reason: 'no_text_changes', text: '', files: changed }
  }

  let diff: string
  try {
    const picked = new Set(files)
    // Entries are filtered instead of mapped from `files`, so that a path with two entries keeps
    // both its tracked and its untracked part.
    diff = await buildDiffText(
      target,
      entries.filter((entry) => picked.has(entry.path)),
    )
  } catch {
    return { ok: false, reason: 'diff_failed', text: '', files }
  }
  const whole = diff.trim()
  if (!whole) return { ok: true, reason: 'empty_diff', text: '', files }
  // The limit covers the diff alone. With 12,000, a diff of 12,000 characters stays whole and one
  // of 12,001 is cut; heading and notice come on top.
  const truncated = whole.length > maxChars
  const text = [
    '【Git 变更 · 相对 HEAD】',
    `仓库：${root}`,
    `文件：${files.join(', ')}`,
    '说明：以下为未提交改动（含 staged/unstaged）；修 bug 时结合 diagnostics 与当前编辑器内容。',
    '',
    fenced(truncated ? `${whole.slice(0, maxChars)}\n\n…（git diff 已截断，原文 ${diff.length} 字符）` : whole, 'diff'),
  ].join('\n')
  return { ok: true, reason: truncated ? 'truncated' : 'ok', text, files }
}

/** Changed text files as absolute paths. Never fails. */
export async function getWorkspaceGitChangedAbsPaths(
  repoPath: string,
  options: GitPlaceOptions = {},
): Promise<string[]> {
  const root = repoPath?.trim()
  if (!root) return []
  try {
    const target = chooseTarget(root, options)
    const { entries } = await readGitStatus(target, { untrackedMode: 'normal' })
    const files = pickFiles(entries, [], options.maxFiles ?? MAX_CHANGED_PATHS)
    // Joined by hand because the host's paths take slashes whatever system this program runs on.
    // `/srv/app/` and `src/a.ts` give `/srv/app/src/a.ts`; a root of `/` works too.
    if (target.kind === 'ssh') return files.map((file) => `${root.replace(/\/+$/, '')}/${file}`)
    return files.map((file) => path.join(root, file))
  } catch {
    return []
  }
}

/** Git prints no patch for an untracked file. */
export function synthesizeNewFilePatch(
  relPath: string,
  text: string,
  { maxChars }: { maxChars?: number } = {},
): string {
  const file = relPath.replaceAll('\\', '/')
  if (!file) return ''
  // Unlike the limits above, 0 means the default here.
  const cap = maxChars || NEW_FILE_BODY_MAX_CHARS
  const shown = text.length > cap ? `${text.slice(0, cap)}\n...(truncated)` : text
  const body = shown.split(/\r?\n/).map((line) => `+${line}`)
  const head = [
    `diff --git a/${file} b/${file}`,
    'new file mode 100644',
    '--- /dev/null',
    `+++ b/${file}`,
    '@@ -0,0 +1 @@',
  ]
  return [...head, ...body].join('\n')
}

/**
 * Order decides what survives the cut: for changes a.ts, b.ts, c.ts with b.ts open and `maxFiles`
 * 2, the result is b.ts, a.ts.
 */
function pickFiles(entries: GitStatusEntry[], focus: string[], maxFiles: number): string[] {
  const isFocused = (file: string) =>
    focus.some((open) => file === open || file.startsWith(`${open}/`) || open.startsWith(`${file}/`))
  // Filtered before the cut, so images and the like take no places from text files.
  const changed = [...new Set(entries.map((entry) => entry.path))].filter((file) => TEXT_LIKE.test(file))
  const focused = changed.filter(isFocused)
  const rest = changed.filter((file) => !focused.includes(file))
  return [...focused, ...rest].slice(0, maxFiles)
}

async function buildDiffText(target: GitTarget, entries: GitStatusEntry[]): Promise<string> {
  const chunks: string[] = []
  const tracked = entries.filter(({ untracked }) => !untracked).map((entry) => entry.path)
  // Without this check an empty list would leave nothing after `--`, and git would then diff
  // everything under the root.
  if (tracked.length) {
    // `HEAD` puts staged and unstaged changes in one patch. `--relative` names files from the
    // root, as the status entries do. A renamed file shows as new, because its old path isn't
    // among the arguments.
    const args = ['diff', 'HEAD', '--unified=3', '--relative', ...PATCH_ARGS, '--', ...tracked]
    chunks.push(await target.textOrEmpty(args, { timeoutMs: DIFF_TIMEOUT_MS, partial: true }))
  }
  for (const { path: file, untracked } of entries) {
    if (!untracked) continue
    // A file may vanish or be unreadable by now; it is skipped, and the others are still shown.
    const read = await target.readText(file, { maxBytes: UNTRACKED_TEXT_MAX_BYTES }).catch(() => null)
    // Binary and empty files both have empty text and add nothing.
    if (read?.text) chunks.push(synthesizeNewFilePatch(file, read.text, { maxChars: UNTRACKED_TEXT_MAX_BYTES }))
  }
  return chunks.filter(Boolean).join('\n\n')
}

/** Empty for the repository itself and for what lies outside it. */
function localRelPath(repoPath: string, file: string): string {
  const relative = path.relative(path.resolve(repoPath), path.resolve(repoPath, file))
  // A file on another Windows drive has no relative path and comes back absolute, hence the second
  // test. In `/w/app`, `/w/app/src/a.ts` gives `src/a.ts`, while `/w/lib/b.ts` gives `../lib/b.ts`
  // and is dropped.
  return relative.startsWith('..') || path.isAbsolute(relative) ? '' : relative.replaceAll(path.sep, '/')
}

/**
 * Works on the text alone, since `node:path` follows this machine's rules and not the host's.
 */
function normalizeRemoteRelPath(repoPath: string, file: string): string {
  const root = repoPath.replaceAll('\\', '/').replace(/\/+$/, '')
  const text = file.replaceAll('\\', '/')
  if (!text.startsWith('/')) return text
  // The slash after the root keeps `/srv/app2/x.ts` from counting as part of `/srv/app`.
  return text.startsWith(`${root}/`) ? text.slice(root.length).replace(/^\/+/, '') : ''
}
