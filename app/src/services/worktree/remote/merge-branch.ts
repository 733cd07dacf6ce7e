// Merges a copy's branch into a checkout in which somebody works: it succeeds whole, or the checkout stays as it was.
import type { GitTarget } from '../../git/git-target.ts'
import { timeLimitOf } from '../agent-copy.ts'
import { askRepo } from '../copy-script.ts'

/** True while a merge, a rebase or the like waits for its author in the current folder. */
export const IS_BUSY = `
  is_busy() {
    for name in MERGE_HEAD CHERRY_PICK_HEAD REVERT_HEAD rebase-merge rebase-apply; do
      [ ! -e "$(git rev-parse --git-path $name)" ] || return 0
    done
    [ "$(git ls-files --unmerged)" ]
  }`

// Git protects untracked files from a merge, but writes over those that it ignores without a word.
const IGNORED_IN_THE_WAY = `
  for path; do
    while [ ! -e "$path" ] && [ ! -h "$path" ] && [ "\${path%/*}" != "$path" ]; do
      path=\${path%/*}
      [ ! -d "$path" ] || [ -h "$path" ] || continue 2
    done
    [ ! -e "$path" ] && [ ! -h "$path" ] || git --literal-pathspecs ls-files --others --ignored --exclude-standard -- "$path"
  done`

// Nothing is said before the end: after a cut connection a word would end the script in the middle of the merge.
const MERGE = `${IS_BUSY}
  tip=$(commit_of "refs/heads/$1") message=$2
  [ "$tip" ] || answer refused "分支不存在：$1"
  ! is_busy || answer busy
  ! git merge-base --is-ancestor "$tip" HEAD || answer contained

  git diff --name-only --no-renames --diff-filter=A -z HEAD "$tip" -- > "$folder/added"
  ignored=$(xargs -0 sh -c "$3" sh < "$folder/added")
  [ -z "$ignored" ] || answer refused "合并会覆盖被 git 忽略的文件：$ignored"

  state() { git rev-parse HEAD; git status --porcelain -uno; }
  before=$(state)
  if git -c merge.autoStash=false -c rerere.enabled=false -c commit.gpgSign=false \\
    merge --no-ff --commit --no-squash -m "$message" "$tip" > "$folder/said" 2>&1 < /dev/null
  then answer merged; fi

  : > "$folder/conflicts"
  if [ "$(commit_of MERGE_HEAD)" = "$tip" ]; then
    git diff --name-only --diff-filter=U -z > "$folder/conflicts"
    quietly git merge --abort || true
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

/** The repository's hooks have their say. */
export async function mergeBranchInto(checkout: GitTarget, branch: string, message: string): Promise<MergeOutcome> {
  const options = { ...timeLimitOf({ repo: checkout }), hooks: true }
  const [kind, ...rest] = await askRepo(checkout, MERGE, [branch, message, IGNORED_IN_THE_WAY], options)
  if (kind === 'merged' || kind === 'contained' || kind === 'busy') return { kind }
  if (kind === 'conflict') return { kind, paths: rest }
  return { kind: kind === 'refused' ? kind : 'stuck', detail: rest[0] ?? '' }
}
