/*
 * Remote file access is tested over its two transports, SFTP and calls to an agent daemon. The
 * resolver test switches workspace and agent between calls and checks which transport the next
 * adapter uses. The SFTP tests work on a local folder that plays the host, so results can be
 * compared with real files. The daemon test replaces the connection by a recorder, which shows the
 * exact method and parameters sent and how the answers are normalised.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { ABSOLUTE_READ_MAX_BYTES, DEFAULT_READ_MAX_BYTES } from '../../../src/foundation/settings/read-limits.ts'
import { parseWorkspaceInput } from '../../../src/foundation/workspace/target.ts'
import {
  createRemoteAgentFsAdapter,
  createRemoteFsAdapter,
  createRemoteFsResolver,
} from '../../../src/services/files/remote-fs.ts'
import type { RemoteAgentInfo } from '../../../src/services/remote/remote-agent-client.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { folderHost } from '../../fixtures/ssh/folder-host.ts'

test('each call takes the transport that its host has now', async () => {
  // The callbacks below read these two variables at call time, so assigning to them changes what
  // the next getRemoteFs call sees.
  let info: RemoteAgentInfo | null = null
  let workspace: string | null = null
  const ssh = folderHost(tempDir())
  const getRemoteFs = createRemoteFsResolver({
    resolveCallWorkspaceTarget: () => parseWorkspaceInput(workspace),
    requireSshForCall: () => ssh,
    getRemoteAgentInfo: () => info,
    cwdForCall: () => '/srv/app',
    // This client echoes its key and method, and the grep stub returns its arguments as an error,
    // so an answer reveals the route it took.
    getRemoteAgentClient: ({ key }) => ({ call: async (method) => ({ key, method }) }),
    grepViaRemoteExec: async (cwd, { pattern }) => ({
      ok: false,
      errorCode: 'X',
      error: `${pattern} in ${cwd}`,
    }),
  })
  expect(getRemoteFs()).toBeNull()
  workspace = '/work'
  expect(getRemoteFs()).toBeNull()

  workspace = 'ssh://ann@box/srv/app/'
  // A key alone is not enough for the daemon: without openChannel the adapter stays on SFTP.
  for (const [agent, transport] of [
    [null, 'sftp'],
    [{ key: 'for the window' }, 'sftp'],
    [{ key: 'k', openChannel() {} }, 'rpc'],
  ] as const) {
    info = agent as RemoteAgentInfo | null
    const remote = getRemoteFs()!
    expect(remote).toMatchObject({ transport, root: '/srv/app' })
    expect(remote.resolve('src/a.py')).toBe('/srv/app/src/a.py')
    expect(remote.resolve('ssh://ann@box/tmp/x')).toBe('/tmp/x')
    expect(remote.resolve('/home/u/x')).toBe('/home/u/x')
    // A relative path may not climb out of the root, whereas the absolute paths above resolve as
    // given.
    expect(() => remote.resolve('../x')).toThrow(expect.objectContaining({ code: 'PATH_NOT_ALLOWED' }))
    const found = await remote.grep({ pattern: 'p' })
    expect(found).toMatchObject(transport === 'rpc' ? { key: 'k', method: 'fs.grep' } : { error: 'p in /srv/app' })
    // Over SFTP a glob has no answer of its own, and null says so instead of an empty list.
    if (transport === 'sftp') expect(await remote.glob({ pattern: '*' })).toBeNull()
  }
})

test('over SFTP a read moves its window and one byte, and a write counts lines while it knows them', async () => {
  const dir = tempDir()
  mkdirSync(join(dir, 'ws/sub'), { recursive: true })
  const ssh = folderHost(dir)
  const asked: number[] = []
  // The original function is taken out before it is replaced; otherwise the wrapper would call
  // itself.
  const { sftpReadFile } = ssh
  ssh.sftpReadFile = (path, maxBytes, offset) => {
    asked.push(maxBytes ?? 0)
    return sftpReadFile(path, maxBytes, offset)
  }
  const remote = createRemoteFsAdapter(ssh, { remotePath: '/ws' })
  writeFileSync(join(dir, 'ws/a.txt'), '012345')
  // The extra byte tells whether more follows. From offset 2, four bytes "2345" arrive, so "234"
  // is returned as truncated; from offset 3 just "345" arrives, so nothing was cut. An offset past
  // the end gives empty data.
  for (const [window, data, truncated] of [
    [{ offset: 3, maxBytes: 3 }, '345', false],
    [{ offset: 2, maxBytes: 3 }, '234', true],
    [{ offset: 9, maxBytes: 3 }, '', false],
  ] as const)
    expect(await remote.readFile('a.txt', undefined, window)).toMatchObject({
      data,
      truncated,
      size: 6,
      path: '/ws/a.txt',
    })
  expect(asked).toEqual([4, 4, 4])

  // One byte over the default read limit makes the old text too long to compare, so the write
  // succeeds with a null diff. Base64 data gets no line counts either.
  writeFileSync(join(dir, 'ws/big.txt'), 'x'.repeat(DEFAULT_READ_MAX_BYTES + 1))
  for (const [args, diff] of [
    [['new/deep/a.txt', 'a\nb'], { added: 2, removed: 0 }],
    [['a.txt', 'x'], { added: 1, removed: 1 }],
    [['big.txt', 'x'], null],
    [['a.bin', 'AAA=', 'base64'], null],
  ] as [[string, string, string?], object | null][])
    expect(await remote.writeFile(...args)).toEqual({ ok: true, path: `/ws/${args[0]}`, diff, remote: true })

  // Four files exist by now, so the limit of 2 is what ends the list.
  const { files } = await remote.listArtifactFiles(2)
  expect(files).toHaveLength(2)
  expect(files[0]).toMatchObject({ path: expect.stringMatching(/^\/ws\//), remote: true })
})

test('over SFTP no write makes a project anew that is gone', async () => {
  const dir = tempDir()
  mkdirSync(join(dir, 'srv'))
  const remote = createRemoteFsAdapter(folderHost(dir), { remotePath: '/srv/app' })
  // The parent /srv exists but the project folder does not. Missing folders are created below the
  // project root, never the root itself.
  for (const made of [remote.writeFile('src/a.txt', ''), remote.mkdir('src')])
    await expect(made).rejects.toMatchObject({ code: 'WORKSPACE_MISSING' })
  mkdirSync(join(dir, 'srv/app'))
  await remote.writeFile('src/a.txt', '')
  expect(readdirSync(join(dir, 'srv/app/src'))).toEqual(['a.txt'])
})

test('the agent daemon gets one call with a path that has been checked', async () => {
  const calls: unknown[] = []
  // These answers are incomplete on purpose: a null listing has to become an empty array, and
  // missing stat fields become false or 0.
  const answers: Record<string, unknown> = {
    'fs.read_file': { data: 'x' },
    'fs.list_dir': null,
    'fs.stat': { isFile: 1, size: 3 },
    'fs.write_file': { ok: true, path: '/ws/a', diff: null },
    'fs.mkdir': { ok: true, path: '/ws/d' },
  }
  const remote = createRemoteAgentFsAdapter(
    async (...call) => {
      calls.push(call)
      return answers[call[0]]
    },
    { remotePath: '/ws' },
  )
  // The huge maxBytes is lowered to the absolute limit before it is sent.
  expect(await remote.readFile('a', 'utf8', { maxBytes: 1e12 })).toEqual({ data: 'x', remote: true })
  expect(await remote.listDir()).toEqual([])
  expect(await remote.stat('a')).toEqual({ isFile: true, isDirectory: false, size: 3, mtimeMs: 0 })
  // The fourth argument does not reach the daemon, as the recorded call shows.
  expect(await remote.writeFile('a', 'x', 'utf8', 'y')).toMatchObject({ path: '/ws/a', remote: true })
  expect(await remote.mkdir('d')).toMatchObject({ path: '/ws/d', remote: true })
  await expect(remote.readFile('/etc/passwd')).rejects.toMatchObject({ code: 'PATH_NOT_ALLOWED' })
  // The list has no entry for /etc/passwd, so that path was refused before a call was made.
  expect(calls).toEqual([
    ['fs.read_file', { filePath: '/ws/a', encoding: 'utf8', offset: 0, maxBytes: ABSOLUTE_READ_MAX_BYTES }],
    ['fs.list_dir', { dirPath: '/ws' }],
    ['fs.stat', { filePath: '/ws/a' }],
    ['fs.write_file', { filePath: '/ws/a', data: 'x', encoding: 'utf8' }],
    ['fs.mkdir', { dirPath: '/ws/d' }],
  ])
})
