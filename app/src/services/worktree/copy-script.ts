// What all scripts about the agent's copies begin with, and how they answer.
import { WORKTREES_DIR } from '../../foundation/workspace/own-folder.ts'
import { runGitScript } from '../git/git-script.ts'
import type { GitRunOptions, GitTarget } from '../git/git-target.ts'
import { branchOf, type CopyId, copyFolderOf } from './layout.ts'

export interface Copy extends CopyId {
  /** The main checkout. */
  repo: GitTarget
}

/*
 * A copy lies inside the main checkout, so git, run in one that has lost its link, would work on the user's files.
 * `examine` tells the `$state` of `$wt` before anything else is done there:
 *   missing     no folder
 *   live        a worktree of this repository; `$admin` is its git folder
 *   unfinished  its checkout was cut off
 *   stray       a folder like any other
 */
const HELPERS = `
  unset GIT_DIR GIT_WORK_TREE CDPATH
  say() { printf '%s\\0' "$@"; }
  answer() { say "$@"; exit 0; }
  fail() { echo "$1" >&2; exit 1; }
  quietly() { "$@" > /dev/null 2>&1; }
  commit_of() { git rev-parse -q --verify "$1^{commit}" 2> /dev/null || true; }
  has_changes() { status=$(git -C "$1" status --porcelain -unormal --ignore-submodules=none) || exit; [ "$status" ]; }
  is_on_branch() { [ "$(git -C "$wt" symbolic-ref -q HEAD)" = "refs/heads/$branch" ]; }

  relink_moved() {
    admin=$(git rev-parse --git-common-dir)/worktrees/$(sed 's|.*/||' "$wt/.git")
    former=$(cat "$admin/gitdir" 2> /dev/null) && [ ! -e "$former" ] || return 0
    case $former in */"$wt/.git")
      echo "gitdir: $(git --git-dir="$admin" rev-parse --absolute-git-dir)" > "$wt/.git"
      echo "$(git rev-parse --show-toplevel)/$wt/.git" > "$admin/gitdir"
    esac
  }

  examine() {
    state=missing
    [ -d "$wt" ] && [ ! -h "$wt" ] || return 0
    state=stray
    [ -f "$wt/.git" ] || return 0
    quietly git -C "$wt" rev-parse --git-dir || relink_moved
    admin=$(git -C "$wt" rev-parse --absolute-git-dir 2> /dev/null) || return 0
    [ "$admin/../.." -ef "$(git rev-parse --git-common-dir)" ] || return 0
    if [ -f "$admin/index" ]; then state=live; else state=unfinished; fi
  }

  find_base() {
    head=$(git -C "$wt" rev-parse -q --verify "HEAD^{commit}" || true)
    base=$(commit_of "$(cat "$admin/zolvar-base" 2> /dev/null || echo -)")
    [ "$base" ] || base=$(git merge-base HEAD "$head" 2> /dev/null) || base=$head
  }
`

/** Runs in the main checkout, and answers the words that the script has said. Throws git's complaint. */
export async function askRepo(repo: GitTarget, script: string, args: readonly string[], options: GitRunOptions) {
  return (await runGitScript(repo, HELPERS + script, args, options)).split('\0').slice(0, -1)
}

// A repository may bring a link along: what that leads to is not ours to replace, and no review would look there.
const BEGIN_COPY = `
  wt=$1 branch=$2
  shift 2
  for above in .zolvar ${WORKTREES_DIR} "\${wt%/*}"; do [ ! -h "$above" ] || fail "$above 是符号链接，不能存放副本"; done
  examine
`

/** The script finds `$wt`, `$branch` and the copy's `$state`. */
export function askCopy(copy: Copy, script: string, args: readonly string[], options: GitRunOptions) {
  return askRepo(copy.repo, BEGIN_COPY + script, [copyFolderOf(copy), branchOf(copy), ...args], options)
}

/** Takes the words up to the next empty one off the list. */
export function takeList(words: string[]): string[] {
  const end = words.indexOf('')
  return end < 0 ? words.splice(0) : words.splice(0, end + 1).slice(0, -1)
}
