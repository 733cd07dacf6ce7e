// Source control: the changes of a working tree in groups, the diff of one file, and staging, discarding, committing.
import { hash } from 'node:crypto'
import { synthesizeNewFilePatch } from './diff-context.ts'
import { type GitBranch, type GitStatusEntry, isConflictEntry, readGitStatus } from './git-status.ts'
import {
  batchPaths,
  exactGitRelPath,
  type GitRunOptions,
  type GitRunResult,
  type GitTarget,
  gitFailure,
  normalizeGitText,
  PATCH_ARGS,
} from './git-target.ts'

export const SCM_GROUP_IDS = ['conflicted', 'staged', 'unstaged', 'untracked'] as const
export type ScmGroupId = (typeof SCM_GROUP_IDS)[number]

const MAX_UNTRACKED_ROWS = 500
const MAX_DIFF_TEXT_CHARS = 200 * 1024
const MAX_PATCH_CHARS = 200 * 1024
/** Hooks may run a whole test suite. */
const COMMIT_TIMEOUT_MS = 600_000

const STATUS_TITLE: Record<string, string> = {
  M: '修改',
  A: '新增',
  D: '删除',
  R: '重命名',
  C: '复制',
  T: '类型变更',
  U: '冲突',
  '?': '未跟踪',
}

export interface LineCounts {
  added: number
  removed: number
}

export interface ScmRow {
  path: string
  /** The old path of a rename or copy. */
  origPath: string
  group: ScmGroupId
  status: string
  statusLabel: string
  untracked: boolean
  staged: boolean
  /** Null for an untracked file: nobody has counted. */
  added: number | null
  removed: number
}

export type ScmGroups = Record<ScmGroupId, ScmRow[]>

export interface ScmStatus extends GitBranch {
  ok: true
  isRepo: boolean
  /** Of the rows in all groups. */
  total: number
  untrackedTruncated: boolean
  groups: ScmGroups
  /** Stands for what a commit would take now, and for the branch that it would go to. */
  commitMark: string
}

export interface ScmFileDiff extends LineCounts {
  ok: true
  /** For the diff of a commit. */
  sha?: string
  path: string
  origPath: string
  group: ScmGroupId | 'commit'
  status: string
  statusLabel: string
  created: boolean
  binary: boolean
  truncated: boolean
  patch: string
  beforeText: string
  afterText: string
}

export interface ScmFailure {
  ok: false
  error: string
}

export interface DiscardEntry {
  path?: string
  origPath?: string
  /** A file with staged changes goes back to those, not to the last commit. */
  keepStaged?: boolean
  /** What the user agreed to lose, from `readContentMark`. The file stays if it holds something else by now. */
  contentMark?: string
}

export type DiscardOutcome =
  | { path: string; ok: true; action: 'restored' | 'deleted' }
  | { path: string; ok: false; action: 'skipped' | 'unstage' | 'restore' | 'error'; error: string }

// ---- What both the working tree and the history need -------------------------------------------------------------

export function scmStatusLabel(code: string): string {
  const letter = code.toUpperCase()
  return STATUS_TITLE[letter] ?? (letter || '修改')
}

/** Of `git diff --numstat -z`; a renamed file counts under its new path. */
function parseNumstat(output: string): Map<string, LineCounts> {
  const counts = new Map<string, LineCounts>()
  const records = output.split('\0')
  for (let at = 0; at < records.length; at++) {
    const [added, removed, ...rest] = records[at]!.split('\t')
    if (!rest.length) continue
    const isRename = rest.join('') === ''
    const path = exactGitRelPath(isRename ? records[(at += 2)] : rest.join('\t'))
    // A binary file has dashes in place of numbers.
    if (path) counts.set(path, { added: Number(added) || 0, removed: Number(removed) || 0 })
  }
  return counts
}

export async function readNumstat(target: GitTarget, args: readonly string[]): Promise<Map<string, LineCounts>> {
  const { ok, stdout } = await target.run(args, { partial: true })
  return parseNumstat(ok ? stdout : '')
}

