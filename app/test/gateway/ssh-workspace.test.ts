/*
 * Puts the same calls to two sessions of one gateway, one in a local folder and one in an equal
 * folder behind a test SSH server, and asks for equal answers. startGateway makes both folders and
 * binds the sessions `here` and `there`; comparable takes out of an answer what may differ between
 * them. The host's folder lies on this machine too, so the tests can compare and clean it
 * directly. The other tests cover the path check on a host and the loss of the connection.
 */
import { execFileSync } from 'node:child_process'
import { rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect } from 'vitest'
import { invokeByName } from '../../src/gateway/methods.ts'
import type { ProcessHandle } from '../../src/services/commands/process-handles.ts'
import { tempDir, tempHome } from '../fixtures/files/temp-dir.ts'
import { writeFiles } from '../fixtures/files/write-files.ts'
import { startSshGateway } from '../fixtures/ssh/ssh-gateway.ts'
import { type SshServer, startSshServer, testSsh } from '../fixtures/ssh/ssh-server.ts'

/**
 * Names and contents that are easily damaged on the way through a remote shell: a quote, a dollar
 * sign and blanks in a path, Chinese letters, CRLF without a last line break, and each byte from 0
 * to 255. The tables below count on this content: nine entries at the top, 34 bytes in README.md,
 * and six matches for `needle`, though seven lines contain it.
 */
const files = {
  'README.md': '# Title\n\nneedle here\nNeedle there\n',
  'src/main.ts': 'const a = 1\nconst needle = 2\nconst b = 3\n',
  'src/deep/er/util.py': 'def needle():\n    return "a.b"\n',
  "it's $HOME/a b.txt": 'quoted needle\n',
  '中文/说明.md': '第一行\n第二行 needle\n',
  'crlf.txt': 'one\r\ntwo\r\nthree',
  'bytes.bin': Buffer.from(Array.from({ length: 256 }, (_, index) => index)),
  'big.txt': 'x'.repeat(300_000),
  '.hidden': 'needle\n',
  'node_modules/x/index.js': 'needle\n',
}

function makeProject(): string {
  // The project has a parent folder of its own, so a test can put files beside it.
  const root = join(tempDir(), 'project')
  writeFiles(root, files)
  return root
}

/** One session in a local folder and one in a folder of the same content on the host. */
async function startGateway(server: SshServer) {
  const userDataPath = join(tempHome(), 'data')
  const [here, there] = [makeProject(), makeProject()]
  const { gateway, pool, target } = await startSshGateway(server, userDataPath, there)
  gateway.setSessionWorkspaceContext('here', here)
  gateway.setSessionWorkspaceContext('there', target)
  return { gateway, pool, target, here, there }
}

/** What only one of the two machines has to say. */
const OWN_FIELDS = ['remote', 'source', 'cwd', 'context', 'droppedChars', 'mtimeMs', 'error']

/**
 * Works through an answer at every depth. The root becomes `<root>`, so `/tmp/q/project/src` turns
 * into `<root>/src`; lists are sorted by name; the fields of OWN_FIELDS are dropped. trimEnd is
 * why the tables expect `quoted needle` without its line break.
 */
function comparable(value: unknown, root: string): unknown {
  if (typeof value === 'string') return value.replaceAll(root, '<root>').trimEnd()
  if (Array.isArray(value)) return value.map((item) => comparable(item, root)).sort(byName)
  if (typeof value !== 'object' || value === null) return value
  const fields = Object.entries(value).filter(([name]) => !OWN_FIELDS.includes(name))
  // Of a diff only the numbers of added and removed lines are compared, not its text.
  const { diff, ...rest } = Object.fromEntries(fields.map(([name, field]) => [name, comparable(field, root)]))
  return diff
    ? { ...rest, added: (diff as { added: number }).added, removed: (diff as { removed: number }).removed }
    : rest
}
/** The order of a directory is the file system's. */
const byName = (a: unknown, b: unknown) => {
  // Rows without a name, such as matches or plain strings, all count as equal. As sort is stable
  // they keep their order, so for them the order still has to agree.
  const nameOf = (row: unknown) => (row as { name?: string } | null)?.name ?? ''
  return nameOf(a) < nameOf(b) ? -1 : nameOf(a) > nameOf(b) ? 1 : 0
}

