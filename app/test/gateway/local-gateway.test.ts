/*
 * Drives the gateway as a whole: which workspace a session gets, what is stored for the next
 * start, and how the core, the watches, the approvals and the SSH connection follow a change. Most
 * tests put recording stubs in place of the core or the services and compare the calls they
 * receive. Restarts are played by a second gateway on the same data folder. Several tests build on
 * the state left by their earlier steps, so their order matters.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { CoreBridge } from '../../src/foundation/core-client/core-bridge.ts'
import type { CoreConfig } from '../../src/foundation/core-client/core-protocol.ts'
import { createLocalGateway, type GatewayOptions } from '../../src/gateway/local-gateway.ts'
import { invokeByName } from '../../src/gateway/methods.ts'
import type { GatewaySsh } from '../../src/gateway/ssh/workspace-ssh.ts'
import type { LspDiagnosticsService } from '../../src/services/lsp/diagnostics/diagnostics-service.ts'
import { createPortForwardManager } from '../../src/services/ssh/port-forwards.ts'
import { startRealCore } from '../fixtures/agent/real-core.ts'
import { tempDir, tempHome } from '../fixtures/files/temp-dir.ts'

/**
 * Gives each gateway a home and two folders of its own. Passing the userDataPath of an earlier
 * gateway is how a restart, or a second program on the same data, is played.
 */
function createGateway(options: Partial<GatewayOptions> = {}) {
  const home = tempHome()
  const dir = tempDir()
  for (const name of ['a', 'b']) mkdirSync(join(dir, name))
  const userDataPath = options.userDataPath ?? join(home, 'data')
  const log: string[] = []
  const gateway = createLocalGateway({
    userDataPath,
    readableDir: join(userDataPath, 'gateway-readable'),
    log: (line) => log.push(line),
    ...options,
  })
  return { gateway, home, a: join(dir, 'a'), b: join(dir, 'b'), log, userDataPath }
}

const host = (remotePath: string, port = 22) => `ssh://ann@box${port === 22 ? '' : `:${port}`}${remotePath}`

test('a session works in its own workspace or in none, never in the one that another shows', async () => {
  const { gateway, home, a, b } = createGateway()
  let readable: string[] | undefined = []
  // Keeps only the roots of the latest configuration, to show what the core may read at that
  // moment.
  const configure = async ({ workspace_roots }: CoreConfig) => void (readable = workspace_roots)
  gateway.setCore({ isReady: () => false, configure } as unknown as CoreBridge)
  gateway.setWorkspace(a)
  expect(gateway.getWorkspace()).toMatchObject({ kind: 'local', workspacePath: a, displayPath: a })
  await gateway.syncCoreConfig()
  expect(readable).toContain(a)

  // A session without a binding gets no workspace at all. The folder shown before must also leave
  // the readable roots, or this session could read what belongs to another.
  const empty = { kind: 'local', workspacePath: null, displayPath: '', sshConnected: false, activeSessionId: 's1' }
  // The id is trimmed before it is stored.
  expect(gateway.setActiveSession(' s1 ')).toEqual(empty)
  await gateway.syncCoreConfig()
  expect(readable).not.toContain(a)
  const folderOf = async (call = {}) => (await gateway.invokeRpc('artifact.list_files', call)).base
  // Without a workspace, files go to a default folder in the home and not to the one last shown.
  expect(await folderOf()).toBe(join(home, '.zolvar/workspace'))

  gateway.setSessionWorkspaceContext('s1', a)
  gateway.setSessionWorkspaceContext('s2', b)
  expect(gateway.getWorkspace('s2').workspacePath).toBe(b)
  expect(gateway.getWorkspace('s3').workspacePath, 'the window answers for an unknown session').toBe(a)
  // These two do not fall back to the window, so a caller can tell that s3 has no binding.
  expect([gateway.getSessionWorkspacePath('s3'), gateway.getWorkspaceTarget('s3')]).toEqual([null, null])
  expect(await folderOf()).toBe(a)
  expect(await folderOf({ sessionId: 's3' })).toBe(join(home, '.zolvar/workspace'))
  // The order is fixed and a folder may appear twice, as a does here.
  expect(gateway.sandbox.context().workspaceRoots).toEqual([a, join(home, '.zolvar/workspace'), a, b])
  const seen = await gateway.invokeRpc('permissions.sandbox_state', { sessionId: 's2' })
  // Asked for one session, the roots shrink to the default folder and its own.
  expect(seen['workspaceRoots']).toEqual([join(home, '.zolvar/workspace'), b])
  expect(seen['writableRoots']).not.toContain(a)

  expect(gateway.setWorkspace('').workspacePath, 'clearing the global one keeps the binding').toBe(a)
  expect(gateway.setWorkspace(b).workspacePath).toBe(b)
  // The address lacks the slashes after the scheme, so it is neither an SSH workspace nor a
  // folder.
  expect(gateway.setWorkspace('ssh:ann@box:/srv').workspacePath, 'what is no workspace removes it').toBeNull()
})

