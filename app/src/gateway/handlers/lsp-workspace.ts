// What the code of a workspace is like now: what git says of the user's changes.
import { resolve } from 'node:path'
import { normalizeFilePathInput } from '../../foundation/workspace/host-local.ts'
import { assertAllowedPath } from '../../foundation/workspace/path-policy.ts'
import { getWorkspaceGitDiffContext } from '../../services/git/diff-context.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'

export interface GitDiffParams {
  workspaceRoot?: string
  /** Their changes come first. */
  files?: string[]
  maxChars?: number
  maxFiles?: number
}

export function createLspWorkspaceHandlers(deps: RpcHandlerDeps) {
  const { resolveCallWorkspaceTarget, cwdForCall, requireSshForCall, readRootsForCall } = deps

  return {
    async 'workspace.git_diff'({ workspaceRoot, files, maxChars, maxFiles }: GitDiffParams) {
      deps.assertFsReadEnabled()
      const focus = Array.isArray(files) ? files.map(String) : []
      if (resolveCallWorkspaceTarget()?.kind === 'ssh') {
        requireSshForCall() // a folder of this machine may have the same path
        return getWorkspaceGitDiffContext(cwdForCall() ?? '/', focus, {
          maxChars,
          maxFiles,
          remote: true,
          // Looked up for each command: the connection may be a new one.
          sshExec: async (command, cwd, timeoutMs) => requireSshForCall().exec(command, cwd, timeoutMs),
        })
      }
      const folder = workspaceRoot?.trim() || cwdForCall()
      if (!folder) return { ok: false, error: '未设置工作区', text: '' }
      const root = assertAllowedPath(resolve(folder), readRootsForCall())
      const paths = focus.flatMap((file) => {
        try {
          return normalizeFilePathInput(file, root)
        } catch {
          return [] // the others are still known
        }
      })
      return getWorkspaceGitDiffContext(root, paths, { maxChars, maxFiles })
    },
  } satisfies RpcHandlers
}
