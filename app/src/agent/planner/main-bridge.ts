// The copies of a planner run's workers, behind one interface for a folder of this machine and for one on an SSH host.

import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { WorktreeContext } from '../../foundation/core-client/planner-protocol.ts'
import { AGENT_METADATA_DIR } from '../../foundation/workspace/own-folder.ts'
import { normalizeRemotePath, parseWorkspaceInput } from '../../foundation/workspace/target.ts'
import type { LocalGateway } from '../../gateway/local-gateway.ts'
import { readGitStatus } from '../../services/git/git-status.ts'
import type { GitTarget } from '../../services/git/git-target.ts'
import { hostWentAway, type SshConnectionPool } from '../../services/ssh/ssh-connection-pool.ts'
import { dropCopy } from '../../services/worktree/agent-copy.ts'
import { sweepRunArtifacts } from '../../services/worktree/local/retention.ts'
import { cleanupRunWorktrees, keepRunResults } from '../../services/worktree/local/run-cleanup.ts'
import { holdRun, inRepoQueue, repoAt } from '../../services/worktree/local/run-folders.ts'
import { previewRunWorktreeChanges } from '../../services/worktree/local/run-preview.ts'
import { createAgentWorktree, resetAgentWorktree } from '../../services/worktree/local/run-worktrees.ts'
import { hostRepo, repoRemotePathOf, type WorktreeHost } from '../../services/worktree/remote/host-repo.ts'
import * as onHost from '../../services/worktree/remote/remote-run-worktree.ts'
import { patchOf } from '../../services/worktree/run-changes.ts'

export interface PlannerMainBridgeDeps {
  gateway: LocalGateway
  sshConnectionPool: Pick<SshConnectionPool, 'getConnectedManager'>
}

/** The merge and the drop throw: the run must not go on as if its work, and no other, lay where the user will look. */
export interface PlannerMainBridge {
  /** Until its answer is called, no clean-up but the run's own removes the run's copies. */
  holdRun(runId: string): () => void
  /** What a copy that is made now lacks. Empty where there is no repository, for then there are no copies. */
  uncommittedPaths(): Promise<string[]>
  worktreeCreate(runId: string, roleId: string): Promise<onHost.Outcome<{ path: string; baseSha: string }>>
  worktreeReset(path: string, baseSha: string): Promise<onHost.Outcome>
  worktreePreviewRun(runId: string): Promise<WorktreeContext>
  worktreePatch(runId: string, roleId: string): Promise<string>
  /** With its branch. Fails when the work of the role would still be reviewed or merged. */
  worktreeDrop(runId: string, roleId: string): Promise<void>
  /** After a stop. Archives each copy onto its branch before it removes it. */
  worktreeCleanupRun(runId: string): Promise<unknown>
  /** Merges the roles' work into the session's copy, where it has one. Answers where the files lie that git ignores. */
  worktreeFinalizeRun(
    runId: string,
    willGoOn: boolean,
  ): Promise<{
    merged: { roleId: string }[]
    failed: onHost.UnmergedRole[]
    results: string[]
  }>
  /** Of earlier runs, never of one that is held. Answers what kept it from finishing, or ''. */
  removeLeftovers(keep: number): Promise<string>
}

/** Two sessions may plan in one repository at once. */
const runsOnHosts = new Set<string>()

async function uncommittedIn(repo: GitTarget): Promise<string[]> {
  const { entries } = await readGitStatus(repo, { untrackedMode: 'normal' })
  return entries.map(({ path }) => path).filter((path) => !path.startsWith(`${AGENT_METADATA_DIR}/`))
}

const failure = (error: unknown) => ({ ok: false as const, error: messageOf(error) })

