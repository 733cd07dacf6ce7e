// Where the agent's copies of a repository lie and what their branches are called, on this machine and on a host.
import { createHash } from 'node:crypto'
import { WORKTREES_DIR } from '../../foundation/workspace/own-folder.ts'
import { stripWorktreeSuffix } from '../../foundation/workspace/target.ts'

/** Only branches that begin so are ever deleted. */
export const AGENT_BRANCH_PREFIX = 'zolvar/agent-'
/** The one role of a session's copy. */
export const SESSION_ROLE = 'main'
const SESSION_KEY_PREFIX = 'sess-'
/** In a run's folder on a host, which many computers may use: its time is that of the last use, its text names the user. */
export const USED_NOTE = '.used'
/** In the folder of a session that began to work in the project itself: a copy would lack what it has done there. */
export const IN_PROJECT_NOTE = '.in-project'
/**
 * By role, the results that git ignores: in a run's folder on a host those that found no room in the session's copy, here
 * in a folder of its own by run, since no session has a copy.
 */
export const RESULTS_FOLDER = '.results'

/** A session's copy is the role "main" of a run that is named by the session's key. */
export interface CopyId {
  runId: string
  roleId: string
}

/** Relative to the repository. */
export const runFolderOf = (runId: string) => `${WORKTREES_DIR}/${runId}`
export const copyFolderOf = ({ runId, roleId }: CopyId) => `${runFolderOf(runId)}/${roleId}`
export const branchOf = ({ runId, roleId }: CopyId) => `${AGENT_BRANCH_PREFIX}${runId}-${roleId}`

/** Empty when each of them can name a folder. Names that begin with a dot are kept for our own files. */
export function idProblem(...ids: string[]): string {
  const bad = ids.find((id) => !/^[^./\\\0][^/\\\0]*$/.test(id))
  return bad === undefined ? '' : `runId / roleId 必须是单个目录名：${bad}`
}

/** Null for a path that is no copy's. */
export function locateCopy(path: string): (CopyId & { repoPath: string }) | null {
  const repoPath = stripWorktreeSuffix(path)
  const [runId = '', roleId = ''] = path.slice(repoPath.length + WORKTREES_DIR.length + 2).split(/[\\/]/)
  return idProblem(runId, roleId) ? null : { repoPath: repoPath || '/', runId, roleId }
}

/** From the id alone, so that a session finds its copy again without anything stored. Empty without an id. */
export function remoteWorktreeKey(sessionId: string): string {
  const id = sessionId.trim()
  return id && SESSION_KEY_PREFIX + createHash('sha1').update(id).digest('hex').slice(0, 8)
}

export const isSessionKey = (runId: string) => runId.startsWith(SESSION_KEY_PREFIX)
