// The actions as the model reaches them, on a real gateway.

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createMainToolHandlers } from '../../../src/agent/main-tools/registry.ts'
import { buildSshUri } from '../../../src/foundation/workspace/target.ts'
import { createLocalGateway } from '../../../src/gateway/local-gateway.ts'
import { createSessionCopyActions } from '../../../src/gateway/worktree/session-copy-actions.ts'
import { createWorktreeActions } from '../../../src/gateway/worktree/worktree-actions.ts'
import type { SshSessionManager } from '../../../src/services/ssh/ssh-session-manager.ts'
import { holdRun } from '../../../src/services/worktree/local/run-folders.ts'
import { ensureRemoteWorktree } from '../../../src/services/worktree/remote/remote-worktree.ts'
import { startCoreGateway } from '../../fixtures/agent/core-gateway.ts'
import { toolServices } from '../../fixtures/agent/turn-services.ts'
import { gitRepo } from '../../fixtures/files/git-repo.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { shellHost } from '../../fixtures/ssh/shell-host.ts'
import { startSshGateway } from '../../fixtures/ssh/ssh-gateway.ts'
import { startSshServer, testSsh } from '../../fixtures/ssh/ssh-server.ts'
import { workIn } from '../../services/worktree/worktree-steps.ts'

/**
 * Data goes into a folder under a temporary home, so tests share no state. The first test, which
 * also calls memory.session_create and agent.run_upsert, passes in a gateway from startCoreGateway
 * instead.
 */
function gatewayWithoutCore() {
  const userDataPath = join(tempHome(), 'data')
  return createLocalGateway({ userDataPath, readableDir: join(userDataPath, 'readable'), log: () => {} })
}

/**
 * Binds session 's' to the workspace before anything is called: the actions and the tool are
 * handed only a session id, and find the folder through the gateway. Both act on the same gateway,
 * so a test can mix them with RPC calls.
 */
function startIn(workspace: string, gateway = gatewayWithoutCore()) {
  onTestFinished(() => gateway.turnUndo.flush())
  gateway.setSessionWorkspaceContext('s', workspace)
  const actions = createWorktreeActions(gateway)
  const { worktree } = createMainToolHandlers(toolServices(gateway))
  return {
    gateway,
    actions,
    // Each tool call counts as part of turn 't'. A test that wants to take back what the tool did
    // must begin a turn with that very id.
    tool: (args: Record<string, unknown>) => worktree!(args, { sessionId: 's', undoTurnId: 't' }),
  }
}

test('the tool works in the workspace of its own session, from the copy to its clean-up', async () => {
  const { root } = gitRepo({ 'a.txt': 'a' })
  const core = await startCoreGateway()
  // Registered before startIn adds its flush. Vitest runs these hooks in reverse order, so the
  // flush is done while the core is still running.
  onTestFinished(core.stop)
  const { tool, gateway } = startIn(root, core.gateway)
  // The place of a copy follows from its ids: the folder of the run, then that of the role.
  const path = join(root, '.zolvar/worktrees/r/fixer')
  expect(await tool({ action: 'create', runId: 'r', roleId: 'fixer' })).toMatchObject({ ok: true, result: { path } })
  // Without an action the tool lists. The length is 2 though one copy was created, so the list
  // holds an entry besides it.
  expect(await tool({})).toMatchObject({ ok: true, action: 'list', worktrees: { length: 2 } })
  writeFiles(path, { 'a.txt': 'fixed', 'b.txt': 'unwanted' })
  // A changed tracked file and a new untracked one both count as pending. The refusal also has to
  // leave the copy in place, since the steps below apply from it.
  expect(await tool({ action: 'remove', path })).toMatchObject({ ok: false, result: { pending: ['a.txt', 'b.txt'] } })

  // Reading a run stays possible in read-only mode, while writing to the project is denied before
  // the mode is set back.
  gateway.setPermissions({ sandboxMode: 'read-only' })
  expect(await tool({ action: 'preview_run', runId: 'r' })).toMatchObject({ ok: true })
  expect(await tool({ action: 'apply_run', runId: 'r' })).toMatchObject({ errorCode: 'SANDBOX_DENIED' })
  gateway.setPermissions({ sandboxMode: 'workspace-write' })
  // A bare string is taken as a single path, not only a list. The copy holds two changes, so
  // applied: 1 and the missing b.txt show that the other one stayed behind.
  expect(await tool({ action: 'apply_run', runId: 'r', paths: 'a.txt' })).toMatchObject({ result: { applied: 1 } })
  expect([readFileSync(join(root, 'a.txt'), 'utf8'), existsSync(join(root, 'b.txt'))]).toEqual(['fixed', false])

  // What the user of any conversation has yet to review is not put away behind his back.
  const { id: sessionId } = await gateway.invokeRpc('memory.session_create', {})
  // The record belongs to a new session, not to 's', and points at the run only through planRunId.
  // That is enough to block session 's' from clearing the run away.
  const plan = { id: 'turn', sessionId, stateSnapshot: { planRunId: 'r' } }
  await gateway.invokeRpc('agent.run_upsert', { ...plan, status: 'pending_apply' })
  for (const args of [
    { action: 'cleanup_run', runId: 'r', archive: false },
    { action: 'remove', path },
  ])
    expect(await tool(args)).toMatchObject({ errorCode: 'RUN_IN_REVIEW' })
  // Nor what the agent has applied: with its turn taken back, the copies would be all that is left.
  expect(await tool({ action: 'apply_run', runId: 'r' })).toMatchObject({ ok: true })
  // Refused although everything has been applied by now: the record still says pending_apply, and
  // that status decides, not whether the copy has anything left to give.
  expect(await tool({ action: 'cleanup_run', runId: 'r' })).toMatchObject({ errorCode: 'RUN_IN_REVIEW' })
  // The same id updates the record. With the review closed, the hold taken next is the only thing
  // that can explain the refusal that follows it.
  await gateway.invokeRpc('agent.run_upsert', { ...plan, status: 'completed' })

  const release = holdRun(root, 'r')
  expect(await tool({ action: 'cleanup_run', runId: 'r' })).toMatchObject({ ok: false })
  release()
  // The same call that was refused a moment ago succeeds after release(), and the one copy of the
  // run is archived.
  expect(await tool({ action: 'cleanup_run', runId: 'r' })).toMatchObject({ result: { archived: { length: 1 } } })
  expect(await tool({ action: 'remove' })).toMatchObject({ errorCode: 'MISSING_ARG' })
  // toString is a name that every plain object inherits, so a bare lookup in a table of actions
  // would find a function. It has to be answered like any unknown action.
  expect(await tool({ action: 'toString' })).toMatchObject({ errorCode: 'INVALID_ARG' })
})