test('the global workspace survives a restart if its folder does', () => {
  const first = createGateway()
  const file = join(first.userDataPath, 'workspace.json')
  first.gateway.setWorkspace(first.a)
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ kind: 'local', workspacePath: first.a })
  // Starts a new gateway on the first one's data. The log is returned too, since a reset is
  // reported only there.
  const restart = () => {
    const { gateway, log } = createGateway({ userDataPath: first.userDataPath })
    gateway.start()
    void gateway.stop()
    return { path: gateway.getWorkspace().workspacePath, log }
  }
  expect(restart().path).toBe(first.a)

  const away = `${first.userDataPath}.away`
  renameSync(first.userDataPath, away)
  // A plain file now stands where the data folder was, so any write below that path fails.
  writeFileSync(first.userDataPath, '') // nothing can be stored
  expect(() => first.gateway.setWorkspace(first.b)).toThrow()
  // After a failed save the gateway still works in a, which matches what the moved file says.
  expect(first.gateway.getWorkspace().workspacePath).toBe(first.a)
  rmSync(first.userDataPath)
  renameSync(away, first.userDataPath)

  rmSync(first.a, { recursive: true })
  expect(restart()).toMatchObject({
    path: null,
    log: expect.arrayContaining([`全局工作空间目录已不存在，重置为默认: ${first.a}`]),
  })
  // The stale record is deleted, so the next start does not report the same lost folder again.
  expect(existsSync(file)).toBe(false)
  first.gateway.setWorkspace(host('/srv/app'))
  // A remote folder cannot be checked on this disk, so it is restored without a connection.
  expect(restart().path).toBe(host('/srv/app'))
})