/** Local copies stay until the user has reviewed them in the changes pane. */
function localCopies(root: string): PlannerMainBridge {
  const inRepo = <T>(act: () => Promise<T>) =>
    (root ? act() : Promise.reject(new Error('未设置工作空间'))).catch(failure)
  return {
    holdRun: (runId) => holdRun(root, runId),
    uncommittedPaths: () => uncommittedIn(repoAt(root)),
    worktreeCreate: (runId, roleId) => inRepo(() => createAgentWorktree(root, { runId, roleId })),
    worktreeReset: (path, baseSha) => inRepo(() => resetAgentWorktree(root, path, baseSha)),
    worktreePreviewRun: (runId) => inRepo(() => previewRunWorktreeChanges(root, runId)),
    worktreePatch: (runId, roleId) => patchOf({ repo: repoAt(root), runId, roleId }),
    worktreeDrop: (runId, roleId) => inRepoQueue(root, () => dropCopy({ repo: repoAt(root), runId, roleId })),
    worktreeCleanupRun: (runId) => inRepo(() => cleanupRunWorktrees(root, runId, { mayGoOn: true })),
    async worktreeFinalizeRun(runId, willGoOn) {
      const results = willGoOn || !root ? [] : await inRepoQueue(root, () => keepRunResults(root, runId))
      return { merged: [], failed: [], results }
    },
    removeLeftovers: () => inRepo(() => sweepRunArtifacts(root)).then(() => ''),
  }
}

/** The changes pane of an SSH session shows the session's own copy, so that is where the workers' work must arrive. */
function remoteCopies(
  host: WorktreeHost,
  sessionWtPath: string,
  asCommandOfTurn: <T>(run: () => Promise<T>) => Promise<T>,
): PlannerMainBridge {
  const repoPath = repoRemotePathOf(sessionWtPath)
  return {
    holdRun(runId) {
      runsOnHosts.add(runId)
      return () => void runsOnHosts.delete(runId)
    },
    uncommittedPaths: () => uncommittedIn(hostRepo(host, sessionWtPath)),
    async worktreeCreate(runId, roleId) {
      // The merge would commit to the user's own branch, unasked.
      if (sessionWtPath === repoPath) return { ok: false, error: '会话直接在项目目录里工作' }
      // What earlier plans have merged there may not be in the project yet.
      const baseRef = await hostRepo(host, sessionWtPath).textOrEmpty(['rev-parse', 'HEAD'])
      return onHost.ensureRunWorktree(host, { repoPath, runId, roleId, baseRef }).catch(failure)
    },
    worktreeReset: (wtPath, baseSha) => onHost.resetRunWorktree(host, { wtPath, baseSha }),
    worktreePreviewRun: (runId) => onHost.previewRunWorktreeChanges(host, { repoPath, runId }),
    worktreePatch: (runId, roleId) => patchOf({ repo: hostRepo(host, repoPath), runId, roleId }),
    worktreeDrop: (runId, roleId) => dropCopy({ repo: hostRepo(host, repoPath), runId, roleId }),
    worktreeCleanupRun: (runId) => onHost.archiveRunWorktrees(host, { repoPath, runId }).catch(failure),
    async worktreeFinalizeRun(runId, willGoOn) {
      // Without copies nothing is merged, and a turn that ran no command must not be taken for one that did.
      if (sessionWtPath === repoPath) return { merged: [], failed: [], results: [] }
      // The merges go with the turn when that is taken back.
      return asCommandOfTurn(() => onHost.mergeRunWorktrees(host, { repoPath, runId, sessionWtPath, willGoOn }))
    },
    async removeLeftovers(keep) {
      if (keep <= 0) return ''
      const pruned = await onHost
        .pruneRunWorktreeRoots(host, { repoPath, keep, protectRunIds: [...runsOnHosts] })
        .catch(failure)
      return pruned.ok ? '' : pruned.error || ('blocked' in pruned && pruned.blocked.join('、')) || '未知原因'
    },
  }
}

/** Bound to the workspace of the run, never to the one that the window shows. */
export function createPlannerMainBridge(
  { gateway, sshConnectionPool }: PlannerMainBridgeDeps,
  workspacePath: string,
  sessionId: string | null | undefined,
): PlannerMainBridge {
  const target = parseWorkspaceInput(workspacePath)
  if (target?.kind !== 'ssh') return localCopies(workspacePath)
  const host = sshConnectionPool.getConnectedManager(target)
  if (!host) throw hostWentAway()
  const asCommandOfTurn = <T>(run: () => Promise<T>) => gateway.runAsCommandOfTurn(sessionId ?? undefined, run)
  return remoteCopies(host, normalizeRemotePath(target.remotePath), asCommandOfTurn)
}
