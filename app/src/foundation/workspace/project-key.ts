import { projectWorkspacePath } from './target.ts'

/** Equal for every path of one project, worktrees included. */
export function projectKey(workspacePath: string | null | undefined): string {
  const key = projectWorkspacePath(workspacePath).replace(/(?<=[^\\/])[\\/]+$/, '')
  return process.platform === 'win32' ? key.toLowerCase() : key
}
