// The life of one copy of a repository, here or on a host: made, reset, archived on its branch, removed.

import { hostname } from 'node:os'
import { WORKTREES_DIR } from '../../foundation/workspace/own-folder.ts'
import { type LegacyStatusItem, parsePorcelainStatus } from '../git/git-status.ts'
import { batchPaths } from '../git/git-target.ts'
import { TOOL_MARK } from '../lsp/tool-process.ts'
import { askCopy, type Copy } from './copy-script.ts'
import { listResults } from './ignored-files.ts'
import { copyFolderOf, IN_PROJECT_NOTE, isSessionKey, USED_NOTE } from './layout.ts'

/** Here nobody waits for a connection, and a large checkout may take its time. */
const LOCAL_TIMEOUT_MS = 3_600_000
const REMOTE_TIMEOUT_MS = 120_000

export const timeLimitOf = ({ repo }: Pick<Copy, 'repo'>) => ({
  timeoutMs: repo.kind === 'local' ? LOCAL_TIMEOUT_MS : REMOTE_TIMEOUT_MS,
})

const authorOf = ({ repo }: Copy) => (repo.kind === 'local' ? 'Zolvar Agent' : 'zolvar-agent')

/** What the agent's own services keep in a session's copy; applied, it would land in the user's history. */
const SESSION_FILES = ['/.gitignore', '/index.sqlite*', '/terminals/', '/tool-output/', '/AGENTS.md', '/agents-*']

// `git worktree prune` would also forget the user's own worktrees on a disk that is not mounted.
const FORGET = `forget() { quietly git worktree remove --force --force "$PWD/$wt" || true; }`

// `git clean -fdx` spares the copies and takes the file that hides them: the next `git add -A` would commit them.
const IGNORE_COPIES = `
  ignores=${WORKTREES_DIR}/.gitignore note=\${wt%/*}/${IN_PROJECT_NOTE}
  ignore_copies() {
    [ -e $ignores ] || [ -h $ignores ] || { mkdir -p ${WORKTREES_DIR}; echo '*' > $ignores; }
    excludes=$(git rev-parse --git-path info/exclude 2> /dev/null) || return 0
    quietly grep -qxF '/${WORKTREES_DIR}/' "$excludes" || {
      mkdir -p "\${excludes%/*}"
      [ -z "$(tail -c 1 "$excludes" 2> /dev/null)" ] || echo >> "$excludes"
      echo '/${WORKTREES_DIR}/' >> "$excludes"
    } || true
  }`

/*
 * The project map is the project's own. Earlier versions kept one in each copy too, and committed it when that of the
 * project was in the way of an apply: it leaves the branch again, unless the project has it from there.
 */
const HIDE_OWN_FILES = `
  hide_own_files() {
    own=$wt/.zolvar hidden=$wt/.zolvar/.gitignore
    [ $# -gt 0 ] && [ ! -h "$own" ] && [ ! -h "$hidden" ] || return 0
    [ ! -e "$hidden" ] || [ "$(head -n 1 "$hidden")" = "$1" ] || return 0
    [ "$(cat "$hidden" 2> /dev/null)" != "$(printf '%s\\n' "$@")" ] || return 0
    find_base
    git -C "$wt" ls-files -- .zolvar | grep '^.zolvar/\\(AGENTS.md$\\|agents-\\)' | while IFS= read -r map; do
      quietly git cat-file -e "HEAD:$map" || quietly git cat-file -e "$base:$map" ||
        quietly git -C "$wt" rm --cached -- "$map"
    done || true
    mkdir -p "$own" && printf '%s\\n' "$@" > "$hidden"
  }`

// All files in a copy can be read by everybody, whatever their permissions are in the project: a repository of `/etc` holds
// passwords. Who is kept out of the repository is kept out of its copies too.
const KEEP_OTHERS_OUT = `
  keep_others_out() {
    case $(ls -ldL "$(git rev-parse --git-common-dir)") in
      ?????????[xt]*) ;;
      *) mkdir -p "\${wt%/*}" && chmod 700 "\${wt%/*}" ;;
    esac
  }`