test('no single copy is removed in which a training runs, or whose results git does not see', async () => {
  const { root } = gitRepo({ '.gitignore': 'results/' })
  const { actions } = startIn(root)
  const { path } = await workIn(root, 'r', 'A')
  const remove = () => actions.remove({ sessionId: 's', path })
  // The process only has its working directory in the copy and writes nothing, so the refusal
  // can't come from pending changes.
  const training = spawn('sleep', ['60'], { cwd: path })
  onTestFinished(() => void training.kill())
  // Waits until the process exists; a removal tried earlier might find nobody in the folder.
  await once(training, 'spawn')
  expect(await remove()).toMatchObject({ ok: false })
  training.kill()
  // kill() only sends the signal. Without waiting for the exit, the next refusal could still be
  // due to the process instead of the results.
  await once(training, 'exit')
  // The folder is listed in .gitignore, so a plain git status would show the copy as unchanged
  // although the weights exist nowhere else.
  writeFiles(path, { 'results/model': 'weights' })
  const kept = join(root, '.zolvar/worktrees/.results/r')
  // The refusal names the folder where cleanupRun keeps such results. There they lie under the
  // role, as A/results/model.
  expect(await remove()).toMatchObject({ ok: false, error: expect.stringContaining(kept) })
  expect(await actions.cleanupRun({ sessionId: 's', runId: 'r' })).toMatchObject({ removed: ['A'] })
  expect(readFileSync(join(kept, 'A/results/model'), 'utf8')).toBe('weights')
})

// Each row holds the workspace, the code from previewRun and the code from the session copy. The
// last path has the shape of a session's copy, so it passes that check and fails only at the
// connection, which the pool below never has.
test.for([
  ['/no/such/folder', 'path_missing', 'not_remote'],
  ['ssh://ann@box/srv/app', 'remote_workspace', 'not_session_worktree'],
  ['ssh://ann@box/srv/app/.zolvar/worktrees/sess-0/main', 'remote_workspace', 'ssh_not_connected'],
])('the workspace %s is answered, not thrown at', async ([workspace = '', code, codeOfCopy]) => {
  const { gateway, actions } = startIn(workspace)
  // Even a failure carries an empty list, so a caller can go through changes without checking
  // first.
  expect(await actions.previewRun({ sessionId: 's', runId: 'r' })).toMatchObject({ ok: false, code, changes: [] })
  const copy = createSessionCopyActions({ gateway, sshConnectionPool: { getConnectedManager: () => null } })
  expect(await copy.apply({ sessionId: 's' })).toMatchObject({ ok: false, code: codeOfCopy, files: [] })
})

