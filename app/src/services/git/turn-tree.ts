// Brings a working tree back to what it was when a turn began, whoever has changed it since.

import { posix } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { normalizeRemotePath } from '../../foundation/workspace/target.ts'
import { type CommittedTurnReport, undoCommittedTurn } from './committed-turn-undo.ts'
import { readGitStatus } from './git-status.ts'
import { batchPaths, createGitTarget, exactGitRelPath, type GitTarget, gitFailure, type SshExec } from './git-target.ts'
import { GIT_ROLLBACK_TIMEOUT_MS, listUntrackedPaths, readHead, type TurnEnd } from './turn-baseline.ts'
import { captureTurnStartTree, readTurnStartTree } from './turn-start-tree.ts'

export interface NameStatusEntry {
  /** A: in the index, but not in the tree. */
  status: string
  path: string
}

export interface TreeRollbackOptions {
  /** Absent or null: not known, and then no file is deleted. */
  untrackedAtStart?: readonly string[] | null
  headAtStart?: string
  commitRevertMessage?: string
  /** Without it everything since the start counts as the turn's. */
  end?: TurnEnd | null
}

export interface TreeRollbackResult {
  /** The whole tree that the turn began with. */
  workingTree: string
  restored: string[]
  removed: string[]
  /** An empty path for what belongs to none. */
  errors: { path: string; error: string }[]
  /** What still differs. */
  uncovered: string[]
  /** What differed before. */
  changed: string[]
  /** Nothing else may write these now. */
  handled: string[]
  /** HEAD is still not where the turn began. */
  headMoved: boolean
  committed: CommittedTurnReport | null
  later: LaterChanges
}

/** What has happened since the turn ended. */
export interface LaterChanges {
  /** Paths that the turn had not changed: they stay as they are. */
  others: string[]
  /** Paths of the turn that have changed once more, and the commit that keeps what they held. */
  again: string[]
  keptIn: string
  /** With commits on top, no commit is taken back. */
  hasCommits: boolean
}

/** Terminal logs, backups and the worktrees of other runs are no work of the turn. */
const OWN_FOLDER = '.zolvar/'

/** Null when the workspace has no root or can't be reached. */
export function gitTargetForWorkspace(
  { workspaceKind, workspaceRoot }: { workspaceKind?: string | null; workspaceRoot?: string | null },
  { sshExec }: { sshExec?: SshExec } = {},
): GitTarget | null {
  const root = workspaceRoot?.trim()
  if (!root) return null
  if (workspaceKind !== 'ssh') return createGitTarget({ root })
  return sshExec ? createGitTarget({ kind: 'ssh', root: normalizeRemotePath(root), sshExec }) : null
}

export function parseNameStatus(output: string): NameStatusEntry[] {
  const tokens = output.split('\0')
  const entries: NameStatusEntry[] = []
  for (let at = 0; at + 1 < tokens.length; at += 2) {
    const status = tokens[at]!.trim().charAt(0).toUpperCase()
    const path = exactGitRelPath(tokens[at + 1])
    if (status && path) entries.push({ status, path })
  }
  return entries
}

/** Tracked files under the target's root that differ from the tree now, or in another tree. */
export async function listChangedSinceTree(
  target: GitTarget,
  treeSha: string,
  otherTree?: string,
): Promise<NameStatusEntry[]> {
  // A submodule has changes of its own, which nobody takes back.
  const args = ['diff', '--name-status', '--no-renames', '--relative', '--ignore-submodules=all', '-z', treeSha]
  const diff = await target.run([...args, ...(otherTree ? [otherTree] : []), '--'], {
    timeoutMs: GIT_ROLLBACK_TIMEOUT_MS,
  })
  if (!diff.ok) throw codedError('UNDO_GIT_DIFF_FAILED', gitFailure(diff, `git diff 失败（${treeSha}）`))
  return parseNameStatus(diff.stdout)
}