const KEEP_IN_PROJECT = `${IGNORE_COPIES}
  [ $state = missing ] || exit 0
  ignore_copies
  mkdir -p "\${wt%/*}"
  : > "$note"`

// Below the top of a repository a copy would hold other files under the workspace's names.
const ENSURE = `${FORGET} ${IGNORE_COPIES} ${KEEP_OTHERS_OUT} ${HIDE_OWN_FILES}
  base_ref=$1 checkout=$2 user=$3
  shift 3
  note_use() { [ -z "$user" ] || echo "$user" > "\${wt%/*}/${USED_NOTE}" || true; }
  place=$(git rev-parse --is-inside-work-tree --show-prefix 2> /dev/null) || answer WT_NOT_GIT
  [ "$place" = true ] || answer WT_NOT_TOP
  if [ $state = stray ] && quietly rmdir "$wt"; then state=missing; fi
  [ $state = missing ] || note_use
  if [ $state = live ]; then
    keep_others_out || true
    (hide_own_files "$@") || true
    answer WT_REUSED "$(cat "$admin/zolvar-base" 2> /dev/null)"
  fi
  [ $state = missing ] || answer $state

  ignore_copies
  add() { keep_others_out; said=$(git worktree add $checkout "$@" 2>&1) || answer WT_ADD_FAILED "$said"; }
  if [ "$(commit_of "refs/heads/$branch")" ]; then
    base=
    forget
    add "$wt" "$branch"
    # A worker's changes count from where its branch began: the user may stand on another one by now.
    [ $# -gt 0 ] || base=$(git log -g --format='%H %gs' "refs/heads/$branch" -- | sed -n '$s/ branch: Created from .*//p')
    began=\${base:-$(git merge-base "$base_ref" "$branch")} || began=
  else
    [ ! -e "$note" ] || answer WT_IN_PROJECT
    base=$(commit_of "$base_ref")
    [ "$base" ] || answer WT_BAD_BASE
    add --force --force -b "$branch" "$wt" "$base"
    began=$base
  fi
  printf %s "$began" > "$(git -C "$wt" rev-parse --absolute-git-dir)/zolvar-base"
  (hide_own_files "$@")
  note_use
  answer WT_CREATED "$base"`

// In the middle of the user's rebase, HEAD is on no branch. A copy that stands behind its base was put there on purpose.
// `--no-overwrite-ignore`: what git ignores in the copy is nowhere else.
const CATCH_UP = `
  [ $state = live ] && is_on_branch && quietly git symbolic-ref -q HEAD || exit 0
  find_base
  tip=$(git rev-parse HEAD)
  [ "$tip" != "$head" ] && git merge-base --is-ancestor "$head" "$tip" && ! has_changes "$wt" || exit 0
  git merge-base --is-ancestor "$base" "$head" || exit 0
  quietly git -C "$wt" merge --ff-only --no-overwrite-ignore "$tip" || exit 0
  printf %s "$tip" > "$admin/zolvar-base"`

// The worker may stand on a branch of the user's, which must not move.
const RESET = `
  [ $state = live ] || answer $state
  [ "$1" ] || find_base
  cd "$wt"
  target=$(git rev-parse --verify "\${1:-$base}^{commit}")
  git symbolic-ref HEAD "refs/heads/$branch"
  git reset -q --hard "$target"
  git clean -qfd
  answer reset`

/*
 * `git commit` would write to wherever HEAD stands, which may be no branch at all. This commit is put together by hand:
 * it descends from all that the copy has stood on, and always goes to the copy's own branch. What a copy that is not
 * live lacks was not deleted by anybody, so only its files count. `$saved` is the branch's new tip, if it has moved.
 */
