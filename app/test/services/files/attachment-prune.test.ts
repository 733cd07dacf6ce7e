/*
 * Checks that a folder of attachments is brought back under its size limit by re-encoding images,
 * oldest first, without losing one. One test runs the real codec on real pictures. The others pass
 * in a decoder that halves the bytes or gives up, so that totals and counts can be worked out by
 * hand. The limits leave 1 MB in all and spare files up to 20 KB. The last test repeats the work
 * over SFTP with renames that fail.
 */
import { mkdirSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test, vi } from 'vitest'
import {
  MAX_FILES_PER_PASS,
  pruneAttachmentImages,
  resolveRetentionLimits,
  scheduleAttachmentPrune,
} from '../../../src/services/files/attachment-prune.ts'
import type { DecodedImage } from '../../../src/services/files/image-codec.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { folderHost } from '../../fixtures/ssh/folder-host.ts'

const MB = 1024 * 1024
const limits = { attachmentRetentionMaxMb: 1, attachmentDownsampleMaxPx: 100, attachmentDownsampleMinKb: 20 }

/** Halves every image, so that tests of the bookkeeping need no real pictures. */
const halving = async (bytes: Uint8Array): Promise<DecodedImage> => ({
  width: 10,
  height: 10,
  // Half the bytes come back whatever is asked for, so each image saves exactly half its size.
  encode: async () => bytes.subarray(0, bytes.length / 2),
})

function library(files: Record<string, number>) {
  const dir = tempDir()
  Object.entries(files).forEach(([name, size], i) => {
    writeFileSync(join(dir, name), Buffer.alloc(size, 1))
    // The modification time rises with the position, so the record lists its files from oldest to
    // newest.
    utimesSync(join(dir, name), i, i + 1000)
  })
  return { dir, target: { kind: 'local', dir } as const, size: (name: string) => statSync(join(dir, name)).size }
}

test('shrinks real pictures in place, upright and in their format', async () => {
  const { dir, target } = library({})
  const noise = (width: number, height: number) =>
    sharp({
      create: { width, height, channels: 3, background: 'red', noise: { type: 'gaussian', mean: 128, sigma: 60 } },
    })
  await noise(800, 600).png().toFile(join(dir, 'a.png'))
  // The strip covers the upper 300 of 600 stored rows. Orientation 6 means a quarter turn
  // clockwise for display, which moves it to the right half.
  const black = {
    input: { create: { width: 800, height: 300, channels: 3, background: 'black' } },
    gravity: 'north',
  } as const
  const lying = noise(800, 600).composite([black]).withMetadata({ orientation: 6 }) // its top belongs on the right
  await lying.jpeg({ quality: 100 }).toFile(join(dir, 'b.JPG'))
  // This file alone is exactly 1 MB, so whatever the other two still weigh keeps the total above
  // the limit. The pass therefore reaches it, cannot decode it and must leave it as it is.
  writeFileSync(join(dir, 'c.png'), Buffer.alloc(MB, 'no picture'))

  const report = await pruneAttachmentImages({ target, limits })
  expect(report).toMatchObject({ checked: 3, downsized: 2 })
  expect(readdirSync(dir).sort()).toEqual(['a.png', 'b.JPG', 'c.png'])
  expect(await sharp(join(dir, 'a.png')).metadata()).toMatchObject({ format: 'png', width: 100, height: 75 })
  // Shown upright the picture is 600 by 800, so a longest edge of 100 gives 75 by 100.
  expect(await sharp(join(dir, 'b.JPG')).metadata()).toMatchObject({ format: 'jpeg', width: 75, height: 100 })
  // The black half begins at about x = 37.5. Starting at 45 keeps clear of the blurred border, and
  // the mean below 5 leaves room for JPEG noise.
  const right = await sharp(join(dir, 'b.JPG')).extract({ left: 45, top: 0, width: 30, height: 100 }).toBuffer()
  expect((await sharp(right).stats()).channels[0]!.mean).toBeLessThan(5)
  expect(readFileSync(join(dir, 'c.png'), 'latin1')).toContain('no picture')
})

