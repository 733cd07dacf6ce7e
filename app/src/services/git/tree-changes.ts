// How the working tree, the index or a commit differs from a tree.
import { codedError } from '../../foundation/base/coded-error.ts'
import { runGitScript } from './git-script.ts'
import { relativeTo } from './git-status.ts'
import { batchPaths, exactGitRelPath, GIT_ROLLBACK_TIMEOUT_MS, type GitTarget, gitFailure } from './git-target.ts'

export interface NameStatusEntry {
  /** A: in the index, but not in the tree. */
  status: string
  path: string
}

/** What a tree or the index has at a path; all zeros where it has nothing. */
export interface GitEntry {
  path: string
  mode: string
  id: string
  /** In the tree that it was compared with. */
  wasSubmodule?: boolean
}

export const SUBMODULE_MODE = '160000'
/** The id that git gives for a side without the file. */
export const isNothing = (id: string) => /^0+$/.test(id)

export function parseNameStatus(output: string): NameStatusEntry[] {
  return pairsOf(output).flatMap(([head, path]) => (head ? [{ status: head.charAt(0).toUpperCase(), path }] : []))
}

function pairsOf(output: string): [head: string, path: string][] {
  const tokens = output.split('\0')
  const pairs: [string, string][] = []
  for (let at = 0; at + 1 < tokens.length; at += 2) pairs.push([tokens[at]!.trim(), exactGitRelPath(tokens[at + 1])])
  return pairs.filter(([, path]) => path)
}

async function diff(target: GitTarget, tree: string, options: string[], other: string[] = []): Promise<string> {
  const trees = [tree, ...other].filter(Boolean)
  const args = ['diff', '--no-renames', '--relative', '-z', ...options, ...trees, '--']
  const result = await target.run(args, { timeoutMs: GIT_ROLLBACK_TIMEOUT_MS })
  if (!result.ok) throw codedError('UNDO_GIT_DIFF_FAILED', gitFailure(result, `git diff 失败（${tree}）`))
  return result.stdout
}

/** Tracked files under the target's root that differ from the tree now. A submodule has changes of its own. */
export async function listChangedSinceTree(target: GitTarget, treeSha: string): Promise<NameStatusEntry[]> {
  return parseNameStatus(await diff(target, treeSha, ['--name-status', '--ignore-submodules=all']))
}

export interface TreeDifferences {
  /** On disk. */
  differing: NameStatusEntry[]
  /** In the index. */
  staged: GitEntry[]
  /** An untracked or ignored folder is one path, which ends with a slash. */
  untracked: string[]
  ignored: string[]
}

/** All of it from one look at the files. Null where HEAD has moved on, or the status leaves a difference open. */
export async function compareWithHead(
  target: GitTarget,
  head: string,
  { withIgnored }: { withIgnored: boolean },
): Promise<TreeDifferences | null> {
  const options = ['--porcelain=v2', '--branch', '-z', '--no-renames', '-unormal']
  const [result, place] = await Promise.all([
    target.run(['status', ...options, ...(withIgnored ? ['--ignored=matching'] : []), '--', '.']),
    target.run(['rev-parse', '--show-prefix']),
  ])
  const records = result.stdout.split('\0')
  if (!result.ok || !place.ok || !records.includes(`# branch.oid ${head}`)) return null
  const prefix = place.stdout.replace(/\r?\n$/, '')
  const found: TreeDifferences = { differing: [], staged: [], untracked: [], ignored: [] }
  for (const record of records) {
    const words = record.split(' ')
    const [kind, states = '', , formerMode = '', mode = '', , , id = ''] = words
    if (!kind || kind === '#') continue
    if (kind !== '1' && kind !== '?' && kind !== '!') return null // a conflict
    const path = relativeTo(prefix, words.slice(kind === '1' ? 8 : 1).join(' '))
    if (!path) continue
    if (kind === '?') found.untracked.push(path)
    else if (kind === '!') found.ignored.push(path)
    else {
      const [inIndex, onDisk] = states
      const isSubmodule = formerMode === SUBMODULE_MODE || mode === SUBMODULE_MODE
      // Changed twice, a file may be as in HEAD again.
      if ((inIndex !== '.' && (onDisk !== '.' || isSubmodule)) || onDisk === 'A') return null
      if (inIndex !== '.') found.staged.push({ path, mode, id })
      if (!isSubmodule) found.differing.push({ status: inIndex === 'A' ? 'A' : 'M', path })
    }
  }
  return found
}

const TIPS_SEARCHED = 30
const LIST_KEPT = `
  for tip in $(git for-each-ref --count=${TIPS_SEARCHED} --sort=-committerdate --format='%(objectname)' refs/heads refs/remotes refs/stash) HEAD; do
    git ls-tree -r "$tip" -- "$@" 2> /dev/null || true
  done | cut -f 1 | cut -d ' ' -f 3 | sort -u`

/** The ids of all that a branch, HEAD or the stash has at these paths. */
export async function listKeptContents(target: GitTarget, paths: readonly string[]): Promise<string[]> {
  const ids = await Promise.all(batchPaths(paths).map((some) => runGitScript(target, LIST_KEPT, some)))
  return ids.flatMap((text) => text.split('\n').filter(Boolean))
}

/** Files that are not as the index has them. */
export async function listUnstaged(target: GitTarget): Promise<string[]> {
  const output = await diff(target, '', ['--name-status', '--ignore-submodules=all'])
  return parseNameStatus(output).map(({ path }) => path)
}

/** What the commit, or else the index, has in place of what the tree has. */
export async function listOtherEntries(target: GitTarget, tree: string, commit?: string): Promise<GitEntry[]> {
  const raw = ['--raw', '--no-abbrev', '--ignore-submodules=none']
  const output = await (commit
    ? diff(target, tree, raw, [commit])
    : diff(target, tree, [...raw, '--cached', '--ita-visible-in-index']))
  return pairsOf(output).map(([head, path]) => {
    const [formerMode, mode = '', , id = ''] = head.slice(1).split(' ')
    return { path, mode, id, ...(formerMode === SUBMODULE_MODE && { wasSubmodule: true }) }
  })
}

/** The files and links that the tree has at these paths. */
export async function lookUpInTree(target: GitTarget, tree: string, paths: readonly string[]) {
  const entries = new Map<string, GitEntry>()
  for (const some of batchPaths(paths)) {
    const result = await target.run(['ls-tree', '-z', tree, '--', ...some])
    if (!result.ok) throw new Error(gitFailure(result, 'git ls-tree 失败'))
    for (const [, mode = '', id = '', path = ''] of result.stdout.matchAll(/(\d+) blob (\w+)\t([^\0]+)\0/g))
      entries.set(path, { path, mode, id })
  }
  return entries
}