const ARCHIVE_STEP = `
  check_inner_repositories() {
    own -c core.quotepath=false ls-files --stage | grep '^160000' | cut -f 2 > "$folder/inner"
    while IFS= read -r inner; do
      case $inner in '"'*) ;; *) [ "$(ls -A "./$inner" 2> /dev/null)" ] || continue ;; esac
      [ -e "$inner/.git" ] && (
        unset GIT_DIR GIT_WORK_TREE
        ! has_changes "$inner" && [ -z "$(git -C "$inner" rev-list -1 HEAD --all --not --remotes --tags)" ]
      ) || fail "副本里的子仓库有无法归档的内容：$inner"
    done < "$folder/inner"
  }

  registered_head() {
    entry=$(grep -lF -- "/$wt/.git" "$(git rev-parse --git-common-dir)"/worktrees/*/gitdir 2> /dev/null | head -n 1)
    [ -z "$entry" ] || git --git-dir="\${entry%/*}" rev-parse -q --verify HEAD 2> /dev/null || true
  }

  commit_everything() {
    if [ $state = live ]; then
      cd "$wt"
      head=$(commit_of HEAD) aside=$(commit_of MERGE_HEAD)
      head=\${head:-$tip}
      cp -p "$admin/index" "$folder/index"
      own add -A
    else
      head=\${tip:-$(commit_of HEAD)} aside=$(registered_head)
      GIT_DIR=$(git rev-parse --absolute-git-dir)
      cd "$wt"
      export GIT_DIR GIT_WORK_TREE="$PWD"
      own read-tree "$head"
      own add --ignore-removal .
    fi
    check_inner_repositories
    tree=$(own write-tree)
    others=
    for other in $aside $tip; do git merge-base --is-ancestor $other "$head" || others="$others -p $other"; done
    if [ -z "$others" ] && [ "$tree" = "$(git rev-parse "$head^{tree}")" ]; then echo "$head"
    else git -c user.name="$author" commit-tree -p "$head" $others -m "$message" "$tree"
    fi
  }

  archive() {
    author=$1 message=$2 saved=
    [ ! -d "$wt/.git" ] || fail '副本已变成一个独立的 git 仓库'
    tip=$(commit_of "refs/heads/$branch")
    (commit_everything) > "$folder/commit"
    commit=$(cat "$folder/commit")
    if [ "$commit" != "$tip" ]; then
      git update-ref -m archive "refs/heads/$branch" "$commit" "$tip"
      saved=$commit
    fi
    [ $state = live ] || return 0
    git -C "$wt" symbolic-ref HEAD "refs/heads/$branch"
    cp -p "$folder/index" "$admin/index.archived"
    mv -f "$admin/index.archived" "$admin/index"
    rm -f "$admin/MERGE_HEAD"
  }`

const ARCHIVE = `${ARCHIVE_STEP}
  [ $state != missing ] || answer missing
  archive "$@"
  answer archived "$saved"`

// The folder leaves its place in one step: half of it, left by a kill, would read as files that the worker has deleted.
const REMOVE = `${ARCHIVE_STEP}
  ${FORGET}
  discard=$3 drop_branch=$4 saved=
  : > "$folder/pending"
  if [ $state = live ]; then
    [ "$discard" ] || is_on_branch || drop_branch=
    git -C "$wt" status --porcelain -z -unormal --ignore-submodules=none > "$folder/pending" || [ "$discard" ]
  fi
  if [ -z "$discard" ] && [ -s "$folder/pending" ]; then say kept; cat "$folder/pending"; exit 0; fi
  [ "$discard" ] || [ $state = missing ] || archive "$1" "$2"

  run=\${wt%/*}
  trash=$run/.removed-$$
  [ $state = missing ] || mv "$wt" "$trash"
  mkdir -p "$run"
  forget
  for trash in "$run"/.removed-*; do quietly rm -rf "$trash" || { chmod -R u+w "$trash" && rm -rf "$trash"; }; done
  [ "$(ls "$run")" ] || rm -f "$run/${USED_NOTE}"
  quietly rmdir "$run" || true
  [ -z "$drop_branch" ] || [ "$saved" ] || quietly git branch -D "$branch" || true
  say removed; cat "$folder/pending"`

