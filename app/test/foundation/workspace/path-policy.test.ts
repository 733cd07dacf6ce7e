/*
 * Checks path rules in two ways: as plain text, where a path is folded and compared with a list of
 * roots, and on disk, where symbolic links are followed. The textual cases touch no files. The
 * last test builds a small tree of links in a temporary folder and compares what the resolver
 * finds with the place the links lead to.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  assertAllowedPath,
  isPathMissingError,
  remoteAllowedRoots,
  resolveRealPath,
} from '../../../src/foundation/workspace/path-policy.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test('a path lies in a root or is refused', () => {
  // A name such as "..x" merely begins with two dots and is no step upwards, so it has to stay
  // inside the root.
  for (const p of ['/work/app', '/work/app/a/../b', '/work/app/..x'])
    expect(assertAllowedPath(p, ['/x', '/work/app/'])).toMatch(/^\/work\/app/)
  expect(assertAllowedPath('/any/where', ['/'])).toBe('/any/where')
  // The first path shares the text of the root but not its folder; the second leaves the root once
  // ".." is folded.
  for (const p of ['/work/app2/x', '/work/app/../other'])
    expect(() => assertAllowedPath(p, ['/work/app'])).toThrow(expect.objectContaining({ code: 'PATH_NOT_ALLOWED' }))
})

// A blank home adds no root, an empty workspace root becomes "/", and a value that occurs twice,
// as "/tmp" does here, is listed once.
test.each([
  ['/home/u/proj/', '/home/u', ['/home/u/proj', '/home/u', '/tmp']],
  ['/srv/app', '', ['/srv/app', '/tmp']],
  ['/tmp', '/tmp', ['/tmp']],
  ['', '/home/u', ['/', '/home/u', '/tmp']],
  [' C:// ', 'D:\\me\\', ['C:\\', 'D:\\me', '/tmp']],
])('remote roots of %j with home %j', (root, home, roots) => {
  expect(remoteAllowedRoots(root, home)).toEqual(roots)
})

test.each([
  [{ status: 2 }, true],
  [{ code: '11' }, true],
  [{ code: 'FS_NOT_FOUND' }, true],
  [new Error('sftp: No such file'), true],
  ['ENOENT', false],
  [{ code: 'EACCES', message: 'denied' }, false],
  [null, false],
])('missing path: %j', (error, expected) => {
  expect(isPathMissingError(error)).toBe(expected)
})

test('the real path of a file that may not exist yet follows every link on the way, dangling ones too', async () => {
  const dir = tempDir()
  mkdirSync(join(dir, 'out/deep'), { recursive: true })
  mkdirSync(join(dir, 'ws/own'), { recursive: true })
  writeFileSync(join(dir, 'out/file'), '')
  symlinkSync(join(dir, 'out/deep'), join(dir, 'ws/folder'))
  symlinkSync('../out/file', join(dir, 'ws/file'))
  // The link "folder" has to be followed before ".." applies: it leads to out/deep, whose parent
  // is out, hence out/new. Folding the text first would give ws/new.
  symlinkSync('folder/../new', join(dir, 'ws/dangling'))
  symlinkSync('dangling/x', join(dir, 'ws/chain'))
  // This link names itself, so the resolver has to give up with ELOOP instead of following it
  // without end.
  symlinkSync('loop', join(dir, 'ws/loop'))
  for (const [path, real] of [
    ['ws/own/a/b', 'ws/own/a/b'],
    ['ws/folder/a/b', 'out/deep/a/b'],
    ['ws/file', 'out/file'],
    ['ws/file/below', 'out/file/below'],
    ['ws/dangling', 'out/new'],
    ['ws/dangling/y', 'out/new/y'],
    ['ws/chain', 'out/new/x'],
  ] as const)
    expect(await resolveRealPath(join(dir, path)), path).toBe(join(dir, real))
  await expect(resolveRealPath(join(dir, 'ws/loop/x'))).rejects.toMatchObject({ code: 'ELOOP' })
})
