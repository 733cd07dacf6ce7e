// The working tree as an agent turn found it, kept at the cost of the changed files alone.
import { runGitScript } from './git-script.ts'
import type { GitStatusEntry } from './git-status.ts'
import { batchPaths, GIT_ROLLBACK_TIMEOUT_MS, type GitTarget } from './git-target.ts'
import { type GitEntry, listOtherEntries } from './tree-changes.ts'

/*
 * What is kept has the shape of a stash, but without the files that were as in HEAD: a commit of the working tree, whose
 * parents are HEAD's version of the same files and the staged one. `git stash create` would read every file of the
 * repository and write every folder on the way. The whole tree is put together when somebody wants it back.
 */
const KEEP = `
  head=$1 staged=$2
  shift 2
  if [ $# -gt 0 ]; then printf '%s\\0' "$@"
  else git diff --ignore-submodules=dirty --relative --no-renames --name-only -z --diff-filter=a; git diff --cached --relative --no-renames --name-only -z
  fi > "$folder/names"
  keep_index() { own commit-tree "$@" -m 'start of a turn' "$(own write-tree --missing-ok)"; }

  xargs -0 git ls-tree -r --full-name -z "$head" -- < "$folder/names" > "$folder/entries"
  own update-index -z --index-info < "$folder/entries"
  base=$(keep_index -p "$head")
  if [ "$staged" ]; then
    xargs -0 git ls-files --stage --full-name -z -- < "$folder/names" > "$folder/entries"
    own read-tree --empty
    own update-index -z --index-info < "$folder/entries"
    staged=$(keep_index -p "$base")
  fi
  own add -u
  keep_index -p "$base" \${staged:+-p "$staged"}`

const COMPLETE = `
  cd "./$(git rev-parse --show-cdup)"
  git ls-tree -r -z --name-only "$2^1" > "$folder/names"
  for side in "$2" $(git rev-parse --verify -q "$2^2"); do
    own read-tree "$1"
    own update-index --force-remove -z --stdin < "$folder/names"
    git ls-tree -r -z "$side" > "$folder/entries"
    own update-index -z --index-info < "$folder/entries"
    own write-tree --missing-ok
  done`

/** Takes HEAD, and a line for each entry of the index that differs from it. */
const STAGE = `
  own read-tree "$1"
  shift
  for line; do printf '%s\\t%s\\0' "\${line%%:*}" "$GIT_PREFIX\${line#*:}"; done | own update-index -z --index-info
  own write-tree --missing-ok`

// In git's own folder they are on the disk of the working tree, and nobody watches them.
const CHECK_OUT = `
  if [ "$1" ]; then own read-tree "$1"; else cp "$(git rev-parse --git-path index)" "$folder/index"; fi
  shift
  place=$(mktemp -d "$(git rev-parse --absolute-git-dir)/zolvar-undo.XXXXXX")
  own checkout-index --prefix="$place/" -- "$@" || { rm -rf "$place"; exit 1; }
  if [ "$GIT_PREFIX" ]; then
    mv "$place/\${GIT_PREFIX%/}" "$place.in"
    rm -rf "$place"
    place=$place.in
  fi
  printf %s "$place/"`

/**
 * Changes neither files nor index nor refs. Empty when it fails, as in the middle of a merge: HEAD in its place would let
 * a rollback overwrite the user's changes.
 */
export async function captureTurnStartTree(
  target: GitTarget,
  { head, entries }: { head: string; entries: readonly GitStatusEntry[] },
): Promise<string> {
  const tracked = entries.filter((entry) => !entry.untracked && entry.x + entry.y !== ' A')
  if (!head || !tracked.length) return head
  const names = tracked.flatMap(({ path, origPath, y }) => (y === 'R' ? [origPath] : [path, origPath]).filter(Boolean))
  const isStaged = tracked.some(({ x }) => x !== ' ')
  // Git finds the names again when a command line can't hold them.
  const args = [head, isStaged ? 'staged' : '', ...(batchPaths(names).length > 1 ? [] : names)]
  return (await runGitScript(target, KEEP, args).catch(() => '')).trim()
}

/** After `git add -N` the index has the name, and nobody has the content. */
export const isIntentToAdd = ({ x, y }: GitStatusEntry) => x === ' ' && (y === 'A' || y === 'R')

/** The trees of the working tree and of what was staged. */
export async function readTurnStartTree(target: GitTarget, headAtStart: string | undefined, kept: string) {
  if (!headAtStart || kept === headAtStart) return { workingTree: kept, stagedTree: kept }
  const trees = (await runGitScript(target, COMPLETE, [headAtStart, kept])).trim()
  const [workingTree = '', stagedTree = headAtStart] = trees.split('\n') // one tree when nothing was staged
  return { workingTree, stagedTree }
}

const lineOf = ({ mode, id, path }: GitEntry) => `${mode} ${id}:${path}`

/** Where the index alone has to be kept, its few entries do, and no object is written. Null when they are too many. */
export async function noteStagedEntries(target: GitTarget, head: string, intents: readonly string[]) {
  const entries = await listOtherEntries(target, head).catch(() => null)
  const staged = entries?.filter(({ path }) => !intents.includes(path))
  return staged && batchPaths(staged.map(lineOf)).length <= 1 ? staged : null
}

export async function readStagedTree(target: GitTarget, head: string, staged: readonly GitEntry[]) {
  return (await runGitScript(target, STAGE, [head, ...staged.map(lineOf)])).trim()
}

/**
 * Touches neither files nor index. Answers the folder in which the files lie then, each under its path. Without a tree they
 * are as the index has them.
 */
export async function checkOutBeside(target: GitTarget, tree: string, paths: readonly string[]): Promise<string> {
  return runGitScript(target, CHECK_OUT, [tree, ...paths], { timeoutMs: GIT_ROLLBACK_TIMEOUT_MS })
}