test('an SSH workspace keeps its worktree, its forwards and its host as long as they fit', async () => {
  const calls: string[] = []
  // Kept as an object because the end of the test flips connected to false.
  const status = { connected: true, host: 'box', port: 22, username: 'ann' }
  const ssh = { status: () => status, disconnect: async () => void calls.push('disconnect') } as unknown as GatewaySsh
  const { gateway, a } = createGateway()
  gateway.setSshManager(ssh)
  const forwards = createPortForwardManager({ log: () => {} })
  // Only the removal is replaced by a recorder; the rest of the manager stays real.
  gateway.setPortForwardManager({ ...forwards, removeOfHost: async (key) => void calls.push(`forwards of ${key}`) })
  const worktree = host('/srv/app/.zolvar/worktrees/s1/main')
  for (const [next, stored] of [
    [host('/srv/app'), worktree],
    [host('/srv/app', 2222), host('/srv/app', 2222)],
    [host('/srv/other'), host('/srv/other')],
  ] as const) {
    // Each case begins from the worktree again. Binding the project folder it lies in keeps the
    // worktree, while another port or another folder replaces it.
    gateway.setSessionWorkspaceContext('s1', worktree)
    gateway.setSessionWorkspaceContext('s1', next)
    expect(gateway.getSessionWorkspacePath('s1')).toBe(stored)
  }
  // From here on no session is bound to the host, so the binding cannot keep the connection open.
  gateway.setSessionWorkspaceContext('s1', null)

  // The display path names the project folder, while remotePath keeps the worktree in which
  // commands run.
  expect(gateway.setWorkspace(worktree)).toEqual({
    kind: 'ssh',
    workspacePath: worktree,
    displayPath: 'SSH ann@box:/srv/app',
    sshConnected: true,
    activeSessionId: null,
    ssh: { host: 'box', port: 22, username: 'ann', remotePath: '/srv/app/.zolvar/worktrees/s1/main' },
  })
  expect(gateway.setSshWorkspace().workspacePath).toBe(host('/'))
  // The clean-up begins only after the switch has returned, so the test gives it a turn before
  // looking at the calls.
  await Promise.resolve()
  // Going from one folder to another on the same host ends nothing.
  expect(calls).toEqual([])
  // The guard holds back the disconnect, but the forwards of the host are removed all the same.
  gateway.setRemoteDisconnectGuard((kind) => kind === 'ssh')
  gateway.setWorkspace(a)
  await Promise.resolve()
  expect(calls.splice(0)).toEqual(['forwards of ann@box:22'])
  gateway.setRemoteDisconnectGuard(null)

  // What another session has on the host ends with the connection.
  gateway.setActiveSession('s2')
  // While s1 is still bound to a folder of the host, leaving it in the window ends nothing. Once
  // that binding is gone, the connection and then its forwards are closed.
  for (const [other, ended] of [
    [host('/srv'), []],
    [null, ['disconnect', 'forwards of ann@box:22']],
  ] as const) {
    gateway.setSessionWorkspaceContext('s1', other)
    gateway.setWorkspace(worktree)
    gateway.setLocalWorkspace(a)
    await Promise.resolve()
    expect(calls).toEqual(ended)
  }
  status.connected = false
  expect(() => gateway.setSshWorkspace('/srv')).toThrow(expect.objectContaining({ code: 'SSH_NOT_CONNECTED' }))
})

test('a call is bound to the stored workspace of its session, and fails as its handler does', async () => {
  await using core = await startRealCore()
  const { gateway, a } = createGateway({ coreBridge: core.bridge, userDataPath: core.dataDir })
  await gateway.syncCoreConfig()
  const { invokeRpc } = gateway
  const { id } = (await invokeRpc('memory.session_create', { title: 't', workspacePath: a })) as { id: string }
  expect(await invokeRpc('permissions.sandbox_state', { sessionId: id })).toMatchObject({ sessionId: id })
  // Nothing here bound the session by hand: the call that named it took the folder from its stored
  // record.
  expect(gateway.getSessionWorkspacePath(id)).toBe(a)

  // The last two names exist on every plain object through its prototype, so a bare lookup would
  // find something that is no handler.
  for (const method of ['fs.nothing', 'toString', '__proto__'])
    await expect(invokeByName({ invokeRpc }, method, {})).rejects.toMatchObject({
      code: 'UNKNOWN_METHOD',
      message: `未知 RPC: ${method}`,
    })
  await expect(invokeRpc('codebase.status', { workspaceRoot: host('/srv') })).rejects.toMatchObject({
    code: 'REMOTE_TARGET_UNRESOLVED',
    retryable: false,
  })
  gateway.setCore({
    isReady: () => true,
    configure: async () => ({}),
    // This core never answers, so only the time limit of the call can end it.
    invoke: () => new Promise(() => {}),
  } as never)
  await expect(invokeRpc('memory.session_get', { sessionId: id }, { timeoutMs: 5 })).rejects.toMatchObject({
    code: 'RPC_TIMEOUT',
    message: 'RPC 超时: memory.session_get (>5ms)',
  })
})

test('a conversation opens although its host is silent: the records of its turns are on this machine', async () => {
  const { gateway } = createGateway()
  // Any call that waits for the host would fail at once with this error.
  gateway.setHostWait(() => Promise.reject(new Error('no answer')))
  gateway.setSessionWorkspaceContext('s1', host('/srv'))
  expect(await gateway.invokeRpc('undo.open_turn', { sessionId: 's1' })).toEqual({})
  expect(await gateway.invokeRpc('undo.can_rollback', { sessionId: 's1' })).toMatchObject({ ok: true })
})

