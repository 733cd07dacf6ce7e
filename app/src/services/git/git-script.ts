// Several git commands as one. They run in the shell that comes with git, so that every system has it and an SSH host is
// asked once.
import { AGENT_IDENTITY, type GitRunOptions, type GitTarget, gitFailure } from './git-target.ts'

const PRELUDE = `
  set -e
  cd "./$GIT_PREFIX"
  folder=$(mktemp -d)
  trap 'rm -rf "$folder"' EXIT
  own() { GIT_INDEX_FILE="$folder/index" git "$@"; }
`

// What the user has configured must not leave files out or refuse them.
const EVERY_FILE = ['core.sparseCheckout=false', 'core.splitIndex=false', 'core.safecrlf=false']
const SETTINGS = [...AGENT_IDENTITY, ...EVERY_FILE.flatMap((setting) => ['-c', setting])]

/** The script starts in the target's root. It has a temporary `$folder`, and `own` is git with an index of its own. */
export async function runGitScript(
  target: GitTarget,
  script: string,
  args: readonly string[],
  options?: GitRunOptions,
) {
  const alias = `alias.zolvar-script=!run() { ${PRELUDE} ${script}\n}; run`
  const result = await target.run([...SETTINGS, '-c', alias, 'zolvar-script', ...args], options)
  if (!result.ok) throw new Error(gitFailure({ ...result, stdout: '' }, 'git 脚本失败'))
  return result.stdout
}
