// A workspace may be a folder inside its repository. Taking a turn back restores that folder alone; this is about the rest.
import { listChangedSince, type UndoDisk } from '../undo/undo-disk.ts'
import { runGitScript } from './git-script.ts'
import { readGitStatus } from './git-status.ts'
import { GIT_ROLLBACK_TIMEOUT_MS, type GitTarget, readHead } from './git-target.ts'
import type { TurnRefs } from './turn-refs.ts'

/** As many as a command line holds. */
const TIPS_NAMED = 500

/** The second commit's tree, with the workspace as the first has it. */
const JOIN = `
  own read-tree "$2"
  own rm -r -q -f --cached --ignore-unmatch -- .
  if git rev-parse -q --verify "$1:\${GIT_PREFIX%/}" > /dev/null; then
    own read-tree --prefix="$GIT_PREFIX" "$1:\${GIT_PREFIX%/}"
  fi
  own write-tree --missing-ok`

const linesOf = async (target: GitTarget, ...args: string[]) =>
  (await target.textOrThrow(['rev-parse', ...args])).split('\n').filter(Boolean)

/**
 * After HEAD has gone back from a branch that the turn had switched to, or from what it had pulled: files that are still as
 * that commit has them would else look like changes, and the user's next commit would take them along. Git leaves all as it
 * is when a change of the user's is in the way. What the turn itself has committed may have been the user's, and stays too.
 */
export async function bringRestAlong(target: GitTarget, from: string, { branches }: TurnRefs, startedAt: number) {
  const to = await readHead(target)
  if (!from || !to || from === to || !(await linesOf(target, '--show-prefix')).length) return
  const known = branches.slice(0, TIPS_NAMED).map(({ commit }) => commit)
  const ofTurn = ['rev-list', '-n', '1', `--max-age=${Math.floor(startedAt / 1000)}`, from, '--not', to, ...known, '--']
  if (await target.textOrThrow(ofTurn)) return
  const tree = (await runGitScript(target, JOIN, [from, to])).trim()
  await target.run(['update-index', '-q', '--refresh'], { timeoutMs: GIT_ROLLBACK_TIMEOUT_MS })
  await target.run(['read-tree', '-m', '-u', from, tree], { filters: true, timeoutMs: GIT_ROLLBACK_TIMEOUT_MS })
}

/** What has changed in the rest since then and is not committed, relative to the workspace. */
export async function listChangedOutside(target: GitTarget, disk: UndoDisk, since: number): Promise<string[]> {
  const [prefix = ''] = await linesOf(target, '--show-prefix')
  if (!prefix) return []
  const [[top = ''], [up = '']] = await Promise.all([
    linesOf(target, '--show-toplevel'),
    linesOf(target, '--show-cdup'),
  ])
  const { entries } = await readGitStatus(target.atRoot(top), { untrackedMode: 'normal', isTop: true })
  const outside = entries.filter(
    ({ path }) => !path.startsWith(prefix) && !(path.endsWith('/') && prefix.startsWith(path)),
  )
  return listChangedSince(
    disk,
    outside.map(({ path }) => `${up}${path}`),
    since,
  )
}