export interface SideText {
  text: string
  binary?: boolean
  truncated?: boolean
}

/** A version that does not exist reads as empty. */
export async function readGitBlob(target: GitTarget, spec: string): Promise<SideText> {
  const { ok, stdout, truncated } = await target.run(['cat-file', 'blob', spec], { partial: true })
  if (!ok) return { text: '' }
  return stdout.includes('\0') ? { text: '', binary: true } : { text: stdout, truncated }
}

export async function readPatch(target: GitTarget, args: readonly string[]): Promise<SideText> {
  const { ok, stdout, truncated } = await target.run(args, { partial: true })
  return ok ? { text: normalizeGitText(stdout), truncated } : { text: '' }
}

/** The part of a file diff that follows from the two sides. */
export function compareSides(before: SideText, after: SideText, patch: SideText) {
  const isCut = ({ text, truncated }: SideText, max: number) => truncated === true || text.length > max
  return {
    created: !before.text && Boolean(after.text),
    binary: Boolean(before.binary || after.binary),
    truncated: isCut(patch, MAX_PATCH_CHARS) || isCut(before, MAX_DIFF_TEXT_CHARS) || isCut(after, MAX_DIFF_TEXT_CHARS),
    patch: patch.text.slice(0, MAX_PATCH_CHARS),
    beforeText: before.text.slice(0, MAX_DIFF_TEXT_CHARS),
    afterText: after.text.slice(0, MAX_DIFF_TEXT_CHARS),
  }
}

// ---- Status ------------------------------------------------------------------------------------------------------

export async function getScmStatus(target: GitTarget, options?: { isTop?: boolean }): Promise<ScmStatus> {
  const { entries, truncated, ...status } = await readGitStatus(target, options)
  const groups = buildScmRows(entries)
  const count = async (rows: ScmRow[], ...args: string[]) => {
    if (!rows.length) return ''
    const { ok, stdout } = await target.run(['diff', '--numstat', '-z', ...args, '--'], { partial: true })
    const counts = parseNumstat(ok ? stdout : '')
    for (const row of rows) Object.assign(row, counts.get(row.path))
    return stdout
  }
  // The raw form names the staged contents.
  const [staged] = await Promise.all([count(groups.staged, '--cached', '--raw'), count(groups.unstaged)])
  const commitMark = hash('sha256', `${status.branch}\n${staged}`)
  const untrackedTruncated = truncated === true || groups.untracked.length > MAX_UNTRACKED_ROWS
  groups.untracked = groups.untracked.slice(0, MAX_UNTRACKED_ROWS)
  const total = SCM_GROUP_IDS.reduce((sum, id) => sum + groups[id].length, 0)
  return { ...status, total, untrackedTruncated, groups, commitMark }
}

/** A file that was staged and then changed again is in two groups, as git has it. */
function buildScmRows(entries: GitStatusEntry[]): ScmGroups {
  const groups: ScmGroups = { conflicted: [], staged: [], unstaged: [], untracked: [] }
  for (const entry of entries) {
    const { path, origPath, x, y, untracked } = entry
    const add = (group: ScmGroupId, status: string) =>
      groups[group].push({
        path,
        origPath,
        group,
        status,
        statusLabel: scmStatusLabel(status),
        untracked,
        staged: group === 'staged',
        added: untracked ? null : 0,
        removed: 0,
      })
    if (untracked) add('untracked', '?')
    else if (isConflictEntry(entry)) add('conflicted', 'U')
    else {
      if (x !== ' ') add('staged', x)
      if (y !== ' ') add('unstaged', y)
    }
  }
  return groups
}

// ---- The diff of one file ----------------------------------------------------------------------------------------