test('an apply can be taken back after an agent’s git clean, which deletes the backup in the project', async () => {
  const { root, git, write } = gitRepo({ mine: 'committed' })
  const { actions } = startIn(root)
  await workIn(root, 'r', 'A', 'echo A > mine')
  write('mine', 'edited')
  // The project's own file has an uncommitted edit, which an apply replaces only with this flag.
  // That edit is what the backup must bring back.
  const answer = await actions.applyRun({ sessionId: 's', runId: 'r', allowOverwriteMainDirty: true })
  const backupDir = ('backupDir' in answer && answer.backupDir) || ''
  // With -d and -x git deletes untracked folders and ignored files alike, so ignoring the backup
  // folder doesn't save it.
  git('clean', '-fdxq')
  expect(existsSync(backupDir)).toBe(false)
  // The old path still serves to name the backup, though the folder is gone; the contents must
  // come from somewhere outside the reach of git clean. 'edited' rather than 'committed' proves it
  // isn't taken from git.
  expect(await actions.restoreBackup({ sessionId: 's', backupDir })).toMatchObject({ ok: true })
  expect(readFileSync(join(root, 'mine'), 'utf8')).toBe('edited')
})

test('taking the turn back undoes an apply, and sets aside only what the user has edited since', async () => {
  // 5 << 20 is 5,242,880 bytes, or 5 MiB. This file is there to be too big for the undo to keep.
  const { root } = gitRepo({ changed: 'old', deleted: 'old', edited: 'old', large: Buffer.alloc(5 << 20) }, tempDir())
  const { gateway, actions } = startIn(root)
  const turn = { sessionId: 's', turnId: 't', workspaceRoot: root, runWorkspaceRoot: root }
  await gateway.invokeRpc('undo.turn_begin', turn)
  await workIn(root, 'r', 'A', 'rm deleted; echo new | tee changed edited large > added')
  // The turn is closed before the apply, so the apply belongs to it only through the two captures
  // around it.
  await gateway.invokeRpc('undo.turn_finalize', turn)
  const paths = ['changed', 'deleted', 'edited', 'large', 'added']
  // Has to come before the apply, while the old contents can still be read. The second capture,
  // with written: true, notes what the apply left, against which a later edit by the user shows.
  await gateway.invokeRpc('undo.capture_plan_apply', { ...turn, paths })
  await actions.applyRun({ sessionId: 's', runId: 'r' })
  await gateway.invokeRpc('undo.capture_plan_apply', { ...turn, paths, written: true })
  writeFiles(root, { edited: 'mine' })

  const { setAside, warning } = await gateway.invokeRpc('undo.rollback', turn)
  const now = paths.map((path) => existsSync(join(root, path)) && readFileSync(join(root, path), 'utf8'))
  // Files go back to 'old' and the added one disappears, shown as false. The large one keeps
  // 'new\n' and is named in the warning; the user's 'mine' gives way to 'old' but is set aside.
  expect(now).toEqual(['old', 'old', 'old', 'new\n', false])
  expect([setAside, warning]).toEqual([['edited'], expect.stringContaining('large')])
})

test('what the user applies while a command of a later turn is at work stays when that turn is taken back', async () => {
  const { root } = gitRepo({ changed: 'old' }, tempDir())
  const { gateway, actions } = startIn(root)
  const turn = { sessionId: 's', turnId: 'later', workspaceRoot: root, runWorkspaceRoot: root }
  await workIn(root, 'r', 'A', 'echo new | tee changed > added')
  await gateway.invokeRpc('undo.turn_begin', turn)
  // The apply goes through the action, as the user's does, not through the tool, and runs inside
  // the command's span. Only 'made' may be put down to the command.
  await gateway.runAsCommandOfTurn('s', async () => {
    writeFiles(root, { made: 'by the command' })
    expect(await actions.applyRun({ sessionId: 's', runId: 'r' })).toMatchObject({ ok: true, applied: 2 })
  })
  await gateway.invokeRpc('undo.turn_finalize', turn)
  await gateway.invokeRpc('undo.rollback', turn)
  const now = ['changed', 'added', 'made'].map(
    (path) => existsSync(join(root, path)) && readFileSync(join(root, path), 'utf8'),
  )
  expect(now).toEqual(['new\n', 'new\n', false])
})

test.for(['turn', 'tool batch'])('what the tool applies goes back with its %s', async (step) => {
  const { root } = gitRepo({ changed: 'old', deleted: 'old' }, tempDir())
  const { gateway, tool } = startIn(root)
  const turn = { sessionId: 's', turnId: 't', workspaceRoot: root, runWorkspaceRoot: root }
  await workIn(root, 'r', 'A', 'rm deleted; echo new | tee changed > added')
  await gateway.invokeRpc('undo.turn_begin', turn)
  // The batch is captured before the tool runs, so its id stands for the state before the apply.
  // Object() turns a null answer into an empty object, which keeps the destructuring from
  // throwing.
  const { batchId } = Object(await gateway.invokeRpc('undo.capture_batch', { ...turn, round: 1 }))
  expect(await tool({ action: 'apply_run', runId: 'r' })).toMatchObject({ result: { applied: 3 } })
  await gateway.invokeRpc('undo.turn_finalize', turn)

  const { ok, setAside = [] } = await (step === 'turn'
    ? gateway.invokeRpc('undo.rollback', turn)
    : gateway.invokeRpc('undo.rollback_batch', { ...turn, batchId }))
  const now = ['changed', 'deleted', 'added'].map(
    (path) => existsSync(join(root, path)) && readFileSync(join(root, path), 'utf8'),
  )
  // All three kinds of change are reversed: overwritten, deleted and added. Nothing is set aside,
  // since nobody has touched the files after the tool.
  expect([ok, setAside, now]).toEqual([true, [], ['old', 'old', false]])
})

