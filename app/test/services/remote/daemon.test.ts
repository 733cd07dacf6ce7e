// The daemon as it is packed, on a socket of this machine.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, existsSync, readFileSync, rmSync, statSync, symlinkSync } from 'node:fs'
import { get } from 'node:http'
import { connect } from 'node:net'
import { basename, join, relative } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { WebSocket } from 'ws'
import { RemoteIndexCoreHost } from '../../../src/services/remote/daemon/remote-index-core.ts'
import { selectStaleCoreHolders } from '../../../src/services/remote/daemon/stale-holders.ts'
import { REMOTE_PACK_ENTRY_REL } from '../../../src/services/remote/pack/pack-layout.ts'
import { getRemoteAgentClient, invalidateRemoteAgentClient } from '../../../src/services/remote/remote-agent-client.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { isRunning } from '../../fixtures/processes.ts'
import { useLanguageServers } from '../../fixtures/servers/language-servers.ts'
import { realPack } from '../../fixtures/ssh/remote-host.ts'
import { until } from '../../fixtures/waiting.ts'

/** Away from this project's own packages, which must not stand in for any that the pack lacks. */
function placeDaemon() {
  const home = tempDir()
  const [pack, root, socketPath] = [join(home, 'pack'), join(home, 'app'), join(home, 'run/agent.sock')]
  cpSync(realPack(), pack, { recursive: true, filter: (path) => basename(path) !== 'node' })
  symlinkSync(process.execPath, join(pack, 'bin/node'))
  writeFiles(root, { 'src/tax.py': 'def tax_rate():\n    return 7\n', 'notes.txt': 'one\ntwo\nthree\n' })

  function launch(args = ['--socket', socketPath, '--workspace', root]) {
    const child = spawn(process.execPath, [join(pack, REMOTE_PACK_ENTRY_REL), ...args], {
      env: { HOME: home, PATH: process.env.PATH },
    })
    let output = ''
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (output += text))
    const exited = once(child, 'close').then(([code]) => code)
    onTestFinished(async () => void (child.kill() && (await exited)))
    const cores = () => readFileSync(`/proc/${child.pid}/task/${child.pid}/children`, 'utf8').match(/\d+/g) ?? []
    return { child, exited, cores: () => cores().map(Number), output: () => output }
  }

  async function start() {
    const daemon = launch()
    await until(daemon.output).toContain(`[zolvar-remote-agent] remote agent listening on ${socketPath}`)
    return daemon
  }

  onTestFinished(() => invalidateRemoteAgentClient())
  const info = {
    key: home,
    socketPath,
    workspaceRoot: root,
    runtimeSource: '',
    remoteAgent: true,
    remoteGateway: true,
  } as const
  const usable = { ...info, openChannel: async () => connect(socketPath) }
  const call = (method: string, params = {}) => getRemoteAgentClient(usable).call(method, params)
  return { home, pack, root, socketPath, launch, start, call }
}

test('one daemon owns the private socket, and answers each frame as the protocol says', async () => {
  const { root, socketPath, launch, start } = placeDaemon()
  expect(await launch(['--other', '--socket']).exited).toBe(1)
  const killed = await start()
  killed.child.kill('SIGKILL')
  await killed.exited
  const daemon = await start()
  expect([socketPath, join(socketPath, '..')].map((path) => statSync(path).mode & 0o777)).toEqual([0o600, 0o700])
  expect(await launch().exited).toBe(42)
  const [response] = await once(get({ socketPath }), 'response')
  expect(response.resume().statusCode).toBe(426)

  const socket = new WebSocket(`ws+unix:${socketPath}`)
  await once(socket, 'open')
  for (const [frame, answer] of [
    ['{', { type: 'error', id: null, error: { code: 'BAD_JSON' } }],
    ['{"type":"call","id":1}', { type: 'error', id: 1, error: { code: 'NOT_READY' } }],
    ['{"type":"hello"}', { v: 1, type: 'hello_ok', id: null, workspace: root }],
    ['{"type":"ping"}', { type: 'error', error: { code: 'UNKNOWN_TYPE', message: 'ping' } }],
    ['{"type":"call","id":"a","method":"constructor"}', { id: 'a', ok: false, error: { code: 'UNKNOWN_METHOD' } }],
    ['{"type":"hello","workspace":"/srv/x/../app/"}', { workspace: '/srv/app' }],
    ['{"type":"call","method":"workspace.get","params":7}', { ok: true, data: { workspacePath: '/srv/app' } }],
  ] as const) {
    socket.send(frame)
    const [message] = await once(socket, 'message')
    expect(JSON.parse(String(message)), frame).toMatchObject(answer)
  }

  // As when two start at the same moment: the one that has lost its file goes, and leaves the other's alone.
  rmSync(socketPath)
  const successor = await start()
  expect(await daemon.exited).toBe(42)
  expect(existsSync(socketPath)).toBe(true)
  successor.child.kill()
  expect([await successor.exited, existsSync(socketPath)]).toEqual([0, false])
})