test('takes the oldest first and stops at the limit', async () => {
  const { target, size } = library({
    'old.gif': MB / 2,
    'small.png': 20 * 1024,
    'b.png': MB / 4,
    'c.png': MB / 4,
    'd.png': MB / 4,
  })
  // That is 0.25 MB and 20 KB too much. Each halved PNG frees 0.125 MB: after two of them the
  // total is still 20 KB over, so the third is needed as well.
  const before = 1.25 * MB + 20 * 1024
  expect(await pruneAttachmentImages({ target, limits, decodeImage: halving })).toEqual({
    totalBytes: before - 0.375 * MB,
    downsized: 3,
    freedBytes: 0.375 * MB,
    checked: 3,
  })
  // The GIF is the oldest and largest but is not touched, and `small.png`, at exactly the minimum
  // size, is not even checked.
  expect([size('old.gif'), size('small.png'), size('b.png')]).toEqual([MB / 2, 20 * 1024, MB / 8])

  // A total equal to the limit is not over it.
  const exact = library({ 'a.png': MB })
  expect(await pruneAttachmentImages({ ...exact, limits })).toMatchObject({ totalBytes: MB, checked: 0 })
  const off = { attachmentRetentionMaxMb: 0 }
  expect(await pruneAttachmentImages({ ...exact, limits: off })).toMatchObject({ skipped: 'disabled' })
  expect(await pruneAttachmentImages({ target: null })).toMatchObject({ skipped: 'no-workspace' })
  // A negative number and a missing one fall back to the defaults, while a numeric string is
  // accepted and rounded down.
  expect(resolveRetentionLimits({ attachmentRetentionMaxMb: -1, attachmentDownsampleMaxPx: '99.9' })).toEqual({
    maxTotalBytes: 500 * MB,
    maxPx: 99,
    minBytes: 200 * 1024,
  })
})

test('starts one pass for a burst of writes', async () => {
  const files = Object.fromEntries(Array.from({ length: 40 }, (_, i) => [`${i}.png`, MB / 4]))
  const { target } = library(files)
  let decoded = 0
  // As nothing can be decoded, nothing is saved, and the library of 10 MB stays over its limit.
  // Only the cap on files can end a pass.
  const decodeImage = async () => {
    decoded++
    return null
  }
  const start = () => scheduleAttachmentPrune(target, limits, { decodeImage })
  const pass = start()
  // While a pass runs, a further call gets the same promise.
  expect(start()).toBe(pass)
  await pass
  // This call comes too soon after the finished pass to decode anything more.
  await start()
  expect(decoded).toBe(MAX_FILES_PER_PASS)
  // Only the clock is faked, so file access and promises go on as usual.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 })
  await start()
  expect(decoded, 'the rest, and none again on which nothing can be saved').toBe(40)
})

test('on an SSH host no image is lost, whatever renaming does', async () => {
  const dir = '/lib'
  for (const [name, refusals] of [
    ['plain', 0],
    ['refuses existing files', 1],
    ['refuses always', 2],
  ] as const) {
    const root = tempDir()
    mkdirSync(join(root, dir))
    writeFileSync(join(root, dir, 'a.png'), Buffer.alloc(2 * MB))
    const ssh = folderHost(root)
    const { sftpRename } = ssh
    let refused = 0
    // The first `refusals` calls fail and later ones reach the real rename, which was taken out of
    // `ssh` before it is replaced here.
    ssh.sftpRename = async (from, to) => {
      if (refused++ < refusals) throw new Error('refused')
      await sftpRename(from, to)
    }
    const report = await pruneAttachmentImages({ target: { kind: 'ssh', dir, ssh }, limits, decodeImage: halving })
    expect(report, name).toMatchObject({ downsized: 1, totalBytes: MB })
    // However many renames were refused, the image stands under its own name and no temporary or
    // backup file is left beside it.
    expect(readdirSync(join(root, dir)), name).toEqual(['a.png'])
    expect(statSync(join(root, dir, 'a.png')).size, name).toBe(MB)
  }
})
