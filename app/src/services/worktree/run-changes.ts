// What the roles of a run have changed, each against the commit that it began with, here or on a host.
import { exactGitRelPath, type GitTarget, PATCH_ARGS } from '../git/git-target.ts'
import { type NameStatusEntry, parseNameStatus } from '../git/tree-changes.ts'
import { timeLimitOf } from './agent-copy.ts'
import { askCopy, askRepo, type Copy, takeList } from './copy-script.ts'
import { runFolderOf } from './layout.ts'

export type ChangeKind = 'added' | 'modified' | 'deleted'

export interface WorktreeChange {
  /** "{roleId}::{path}" */
  changeId: string
  repoPath: string
  kind: ChangeKind
  /** Git's letter, or "??" for an untracked file. */
  status: string
  roleId: string
  /** Empty on a host. */
  worktreePath: string
  baseSha: string
  /** The main checkout has changes of its own at this path: uncommitted, or made since the role began. */
  mainDirty: boolean
  /** Of the file there, from before it was compared. */
  mainState?: string
  /** The main checkout has it already. */
  isApplied?: true
  /** Several roles have changed this path. */
  conflict?: true
  conflictRoles?: string[]
}

/** What the user has applied of the run already, and may take back. */
export interface AppliedBefore {
  backupDir: string
  /** Of files. */
  count: number
}

export type RunPreview =
  | { ok: true; runId: string; changes: WorktreeChange[]; empty: boolean; applied?: AppliedBefore }
  | { ok: false; error: string; changes: WorktreeChange[] }

// Never against HEAD: what a worker has committed would vanish. After the run's folder come pairs of role and base.
const LIST = `
  run=$1
  shift
  recorded() { while [ $# -gt 0 ]; do if [ "$1" = "$role" ]; then commit_of "$2"; return; fi; shift 2; done; }
  for wt in "$run"/*; do
    examine
    [ $state = live ] || continue
    role=\${wt##*/}
    base=$(recorded "$@")
    [ "$base" ] || find_base
    say "$role" "$base"
    git -C "$wt" -c diff.autoRefreshIndex=true diff --name-status --no-renames --ignore-submodules=dirty -z "$base" -- || true
    say ''
    git -C "$wt" ls-files --others --exclude-standard -z || true
    say ''
  done`

const kindOf = (status: string): ChangeKind =>
  status === 'D' ? 'deleted' : status === 'A' || status === '??' ? 'added' : 'modified'

function joinListings(differing: NameStatusEntry[], untracked: string[]): Map<string, string> {
  const statuses = new Map(differing.map(({ path, status }) => [path, status]))
  // A file that has only left the index is still there.
  for (const path of untracked.map(exactGitRelPath).filter(Boolean)) statuses.set(path, statuses.has(path) ? 'M' : '??')
  return statuses
}

function markConflicts(changes: WorktreeChange[]) {
  for (const rivals of Map.groupBy(changes, ({ repoPath }) => repoPath).values()) {
    if (rivals.length < 2) continue
    const conflictRoles = rivals.map(({ roleId }) => roleId)
    for (const change of rivals) Object.assign(change, { conflict: true, conflictRoles })
  }
}

const byPathThenRole = (a: WorktreeChange, b: WorktreeChange) =>
  a.repoPath.localeCompare(b.repoPath) || a.roleId.localeCompare(b.roleId, undefined, { numeric: true })

export async function listRunChanges(repo: GitTarget, runId: string, bases: Record<string, string> = {}) {
  const words = await askRepo(repo, LIST, [runFolderOf(runId), ...Object.entries(bases).flat()], timeLimitOf({ repo }))
  const changes: WorktreeChange[] = []
  while (words.length) {
    const [roleId = '', baseSha = ''] = words.splice(0, 2)
    const differing = parseNameStatus(takeList(words).join('\0'))
    for (const [repoPath, status] of joinListings(differing, takeList(words))) {
      const changeId = `${roleId}::${repoPath}`
      changes.push({
        changeId,
        repoPath,
        kind: kindOf(status),
        status,
        roleId,
        worktreePath: '',
        baseSha,
        mainDirty: false,
      })
    }
  }
  markConflicts(changes)
  return changes.sort(byPathThenRole)
}

/** Git ignores the file, or it lies in a submodule, of which a copy has only the empty folder. */
export async function isLeftOut(copyRoot: GitTarget, file: string): Promise<boolean> {
  return !(await copyRoot.textOrThrow(['ls-files', '--cached', '--others', '--exclude-standard', '--', file]))
}

const PATCH_MAX_BYTES = 100_000

const PATCH = `
  [ $state = live ] || fail '副本不在了'
  find_base
  cd "$wt"
  cp -p "$admin/index" "$folder/index"
  own add --intent-to-add .
  own diff --patch-with-stat --no-renames --ignore-submodules=dirty "$@" "$base" -- > "$folder/patch"
  say "$(head -c ${PATCH_MAX_BYTES} "$folder/patch")"`

/** All that a copy holds beyond its base, new files included. Of a very long one the beginning, which lists the files. */
export async function patchOf(copy: Copy): Promise<string> {
  const [patch = ''] = await askCopy(copy, PATCH, PATCH_ARGS, timeLimitOf(copy))
  return patch
}

export const previewOf = (runId: string, changes: WorktreeChange[]): RunPreview => ({
  ok: true,
  runId,
  changes,
  empty: !changes.length,
})

export const refusedPreview = (error: string): RunPreview => ({ ok: false, error, changes: [] })