test('the core gets one configuration at a time, and the last one is the current state', async () => {
  const sent: CoreConfig[] = []
  // Holds the resolver of each configuration, so the test decides when the core is done with it.
  const settle: (() => void)[] = []
  const configure = (config: CoreConfig) => {
    sent.push(config)
    return new Promise<void>((done) => settle.push(done))
  }
  const { gateway, a, b } = createGateway()
  gateway.setCore({ isReady: () => false, configure } as unknown as CoreBridge)
  gateway.setSessionWorkspaceContext('s1', a)
  gateway.setSessionWorkspaceContext('s2', b)
  // Both bindings changed while the first configuration was unanswered, so nothing more may be
  // sent yet.
  expect(sent).toHaveLength(1)
  expect(sent[0]).toMatchObject({ data_dir: gateway.userDataPath, llm: { textModel: expect.any(String) } })

  const done = gateway.syncCoreConfig()
  settle[0]!()
  // The second resolver exists only once the second configuration has been sent, hence the wait
  // before settle[1] is used.
  await expect.poll(() => sent.length).toBe(2)
  // Both changes arrive in a single configuration, built from the state at sending time and not
  // from a queue of old ones.
  expect(sent[1]!.workspace_roots).toEqual(expect.arrayContaining([a, b]))
  gateway.setSessionWorkspaceContext('s2', b) // changes nothing, so nothing is sent again
  settle[1]!()
  await done
  expect(sent).toHaveLength(2)
})

test('what was approved on a host does not hold on the next one', () => {
  const { gateway } = createGateway()
  const { approvals } = gateway.sandbox
  gateway.setSessionWorkspaceContext('s1', 'ssh://ann@one/srv/app')
  approvals.grant('s1', 'write')
  // The cases follow on from each other: a new folder on the same host keeps the approval, then
  // the move to another host drops it.
  for (const [workspace, holds] of [
    ['ssh://ann@one/srv/other', true],
    ['ssh://ann@two/srv/app', false],
  ] as const) {
    gateway.setSessionWorkspaceContext('s1', workspace)
    expect(approvals.grantedFor('s1', 'write')).toBe(holds)
  }
})

test('a stricter mode takes back what was approved', () => {
  const { gateway, log, userDataPath } = createGateway({ sandboxModeOverride: 'read-only' })
  const file = join(userDataPath, 'host-permissions.json')
  expect(existsSync(file)).toBe(false)
  // Another permission neither ends nor stores a mode that holds for this run.
  expect(gateway.setPermissions({ camera: true })).toMatchObject({ camera: true, sandboxMode: 'read-only' })
  // The file gets the default mode and not the read-only of this run, so the override is gone
  // after a restart.
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ camera: true, sandboxMode: 'workspace-write' })
  // Unrestricted paths win over the mode named beside them, which makes the first change a
  // loosening that keeps the approvals. The second leaves the mode alone. Only the third is
  // stricter and clears them.
  const modes = [
    [{ unrestrictedPaths: true, sandboxMode: 'read-only' }, 'danger-full-access', true],
    [{ fsRead: false }, 'danger-full-access', true],
    [{ sandboxMode: 'workspace-write' }, 'workspace-write', false],
  ] as const
  for (const [change, mode, kept] of modes) {
    gateway.sandbox.approvals.grant('s1', 'write')
    expect(gateway.setPermissions(change).sandboxMode).toBe(mode)
    expect(gateway.sandbox.approvals.grantedFor('s1', 'write')).toBe(kept)
  }
  expect(log).toContain('SANDBOX_GRANTS_CLEARED danger-full-access -> workspace-write')
  expect(gateway.getSandboxState()).toMatchObject({ mode: 'workspace-write', grants: [] })

  // So does one that was chosen in another program on the same data, and the next change here keeps it.
  gateway.sandbox.approvals.grant('s1', 'write')
  // A second gateway writes to the same data, and the first is not told. It has to notice the new
  // mode when its state is read.
  createGateway({ userDataPath }).gateway.setPermissions({ sandboxMode: 'read-only' })
  expect(gateway.getSandboxState()).toMatchObject({ mode: 'read-only', grants: [] })
  // The change covers only the camera, so it must not write the earlier workspace-write back over
  // the stricter mode.
  expect(gateway.setPermissions({ camera: false }).sandboxMode).toBe('read-only')
})