/** Goes on after a failure, and says in the end what still differs. Throws only when nothing could be compared. */
export async function rollbackToTree(
  target: GitTarget,
  treeSha: string,
  { untrackedAtStart, headAtStart: start, commitRevertMessage, end }: TreeRollbackOptions = {},
): Promise<TreeRollbackResult> {
  const headAtStart = start?.trim()
  const wasThere = untrackedAtStart ? untrackedBefore(untrackedAtStart) : null
  const { workingTree, stagedTree } = await readTurnStartTree(target, headAtStart, treeSha)
  const differing = await listChangedSinceTree(target, workingTree)
  const later = await listLaterChanges(target, { workingTree, differing, headAtStart, wasThere, end })
  const others = new Set(later.others)
  const changes = differing.filter(({ path }) => !others.has(path))
  const changed = [...new Set(changes.map(({ path }) => path))]
  const added = new Set(changes.filter(({ status }) => status === 'A').map(({ path }) => path))
  const errors: TreeRollbackResult['errors'] = []

  const removeFiles = (paths: string[]) =>
    settle(paths, errors, async (some) => {
      await target.removeFile(...some)
    })

  // New files first: one may stand where a folder has to come back.
  const removed = await removeFiles([...added].filter((path) => wasThere && !wasThere(path)))
  const existing = changed.filter((path) => !added.has(path))
  const restored = await settle(existing, errors, async (some) => {
    const checkout = await target.run(['checkout', workingTree, '--', ...some], { timeoutMs: GIT_ROLLBACK_TIMEOUT_MS })
    if (!checkout.ok) throw new Error(gitFailure(checkout, 'git checkout 失败'))
  })
  let created: string[]
  do {
    created = (await listCreated(target, wasThere)).filter(
      (path) => !others.has(path) && !errors.some((error) => error.path === path),
    )
    removed.push(...(await removeFiles(created)))
    // A new ignore file has hidden others.
  } while (created.some((path) => posix.basename(path) === '.gitignore'))

  const committed =
    headAtStart && !later.hasCommits ? await undoCommits(target, headAtStart, commitRevertMessage) : null
  for (const { ok, branch, error } of committed?.integrations ?? [])
    if (!ok) errors.push({ path: branch, error: `「${branch}」上还留着本轮改动（${error}），撤回未完成` })
  if (committed?.error) errors.push({ path: '', error: `本轮改动曾被提交，退回分支失败：${committed.error}` })
  const headNow = headAtStart && (await readHead(target))
  const headMoved = Boolean(headNow) && headNow !== headAtStart
  // With commits that stay, the whole index of the start would stage the reverse of what they hold of the user's.
  const toRestore = headMoved ? new Set(changed) : null
  await restoreIndex(target, stagedTree, (path) => !others.has(path) && toRestore?.has(path) !== false)

  let uncovered: string[] = []
  try {
    const left = await listChangedSinceTree(target, workingTree)
    uncovered = (await withCreated(target, left, wasThere)).filter((path) => !others.has(path))
  } catch (error) {
    errors.push({ path: '', error: messageOf(error) })
  }
  return {
    workingTree,
    restored,
    removed,
    errors,
    uncovered,
    changed,
    handled: [...restored, ...removed],
    headMoved,
    committed,
    later,
  }
}

type WasThere = ((path: string) => boolean) | null

/** Untracked files that were not there, as most shell commands leave them. */
async function listCreated(target: GitTarget, wasThere: WasThere): Promise<string[]> {
  const paths = wasThere ? (await listUntrackedPaths(target)).paths : null
  return paths?.filter((path) => !wasThere?.(path) && !path.startsWith(OWN_FOLDER)) ?? []
}

async function withCreated(target: GitTarget, changes: NameStatusEntry[], wasThere: WasThere): Promise<string[]> {
  return [...new Set([...changes.map(({ path }) => path), ...(await listCreated(target, wasThere))])]
}

