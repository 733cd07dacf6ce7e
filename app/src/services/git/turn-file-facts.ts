// What git does not keep of a tracked file: its permissions, and by its size the line ends that it has on disk.

import { runGitScript } from './git-script.ts'
import type { GitTarget } from './git-target.ts'

export interface FileFacts {
  mode: number
  size: number
}

/** Noted before the first command of a turn, so that only turns with commands pay for it. */
export interface TrackedFiles {
  /** The blob that lists the facts of every file; the list never has to travel. */
  list: string
  /** Tracked, but git shows no change of them: submodules, and what is marked assume-unchanged or skip-worktree. */
  unwatched: string[]
}

/** The first command waits for it. */
const TIMEOUT_MS = 30_000

// A name with a line break is missed, and then treated as git knows it.
const LIST_FACTS = `
  if stat -c %s . > /dev/null 2>&1; then set -- -c '%f %s %n' "$@"; else set -- -f '%Xp %z %N' "$@"; fi
  { echo; git ls-files -z | xargs -0 stat "$1" "$2" -- 2> /dev/null || true; } > "$folder/facts"
  shift 2`

const NOTE = `${LIST_FACTS}
  git hash-object -w --no-filters "$folder/facts"
  git -c core.quotePath=false ls-files --stage -v | LC_ALL=C grep -E '^([hsS]|. 160000) ' | cut -f 2 |
    while IFS= read -r path; do if [ -e "$path" ]; then printf '%s\\n' "$path"; fi; done`

const COMPARE = `${LIST_FACTS}
  git cat-file blob "$1" > "$folder/before"
  LC_ALL=C awk 'NR == FNR { now[$0]; next } !($0 in now)' "$folder/facts" "$folder/before"`

export async function noteTrackedFiles(target: GitTarget): Promise<TrackedFiles> {
  const [list = '', ...unwatched] = (await runGitScript(target, NOTE, [], { timeoutMs: TIMEOUT_MS }))
    .split('\n')
    .filter(Boolean)
  return { list, unwatched }
}

/** The former facts of the files whose facts are others now. */
export async function readChangedFacts(target: GitTarget, { list }: TrackedFiles): Promise<Map<string, FileFacts>> {
  const lines = (await runGitScript(target, COMPARE, [list])).matchAll(/^([0-9a-f]{4}) (\d+) (.+)$/gm)
  return new Map(
    lines.map(([, mode = '', size, path = '']) => [path, { mode: parseInt(mode, 16), size: Number(size) }]),
  )
}