test('files, searches and commands', async () => {
  const { root, start, call } = placeDaemon()
  symlinkSync('nowhere', join(root, 'src/dangling'))
  await start()
  const script = 'x="a \'b\' $((1+1))"\necho "$x" "$PWD"; exit 3'
  for (const [method, params, answer] of [
    ['fs.read_file', { filePath: 'notes.txt', offset: 4, maxBytes: 3 }, { data: 'two', truncated: true, remote: true }],
    ['fs.write_file', { filePath: 'new/a.txt', data: '一\n二\n' }, { ok: true, diff: { removed: 0 } }],
    ['fs.edit_file', { filePath: 'new/a.txt', oldString: '二', newString: '2' }, { ok: true, remote: true }],
    ['fs.edit_file', { filePath: 'new/a.txt', oldString: '三', newString: '3' }, { ok: false, remote: true }],
    ['artifact.read_file', { filePath: 'new/a.txt' }, { data: '一\n2\n' }],
    ['fs.write_file', { filePath: 'b.bin', data: '/wA=', encoding: 'base64' }, { diff: null }],
    ['fs.stat', { filePath: 'b.bin' }, { isFile: true, size: 2 }],
    ['fs.write_file', { filePath: 'b.bin', data: '端口=1', encoding: 'gbk' }, { ok: true }],
    ['fs.edit_file', { filePath: 'b.bin', oldString: '口=1', newString: '口=2' }, { ok: true }],
    ['fs.read_file', { filePath: 'b.bin', encoding: 'hex' }, { data: 'b6cbbfda3d32' }],
    ['fs.delete_file', { filePath: 'b.bin' }, { ok: true }],
    ['fs.list_dir', { dirPath: 'src' }, [{ name: 'tax.py', isDirectory: false }]],
    ['fs.grep', { pattern: 'two', context: 1 }, { matches: [{ path: 'notes.txt', before: [{ text: 'one' }] }] }],
    ['fs.glob', { pattern: '**/*.py' }, { files: ['src/tax.py'], remote: true }],
    ['artifact.list_files', {}, { total: 3 }],
    ['host.exec', { command: script, cwd: 'src' }, { code: 3, stdout: `a 'b' 2 ${root}/src` }],
    ['lsp.query', { op: 'hover', filePath: 'notes.txt' }, { errorCode: 'LSP_UNSUPPORTED' }],
    ['index.notify_change', { filePath: 'notes.txt' }, { reason: 'core_not_ready' }],
    ['index.notify_change', { filePath: '.zolvar/x' }, { reason: 'ignored_path' }],
    ['index.notify_change', { filePath: '/etc/x' }, { reason: 'out_of_root' }],
  ] as const)
    expect(await call(method, params), method).toMatchObject(answer)

  for (const [method, params, code] of [
    ['fs.read_file', { filePath: '/etc/passwd' }, 'PATH_NOT_ALLOWED'],
    ['fs.write_file', { filePath: relative(root, '/etc/x'), data: '' }, 'PATH_NOT_ALLOWED'],
    ['host.exec', { command: 'true', cwd: '/etc' }, 'PATH_NOT_ALLOWED'],
    ['fs.read_file', { filePath: 'b.bin' }, 'ENOENT'],
    ['fs.list_dir', { dirPath: 'missing' }, 'ENOENT'],
    ['fs.list_dir', { dirPath: 'notes.txt' }, 'ENOTDIR'],
    ['codebase.status', { workspaceRoot: '/srv/other' }, 'WORKSPACE_SCOPE_MISMATCH'],
  ] as const)
    await expect(call(method, params), method).rejects.toMatchObject({ code })
  expect(await call('index.ping')).toMatchObject({ hasBinary: true, hasCore: false })
})

