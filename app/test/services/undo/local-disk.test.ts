import { appendFileSync, mkdirSync, readdirSync, readFileSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createLocalDisk } from '../../../src/services/undo/local-disk.ts'
import { smallDisk, testWithMounts } from '../../fixtures/files/small-disk.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test('a copy ends with its file, also if that was longer a moment ago, and does not follow one that grows', async () => {
  const [folder, shrinking, growing] = [tempDir(), '/sys/class/net/lo/mtu', '/proc/version'] // 4096 bytes and none, until read
  await createLocalDisk('/').copyInto(folder, [shrinking, growing])
  expect(readFileSync(join(folder, shrinking))).toEqual(readFileSync(shrinking))
  expect(statSync(join(folder, growing)).size).toBeLessThan(2)
})

testWithMounts('what is set aside on another disk gets there whole, or stays and takes no room', async () => {
  const [root, { folder }] = [tempDir(), smallDisk()]
  const disk = createLocalDisk(root)
  mkdirSync(join(root, 'large folder'))
  for (const name of ['large', 'large folder/1', 'large folder/2', 'written meanwhile', 'small'])
    writeFileSync(join(root, name), name)
  truncateSync(join(root, 'large'), 100e6)
  truncateSync(join(root, 'large folder/2'), 100e6)

  const found = await disk.look(['written meanwhile', 'large', 'large folder', 'small'])
  const moving = disk.swap([...found].map(([path, found]) => ({ path, found, keptIn: folder })))
  appendFileSync(join(root, 'written meanwhile'), ', to its end')
  const { changed, errors } = await moving
  await expect(disk.writeInto(folder, 'large text', Buffer.alloc(100e6))).rejects.toThrow('ENOSPC')

  expect(errors.map(({ path }) => path)).toEqual(['large', 'large folder'])
  expect(changed).toEqual(['written meanwhile'])
  expect(readdirSync(folder)).toEqual(['small'])
  expect(readdirSync(root, { recursive: true }).sort()).toEqual([
    ...['large', 'large folder', 'large folder/1', 'large folder/2', 'written meanwhile'],
  ])
})