const ENSURE_FAILURES = ['WT_NOT_GIT', 'WT_NOT_TOP', 'WT_BAD_BASE', 'WT_ADD_FAILED', 'WT_IN_PROJECT'] as const
export type EnsureFailure = (typeof ENSURE_FAILURES)[number] | 'WT_UNKNOWN'

export type EnsureOutcome =
  | {
      ok: true
      reused: boolean
      /** Empty for a copy that goes on with a branch whose beginning is not known. */
      baseSha: string
    }
  | { ok: false; reason: EnsureFailure; detail: string }

/**
 * A copy that is there stays as it is, and a branch that is there is continued, never moved back. A new one that is left
 * `empty` is unfinished until `fillCopy`.
 */
export async function ensureCopy(copy: Copy, baseRef: string, { empty = false } = {}): Promise<EnsureOutcome> {
  const isOfSession = isSessionKey(copy.runId)
  const user = copy.repo.kind === 'ssh' ? hostname() : ''
  const args = [baseRef, empty ? '--no-checkout' : '--checkout', user, ...(isOfSession ? SESSION_FILES : [])]
  const ask = () => askCopy(copy, ENSURE, args, timeLimitOf(copy))
  let [outcome, detail = ''] = await ask()
  if (outcome === 'stray' && isOfSession) outcome = 'WT_REUSED'
  if (outcome === 'stray' || outcome === 'unfinished') {
    await removeCopy(copy)
    ;[outcome, detail = ''] = await ask()
  }
  if (outcome === 'WT_REUSED' || outcome === 'WT_CREATED')
    return { ok: true, reused: outcome === 'WT_REUSED', baseSha: detail }
  return { ok: false, reason: ENSURE_FAILURES.find((reason) => reason === outcome) ?? 'WT_UNKNOWN', detail }
}

/** Brings what the main checkout has got since into a copy that has no work of its own waiting; any other stays as it is. */
export async function catchUp(copy: Copy) {
  await askCopy(copy, CATCH_UP, [], timeLimitOf(copy))
}

/** For a session that is going to work there, unless it has a copy already. */
export async function keepInProject(copy: Copy) {
  await askCopy(copy, KEEP_IN_PROJECT, [], timeLimitOf(copy))
}

/** Half a checkout is removed, or its cut files would be archived as the worker's. */
export async function fillCopy(copy: Copy) {
  const folder = copyFolderOf(copy)
  const inCopy = [`--git-dir=${folder}/.git`, `--work-tree=${folder}`, '-c', 'core.sparseCheckout=false']
  try {
    await copy.repo.textOrThrow([...inCopy, 'reset', '-q', '--hard', '--no-recurse-submodules'], timeLimitOf(copy))
  } catch (error) {
    await removeCopy(copy, { allowDiscardUncommitted: true })
    throw error
  }
}

/** Gives up all that the copy holds beyond the commit, or that it began with, except what git ignores. */
export async function resetCopy(copy: Copy, commit: string): Promise<'reset' | 'missing' | 'broken'> {
  const [outcome] = await askCopy(copy, RESET, [commit], timeLimitOf(copy))
  return outcome === 'reset' || outcome === 'missing' ? outcome : 'broken'
}

/** Afterwards the branch holds all of the copy's work. `sha` is empty when it did so before. Null without a copy. */
export async function archiveCopy(copy: Copy, message: string): Promise<{ sha: string } | null> {
  const [outcome, sha = ''] = await askCopy(copy, ARCHIVE, [authorOf(copy), message], timeLimitOf(copy))
  return outcome === 'missing' ? null : { sha }
}

/*
 * A training that a worker has left running writes on for hours after its plan has ended. Git's own short commands don't
 * count, nor does a language server that has looked at the worker's files. Where there is no `/proc`, nobody can tell.
 */