test('the copy on a host is applied only with the files that the user has agreed to', async () => {
  const { root } = gitRepo({ a: 'a' }, tempDir())
  const { session } = shellHost()
  const made = await ensureRemoteWorktree(session, { repoPath: root, sessionId: 's' })
  const copyPath = 'path' in made ? made.path : ''
  // copyPath is absolute, so its leading slash closes the host part of the address.
  const { gateway } = startIn(`ssh://ann@box${copyPath}`)
  const getConnectedManager = () => session as unknown as SshSessionManager
  const copy = createSessionCopyActions({ gateway, sshConnectionPool: { getConnectedManager } })
  writeFiles(copyPath, { done: 'done' })
  const { files } = await copy.preview({ sessionId: 's' })
  // A file that appears after the preview makes the agreed list stale. The whole apply is refused,
  // and even 'done', which was on the list, doesn't reach the project.
  writeFiles(copyPath, { begun: 'half' })
  expect(await copy.apply({ sessionId: 's', files })).toMatchObject({ ok: false, code: 'changed_since_seen' })
  expect(existsSync(join(root, 'done'))).toBe(false)
  // With the copy back in the state that was shown, the same list is accepted again.
  rmSync(join(copyPath, 'begun'))
  expect(await copy.apply({ sessionId: 's', files })).toMatchObject({ ok: true })
  expect(existsSync(join(root, 'done'))).toBe(true)

  writeFiles(copyPath, { goal: 'reached' })
  gateway.setSessionWorkspaceContext('plan', `ssh://ann@box${copyPath}`)
  // Without a list there is nothing to compare, and the apply goes ahead. The session is another
  // one, so what counts is the folder it works in.
  expect(await copy.apply({ sessionId: 'plan' })).toMatchObject({ ok: true })
  expect(existsSync(join(root, 'goal'))).toBe(true)
})

testSsh('what a turn on a host has brought to the project is named when it is taken back', async () => {
  await using server = await startSshServer()
  const { root } = gitRepo({ rate: '7', kept: '1' }, tempDir())
  const { gateway, pool, target } = await startSshGateway(server, join(tempHome(), 'data'), root)
  const made = await ensureRemoteWorktree(pool.getConnectedManager(target)!, { repoPath: root, sessionId: 's' })
  const workspace = buildSshUri({ ...target, remotePath: 'path' in made ? made.path : '' })
  gateway.setSessionWorkspaceContext('s', workspace)
  const copy = createSessionCopyActions({ gateway, sshConnectionPool: pool })
  // Runs one whole turn that writes '25' to a file in the copy, and hands back the function that
  // undoes it, so a test can apply in between and choose when to roll back.
  async function work(turnId: string, filePath: string) {
    const turn = { sessionId: 's', turnId, workspaceRoot: workspace, runWorkspaceRoot: workspace }
    await gateway.invokeRpc('undo.turn_begin', turn)
    const call = { sessionId: 's', undoSessionId: 's', undoTurnId: turnId }
    await gateway.invokeRpc('fs.write_file', { filePath, data: '25', ...call })
    await gateway.invokeRpc('undo.turn_finalize', turn)
    return () => gateway.invokeRpc('undo.rollback', turn)
  }
  const rateNow = () => readFileSync(join(root, 'rate'), 'utf8')

  const takeBack = await work('applied', 'rate')
  await copy.apply({ sessionId: 's' })
  const takeBackOther = await work('not applied', 'kept')
  // This turn's file never reached the project by an apply, so there is nothing to warn of, though
  // another turn's file did.
  expect(await takeBackOther()).toMatchObject({ ok: true, warning: '' })
  const { warning } = await takeBack()
  // The rollback changes the copy alone: the project still reads '25', and the warning ends with
  // just the one file concerned.
  expect([warning, rateNow()]).toEqual([expect.stringMatching(/^撤回只在会话的副本里生效.*：rate。$/), '25'])
  // A second apply carries the restored '7' over, which is how the project catches up.
  await copy.apply({ sessionId: 's' })
  expect(rateNow()).toBe('7')
})