export async function getScmFileDiff(
  target: GitTarget,
  params: { path?: string; group?: string; status?: string; origPath?: string },
): Promise<ScmFileDiff | ScmFailure> {
  const path = exactGitRelPath(params.path)
  if (!path) return { ok: false, error: '缺少有效的文件路径' }
  const group = SCM_GROUP_IDS.find((id) => id === params.group) ?? 'unstaged'
  const status = String(params.status ?? '').toUpperCase()
  const origPath = exactGitRelPath(params.origPath)
  const base = { ok: true as const, path, origPath, group, status, statusLabel: scmStatusLabel(status) }

  if (group === 'untracked') {
    const after = await readWorktreeSafe(target, path)
    const patch = after.binary ? '' : synthesizeNewFilePatch(path, after.text)
    const sides = compareSides({ text: '' }, after, { text: patch })
    const added = sides.afterText ? sides.afterText.split('\n').length : 0
    return { ...base, ...sides, created: true, added, removed: 0 }
  }

  const staged = group === 'staged'
  const cached = staged ? ['--cached'] : []
  // Without its old path a renamed file would read as a new one.
  const paths = staged && origPath ? [origPath, path] : [path]
  // The index has no single version of an unmerged file; "2" is that of the current branch.
  const beforeSpec = staged ? `HEAD:${origPath || path}` : `:${group === 'conflicted' ? 2 : 0}:${path}`
  const [patch, counts, before, after] = await Promise.all([
    readPatch(target, ['diff', ...cached, ...PATCH_ARGS, '--', ...paths]),
    readNumstat(target, ['diff', ...cached, '--numstat', '-z', '--', ...paths]),
    readGitBlob(target, beforeSpec),
    staged ? readGitBlob(target, `:0:${path}`) : readWorktreeSafe(target, path),
  ])
  return { ...base, ...(counts.get(path) ?? { added: 0, removed: 0 }), ...compareSides(before, after, patch) }
}

/** A missing or unreadable file reads as empty, so that a deletion shows as one. */
const readWorktreeSafe = (target: GitTarget, path: string): Promise<SideText> =>
  target.readText(path).catch(() => ({ text: '' }))

// ---- Index operations --------------------------------------------------------------------------------------------

export type ScmPathsResult = { ok: true; paths: string[] } | (ScmFailure & { paths?: string[] })

const normalizePathList = (paths: unknown): string[] =>
  Array.isArray(paths) ? [...new Set(paths.map(exactGitRelPath).filter(Boolean))] : []

/** Answers the first failure, or null. */
async function runOnPaths(
  target: GitTarget,
  args: string[],
  paths: string[],
  options?: GitRunOptions,
): Promise<GitRunResult | null> {
  for (const batch of batchPaths(paths)) {
    const result = await target.run([...args, '--', ...batch], options)
    if (!result.ok) return result
  }
  return null
}

export async function scmStage(target: GitTarget, given: unknown): Promise<ScmPathsResult> {
  const paths = normalizePathList(given)
  if (!paths.length) return { ok: false, error: '未选择文件' }
  const failure = await runOnPaths(target, ['add', '-A'], paths, { filters: true })
  return failure ? { ok: false, error: gitFailure(failure, 'git add 失败'), paths } : { ok: true, paths }
}

export async function scmUnstage(target: GitTarget, given: unknown): Promise<ScmPathsResult> {
  const paths = normalizePathList(given)
  if (!paths.length) return { ok: false, error: '未选择文件' }
  const error = await unstage(target, paths)
  return error ? { ok: false, error, paths } : { ok: true, paths }
}

/** Answers why it failed, or nothing. */
async function unstage(target: GitTarget, paths: string[]): Promise<string> {
  try {
    const args = (await hasCommits(target)) ? ['reset', '-q', 'HEAD'] : ['rm', '--cached', '-r', '-q']
    const failure = await runOnPaths(target, args, paths)
    return failure ? gitFailure(failure, '取消暂存失败') : ''
  } catch (error) {
    return (error as Error).message
  }
}

/** Git's exact output. What is deleted depends on it, so a failure must not read as "nothing". */
async function requireOutput(target: GitTarget, args: string[]): Promise<string> {
  const result = await target.run(args)
  if (!result.ok) throw new Error(gitFailure(result, `git ${args[0]} 失败`))
  return result.stdout
}

