// The program's own folder inside a workspace.

import { withSlashes } from '../base/slashes.ts'

export const AGENT_METADATA_DIR = '.zolvar'
/** The copies of a repository in which workers and sessions work. */
export const WORKTREES_DIR = `${AGENT_METADATA_DIR}/worktrees`
export const isInAgentCopy = (path: string) => withSlashes(path).includes(`/${WORKTREES_DIR}/`)
/** What a file was before the program changed it on its own account. */
export const BACKUP_DIR = `${AGENT_METADATA_DIR}/backup`
