/*
 * Checks how a workspace is named: text and stored objects become a local or an SSH target, and a
 * target becomes a URI, a stored record, a label or a key. Several tests go there and back, since
 * a name that changed on the way would lead to another account or host. The last test bundles the
 * module for a browser and runs it without Node's globals.
 */
import { join, resolve } from 'node:path'
import { runInNewContext } from 'node:vm'
import { build } from 'esbuild'
import { expect, onTestFinished, test } from 'vitest'
import * as target from '../../../src/foundation/workspace/target.ts'

const ssh = (over: Partial<target.SshTarget> = {}): target.SshTarget => ({
  kind: 'ssh',
  host: 'host',
  port: 22,
  username: 'user',
  remotePath: '/srv',
  ...over,
})

// Backslashes become slashes, a leading slash is added, and ".." stops at the root, so "/../../a/"
// gives "/a".
test.each([
  ['src', '/src'],
  ['C:\\x', '/C:/x'],
  ['/srv//app/./b/..', '/srv/app'],
  ['/../../a/', '/a'],
  [' // ', '/'],
  [undefined, '/'],
])('normalizeRemotePath(%j) is %s', (input, expected) => {
  expect(target.normalizeRemotePath(input)).toBe(expected)
})

// Port 0 falls back to 22. A broken escape such as "%2", a missing user name or an empty port
// makes the whole input null. A local path is made absolute, but a record that calls itself local
// while its path is an SSH URI is refused.
test.each([
  ['ssh://user@host/srv/app/', ssh({ remotePath: '/srv/app' })],
  [' SSH://user@host:2222 ', ssh({ port: 2222, remotePath: '/' })],
  ['ssh:user@host/srv', ssh()],
  ['ssh://user@host:0/srv', ssh()],
  ['ssh://ci%2Bbot@host/srv', ssh({ username: 'ci+bot' })],
  ['ssh://ci%2@host/srv', null],
  ['ssh:user@host:/srv', null],
  ['ssh://host/srv', null],
  ['wsl://Ubuntu/home/x', null],
  ['  ', null],
  [null, null],
  ['a/../b', { kind: 'local', path: resolve('b') }],
  [{ kind: 'ssh', host: ' host ', username: 'user', port: '22', remotePath: 'srv' }, ssh()],
  [
    { kind: 'local', workspacePath: ' /a/ ' },
    { kind: 'local', path: '/a' },
  ],
  [{ kind: 'local', path: 'ssh://user@host/srv' }, null],
  [{ kind: 'wsl', path: '/a' }, null],
])('parseWorkspaceInput(%j)', (input, expected) => {
  expect(target.parseWorkspaceInput(input)).toEqual(expected)
})

test('the stored form comes back, also from former versions', () => {
  const stored = target.targetToDisk(ssh({ port: 2222 }))
  expect(stored).toEqual({ ...ssh({ port: 2222 }), workspacePath: 'ssh://user@host:2222/srv' })
  expect(target.targetFromDisk(stored)).toEqual(ssh({ port: 2222 }))
  expect(target.targetFromDisk(target.targetToDisk({ kind: 'local', path: '/a' }))).toEqual({
    kind: 'local',
    path: '/a',
  })
  expect(target.targetToDisk(null)).toEqual({})
  // Here the URI in workspacePath wins over a missing or a "local" kind, so such a record still
  // opens on its host.
  for (const kind of [undefined, 'local']) {
    expect(target.targetFromDisk({ kind, workspacePath: 'ssh://user@host/srv' })).toEqual(ssh())
  }
  // Records that name no usable workspace give null instead of throwing.
  for (const raw of [{}, 'text', null, { kind: 'local' }, { kind: 'wsl', workspacePath: '/a' }]) {
    expect(target.targetFromDisk(raw)).toBeNull()
  }
})

test('a URI always names the same account and host again', () => {
  expect(target.buildSshUri(ssh({ username: 'ci+bot' }))).toBe('ssh://ci+bot@host/srv')
  // The address itself contains colons, so the URI has to keep it apart from the port for both to
  // come back.
  const v6 = ssh({ host: 'fe80::1', port: 2222 })
  expect(target.parseWorkspaceInput(target.buildSshUri(v6))).toEqual(v6)
  // These names hold characters that mean something in a URI. "ci%2Bbot" has to come back with its
  // percent sign; escaping it too little would turn it into "ci+bot".
  for (const username of ['ann@corp.example', '100%', 'a/b', 'ci%2Bbot', '张三']) {
    expect(target.parseWorkspaceInput(target.buildSshUri(ssh({ username })))).toEqual(ssh({ username }))
  }
})