testSsh('a session on an SSH host reads, writes, searches and runs as one on this machine', async () => {
  await using server = await startSshServer()
  const { gateway, here, there } = await startGateway(server)
  // A failure becomes a value too, so that one on either side is compared with the other side
  // instead of ending the test.
  const call = (sessionId: string, root: string, method: string, params: object) =>
    invokeByName(gateway, method, { ...params, sessionId }).then(
      (answer) => ({ answer: comparable(answer, root) }),
      (error) => ({ failed: true, code: error.code }),
    )
  const both = (method: string, params: object) =>
    Promise.all([call('here', here, method, params), call('there', there, method, params)])

  // The rows run in order and build on each other. file.txt is written twice, so the second time
  // one line goes and one comes; `cat crlf.txt` shows the edit made before it. The offset of 1
  // falls inside a letter of three bytes. `need.e` matches only with regex set. `Marks [9b]` has
  // to be found as a literal name, although as a pattern `[9b]` stands for a single character.
  for (const [method, params, expected] of [
    ['fs.read_file', { filePath: 'README.md' }, { size: 34, truncated: false }],
    ['fs.read_file', { filePath: '中文/说明.md', offset: 1, maxBytes: 10 }, { offset: 1, truncated: true }],
    ['fs.read_file', { filePath: 'bytes.bin', encoding: 'base64' }, { encoding: 'base64' }],
    ['fs.read_file', { filePath: 'big.txt', maxBytes: 300_000 }, { truncated: false }],
    ['fs.read_file', { filePath: "it's $HOME/a b.txt" }, { data: 'quoted needle' }],
    ['fs.list_dir', { dirPath: '.' }, { length: 9 }],
    ['fs.stat', { filePath: 'src' }, { isDirectory: true }],
    ['fs.write_file', { filePath: 'new/folder/file.txt', data: 'a\nb\n' }, { ok: true }],
    ['fs.write_file', { filePath: 'new/folder/file.txt', data: 'a\nc\n' }, { ok: true, added: 1, removed: 1 }],
    ['fs.write_file', { filePath: 'bytes.bin', data: 'AAEC/w==', encoding: 'base64' }, { ok: true }],
    ['fs.edit_file', { filePath: 'crlf.txt', oldString: 'two', newString: 'TWO' }, { ok: true, replacements: 1 }],
    ['fs.edit_file', { filePath: 'missing', oldString: 'a', newString: 'b' }, { errorCode: 'FILE_NOT_FOUND' }],
    ['fs.mkdir', { dirPath: 'made/deep' }, { ok: true }],
    ['fs.grep', { pattern: 'needle' }, { matches: { length: 6 } }],
    ['fs.grep', { pattern: 'need.e', regex: true, path: 'src', context: 1 }, { matches: { length: 2 } }],
    ['fs.grep', { pattern: 'need.e' }, { matches: [] }],
    ['fs.grep', { pattern: 'needle', glob: 'src' }, { matches: { length: 2 } }],
    ['fs.grep', { pattern: 'NEEDLE', caseInsensitive: true, glob: '*.md', count: true }, { count: 3 }],
    ['fs.glob', { pattern: '**/*.md' }, { files: ['README.md', '中文/说明.md'] }],
    ['fs.glob', { pattern: '中文/' }, { files: ['中文/说明.md'] }],
    ['fs.write_file', { filePath: 'Marks [9b]/Test [1].txt', data: 'needle' }, { ok: true }],
    ['fs.glob', { pattern: 'Marks [9b]/Test [1].txt' }, { files: ['Marks [9b]/Test [1].txt'] }],
    ['fs.glob', { pattern: 'Marks [9b]' }, { files: ['Marks [9b]/Test [1].txt'] }],
    ['fs.grep', { pattern: 'needle', glob: 'Marks [9b]/Test [1].txt' }, { matches: { length: 1 } }],
    ['host.exec', { command: 'pwd; echo "it\'s" >&2; exit 3', cwd: 'src' }, { code: 3, stdout: '<root>/src' }],
    ['host.exec', { command: 'cat crlf.txt', waitMs: 5000 }, { code: 0, stdout: 'one\r\nTWO\r\nthree' }],
  ] as [string, object, object][]) {
    const [local, remote] = await both(method, params)
    const label = `${method} ${JSON.stringify(params).slice(0, 80)}`
    // Equality alone would also accept two answers that are wrong in the same way, so the expected
    // part is checked as well.
    expect(remote, label).toEqual(local)
    expect(remote, label).toMatchObject({ answer: expected })
  }
  // For the remote session `~` is the home on the host, not that of the gateway.
  const atHome = await gateway.invokeRpc('fs.write_file', { filePath: '~/a.txt', data: 'x', sessionId: 'there' })
  expect(atHome.path).toBe(join(server.home, 'a.txt'))
  const elsewhere = (sessionId: string, pattern: string) => gateway.invokeRpc('fs.glob', { pattern, sessionId })
  expect(await elsewhere('there', '~/*.txt')).toMatchObject({ ok: false, errorCode: 'GLOB_OUTSIDE_WORKSPACE' })
  writeFiles(dirname(here), { 'beside/b.txt': 'needle' })
  for (const pattern of ['../beside/*.txt', join(dirname(here), 'beside/*')])
    expect(await elsewhere('here', pattern)).toMatchObject({ files: [join(dirname(here), 'beside/b.txt')] })
  expect(await elsewhere('here', '/src/*.ts')).toMatchObject({ files: ['src/main.ts'] })
  const grepped = await both('fs.grep', { pattern: 'needle', glob: '../beside/*.txt' })
  expect(grepped).toMatchObject([
    { answer: { matches: [{ path: join(dirname(here), 'beside/b.txt') }] } },
    { answer: { errorCode: 'GLOB_OUTSIDE_WORKSPACE' } },
  ])
  // Equal answers don't prove equal files, so the two trees are compared as well. diff exits with
  // 1 on a difference, which execFileSync turns into an exception.
  execFileSync('diff', ['-r', here, there]) // fails on the first difference
  // Each command on the host left an output, an error and a status file, named alike but for the
  // ending. rmSync throws if one of them is missing.
  const jobs = { sessionId: 'there', includeFinished: true }
  const { processes } = (await gateway.invokeRpc('host.proc_list', jobs)) as { processes: ProcessHandle[] }
  for (const { logPath } of processes)
    for (const ending of ['.out.log', '.err.log', '.status']) rmSync(logPath!.replace('.out.log', ending))

  for (const [method, params, code] of [
    ['fs.read_file', { filePath: 'missing' }, 'FILE_NOT_FOUND'],
    ['fs.read_file', { filePath: '/etc/passwd' }, 'PATH_NOT_ALLOWED'],
    ['fs.read_file', { filePath: '' }, 'INVALID_PATH'],
    ['fs.read_file', { filePath: 'src' }, 'EISDIR'],
    ['fs.list_dir', { dirPath: 'README.md' }, 'FS_LIST_FAILED'],
    ['fs.write_file', { filePath: 'src', data: 'x' }, 'UNDO_SNAPSHOT_UNAVAILABLE'],
  ] as [string, object, string][])
    expect(await both(method, params), `${method} ${JSON.stringify(params)}`).toEqual([
      { failed: true, code },
      { failed: true, code },
    ])
})