const hasCommits = async (target: GitTarget) =>
  (await requireOutput(target, ['rev-list', '--no-walk', '--ignore-missing', 'HEAD', '--'])) !== ''

/** Of the file in the working tree. A missing file has one too: git's complaint. */
export async function readContentMark(target: GitTarget, given: unknown): Promise<string> {
  const { stdout, stderr } = await target.run(['hash-object', '--no-filters', '--', exactGitRelPath(given)])
  return stdout || stderr
}

export async function scmDiscard(
  target: GitTarget,
  { entries, deleteUntracked }: { entries?: DiscardEntry[]; deleteUntracked?: boolean },
): Promise<{ ok: boolean; results: DiscardOutcome[]; failed: DiscardOutcome[] } | (ScmFailure & { results: [] })> {
  if (!Array.isArray(entries) || !entries.length) return { ok: false, error: '未选择文件', results: [] }
  const results: DiscardOutcome[] = []
  for (const entry of entries) {
    const path = exactGitRelPath(entry?.path)
    if (!path) continue
    try {
      if (entry.contentMark !== undefined && entry.contentMark !== (await readContentMark(target, path)))
        results.push({
          path,
          ok: false,
          action: 'skipped',
          error: `「${path}」刚刚又有改动，没有丢弃：请先查看新的内容`,
        })
      else if (entry.keepStaged && (await hasStagedChanges(target, path)))
        results.push(await restoreStaged(target, path))
      else results.push(await discardOneEntry(target, path, exactGitRelPath(entry.origPath), deleteUntracked !== false))
    } catch (error) {
      results.push({ path, ok: false, action: 'error', error: (error as Error).message })
    }
  }
  const failed = results.filter(({ ok }) => !ok)
  return { ok: !failed.length, results, failed }
}

const hasStagedChanges = async (target: GitTarget, path: string) =>
  (await requireOutput(target, ['diff', '--cached', '--name-only', '-z', '--', path])) !== ''

/** Git makes room for a file by deleting what stands there, whatever it is. */
const refuseToDelete = (blocker: string, path: string): DiscardOutcome => ({
  path,
  ok: false,
  action: 'restore',
  error: `「${blocker}」占着这个文件的位置，还原会把它删掉：请先移走它`,
})

async function restoreStaged(target: GitTarget, path: string): Promise<DiscardOutcome> {
  const blocker = await target.findInTheWay(path)
  if (blocker) return refuseToDelete(blocker, path)
  const restore = await target.run(['checkout', '--', path], { filters: true })
  if (!restore.ok) return { path, ok: false, action: 'restore', error: gitFailure(restore, '还原失败') }
  return { path, ok: true, action: 'restored' }
}

/** What git says now decides what happens: the list that the user saw may be old. */
async function discardOneEntry(
  target: GitTarget,
  path: string,
  origPath: string,
  mayDelete: boolean,
): Promise<DiscardOutcome> {
  const names = [...new Set([path, origPath].filter(Boolean))]
  const inIndex = (await requireOutput(target, ['ls-files', '--stage', '-z', '--', path])) !== ''
  const committed = (await hasCommits(target))
    ? (await requireOutput(target, ['ls-tree', '--name-only', '-z', 'HEAD', '--', ...names])).split('\0')
    : []
  const toRestore = names.find((name) => committed.includes(name))

  if (!toRestore) {
    if (!mayDelete) return { path, ok: false, action: 'skipped', error: '未启用删除未跟踪 / 新增文件' }
    const error = inIndex && (await unstage(target, [path]))
    if (error) return { path, ok: false, action: 'unstage', error }
    await target.removeFile(path)
    return { path, ok: true, action: 'deleted' }
  }

  // After a renaming, the old name may be that of a new file.
  const isTaken = toRestore !== path && (await target.pathExists(toRestore))
  const blocker = isTaken ? toRestore : await target.findInTheWay(toRestore)
  if (blocker) return refuseToDelete(blocker, path)
  const error = await unstage(target, names)
  if (error) return { path, ok: false, action: 'unstage', error }
  if (toRestore !== path && mayDelete) await target.removeFile(path)
  let restore = await target.run(['restore', '--source=HEAD', '--worktree', '--', toRestore], { filters: true })
  if (!restore.ok) restore = await target.run(['checkout', 'HEAD', '--', toRestore], { filters: true }) // git before 2.23
  if (!restore.ok) return { path, ok: false, action: 'restore', error: gitFailure(restore, '还原失败') }
  return { path, ok: true, action: 'restored' }
}

