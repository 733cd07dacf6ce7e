/*
 * Checks which files a scan of a folder reports, in what order, and where it stops. The first test
 * goes through the local IO on a real folder whose files have fixed times. The second hands the
 * scan a made-up IO, so that one listing can hold more entries than the scan is ready to look at.
 */
import { symlinkSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  type ArtifactScanIo,
  createLocalScanIo,
  scanRecentArtifactFiles,
} from '../../../src/services/files/artifact-scan.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'

test('a local scan lists the files of the time window, newest first', async () => {
  const base = tempDir()
  // Three of these eight must not be listed: the `~$` file, the file in a `~$` folder and the one
  // in `out`.
  const files = ['old.txt', 'report.docx', '~$report.docx', 'out/x', 'sub/release', 'sub/~$x/y', 'a/b/c/d/deep', 'e/f']
  for (const [age, name] of files.entries()) {
    writeFiles(base, { [name]: name })
    // Times are in seconds, one apart, so a later place in the list means a newer file.
    utimesSync(join(base, name), 1000 + age, 1000 + age)
  }
  // The link would be a sixth hit if the scan took links for files.
  symlinkSync(join(base, 'old.txt'), join(base, 'link'))
  const scan = async (options: object) => {
    const { files, total } = await scanRecentArtifactFiles(createLocalScanIo(), { base, ...options })
    return [total, ...files.map((file) => file.relativePath)]
  }
  expect(await scan({})).toEqual([5, 'e/f', 'a/b/c/d/deep', 'sub/release', 'report.docx', 'old.txt'])
  // Depth 0 stays in the base itself. The total still counts both files there, while the limit of
  // 1.7 is cut to one.
  expect(await scan({ maxDepth: 0, limit: 1.7 })).toEqual([2, 'report.docx'])
  // `sub/release` was changed at exactly 1,004,000 ms, so the start of the window is included.
  // `deep` is newer but lies four folders down.
  expect(await scan({ sinceMs: 1_004_000, maxDepth: 3 })).toEqual([2, 'e/f', 'sub/release'])
  expect(await scan({ sinceMs: Date.now() })).toEqual([0])
  // A missing base gives an empty result and not an error.
  expect(await scan({ base: join(base, 'nothing') })).toEqual([0])
})

test('limits hold, and a scan of too many files says that it stopped', async () => {
  const io: ArtifactScanIo = {
    // Only odd entries have the time 1 and pass `sinceMs: 1`, which makes 10,000 hits.
    readdir: async () => Array.from({ length: 20_001 }, (_, n) => ({ name: `f${n}`, mtimeMs: n % 2, size: 1 })),
    join: (dir, name) => `${dir}/${name}`,
    relative: (from, full) => full.slice(from.length + 1),
  }
  const scan = (limit: number) => scanRecentArtifactFiles(io, { base: '/b', limit, sinceMs: 1 })
  // The list is cut to 500 although 1000 were asked for, and the total is not cut with it.
  expect(await scan(1000)).toMatchObject({ total: 10_000, truncated: true, files: { length: 500 } })
  expect((await scan(-1)).files[0]).toEqual({ path: '/b/f1', relativePath: 'f1', size: 1, mtimeMs: 1 })
  // Zero counts as no limit given and yields 200, whereas -1 above still yields a file.
  expect((await scan(0)).files).toHaveLength(200)
  expect(await scanRecentArtifactFiles(io, { base: ' ' })).toEqual({ base: '', files: [], total: 0, truncated: false })
})
