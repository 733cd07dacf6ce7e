// How the working tree, the index or a commit differs from a tree.
import { codedError } from '../../foundation/base/coded-error.ts'
import { runGitScript } from './git-script.ts'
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
