/*
 * Checks that the local disk copies files and sets them aside without leaving halves behind. Files
 * whose reported size is wrong test where a copy ends; a small second disk tests what happens when
 * room runs out or a file changes during the move. As on a host, `look` comes first, and `swap`
 * gets what it found.
 */
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { createLocalDisk } from '../../../src/services/undo/local-disk.ts'
import { smallDisk, testWithMounts } from '../../fixtures/files/small-disk.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test('a copy ends with its file, also if that was longer a moment ago, and does not follow one that grows', async () => {
  const [folder, shrinking, growing] = [tempDir(), '/sys/class/net/lo/mtu', '/proc/version'] // 4096 bytes and none, until read
  await createLocalDisk('/').copyInto(folder, [shrinking, growing])
  expect(readFileSync(join(folder, shrinking))).toEqual(readFileSync(shrinking))
  // The file reports no size but yields text when read; the copy goes by the size, so hardly
  // anything arrives.
  expect(statSync(join(folder, growing)).size).toBeLessThan(2)
})

testWithMounts('what is set aside on another disk gets there whole, or stays and takes no room', async () => {
  const [root, { folder }] = [tempDir(), smallDisk()]
  const disk = createLocalDisk(root)
  for (const name of ['large folder', 'in use']) mkdirSync(join(root, name))
  for (const name of ['large', 'large folder/1', 'large folder/2', 'in use/1', 'in use/notes', 'small'])
    writeFileSync(join(root, name), name)
  // `truncateSync` lengthens these files to 100 MB, more than the other disk can take.
  for (const name of ['large', 'large folder/2']) truncateSync(join(root, name), 100e6)
  truncateSync(join(root, 'in use/1'), 30e6)

  const found = await disk.look(['in use', 'large', 'large folder', 'small'])
  const moving = disk.swap([...found].map(([path, found]) => ({ path, found, keptIn: folder })))
  // Each turn lets the move go on. Once the first file of `in use` has appeared on the other disk,
  // `notes` is changed under the running copy.
  while (!existsSync(join(folder, 'in use/1'))) await setImmediate()
  appendFileSync(join(root, 'in use/notes'), ', saved meanwhile')
  const { changed, errors } = await moving
  await expect(disk.writeInto(folder, 'large text', Buffer.alloc(100e6))).rejects.toThrow('ENOSPC')

  expect(errors.map(({ path }) => path)).toEqual(['large', 'large folder'])
  // `in use` has changed since `look`, so it stays with the new text and its copy is removed. Only
  // `small` has moved, and it is in neither list.
  expect(changed).toEqual(['in use'])
  expect(readdirSync(folder)).toEqual(['small'])
  expect(readdirSync(root, { recursive: true }).sort()).toEqual([
    ...['in use', 'in use/1', 'in use/notes', 'large', 'large folder', 'large folder/1', 'large folder/2'],
  ])

  writeFileSync(join(root, 'small'), 'another')
  const another = (await disk.look(['small'])).get('small')
  // What was set aside earlier under the same name is not overwritten.
  const { errors: taken } = await disk.swap([{ path: 'small', found: another, keptIn: folder }])
  expect([taken.length, readFileSync(join(folder, 'small'), 'utf8')], 'what lies there').toEqual([1, 'small'])
})
