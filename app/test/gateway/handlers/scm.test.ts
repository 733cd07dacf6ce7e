/*
 * Calls the source control handlers through the complete RPC table, on a real repository.
 * `openGateway` wires window, session and host to one folder, and each call runs in a context that
 * says for whom it is made. The first test follows that context through local and remote work, the
 * second shows which permission refuses which method.
 */
import path from 'node:path'
import { expect, test } from 'vitest'
import { parseWorkspaceInput } from '../../../src/foundation/workspace/target.ts'
import type { RpcHandlers } from '../../../src/gateway/handler-deps.ts'
import { createRpcHandlers } from '../../../src/gateway/rpc.ts'
import { DEFAULTS, type HostPermissions } from '../../../src/gateway/sandbox/host-permissions.ts'
import { handlerContext } from '../../fixtures/agent/handler-context.ts'
import { gitRepo } from '../../fixtures/files/git-repo.ts'
import { shellHost } from '../../fixtures/ssh/shell-host.ts'

/** Session "s" works in a folder of the repository; the window shows it too. */
function openGateway(root: string, permissions: Partial<HostPermissions> = {}) {
  const { session } = shellHost()
  // The object is returned to the test and read anew at each check, so setting `connected` to
  // false later cuts the host off.
  const host = { connected: true }
  const { handlers, runWithCallContext } = createRpcHandlers(
    handlerContext({
      permissions: { ...DEFAULTS, ...permissions },
      defaultCwd: root,
      getWorkspaceTarget: () => parseWorkspaceInput(root),
      // Only the session s has a workspace. For other ids the answer is null, which must not turn
      // into the folder of the window.
      getSessionWorkspaceTarget: (id) => (id === 's' ? parseWorkspaceInput(root) : null),
      getSshManagerForTarget: () => session,
      isSshTargetConnected: () => host.connected,
    }),
  )
  const call = (method: string, params = {}, scope = {}) =>
    runWithCallContext(scope, () => (handlers as RpcHandlers)[method]!(params as never))
  return { call, host }
}

test('works on the repository of the call, here and on a host', async () => {
  const repo = gitRepo({ 'a.txt': '1', 'app/b.txt': '1' })
  repo.write('a.txt', '2')
  repo.write('app/b.txt', '2')
  // The workspace is the subfolder app, yet the status below counts 2 changes: it covers the whole
  // repository, a.txt above the folder included.
  const { call, host } = openGateway(path.join(repo.root, 'app'))
  // The host is a local shell, so the remote address can name the same folder on disk and all
  // three scopes have to agree.
  const remote = { runWorkspaceRoot: `ssh://ann@box${repo.root}/app` }
  for (const scope of [{}, { sessionId: 's' }, remote])
    expect(await call('scm.status', {}, scope)).toMatchObject({ isRepo: true, branch: 'main', total: 2 })
  expect(await call('scm.file_diff', { path: 'app/b.txt' }, remote)).toMatchObject({ beforeText: '1', afterText: '2' })
  expect(await call('scm.stage', { paths: ['app/b.txt'] }, remote)).toMatchObject({ ok: true })
  expect(await call('scm.unstage', { paths: ['app/b.txt'] })).toMatchObject({ ok: true })
  expect(await call('scm.stage')).toEqual({ ok: false, error: '未选择文件' })
  // The caller claims that a.txt is untracked, which would suggest deleting it. The expected
  // action is `restored`, so the real state of the file decides and not the group that was sent.
  expect(await call('scm.discard', { entries: [{ path: 'a.txt', group: 'untracked' }] })).toMatchObject({
    results: [{ action: 'restored' }],
  })
  expect(await call('scm.commit', { message: '' })).toMatchObject({ code: 'EMPTY_MESSAGE' })
  const sha = repo.git('rev-parse', 'HEAD')
  expect(await call('scm.log', { limit: 1 })).toMatchObject({ commits: [{ sha }] })
  expect(await call('scm.commit_files', { sha })).toMatchObject({ files: [{ path: 'a.txt' }, { path: 'app/b.txt' }] })
  expect(await call('scm.commit_diff', { sha, path: 'a.txt' })).toMatchObject({ afterText: '1' })

  const diff = 'workspace.git_diff'
  repo.write('app/c.ts')
  // Here the paths are relative to the workspace folder: app/c.ts is reported as c.ts. Asking for
  // the repository's root, which lies above that folder, is refused.
  for (const scope of [{}, remote]) expect(await call(diff, {}, scope)).toMatchObject({ reason: 'ok', files: ['c.ts'] })
  await expect(call(diff, { workspaceRoot: repo.root })).rejects.toMatchObject({ code: 'PATH_NOT_ALLOWED' })

  const unavailable = { code: 'SCM_NO_WORKSPACE' }
  await expect(call('scm.status', {}, { sessionId: 'without a workspace' })).rejects.toMatchObject(unavailable)
  host.connected = false
  await expect(call('scm.status', {}, remote)).rejects.toMatchObject(unavailable)
})

test('permissions come first', async () => {
  const { root } = gitRepo()
  // Turns the outcome into one word, either allowed or the code of the error. The methods are
  // called without parameters, and a complaint that comes back as a result, such as that no file
  // was chosen, still counts as allowed.
  const refusal = (permissions: Partial<HostPermissions>, method: string) =>
    openGateway(root, permissions)
      .call(method)
      .then(
        () => 'allowed',
        (error) => error.code,
      )
  // With the same switch off, a reading method reports FS_READ_DISABLED and a writing one
  // HOST_DISABLED. Without `fsWrite` status and log go on working.
  expect(await refusal({ hostControl: false }, 'scm.status')).toBe('FS_READ_DISABLED')
  expect(await refusal({ fsRead: false }, 'workspace.git_diff')).toBe('FS_READ_DISABLED')
  expect(await refusal({ hostControl: false }, 'scm.stage')).toBe('HOST_DISABLED')
  for (const method of ['scm.status', 'scm.log']) expect(await refusal({ fsWrite: false }, method)).toBe('allowed')
  for (const method of ['scm.stage', 'scm.unstage', 'scm.discard', 'scm.commit'])
    expect(await refusal({ fsWrite: false }, method)).toBe('FS_WRITE_DISABLED')
})
