/*
 * Exercises the life of a deployment pack: its archive is built and read back by the system's tar,
 * the folder is checked for required files, and the text a host answers with is parsed. Folders
 * are real temporary ones, so the hashes and the archive bytes come from the disk. Building and
 * hashing are asynchronous and must be awaited before the folder is changed again.
 */
import { execFileSync } from 'node:child_process'
import { hash } from 'node:crypto'
import { existsSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { describeRemoteGatewayPack } from '../../../src/services/remote/pack/local-pack.ts'
import { buildPackTarGz } from '../../../src/services/remote/pack/pack-archive.ts'
import { evaluateRemotePackPreflight, parseRemotePackMarker } from '../../../src/services/remote/pack/pack-checks.ts'
import { assertRemotePackReady, computePackContentHash } from '../../../src/services/remote/pack/pack-layout.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'

function folderWith(files: Record<string, string>) {
  const dir = tempDir()
  writeFiles(dir, files)
  return dir
}

test('tar reads the archive, and the same content gives the same bytes', async () => {
  // The 512 bytes fill one tar block exactly, the empty file needs none, and a name of 99
  // characters is the longest that is accepted.
  const pack = folderWith({ 'bin/node': 'x'.repeat(512), empty: '', 'a/文.ts': 'text', ['n'.repeat(99)]: '1' })
  const archive = join(tempDir(), 'pack.tar.gz')
  const first = await buildPackTarGz(pack, archive)
  const bytes = readFileSync(archive)
  expect(first).toEqual({ sha256: hash('sha256', bytes), sizeBytes: bytes.length, fileCount: 4 })
  const listing = execFileSync('tar', ['-tvzf', archive], { encoding: 'utf8' })
  // Entries come sorted by path, a/文.ts before bin/node, and only bin/node is executable.
  expect(listing.match(/^\S+/gm)).toEqual(['-rw-r--r--', '-rwxr-xr-x', '-rw-r--r--', '-rw-r--r--'])

  const unpacked = tempDir()
  // The m option gives the unpacked files the present time, so equal hashes prove that times are
  // not hashed.
  execFileSync('tar', ['-xzmf', archive, '-C', unpacked])
  const contentHash = await computePackContentHash(pack)
  expect(await computePackContentHash(unpacked)).toBe(contentHash)
  // A new time alone must change neither the archive nor the hash.
  utimesSync(join(pack, 'empty'), 5, 5)
  expect(await buildPackTarGz(pack, archive)).toEqual(first)
  expect(await computePackContentHash(pack)).toBe(contentHash)
  writeFileSync(join(pack, 'empty'), 'changed')
  expect(await computePackContentHash(pack)).not.toBe(contentHash)
})

test.each([
  [{}, '部署包目录为空'],
  [{ ['n'.repeat(100)]: '' }, '100 > 99'],
  [{ 'a\\..\\b': '' }, '不安全的 tar 条目路径'],
])('an archive that fails leaves no file: %#', async (files, message) => {
  // The archive lies in a folder of its own, so it never becomes an entry of the pack it is built
  // from.
  const archive = join(tempDir(), 'pack.tar.gz')
  await expect(buildPackTarGz(folderWith(files), archive)).rejects.toThrow(message)
  expect(existsSync(archive)).toBe(false)
})

test('an unusable pack is refused on the desktop, by what it lacks', () => {
  const manifest = JSON.stringify({ required: ['bin/node', 'a.ts'] })
  const pack = folderWith({ 'manifest.json': manifest, 'bin/node': '', 'a.ts': '' })
  expect(describeRemoteGatewayPack(pack)).toBe('(Node.js 0MB)')
  // The files are not put back between the steps. That is why the second message lists bin/node as
  // well as a.ts, while with bin/node alone gone the more specific message is given.
  for (const [removed, code, text] of [
    ['bin/node', 'REMOTE_GATEWAY_PACK_MISSING', '内置 Node.js 缺失'],
    ['a.ts', 'REMOTE_GATEWAY_PACK_INCOMPLETE', '缺少 bin/node, a.ts'],
    ['manifest.json', 'REMOTE_GATEWAY_PACK_MISSING', '部署包缺失'],
  ] as const) {
    rmSync(join(pack, removed))
    const failure = expect.objectContaining({ code, message: expect.stringContaining(text) })
    expect(() => assertRemotePackReady(pack)).toThrow(failure)
  }
})

test("only whole lines of a host's answers count", () => {
  // PACK_OK inside a longer line does not count, and names after any MISSING= outweigh a later
  // empty one.
  for (const [output, verdict] of [
    ['MISSING=\r\nPACK_OK\r\n', { ok: true }],
    ['MISSING=\nno PACK_OK', { ok: false, detail: 'exit=0\nMISSING=\nno PACK_OK' }],
    ['MISSING= a b\nMISSING=\nPACK_OK', { ok: false, missing: ['a', 'b'] }],
  ] as const)
    expect(evaluateRemotePackPreflight(output, 0)).toMatchObject(verdict)

  const digits = 'a'.repeat(64)
  expect(parseRemotePackMarker(`VERSION=1.2\r\nCONTENT_HASH=${digits}\r\n`)).toEqual({
    version: '1.2',
    contentHash: digits,
  })
  // 63 digits, capital letters and trailing text each give an empty hash, not an error.
  for (const bad of [digits.slice(1), digits.toUpperCase(), `${digits} x`])
    expect(parseRemotePackMarker(`CONTENT_HASH=${bad}`).contentHash).toBe('')
})
