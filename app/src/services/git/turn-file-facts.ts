// What git does not keep of a tracked file: its permissions, and by its size the line ends that it has on disk.

import { runGitScript } from './git-script.ts'
import { batchPaths, type GitTarget } from './git-target.ts'

export interface FileFacts {
  mode: number
  size: number
}

/** Noted before the first command of a turn, so that only turns with tools pay for it. */
export interface TrackedFiles {
  /** The file that lists the facts. It stays on the machine of the repository. */
  list: string
  /** Tracked, but git shows no change of them: submodules, and what is marked assume-unchanged or skip-worktree. */
  unwatched: string[]
  /** Changed between the start of the turn and this list, so their noted sizes say nothing of the start. Older: absent. */
  changedBefore?: string[]
}

/** The first command waits for it. */
const TIMEOUT_MS = 30_000

// A name with a line break is missed, and then treated as git knows it.
const FACTS = `
  facts() {
    if stat -c %s . > /dev/null 2>&1; then set -- -c '%f %s %.9Z %n'; else set -- -f '%Xp %z %Fc %N'; fi
    xargs -0 stat "$@" -- 2> /dev/null || true
  }
  withoutTimes() { cut -d ' ' -f 1,2,4- "$@"; }`

const NOTE = `${FACTS}
  git -c core.quotePath=false ls-files --stage -v | LC_ALL=C grep -E '^([hsS]|. 160000) ' | cut -f 2 > "$folder/unwatched" &
  umask 077
  mkdir -p "\${1%/*}"
  git ls-files -z | facts > "$folder/facts"
  withoutTimes "$folder/facts" > "$1"
  wait
  while IFS= read -r path; do if [ -e "$path" ]; then printf '%s\\n' "$path"; fi; done < "$folder/unwatched"
  echo
  LC_ALL=C awk -v since="$2" '$3 >= since' "$folder/facts" | cut -d ' ' -f 4-`

const COMPARE = `${FACTS}
  { echo; cut -d ' ' -f 3- "$1" | tr '\\n' '\\0' | facts | withoutTimes; } > "$folder/facts"
  LC_ALL=C awk 'NR == FNR { now[$0]; next } !($0 in now)' "$folder/facts" "$1"`

const LEFT_OUT = `
  [ "$(GIT_CONFIG_PARAMETERS= git config --bool core.sparseCheckout)" = true ] || exit 0
  { echo; cut -d ' ' -f 3- "$1"; } > "$folder/names"
  shift
  printf '%s\\n' "$@" | LC_ALL=C awk 'NR == FNR { there[$0]; next } !($0 in there)' "$folder/names" -`

/** `list` is a full path outside the repository, with forward slashes. The turn's start is by the disk's clock. */
export async function noteTrackedFiles(target: GitTarget, list: string, startedAt: number): Promise<TrackedFiles> {
  const output = await runGitScript(target, NOTE, [list, String(startedAt / 1000)], { timeoutMs: TIMEOUT_MS })
  const lines = output.split('\n')
  const end = lines.indexOf('')
  return { list, unwatched: lines.slice(0, end), changedBefore: lines.slice(end + 1).filter(Boolean) }
}

/** The former facts of the files whose facts are others now. */
export async function readChangedFacts(target: GitTarget, { list }: TrackedFiles): Promise<Map<string, FileFacts>> {
  const lines = (await runGitScript(target, COMPARE, [list])).matchAll(/^([0-9a-f]{4}) (\d+) (.+)$/gm)
  return new Map(
    lines.map(([, mode = '', size, path = '']) => [path, { mode: parseInt(mode, 16), size: Number(size) }]),
  )
}

/** Of these tracked files, those that were not on disk, as a sparse checkout has it. */
export async function listLeftOut(target: GitTarget, { list }: TrackedFiles, paths: string[]): Promise<string[]> {
  const named = paths.filter((path) => !path.includes('\n'))
  const answers = await Promise.all(batchPaths(named).map((some) => runGitScript(target, LEFT_OUT, [list, ...some])))
  return answers.flatMap((text) => text.split('\n').filter(Boolean))
}
