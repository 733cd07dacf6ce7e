/*
 * Checks reading, writing, folder making and browsing over SFTP against one server and one session
 * shared by the group. The server works on the same disk as the test, so files are prepared and
 * results verified with `node:fs`. The order of the tests matters: the last one in the group
 * disconnects the shared session. The test after the group needs no server.
 */
import { mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { createSshSessionManager, type SshSessionManager } from '../../../src/services/ssh/ssh-session-manager.ts'
import { sftpEntryIsDirectory } from '../../../src/services/ssh/ssh-sftp.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import {
  connectTrusting,
  failureOf,
  type SshServer,
  sshAvailable,
  startSshServer,
} from '../../fixtures/ssh/ssh-server.ts'

describe.skipIf(!sshAvailable)('files on an SSH host', () => {
  let server: SshServer
  let ssh: SshSessionManager

  beforeAll(async () => {
    server = await startSshServer()
    ssh = createSshSessionManager()
    await connectTrusting(ssh.connect, server.login)
  })
  afterAll(async () => {
    await ssh.disconnect()
    await server[Symbol.asyncDispose]()
  })

  test('a read gives exactly its window', async () => {
    const path = join(tempDir(), 'file')
    // The pattern repeats every 251 bytes, which no power of two is a multiple of, so a block
    // taken from a place that is off by such a size shows in its bytes.
    const data = Buffer.from(Array.from({ length: 600_000 }, (_, index) => index % 251))
    await ssh.sftpWriteFile(path, data)
    expect(readFileSync(path).equals(data)).toBe(true)
    // The columns are limit, offset, expected length and expected `truncated`, which is true when
    // the limit was filled. 300,000 bytes from 599,000 on give the last 1000 and false; without a
    // limit a read stops at 524,288.
    for (const [maxBytes, offset, length, truncated] of [
      [4096, 0, 4096, true],
      [600_000, 0, 600_000, true], // whether more follows is not known
      [600_001, 0, 600_000, false],
      [undefined, undefined, 524_288, true],
      [300_000, 599_000, 1000, false],
      [10, 700_000, 0, false],
    ] as const) {
      const { buf, ...rest } = await ssh.sftpReadFile(path, maxBytes, offset)
      expect(buf.equals(data.subarray(offset, (offset ?? 0) + length))).toBe(true)
      // `size` is the end of the window, not the size of the file: the first row gives 4096, the
      // last 700,000.
      expect(rest).toEqual({ truncated, size: (offset ?? 0) + length })
    }
    // Files in /proc report a size of zero, so a read has to go on until the data ends instead of
    // trusting that size.
    expect((await ssh.sftpReadFile('/proc/self/status')).buf.toString()).toContain('VmPeak')
    expect(await failureOf(ssh.sftpReadFile(`${path}-missing`))).toMatchObject({ code: 2 })
  })

  test('folders are made, files renamed and removed, and a file in the way is a failure', async () => {
    const root = tempDir()
    // Both calls want to make `a` and `a/b` at the same time; the one that comes too late has to
    // accept the folder it finds.
    await Promise.all([ssh.sftpMkdirp(`${root}/a/b/c`), ssh.sftpMkdirp(`${root}/a/b/d`)])
    await ssh.sftpMkdirp(`${root}/a/b/c`)
    for (const path of ['a/b/d', 'a/b/new']) await ssh.sftpMkdirp(`${root}/${path}`, { isPrivate: true })
    // A result of zero means no access for group and others. `d` existed already and is tightened,
    // `new` is made that way, and their parent `b` keeps its mode.
    expect(['b', 'b/d', 'b/new'].map((path) => (statSync(join(root, 'a', path)).mode & 0o077) === 0)).toEqual([
      false,
      true,
      true,
    ])
    await ssh.sftpWriteFile(`${root}/a/b/c/one`, new Uint8Array())
    await ssh.sftpRename(`${root}/a/b/c/one`, `${root}/a/two`)
    expect(await ssh.sftpStat(`${root}/a/two`)).toMatchObject({ size: 0 })
    // The file is once the last part of the path and once a parent of it; neither may pass for a
    // folder.
    for (const path of ['a/two', 'a/two/deeper'])
      expect(await failureOf(ssh.sftpMkdirp(`${root}/${path}`))).toBeInstanceOf(Error)
    await ssh.sftpUnlink(`${root}/a/two`)
    expect((await ssh.sftpReaddir(`${root}/a`)).map(({ filename }) => filename)).toEqual(['b'])
  })

  test('browsing lists folders first, as a person sorts', async () => {
    const root = tempDir()
    for (const name of ['src', 'Docs']) mkdirSync(join(root, name))
    for (const name of ['b', 'A', 'a', 'C']) writeFileSync(join(root, name), 'xyz')
    symlinkSync('src', join(root, 'link'))
    const { path, entries } = await ssh.browse(`${root}/src/..//`)
    expect(path).toBe(root)
    // `link` leads to a folder but is sorted among the files; as a folder it would stand between
    // `Docs` and `src`.
    expect(entries.map(({ name }) => name)).toEqual(['Docs', 'src', 'a', 'A', 'b', 'C', 'link'])
    expect(entries[2]).toEqual({ name: 'a', isDirectory: false, size: 3, mtimeMs: expect.any(Number) })
    expect((await ssh.browse('')).path).toBe('/')
    expect(await failureOf(ssh.browse(`${root}/none`))).toMatchObject({
      message: `远程目录不存在：${root}/none`,
      code: 2,
    })
  })

  test('the home directory is known soon after connecting, and forgotten afterwards', async () => {
    expect(await ssh.primeHomeDir()).toBe(server.home)
    expect(ssh.getHomeDir()).toBe(server.home)
    await ssh.disconnect()
    expect(ssh.getHomeDir()).toBe('')
    // Without a connection this gives an empty string, while `browse` fails.
    expect(await ssh.primeHomeDir()).toBe('')
    expect(await failureOf(ssh.browse('/'))).toMatchObject({ code: 'SSH_NOT_CONNECTED' })
  })
})

test('a server without modes shows folders in its long listing', () => {
  // Mode 0 carries no file type, so the leading "d" of `longname` decides. With the mode of a
  // regular file the same `longname` is overruled.
  const entry = { filename: 'x', longname: 'drwxr-xr-x 2 root', attrs: { mode: 0, size: 0, mtime: 0 } }
  expect(sftpEntryIsDirectory(entry)).toBe(true)
  expect(sftpEntryIsDirectory({ ...entry, attrs: { ...entry.attrs, mode: 0o100644 } })).toBe(false)
})