// ---- Commit ------------------------------------------------------------------------------------------------------

export type ScmCommitResult =
  | { ok: true; sha: string; summary: string }
  | (ScmFailure & {
      code:
        | 'EMPTY_MESSAGE'
        | 'CHANGED_SINCE_SEEN'
        | 'STAGE_FAILED'
        | 'GIT_IDENTITY_MISSING'
        | 'NOTHING_TO_COMMIT'
        | 'COMMIT_FAILED'
      paths?: string[]
    })

export interface CommitParams {
  message?: string
  /** They are staged before. */
  paths?: string[]
  /** Of the status that the user saw: an agent or a terminal may have staged more since, or changed the branch. */
  commitMark?: string
}

/** Commits the whole index, as the user and with the repository's hooks. */
export async function scmCommit(target: GitTarget, params: CommitParams): Promise<ScmCommitResult> {
  const message = String(params.message ?? '').trim()
  if (!message) return { ok: false, code: 'EMPTY_MESSAGE', error: '提交信息不能为空' }
  if (params.commitMark !== undefined && params.commitMark !== (await getScmStatus(target)).commitMark)
    return { ok: false, code: 'CHANGED_SINCE_SEEN', error: '暂存的内容或分支刚刚变了：请核对后再提交' }
  if (normalizePathList(params.paths).length) {
    const stage = await scmStage(target, params.paths)
    if (!stage.ok) return { ...stage, code: 'STAGE_FAILED' }
  }
  const commit = await target.run(['commit', '-m', message], { timeoutMs: COMMIT_TIMEOUT_MS, hooks: true })
  if (!commit.ok) return explainCommitFailure(target, commit)
  const sha = await target.textOrEmpty(['rev-parse', '--short', 'HEAD'])
  return { ok: true, sha, summary: normalizeGitText(commit.stdout) }
}

const UNLOCK_KEY = '提交未能签名：请先在终端里解锁签名密钥，再回来提交'

/** Git's own words depend on the user's language, and a hook may print anything. */
async function explainCommitFailure(target: GitTarget, failure: GitRunResult): Promise<ScmCommitResult> {
  const FATAL = 128
  const [author, committer, staged, merge] = await Promise.all([
    target.run(['var', 'GIT_AUTHOR_IDENT'], { hooks: true }),
    target.run(['var', 'GIT_COMMITTER_IDENT'], { hooks: true }),
    target.run(['diff', '--cached', '--quiet']),
    target.textOrEmpty(['rev-list', '--no-walk', '--ignore-missing', 'MERGE_HEAD', '--']),
  ])
  if (author.code === FATAL || committer.code === FATAL)
    return {
      ok: false,
      code: 'GIT_IDENTITY_MISSING',
      error: 'git 未配置提交身份，请先执行：git config user.name / user.email',
    }
  // A merge may be committed without a change.
  if (staged.ok && !merge) return { ok: false, code: 'NOTHING_TO_COMMIT', error: '没有可提交的改动' }
  // On the output git only lists the files that stand in the way.
  const error = normalizeGitText(failure.stderr, failure.stdout) || 'git commit 失败'
  const isUnsigned = failure.code === FATAL && /gpg|passphrase/i.test(failure.stderr)
  return { ok: false, code: 'COMMIT_FAILED', error: isUnsigned ? `${UNLOCK_KEY}\n${error}` : error }
}
