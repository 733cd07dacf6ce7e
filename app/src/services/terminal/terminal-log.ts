// What the integrated terminals show, kept in a log file for the agent and the user to read back.
import { dirname, join } from 'node:path'
import {
  hostSidecarRoots,
  isVirtualWorkspacePath,
  keepOutOfGit,
  pathWithoutLinks,
  TERMINALS_REL,
} from '../../foundation/home/host-sidecar.ts'
import { closeLog, getRotatingLog } from '../../foundation/logs/rotating-log.ts'

const TERMINAL_LOG_MAX_BYTES = 4 * 1024 * 1024
const LOG_NAME = 'integrated.log'

/** Where the last text went. */
let currentTarget: string | null = null

/** Inside a local workspace; on this machine's own side for a workspace on an SSH host and for none. */
function resolveTerminalLogPath(workspacePath?: string | null, userDataPath?: string | null): string {
  const workspace = workspacePath?.trim()
  const isHere = workspace && !isVirtualWorkspacePath(workspace)
  const own = isHere ? pathWithoutLinks(workspace, `${TERMINALS_REL}/${LOG_NAME}`) : null
  return own ?? join(hostSidecarRoots(userDataPath).terminals, LOG_NAME)
}

/** Returns the file that the text went to. */
export function appendTerminalLog(
  text: string,
  { workspacePath, userDataPath }: { workspacePath?: string | null; userDataPath?: string | null } = {},
): string | null {
  if (!text) return null
  const path = resolveTerminalLogPath(workspacePath, userDataPath)
  if (currentTarget !== path) {
    closeCurrentTarget() // its text is in its file before anything else is logged
    keepOutOfGit(dirname(path))
  }
  currentTarget = path
  getRotatingLog(path, { maxBytes: TERMINAL_LOG_MAX_BYTES })?.write(text)
  return path
}

/** For a new shell: it never shares a buffer with the one before. */
export function resetTerminalLogTarget(workspacePath?: string | null, userDataPath?: string | null): string {
  closeCurrentTarget()
  return resolveTerminalLogPath(workspacePath, userDataPath)
}

function closeCurrentTarget() {
  if (currentTarget) closeLog(currentTarget)
  currentTarget = null
}
