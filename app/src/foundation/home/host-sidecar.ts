// The two folders of this machine that serve SSH workspaces too, and the paths under which the agent knows them.
import { lstatSync, mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { isAllowedPath } from '../workspace/path-policy.ts'
import { isRemoteWorkspacePath } from '../workspace/target.ts'

/** Spilled tool output and copies of tool images, relative to the workspace. */
export const TOOL_OUTPUT_REL = '.zolvar/tool-output'
/** Logs of the integrated terminals, relative to the workspace. */
export const TERMINALS_REL = '.zolvar/terminals'

/** Nothing of this machine can be stored inside such a workspace. */
export const isVirtualWorkspacePath = (workspacePath: unknown) => isRemoteWorkspacePath(workspacePath)

export function hostSidecarRoots(userDataPath?: string | null) {
  const base = resolve(userDataPath || join(homedir(), '.zolvar'))
  return { toolOutput: join(base, 'tool-output'), terminals: join(base, 'terminals') }
}

/**
 * The path of what this program writes into a workspace by itself, or null where a link stands on the way: a project from
 * elsewhere could lead it into any file of the user.
 */
export function pathWithoutLinks(workspacePath: string, relativePath: string): string | null {
  let path = resolve(workspacePath)
  for (const name of relativePath.split('/')) {
    path = join(path, name)
    if (isLink(path)) return null
  }
  return path
}

function isLink(path: string): boolean {
  try {
    return lstatSync(path).isSymbolicLink()
  } catch {
    return false // whoever writes there learns what is wrong
  }
}

/** Or "stage all" would commit whatever a command has printed, and every turn would keep a copy of it for undo. */
export function keepOutOfGit(folder: string) {
  try {
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, '.gitignore'), '*\n', { flag: 'wx' })
  } catch {
    // it is there already, or nothing else can be written there either
  }
}

/** Old run traces hold Windows paths in the extended-length form, which never compare equal to the ordinary one. */
export function stripWindowsExtendedPrefix(p: unknown): string {
  const text = p == null ? '' : String(p)
  if (text.startsWith('\\\\?\\UNC\\')) return `\\\\${text.slice(8)}`
  if (/^\\\\\?\\[a-z]:\\/i.test(text)) return text.slice(4)
  if (/^\/\/\?\/UNC\//i.test(text)) return `\\\\${text.slice(8).replaceAll('/', '\\')}`
  if (/^\/\/\?\/[a-z]:\//i.test(text)) return text.slice(4).replaceAll('/', '\\')
  return text
}

/** The file of this machine that a path means, or null for an ordinary path of the workspace. */
export function resolveHostSidecarLocalPath(
  filePath: unknown,
  { userDataPath, workspacePath }: { userDataPath?: string | null; workspacePath?: string | null } = {},
): string | null {
  const text = stripWindowsExtendedPrefix(String(filePath ?? '').trim())
  if (!text) return null
  const { toolOutput, terminals } = hostSidecarRoots(userDataPath)
  // A POSIX absolute path doesn't count: it may name a file of the SSH host.
  if (/^[a-z]:[\\/]|^\\\\/i.test(text)) {
    const path = resolve(text)
    return isAllowedPath(path, [toolOutput, terminals]) ? path : null
  }
  if (!isVirtualWorkspacePath(workspacePath)) return null
  const relative = relativeForm(text)
  for (const [shown, root] of [
    [TOOL_OUTPUT_REL, toolOutput],
    [TERMINALS_REL, terminals],
  ] as const) {
    if (relative !== shown && !relative.startsWith(`${shown}/`)) continue
    const path = join(root, ...relative.slice(shown.length).split('/'))
    return isAllowedPath(path, [root]) ? path : null // the agent chose the rest, which may climb out
  }
  return null
}

const relativeForm = (path: string) => path.replaceAll('\\', '/').replace(/^\.\//, '')

/** Whether a relative path leads into one of the two folders. Only the workspace has them, never a run's own copy of it. */
export function isHostSidecarRef(path: unknown): boolean {
  const relative = relativeForm(String(path ?? '').trim())
  return [TOOL_OUTPUT_REL, TERMINALS_REL].some((shown) => relative === shown || relative.startsWith(`${shown}/`))
}

/** How the agent is told of a file below the tool-output folder while it works on an SSH host. */
export function workspaceRelativeSpillPath(subPath: string, fileName: string): string {
  return [TOOL_OUTPUT_REL, subPath.replaceAll('\\', '/'), fileName].filter(Boolean).join('/')
}