interface TurnSpan {
  workingTree: string
  /** What differs from it now. */
  differing: NameStatusEntry[]
  headAtStart: string | undefined
  wasThere: WasThere
  end: TurnEnd | null | undefined
}

/** Between a turn and its rollback the user may have gone on working. */
async function listLaterChanges(
  target: GitTarget,
  { workingTree, differing, headAtStart, wasThere, end }: TurnSpan,
): Promise<LaterChanges> {
  const none = { others: [], again: [], keptIn: '', hasCommits: false }
  if (!end?.stashSha) return none
  const headNow = await readHead(target)
  // An earlier attempt may have taken the turn's commits back.
  const hasCommits = headNow !== end.head && headNow !== headAtStart
  const endTree = (await readTurnStartTree(target, end.head, end.stashSha)).workingTree
  const sinceEnd = await listChangedSinceTree(target, endTree)
  const since = await withCreated(target, sinceEnd, end.untracked && untrackedBefore(end.untracked))
  if (!since.length) return { ...none, hasCommits }

  const ofTurn = new Set((await listChangedSinceTree(target, workingTree, endTree)).map(({ path }) => path))
  for (const path of end.untracked ?? []) if (!wasThere?.(path)) ofTurn.add(path)
  const others = since.filter((path) => !ofTurn.has(path))
  const different = new Set(await withCreated(target, differing, wasThere))
  const again = since.filter((path) => ofTurn.has(path) && different.has(path))
  if (!again.length) return { others, again, keptIn: '', hasCommits }
  const { entries } = await readGitStatus(target, { untrackedMode: 'normal' })
  const keptIn = await captureTurnStartTree(target, { head: headNow, entries })
  if (!keptIn)
    throw new Error(`这些文件在本轮之后又动过，而现在的内容无法留底（例如正在合并），未撤回：${again.join('、')}`)
  return { others, again, keptIn, hasCommits }
}

/** A folder in the list is a repository of its own, whose files show one by one once its `.git` is gone. */
function untrackedBefore(paths: readonly string[]): NonNullable<WasThere> {
  const known = new Set(paths)
  const folders = paths.filter((path) => path.endsWith('/'))
  return (path) => known.has(path) || folders.some((folder) => path.startsWith(folder))
}

/** Answers the paths that worked. One bad path fails its whole command, so its batch then goes one by one. */
async function settle(
  paths: string[],
  errors: TreeRollbackResult['errors'],
  run: (some: string[]) => Promise<void>,
): Promise<string[]> {
  const settled: string[] = []
  for (const batch of batchPaths(paths)) {
    try {
      await run(batch)
      settled.push(...batch)
    } catch {
      for (const path of batch)
        try {
          await run([path])
          settled.push(path)
        } catch (error) {
          errors.push({ path, error: messageOf(error) })
        }
    }
  }
  return settled
}

/** What the user had staged, and no more. The comparison at the end doesn't depend on it. */
async function restoreIndex(target: GitTarget, stagedTree: string, isWanted: (path: string) => boolean) {
  const args = ['diff', '--cached', '--name-only', '--no-renames', '--relative', '-z', stagedTree, '--']
  const { ok, stdout } = await target.run(args, { timeoutMs: GIT_ROLLBACK_TIMEOUT_MS })
  const paths = ok ? stdout.split('\0').map(exactGitRelPath).filter(Boolean) : []
  for (const batch of batchPaths(paths.filter(isWanted))) await target.run(['reset', '-q', stagedTree, '--', ...batch])
}

async function undoCommits(target: GitTarget, headAtStart: string, message = 'revert: 撤回本轮改动') {
  try {
    return await undoCommittedTurn(target, { headAtStart, message })
  } catch (error) {
    // The working tree is back all the same, and that is to be told.
    return {
      reset: false,
      headAtStart,
      headNow: '',
      branch: '',
      commits: [],
      integrations: [],
      skippedBranches: [],
      error: messageOf(error),
    } satisfies CommittedTurnReport
  }
}
