// Merges a copy's branch into a checkout in which somebody works: it succeeds whole, or the checkout stays as it was.
import type { GitTarget } from '../../git/git-target.ts'
import { timeLimitOf } from '../agent-copy.ts'
import { askRepo, type Copy } from '../copy-script.ts'
import { branchOf, copyFolderOf } from '../layout.ts'

/** True while a merge, a rebase or the like waits for its author in the current folder. */
export const IS_BUSY = `
  is_busy() {
    for name in MERGE_HEAD CHERRY_PICK_HEAD REVERT_HEAD rebase-merge rebase-apply; do
      [ ! -e "$(git rev-parse --git-path $name)" ] || return 0
    done
    [ "$(git ls-files --unmerged)" ]
  }`

/** For each path, what stands there or in the place of one of its folders. */
const OCCUPANTS = `
  for path; do
    while [ ! -e "$path" ] && [ ! -h "$path" ]; do
      [ "\${path%/*}" != "$path" ] || continue 2
      path=\${path%/*}
      [ ! -d "$path" ] || [ -h "$path" ] || continue 2
    done
    printf '%s\\0' "$path"
  done`

/** Git gives each file that it replaces to the user who runs it, for everybody to read: so a password file, or a service's. */
const RIGHTS = `
  rights() {
    if stat -c %s . > /dev/null 2>&1; then set -- -c '%a %u:%g %n'; else set -- -f '%Lp %u:%g %N'; fi
    xargs -0 stat "$@" -- < "$folder/paths" 2> /dev/null || true
  }
  give_rights_back() {
    rights > "$folder/rights-now"
    awk 'NR == FNR { now[$0]; next } !($0 in now)' "$folder/rights-now" "$folder/rights" |
      while read -r mode owner path; do
        [ -f "$path" ] && [ ! -h "$path" ] || continue
        if [ -x "$path" ]; then run=u+x; else run=a-x; fi
        quietly chown "$owner" "$path" && chmod "$mode" "$path" && chmod $run "$path" || true
      done
  }`

/** What the merge makes anew, with its folders, is as closed as in the copy: git would let everybody read a new key. */
const CLOSED = `
  list_new() {
    xargs -0 sh -c 'for path; do
      while [ ! -e "$path" ] && [ ! -h "$path" ]; do
        printf "./%s\\0" "$path"
        [ "\${path%/*}" != "$path" ] || break
        path=\${path%/*}
      done
    done' sh < "$folder/paths" > "$folder/new"
  }
  close_new() {
    [ -s "$folder/new" ] || return 0
    for who in g=040 o=004; do
      (quietly cd "$1" && xargs -0 sh -c 'find "$@" -prune ! -type l ! -perm -'\${who#*=}' -print0' sh) \\
        < "$folder/new" 2> /dev/null | quietly xargs -0 chmod "\${who%=*}-rwx" || true
    done
  }`

/*
 * Git does not keep two merges apart: the second one's files would stand over the first one's commit, and the next commit
 * would take that work out again. Within this program they come one by one, but a host has several users and computers.
 * The lock ends with the script; a hook or git's own upkeep must not hold it on. Where there is no `flock`, there is none.
 */
const ONE_AT_A_TIME = `
  exec 9< "$(git rev-parse --absolute-git-dir)"
  quietly flock -E 75 -w 90 9 || [ $? != 75 ] || answer busy`

/*
 * Uncommitted work in the way is looked for first. Git would write over ignored files without a word, and it answers
 * the other cases by putting all changes away and back again, which a cut connection would leave half done.
 * Nothing is said before the end: with nobody to hear it, a word would end the script in the middle of the merge.
 */
const MERGE = `${IS_BUSY} ${RIGHTS} ${CLOSED} ${ONE_AT_A_TIME}
  tip=$(commit_of "refs/heads/$1") message=$2
  [ "$tip" ] || answer refused "分支不存在：$1"
  ! is_busy || answer busy
  ! git merge-base --is-ancestor "$tip" HEAD || answer contained
  half_staged() { git diff --cached --name-only -z | xargs -0 git --literal-pathspecs diff --name-only --; }
  [ -z "$4" ] || [ "$(half_staged)" ] || git reset -q

  git diff --name-only --no-renames -z "HEAD...$tip" -- > "$folder/paths"
  xargs -0 sh -c "$3" sh < "$folder/paths" > "$folder/occupants"
  in_the_way=$(
    git -c core.quotepath=false diff --cached --name-only
    [ ! -s "$folder/occupants" ] ||
      xargs -0 git -c core.quotepath=false --literal-pathspecs ls-files --others --modified -- < "$folder/occupants"
  )
  [ -z "$in_the_way" ] || answer refused "$(echo "$in_the_way" | sed 's/^/有未提交的改动 /')"

  state() { git rev-parse HEAD; git status --porcelain -uno; }
  before=$(state)
  rights > "$folder/rights"
  list_new
  if git -c merge.autoStash=false -c rerere.enabled=false -c commit.gpgSign=false \\
    merge --no-ff --commit --no-squash -m "$message" "$tip" > "$folder/said" 2>&1 < /dev/null 9<&-
  then give_rights_back; close_new "$5"; answer merged; fi

  : > "$folder/conflicts"
  if [ "$(commit_of MERGE_HEAD)" = "$tip" ]; then
    git diff --name-only --diff-filter=U -z > "$folder/conflicts"
    quietly git merge --abort || true
    give_rights_back
  fi
  if is_busy || [ "$(state)" != "$before" ]; then answer stuck "$(cat "$folder/said")"; fi
  [ -s "$folder/conflicts" ] || answer refused "$(cat "$folder/said")"
  say conflict; cat "$folder/conflicts"`

export type MergeOutcome =
  /** `busy`: somebody's own merge or rebase is under way there, and nothing was touched. */
  | { kind: 'merged' | 'contained' | 'busy' }
  | { kind: 'conflict'; paths: string[] }
  /** `stuck`: it has failed, and the checkout is not as it was. */
  | { kind: 'refused' | 'stuck'; detail: string }

/**
 * In the user's own checkout the repository's hooks have their say. In a copy of the agent's nobody has staged what is
 * staged there, as a turn that was taken back leaves it, and it would be in the way of every merge.
 */
export async function mergeBranchInto(
  checkout: GitTarget,
  copy: Copy,
  message: string,
  { hooks }: { hooks: boolean },
): Promise<MergeOutcome> {
  const options = { ...timeLimitOf({ repo: checkout }), hooks, filters: true }
  const args = [branchOf(copy), message, OCCUPANTS, hooks ? '' : 'unstage', `${copy.repo.root}/${copyFolderOf(copy)}`]
  const [kind, ...rest] = await askRepo(checkout, MERGE, args, options)
  if (kind === 'merged' || kind === 'contained' || kind === 'busy') return { kind }
  if (kind === 'conflict') return { kind, paths: rest }
  return { kind: kind === 'refused' ? kind : 'stuck', detail: rest[0] ?? '' }
}