test('what people see', () => {
  expect(target.formatWorkspaceDisplay(ssh(), { connected: true })).toBe('SSH user@host:/srv')
  // The port is left out of the label, the root path leaves nothing after the colon, and without
  // the connected option the label says that there is no connection.
  expect(target.formatWorkspaceDisplay(ssh({ port: 5, remotePath: '/' }))).toBe('SSH user@host: [未连接]')
  expect(target.formatWorkspaceDisplay({ kind: 'local', path: '/a' })).toBe('/a')
})

test('folds worktrees back to their project', () => {
  const inner = 'repo/.zolvar/worktrees/s/main/Sub/.zolvar/worktrees/s2/main'
  // Stripping removes the last worktree suffix alone, while the project path folds all nested ones
  // and keeps the subfolder between them: "Sub" survives as "repo/Sub". A path that is nothing but
  // a worktree suffix strips to an empty text, yet its project path stays as it was, so that a
  // project is not left without a path.
  for (const [path, stripped, project] of [
    [inner, 'repo/.zolvar/worktrees/s/main/Sub', 'repo/Sub'],
    ['repo/.zolvar/worktrees/s/', 'repo/.zolvar/worktrees/s/', 'repo/'],
    ['/.zolvar/worktrees/s', '', '/.zolvar/worktrees/s'],
    ['C:\\r\\.Zolvar\\Worktrees\\s\\coder', 'C:\\r', 'C:\\r'],
    ['ssh://u@h/r/.zolvar/worktrees/s', 'ssh://u@h/r', 'ssh://u@h/r'],
    ['r/.zolvar/worktrees/s/.zolvar/worktrees/t/main', 'r/.zolvar/worktrees/s', 'r'],
    ['/plain', '/plain', '/plain'],
  ] as const) {
    expect(target.stripWorktreeSuffix(path)).toBe(stripped)
    expect(target.projectWorkspacePath(path)).toBe(project)
  }
})

test('endpoints and keys', () => {
  // A missing port counts as 22, so these are the same endpoint.
  expect(target.isSameSshTarget(ssh(), { host: 'host', port: undefined, username: 'user' })).toBe(true)
  expect(target.isSameSshTarget(ssh(), ssh({ host: 'Host' }))).toBe(false)
  // Two targets without a host are not equal, or unrelated incomplete records would pass for one
  // machine.
  expect(target.isSameSshTarget({}, {})).toBe(false)
  expect(target.sshTargetKey(ssh({ port: 0 }))).toBe('user@host:22')
  expect(target.sshTargetKey(ssh({ host: ' ' }))).toBe('')
  expect(target.sshTargetKey({ kind: 'local', path: '/a' })).toBe('')
  expect(target.sshGatewayKey(ssh())).toBe('user@host:22|/srv')
  // The path is added in lower case and without its trailing slash, while the given key keeps its
  // case. For "/" nothing is added.
  expect(target.remoteIndexCacheKey({ key: 'sock#/srv/App' }, '/srv/App/')).toBe('sock#/srv/App:/srv/app')
  expect(target.remoteIndexCacheKey({ key: 'sock#/' }, '/')).toBe('sock#/')
  expect(target.remoteIndexCacheKey(null, '/srv')).toBe('')
  // Different spellings of one folder share a key, because the path is made absolute and
  // lower-cased.
  expect(target.workspaceStoreKey('Some')).toBe(resolve('Some').toLowerCase())
})

test('only Windows knows foreign POSIX paths', () => {
  expect(target.isForeignPosixPath('/srv/app')).toBe(false)
  const own = Object.getOwnPropertyDescriptor(process, 'platform')!
  // The platform belongs to the whole process; left at win32, it would change what later tests in
  // it see.
  onTestFinished(() => {
    Object.defineProperty(process, 'platform', own)
  })
  Object.defineProperty(process, 'platform', { ...own, value: 'win32' })
  expect(target.isForeignPosixPath('/srv/app')).toBe(true)
  // Two leading slashes are a network share, which Windows can open itself.
  expect(target.isForeignPosixPath('//nas/share')).toBe(false)
})

test('runs in a page', async () => {
  // With write off, the bundle stays in memory and is read from outputFiles.
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, '../../../src/foundation/workspace/target.ts')],
    bundle: true,
    platform: 'browser',
    format: 'iife',
    globalName: 'target',
    write: false,
  })
  // The new context has the language's built-ins but no process or require, so code that needs
  // them while loading or parsing fails here. The result leaves it as JSON text and becomes a
  // plain object of this context.
  const parse = (text: string) =>
    runInNewContext(`${outputFiles[0]!.text}; JSON.stringify(target.parseWorkspaceInput(${JSON.stringify(text)}))`)
  expect(JSON.parse(parse('/a'))).toEqual({ kind: 'local', path: '/a' })
  expect(JSON.parse(parse('ssh://user@host/srv'))).toEqual(ssh())
})