test('the packed core indexes the project, follows writes, comes back when killed and ends with the daemon', async () => {
  const { pack, root, start, call } = placeDaemon()
  const daemon = await start()
  const symbols = async (query: string) => JSON.stringify(await call('graph.symbol_search', { query }))
  await call('index.configure', { embedding: { disabled: true } })
  await call('codebase.index', { workspaceRoot: `ssh://ann@box${root}/` })
  await call('graph.index')
  expect(existsSync(join(root, '.zolvar/index.sqlite'))).toBe(true)
  expect(JSON.stringify(await call('codebase.search', { query: 'tax_rate' }))).toContain('src/tax.py')
  await call('fs.write_file', { filePath: 'src/fee.go', data: 'package fee\nfunc LateFee() int { return 1 }\n' })
  await until(() => symbols('LateFee')).toContain('src/fee.go')

  process.kill(daemon.cores()[0]!, 'SIGKILL')
  expect(await symbols('tax_rate')).toContain('src/tax.py')
  const [core] = daemon.cores()
  daemon.child.kill()
  await until(() => isRunning(core!)).toBe(false)

  rmSync(join(pack, 'zolvar-core/main.ts'))
  await start()
  await expect(call('codebase.status')).rejects.toMatchObject({ code: 'CORE_START_FAILED' })
  expect(await call('index.ping')).toMatchObject({ hasCore: false, lastError: expect.stringContaining('已退出') })
})

test('a core that nobody needs rests until the next call', async () => {
  const { pack, root } = placeDaemon()
  tempHome()
  const lines: string[] = []
  const core = new RemoteIndexCoreHost({ root, packRoot: pack, log: (line) => lines.push(line), idleMs: 200 })
  onTestFinished(() => core.stop())
  await core.invoke('codebase.index', {})
  await until(() => lines.join()).toContain('空闲')
  await core.applyConfigure({ embedding: { disabled: true } }) // as at each change of the workspace
  expect([core.isReady(), (await core.ping()).hasCore]).toEqual([false, true])
  expect(JSON.stringify(await core.invoke('codebase.search', { query: 'tax_rate' }))).toContain('src/tax.py')
})

test('a project that is gone is not made anew by its index or by a file', async () => {
  const { root, start, call } = placeDaemon()
  await start()
  rmSync(root, { recursive: true })
  for (const [method, params] of [
    ['index.configure', { embedding: { disabled: true } }],
    ['fs.write_file', { filePath: 'src/a.py', data: '' }],
    ['fs.mkdir', { dirPath: 'src' }],
  ] as const)
    await expect(call(method, params), method).rejects.toMatchObject({ code: 'WORKSPACE_MISSING' })
  expect(existsSync(root)).toBe(false)
  writeFiles(root, { 'back.py': 'def tax_rate():\n    return 7\n' })
  await call('fs.write_file', { filePath: 'src/a.py', data: '' })
  await call('codebase.index')
  expect(JSON.stringify(await call('codebase.search', { query: 'tax_rate' }))).toContain('back.py')
})

test('of those who hold an index database only an orphaned core is ended', () => {
  const running = new Map([
    [2, { cmdline: 'sqlite3 index.sqlite', ppid: 1 }],
    [3, { cmdline: 'node zolvar-core/main.ts', ppid: 1 }],
    [4, { cmdline: 'node zolvar-core/main.ts', ppid: 9 }],
  ])
  const { kill, skip } = selectStaleCoreHolders([1, 2, 3, 4, 3, 5], 1, (pid) => running.get(pid) ?? null)
  expect(kill).toEqual([3])
  expect(skip.map(({ reason }) => reason)).toEqual(['self', 'not_zolvar_core', 'supervised', 'unknown_pid'])
})

test('a language server of the host answers, and ends with the daemon', async () => {
  const { pack, start, call } = placeDaemon()
  useLanguageServers(join(pack, '.lsp'))
  const daemon = await start()
  expect(await call('lsp.query', { operation: 'documentSymbol', filePath: 'src/tax.py' })).toMatchObject({
    symbols: [{ name: 'tax_rate', path: 'src/tax.py', endLine: 2 }],
  })
  const children = daemon.cores()
  expect(children).toHaveLength(1)
  daemon.child.kill()
  await until(() => children.filter(isRunning)).toEqual([])
})