test('watches follow the workspaces in use', async () => {
  const calls: string[] = []
  const call =
    (name: string) =>
    (...args: unknown[]) =>
      void calls.push([name, ...args.filter((arg) => typeof arg === 'string')].join(' '))
  const scheduler = (name: string) => () => ({
    notifyFileSaved: call(`${name} saved`),
    notifyWorkspaceOpened: call(`${name} opened`),
    beginPending: async () => false,
    getRefreshState: () => null,
  })
  // Both are replaced by the gateway's own callbacks when it creates the services, so the test can
  // report a change as a watcher would.
  let change = (_path: string, _root: string) => {}
  let storeUpdated = (_root: string) => {}
  const { gateway, a, b } = createGateway({
    createGraphIncrementalScheduler: scheduler('graph'),
    createCodebaseIncrementalScheduler: scheduler('code'),
    createWorkspaceIndexWatcher({ onFileChanged }) {
      change = onFileChanged
      return { start: call('index'), stop: call('index off'), watchOf: () => null }
    },
    createLspDiagnosticsService({ onStoreUpdated }) {
      storeUpdated = onStoreUpdated
      return {
        startWorkspaceDiagnosticsWatch: call('watch'),
        stopWorkspaceDiagnosticsWatch: call('unwatch'),
        getProjectScanStatus: () => ({ running: false }),
        shutdown: call('shutdown'),
      } as unknown as LspDiagnosticsService
    },
  })
  // A leased session counts as in use though it is not shown, so its folder is watched as well.
  gateway.setLeasedSessionIdsProvider(() => ['s2'])
  // Empties the record, so each check sees only what came after the one before, and shortens the
  // temporary paths.
  const take = () => calls.splice(0).map((line) => line.replace(a, 'A').replace(b, 'B'))
  gateway.setSessionWorkspaceContext('s2', b)
  gateway.setWorkspace(a)
  // Diagnostics are watched in both folders, but the index watch and the opened notices concern
  // only the one shown.
  expect(take()).toEqual(['watch A', 'watch B', 'index A', 'graph opened A', 'code opened A'])
  gateway.setActiveSession('s1')
  // The active session has no workspace, so the watches of a end, while b stays watched through
  // the lease.
  expect(take()).toEqual(['unwatch A', 'watch B', 'index off'])
  change(join(a, 'x'), a)
  expect(take().map((line) => line.split(' ')[0])).toEqual(['code', 'graph'])

  const events: unknown[] = []
  // Registered first on purpose: its error must not keep the event from the subscriber after it.
  gateway.onEvent(() => {
    throw new Error('a broken subscriber')
  })
  const off = gateway.onEvent((payload) => events.push(payload))
  storeUpdated(a)
  off()
  // Comes after the unsubscribe, so the list below holds only the event for a.
  storeUpdated(b)
  expect(events).toEqual([
    { event: 'diagnostics.store_updated', data: { workspaceRoot: a, projectScan: { running: false } } },
  ])
  await gateway.stop()
  expect(take()).toEqual(['index off', 'shutdown'])
})

test('what a turn replaced is on disk once the gateway has stopped', async () => {
  const { gateway, a, userDataPath } = createGateway()
  const turn = { sessionId: 's1', turnId: 't1' }
  await gateway.turnUndo.beginTurn({ ...turn, workspaceRoot: a })
  // Not awaited: the record may still be unwritten here, and stopping the gateway has to finish
  // it.
  gateway.turnUndo.captureWrite({ ...turn, filePath: 'x.txt', beforeText: 'old' })
  await gateway.stop()
  // A new gateway has nothing in memory, so the record it returns must come from disk.
  const { turnUndo } = createGateway({ userDataPath }).gateway
  expect(turnUndo.getRecord('s1', 't1')?.files['x.txt']).toMatchObject({ before: 'old' })
})
