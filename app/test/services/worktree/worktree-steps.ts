// What the tests of worktrees share.
import { onTestFinished } from 'vitest'
import { createSshConnectionPool } from '../../../src/services/ssh/ssh-connection-pool.ts'
import { createAgentWorktree } from '../../../src/services/worktree/local/run-worktrees.ts'
import { runScript } from '../../fixtures/files/git-repo.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { connectTrusting, type SshServer } from '../../fixtures/ssh/ssh-server.ts'

/**
 * Must be called while a test is running, since onTestFinished belongs to that test. The result is
 * the manager that the pool itself holds for the target.
 */
export async function connectHost({ host, port, username, login }: SshServer) {
  const pool = createSshConnectionPool({ userDataPath: tempDir() })
  // Registered before the first attempt to connect, so that the pool is closed even if that
  // attempt fails.
  onTestFinished(() => pool.disconnectAll())
  const target = { kind: 'ssh', host, port, username, remotePath: '/' } as const
  await connectTrusting((request) => pool.acquire(target, request), login)
  return pool.getConnectedManager(target)!
}

/** The copy of a role, after its worker has run the script in it. */
export async function workIn(root: string, runId: string, roleId: string, script = '') {
  const made = await createAgentWorktree(root, { runId, roleId })
  // A refusal becomes an exception, so callers can use the path without asking for ok.
  if (!made.ok) throw new Error(made.error)
  runScript(made.path, script)
  return made
}