const PROGRAMS_IN_COPY = `
  [ $state != missing ] || exit 0
  place=$(cd "$wt" && pwd -P) || exit
  programs() {
    ls -l /proc/[0-9]*/cwd 2> /dev/null | sed -n 's|.* /proc/\\([0-9]*\\)/cwd -> |\\1 |p' > "$folder/places"
    while read -r process dir; do
      case $dir/ in "$place"/*) ;; *) continue ;; esac
      [ "$(cat "/proc/$process/comm" 2> /dev/null || echo git)" = git ] ||
        quietly grep ${TOOL_MARK}= "/proc/$process/environ" || echo "$process"
    done < "$folder/places"
  }`

// A nightly job or a web server only names the copy: the agent has set it up before its script was in the project.
const IS_IN_USE = `${PROGRAMS_IN_COPY}
  if crontab -l 2> /dev/null | grep -qF "$wt" ||
    grep -rqsF --exclude-dir=.git --exclude-dir=.zolvar "$wt" /etc ~/.config/systemd; then answer yes; fi
  [ -z "$(programs)" ] || answer yes`

export const RUNS_PROGRAM = '副本里还有程序在运行，已保留'

/** Whether a program works in the copy, which a removal would take away under it. */
export const isInUse = async (copy: Copy) => (await askCopy(copy, IS_IN_USE, [], timeLimitOf(copy))).length > 0

// The agent's commands have an empty input. The user may have a terminal open there.
const END_PROGRAMS = `${PROGRAMS_IN_COPY}
  end_with() {
    for process in $(programs); do
      [ "$(readlink "/proc/$process/fd/0")" != /dev/null ] || ! quietly kill "-$1" "$process" || echo "$process"
    done
  }
  [ -z "$(end_with TERM)" ] || { sleep 1; end_with KILL; }`

/** A server would keep its port, and a training overwrite the model of the one that takes its place. */
const endPrograms = (copy: Copy) => askCopy(copy, END_PROGRAMS, [], timeLimitOf(copy))

/** For work that is done over: what the refused attempt has left must not pass for the output of the next. */
export async function startOver(copy: Copy, commit: string) {
  await endPrograms(copy)
  const outcome = await resetCopy(copy, commit)
  if (outcome !== 'reset') return outcome
  const folder = copy.repo.atRoot(`${copy.repo.root}/${copyFolderOf(copy)}`)
  for (const paths of batchPaths(await listResults(folder)))
    await folder.textOrThrow(['clean', '-ffdxq', '--', ...paths], timeLimitOf(copy))
  return outcome
}

export interface RemoveOptions {
  allowDiscardUncommitted?: boolean
  deleteBranch?: boolean
}

/** Refuses a copy with uncommitted changes; commits on no branch and the files of a broken copy are archived first. */
export async function removeCopy(
  copy: Copy,
  { allowDiscardUncommitted, deleteBranch }: RemoveOptions = {},
): Promise<{ removed: boolean; pending: LegacyStatusItem[] }> {
  const flags = [allowDiscardUncommitted, deleteBranch].map((flag) => (flag ? 'yes' : ''))
  const args = [authorOf(copy), snapshotMessage(copy), ...flags]
  const [outcome, ...status] = await askCopy(copy, REMOVE, args, timeLimitOf(copy))
  return { removed: outcome === 'removed', pending: parsePorcelainStatus(status.join('\0')) }
}

/** Nothing of it is to be reviewed or merged any more, so a copy whose folder can't be removed is at least emptied. */
export async function dropCopy(copy: Copy): Promise<void> {
  await endPrograms(copy)
  try {
    await removeCopy(copy, { allowDiscardUncommitted: true, deleteBranch: true })
  } catch (error) {
    if ((await resetCopy(copy, '')) !== 'reset') throw error
  }
}

export const snapshotMessage = ({ runId, roleId }: Copy) => `zolvar(agent): run ${runId} / ${roleId} 产出快照`

export const pendingRefusal = (count: number) => `worktree 仍有 ${count} 个未提交变更，已阻止删除以免丢失产出`
