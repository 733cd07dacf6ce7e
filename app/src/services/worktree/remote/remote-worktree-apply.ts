// What a session's copy on an SSH host has that the main checkout lacks, and the merge that brings it there.
import { parsePorcelainStatus } from '../../git/git-status.ts'
import { parseNameStatus } from '../../git/tree-changes.ts'
import { timeLimitOf } from '../agent-copy.ts'
import { askCopy, takeList } from '../copy-script.ts'
import { hostCopyAt, repoRemotePathOf, type WorktreeHost, withDetail } from './host-repo.ts'
import { IS_BUSY, mergeBranchInto } from './merge-branch.ts'

const PREVIEW_TIMEOUT_MS = 30_000

export interface ChangedFile {
  /** Git's status letters; "U" for a conflict. */
  code: string
  path: string
}

// Commits count too: a planner's work arrives as merges, and an apply that met a conflict has committed everything.
const PREVIEW = `
  [ $state = live ] || answer WTA_NOT_GIT
  say listed "$(git -C "$wt" rev-parse --abbrev-ref HEAD)"
  git -C "$wt" status --porcelain -z -unormal
  say ''
  git diff --name-status --no-renames -z "HEAD...$(git -C "$wt" rev-parse HEAD)" -- 2> /dev/null || true`

export type SessionPreview = { branch: string; files: ChangedFile[]; repoPath: string; wtPath: string } & (
  | { ok: true; isSessionWorktree: true }
  | { ok: false; error: string }
)

export async function previewRemoteWorktree(
  host: WorktreeHost,
  { wtPath }: { wtPath: string },
): Promise<SessionPreview> {
  const copy = hostCopyAt(host, wtPath)
  const place = { repoPath: repoRemotePathOf(wtPath), wtPath }
  const [outcome, branch = '', ...words] = copy
    ? await askCopy(copy, PREVIEW, [], { timeoutMs: PREVIEW_TIMEOUT_MS })
    : []
  if (outcome !== 'listed') return { ok: false, branch: '', files: [], error: '远端副本不是 git 工作树', ...place }
  const pending = parsePorcelainStatus(takeList(words).join('\0'))
  const committed = parseNameStatus(words.join('\0'))
  const added = new Set(committed.flatMap(({ path, status }) => (status === 'A' ? path : [])))
  const codes = new Map([...committed, ...pending].map(({ path, status }) => [path, status]))
  for (const { path, status } of pending) if (status === 'D' && added.has(path)) codes.delete(path)
  const files = Array.from(codes, ([path, code]) => ({ code, path }))
  return { ok: true, branch, files, ...place, isSessionWorktree: true }
}

// On another branch or on none, the commit would not be merged; in a merge of the copy's own it would hold the markers.
const COMMIT = `${IS_BUSY}
  quietly git rev-parse --git-dir || answer NOT_GIT
  ! is_busy || answer MERGE_IN_PROGRESS
  base=$(git symbolic-ref -q --short HEAD) || answer DETACHED
  [ $state = live ] && [ "$branch" = "$2" ] && is_on_branch || answer WT_DETACHED
  cd "$wt"
  [ -z "$(git ls-files --unmerged)" ] || answer COMMIT_FAILED
  said=$(git add -A 2>&1) || answer ADD_FAILED "$said"
  ! git diff --cached --quiet || answer ready "$base"
  git -c commit.gpgSign=false commit -q -m "$1" > "$folder/said" 2>&1 < /dev/null || answer COMMIT_FAILED "$(cat "$folder/said")"
  answer ready "$base" "$(commit_of HEAD)"`

const APPLY_ERRORS = {
  NOT_GIT: '主目录不是 git 仓库',
  DETACHED: '主目录不在任何分支上（detached HEAD），无法合并',
  WT_DETACHED: '会话副本不在自己的分支上，提交无处可去',
  ADD_FAILED: '副本暂存改动失败',
  COMMIT_FAILED: '副本提交失败（工作树可能有冲突标记）',
  MERGE_IN_PROGRESS: '主目录里有尚未完成的合并或变基，未做任何改动；请先完成或放弃它',
  MERGE_FAILED: '合并失败（不是冲突，主目录已回滚）',
  ROLLBACK_FAILED: '合并失败，且主目录未能恢复原状，请到主机上检查（副本提交保留）',
  CONFLICT: '主目录与副本冲突，已自动回滚主目录（副本提交保留）',
  UNKNOWN: '合并脚本无结果标记',
  MERGED: '',
}
export type SessionApplyCode = keyof typeof APPLY_ERRORS
const MERGE_CODES = {
  merged: 'MERGED',
  contained: 'MERGED',
  busy: 'MERGE_IN_PROGRESS',
  conflict: 'CONFLICT',
  refused: 'MERGE_FAILED',
  stuck: 'ROLLBACK_FAILED',
} as const

const isApplyCode = (word: string): word is SessionApplyCode => Object.hasOwn(APPLY_ERRORS, word)

export interface SessionApply {
  ok: boolean
  code: SessionApplyCode
  error: string
  /** The main checkout's branch. */
  baseBranch: string
  /** Made in the copy; empty when all was committed before. */
  commit: string
  /** Those with conflicts. */
  files: ChangedFile[]
  repoPath: string
  wtPath: string
  branch: string
}

/** Commits the copy's changes on `branch`, which must be its own, and merges that. The copy stays and goes on from there. */
export async function applyRemoteWorktree(
  host: WorktreeHost,
  { wtPath, branch, message }: { wtPath: string; branch: string; message: string },
): Promise<SessionApply> {
  const answer = (code: SessionApplyCode, detail = ''): SessionApply => ({
    ...{ ok: code === 'MERGED', code, error: withDetail(APPLY_ERRORS[code], detail) },
    ...{ baseBranch: '', commit: '', files: [], repoPath: repoRemotePathOf(wtPath), wtPath, branch },
  })
  const copy = hostCopyAt(host, wtPath)
  if (!copy) return answer('WT_DETACHED')
  const options = { ...timeLimitOf(copy), hooks: true }
  const [outcome = '', ...said] = await askCopy(copy, COMMIT, [message, branch], options)
  if (outcome !== 'ready') return answer(isApplyCode(outcome) ? outcome : 'UNKNOWN', said[0])

  const [baseBranch = '', commit = ''] = said
  const merge = await mergeBranchInto(copy.repo, copy, message, { hooks: true })
  const paths = merge.kind === 'conflict' ? merge.paths : []
  const detail = 'detail' in merge ? merge.detail : paths.join('\n')
  const files = paths.map((path) => ({ code: 'U', path }))
  return { ...answer(MERGE_CODES[merge.kind], detail), baseBranch, commit, files }
}