testSsh('a command on a host is refused for what it writes there, not for a text that looks like a path', async () => {
  await using server = await startSshServer()
  const { gateway } = await startGateway(server)
  const exec = (command: string) => gateway.invokeRpc('host.exec', { command, sessionId: 'there' })
  // Both commands run an empty script and do nothing, but a script might write to its argument.
  // `/no-such-api` doesn't exist, so that argument passes as mere text; `/etc` does, so a path
  // below it is refused.
  expect(await exec(`sh /dev/null /no-such-api/users`)).toMatchObject({ code: 0 })
  await expect(exec('sh /dev/null /etc/users')).rejects.toMatchObject({ code: 'SANDBOX_NO_CHANNEL' })
})

testSsh('a host that goes away fails the calls of its sessions only, until it is back', async () => {
  await using server = await startSshServer()
  const { gateway, pool, target } = await startGateway(server)
  const read = (sessionId: string) => gateway.invokeRpc('fs.read_file', { filePath: 'README.md', sessionId })
  const running = gateway.invokeRpc('host.exec', { command: 'echo begun; sleep 60', sessionId: 'there' })
  // The server must have begun the command before it is halted; otherwise the call could fail as
  // one that never started.
  await expect.poll(() => server.log()).toMatch(/Starting session: command/)
  await server.halt()
  await expect(running).rejects.toMatchObject({ code: 'SSH_EXEC_UNKNOWN_STATUS', stdout: expect.any(String) })
  // The pool learns of the loss a little later. Without this wait the calls below could still meet
  // the dying connection.
  await expect.poll(() => pool.isConnected(target)).toBe(false)
  // Reading, writing, searching and running must all fail by name rather than fall back to a
  // folder on this machine.
  for (const [method, params] of [
    ['fs.read_file', { filePath: 'README.md' }],
    ['fs.write_file', { filePath: 'README.md', data: '' }],
    ['fs.grep', { pattern: 'needle' }],
    ['host.exec', { command: 'true' }],
  ] as const)
    await expect(invokeByName(gateway, method, { ...params, sessionId: 'there' })).rejects.toMatchObject({
      code: 'SSH_NOT_CONNECTED',
    })
  await read('here')

  await server.restart()
  await pool.connect(target, server.login)
  // The size is still 34, so the empty text that was sent while the host was away has not been
  // written later.
  expect(await read('there')).toMatchObject({ remote: true, size: 34 })
})
