// The remote of a repository, read from its files: what makes a project the same one in another folder.
import { statSync } from 'node:fs'
import path from 'node:path'
import { plainTextOrEmpty } from '../../foundation/base/plain-file.ts'

/** The git directory with the configuration, for a linked worktree that of its main repository. Empty: no repository. */
export function findGitDir(workspacePath: string): string {
  if (!workspacePath) return ''
  const dotGit = path.join(workspacePath, '.git')
  try {
    if (statSync(dotGit).isDirectory()) return dotGit
  } catch {
    return '' // absent, or not to be examined
  }
  const target = /^gitdir:(.*)$/m.exec(plainTextOrEmpty(dotGit))?.[1]?.trim()
  if (!target) return ''
  const gitDir = path.resolve(workspacePath, target)
  return path.resolve(gitDir, plainTextOrEmpty(path.join(gitDir, 'commondir')).trim())
}

/** Host and path alone, so that every way of writing one remote gives the same text. */
export function normalizeRemoteUrl(url: string): string {
  return url
    .trim()
    .replace(/^ssh:\/\//i, '')
    .replace(/^git@([^:]*):/i, '$1/')
    .replace(/^[a-z]+:\/\//i, '')
    .replace(/^[^/]*@/, '')
    .replace(/\/+$/, '')
    .replace(/\.git$/i, '')
    .toLowerCase()
}

/** The first URL of the first remote that has one; empty without a repository or a remote. Never fails. */
export function readGitRemoteUrl(workspacePath: string): string {
  const gitDir = findGitDir(workspacePath)
  let inRemote = false
  for (const line of gitDir ? plainTextOrEmpty(path.join(gitDir, 'config')).split(/\r?\n/) : []) {
    if (line.trimStart().startsWith('[')) inRemote = /^\s*\[remote ".*"\]\s*$/.test(line)
    const url = inRemote && /^\s*url\s*=\s*(.*)$/.exec(line)?.[1]
    if (typeof url === 'string') return normalizeRemoteUrl(url)
  }
  return ''
}
