// The working tree as an agent turn found it, kept at the cost of the changed files alone.
import type { GitStatusEntry } from './git-status.ts'
import { AGENT_IDENTITY, batchPaths, type GitTarget } from './git-target.ts'

/*
 * What is kept has the shape of a stash, but without the files that were as in HEAD: a commit of the working tree, whose
 * parents are HEAD's version of the same files and the staged one. `git stash create` would read every file of the
 * repository and write every folder on the way. The whole tree is put together when somebody wants it back.
 *
 * Both scripts run in the shell that comes with git, so that every system has it and an SSH host is asked once. They
 * work on an index of their own.
 */
const OWN_INDEX = `
  set -e
  folder=$(mktemp -d)
  trap 'rm -rf "$folder"' EXIT
  own() { GIT_INDEX_FILE="$folder/index" git "$@"; }
`

const KEEP = `!keep() { ${OWN_INDEX}
  head=$1 staged=$2
  shift 2
  cd "./$GIT_PREFIX"
  if [ $# -gt 0 ]; then printf '%s\\0' "$@"
  else git diff --relative --no-renames --name-only -z; git diff --cached --relative --no-renames --name-only -z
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
  keep_index -p "$base" \${staged:+-p "$staged"}
}; keep`

const COMPLETE = `!complete() { ${OWN_INDEX}
  git ls-tree -r -z --name-only "$2^1" > "$folder/names"
  for side in "$2" $(git rev-parse --verify -q "$2^2"); do
    own read-tree "$1"
    own update-index --force-remove -z --stdin < "$folder/names"
    git ls-tree -r -z "$side" > "$folder/entries"
    own update-index -z --index-info < "$folder/entries"
    own write-tree --missing-ok
  done
}; complete`

// What the user has configured must not leave files out or refuse them.
const EVERY_FILE = ['core.sparseCheckout=false', 'core.splitIndex=false', 'core.safecrlf=false']
const SCRIPT_ARGS = [...AGENT_IDENTITY, ...EVERY_FILE.flatMap((setting) => ['-c', setting])]

/**
 * Changes neither files nor index nor refs. Empty when it fails, as in the middle of a merge: HEAD in its place would let
 * a rollback overwrite the user's changes.
 */
export async function captureTurnStartTree(
  target: GitTarget,
  { head, entries }: { head: string; entries: readonly GitStatusEntry[] },
): Promise<string> {
  const tracked = entries.filter(({ untracked }) => !untracked)
  if (!head || !tracked.length) return head
  const names = tracked.flatMap(({ path, origPath }) => (origPath ? [path, origPath] : [path]))
  const isStaged = tracked.some(({ x }) => x !== ' ')
  const { ok, stdout } = await target.run([
    ...SCRIPT_ARGS,
    ...['-c', `alias.keep-changes=${KEEP}`, 'keep-changes', head, isStaged ? 'staged' : ''],
    ...(batchPaths(names).length > 1 ? [] : names), // git finds them again when a command line can't hold them
  ])
  return ok ? stdout.trim() : ''
}

/** The trees of the working tree and of what was staged. */
export async function readTurnStartTree(target: GitTarget, headAtStart: string | undefined, kept: string) {
  if (!headAtStart || kept === headAtStart) return { workingTree: kept, stagedTree: kept }
  const args = ['-c', `alias.complete-tree=${COMPLETE}`, 'complete-tree', headAtStart, kept]
  const trees = await target.textOrThrow([...SCRIPT_ARGS, ...args])
  const [workingTree = '', stagedTree = headAtStart] = trees.split('\n') // one tree when nothing was staged
  return { workingTree, stagedTree }
}
