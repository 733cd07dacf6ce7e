/*
 * Checks how files are copied into the attachment library, on this machine or on an SSH host, and
 * how delivered files are pinned there. Staging makes a fresh copy on each call. Pinning with a
 * session id remembers the copy it made for a source, so the tests change, delete and age sources
 * to see when that copy is used again. A folder on this machine stands in for the host, so remote
 * paths are read back below its root.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import {
  pinDeliverableFiles,
  resolveAttachmentsDir,
  stageAttachment,
  stageAttachmentFiles,
} from '../../../src/services/files/attachments.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { folderHost } from '../../fixtures/ssh/folder-host.ts'

const target = { kind: 'ssh', host: 'h', port: 22, username: 'u', remotePath: '/srv' } as const
const REMOTE_LIBRARY = '/home/u/.zolvar/attachments'

function localScope() {
  const userDataPath = tempDir()
  return { userDataPath, library: join(userDataPath, 'gateway-readable', 'attachments') }
}

function write(name: string, text: string) {
  const path = join(tempDir(), name)
  writeFileSync(path, text)
  return path
}

test('stages files and bytes on this machine', async () => {
  const { library, ...scope } = localScope()
  const source = write('截图 (1).png', 'image')
  // The same source given twice must yield two copies, each under its own name.
  const [one, other] = await stageAttachmentFiles(scope, [source, source])
  expect(one).toMatchObject({ originalName: '截图 (1).png', workspaceRelative: '', size: 5, absolutePath: one!.path })
  // The name starts with 13 digits and six random-looking characters. The space becomes an
  // underscore, while Chinese characters and brackets stay.
  expect(one!.path).toMatch(/^\/.*\/attachments\/\d{13}-[0-9a-z]{6}-截图_\(1\)\.png$/)
  expect(dirname(one!.path)).toBe(library)
  expect(other!.path).not.toBe(one!.path)
  expect(readFileSync(one!.path, 'utf8')).toBe('image')

  const longName = `${'n'.repeat(130)}.txt`
  const pasted = await stageAttachment({
    ...scope,
    buffer: Buffer.from('x'),
    originalName: longName,
    mime: 'text/plain',
  })
  expect(pasted).toMatchObject({ originalName: longName, mime: 'text/plain' })
  // Of the 134 characters the first 120 are kept, so the extension is cut off too. `originalName`
  // still has all of them.
  expect(pasted.path).toMatch(/-n{120}$/)

  await expect(stageAttachmentFiles(scope, ['/no/such'])).rejects.toMatchObject({
    code: 'FILE_NOT_FOUND',
    message: '找不到要收进附件库的文件：/no/such',
  })
  await expect(stageAttachmentFiles(scope, [write('empty', '')])).rejects.toThrow('无效的附件数据')
})

test('a copy that finds no room leaves no piece behind', () => {
  const { library, userDataPath } = localScope()
  // The copy runs in a process of its own, because the file size limit would otherwise hold for
  // the test runner too.
  const stage = `import { stageAttachment } from '${new URL('../../../src/services/files/attachments.ts', import.meta.url)}'
    const file = { buffer: Buffer.alloc(100_000), originalName: 'film.mp4' }
    console.log(await stageAttachment({ userDataPath: '${userDataPath}', ...file }).catch(({ code }) => code))`
  // The argument after the script becomes `$0`, and the rest becomes `"$@"`, the command that is
  // run under the limit. Eight blocks are far less than the 100,000 bytes to be written.
  const limited = ['-c', 'ulimit -f 8; exec "$@"', 'sh', process.execPath, '--input-type=module', '-e', stage]
  expect(spawnSync('sh', limited, { encoding: 'utf8' }).stdout).toBe('EFBIG\n')
  expect(readdirSync(library)).toEqual([])
})

test('an SSH session keeps its attachments on the host', async () => {
  const root = tempDir()
  const ssh = folderHost(root)
  const scope = { target, ssh, userDataPath: tempDir() }
  const source = write('a.txt', 'hello')
  // `originalName` is a whole path here, and only its last part is kept.
  const staged = await stageAttachment({ ...scope, srcPath: source, originalName: source })
  expect(staged).toMatchObject({ originalName: 'a.txt', size: 5, remote: true })
  expect(dirname(staged.path)).toBe(REMOTE_LIBRARY)
  expect(readFileSync(join(root, staged.path), 'utf8')).toBe('hello')

  mkdirSync(join(root, 'srv'))
  writeFileSync(join(root, 'srv/out.png'), 'drawn')
  writeFileSync(join(root, 'srv/empty.png'), '')
  // An empty file is reported like one that does not exist. A path already in the library maps to
  // itself and is not copied again.
  const paths = ['/srv/out.png', '/srv/none.png', '/srv/empty.png', staged.path]
  const { map, missing } = await pinDeliverableFiles(scope, paths)
  expect(readFileSync(join(root, map['/srv/out.png']!), 'utf8')).toBe('drawn')
  expect(map[staged.path]).toBe(staged.path)
  expect(missing.map(({ errorCode }) => errorCode)).toEqual(['FILE_NOT_FOUND', 'FILE_NOT_FOUND'])

  const pinned = async () => {
    const { map } = await pinDeliverableFiles(scope, ['/srv/out.png'], { sessionId: 'on a host' })
    return readFileSync(join(root, map['/srv/out.png']!), 'utf8')
  }
  expect(await pinned()).toBe('drawn')
  // The new text is as long as the old one, so the size cannot give the change away. The
  // modification time set below can.
  writeFileSync(join(root, 'srv/out.png'), 'anew!')
  utimesSync(join(root, 'srv/out.png'), 1, 1)
  expect(await pinned()).toBe('anew!')

  // An empty home and `/` are both refused as a place for the library, and so is a session that is
  // not there.
  for (const [session, code] of [
    [folderHost(root, ''), 'REMOTE_HOME_UNKNOWN'],
    [folderHost(root, '/'), 'REMOTE_HOME_UNKNOWN'],
    [null, 'SSH_NOT_CONNECTED'],
  ] as const) {
    expect(resolveAttachmentsDir({ ...scope, ssh: session })).toBeNull()
    const lost = stageAttachment({ ...scope, ssh: session, srcPath: source, originalName: 'a' })
    await expect(lost).rejects.toMatchObject({ code })
  }
  // None of the failures above fell back to storing the file on this machine.
  expect(readdirSync(scope.userDataPath)).toEqual([])
})

test('a pinned source keeps its copy when it is gone, and gets a new one when it changed', async () => {
  const scope = localScope()
  const source = write('chart.png', 'one')
  const pin = async (sessionId?: string) => (await pinDeliverableFiles(scope, [source], { sessionId })).map[source]!
  const first = await pin('s')
  // A copy is used again only within the same session. Another session, or none, gets its own.
  expect(await pin('s')).toBe(first)
  expect(await pin('other')).not.toBe(first)
  expect(await pin()).not.toBe(first)
  writeFileSync(source, 'rewritten')
  const second = await pin('s')
  expect(readFileSync(second, 'utf8')).toBe('rewritten')
  rmSync(source)
  // With the source gone, the last copy is handed out, not the first.
  expect(await pin('s')).toBe(second)

  // One second past six hours the pin has lapsed, and without a source there is nothing left to
  // copy.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 6 * 3_600_000 + 1000 })
  expect(await pin('s')).toBeUndefined()
})

test('what is no file is not waited for', async () => {
  const { library: _, ...scope } = localScope()
  // Opening a pipe for reading would block until somebody writes to it, and `/dev/zero` never
  // ends. Both have to be recognised before they are read.
  const pipe = join(tempDir(), 'film.mp4')
  spawnSync('mkfifo', [pipe])
  const missing = [pipe, '/dev/zero', tempDir()].map((path) => ({ path, errorCode: 'EFTYPE' }))
  const paths = missing.map(({ path }) => path)
  expect(await pinDeliverableFiles(scope, paths, { sessionId: 's' })).toEqual({ ok: true, map: {}, missing })
})

test('pins a limited number of files, each once', async () => {
  const scope = localScope()
  const sources = Array.from({ length: 10 }, (_, i) => write(`${i}.png`, `${i}`))
  // The repeated path and the blank one do not use up any of the eight places.
  const { map } = await pinDeliverableFiles(scope, [sources[0]!, ' ', ...sources])
  expect(Object.keys(map)).toEqual(sources.slice(0, 8))

  const many = Array.from({ length: 65 }, (_, i) => write(`${i}.png`, `${i}`))
  const pinEach = async () => {
    const copies: (string | undefined)[] = []
    // One call per file gets round the limit of eight, and going in turn settles which pin is the
    // oldest.
    for (const source of many)
      copies.push((await pinDeliverableFiles(scope, [source], { sessionId: 'many' })).map[source])
    return copies
  }
  const before = await pinEach()
  for (const source of many) rmSync(source)
  // Pinning the 65th file pushed out the first, so 64 are remembered. With the sources deleted,
  // only remembered copies can still be returned.
  expect(await pinEach()).toEqual([undefined, ...before.slice(1)])
})
