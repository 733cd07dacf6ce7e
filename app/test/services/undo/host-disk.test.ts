/*
 * Checks that a host's files, set aside on another disk that is too small, end up there whole or
 * stay where they were. `look` records what is found, and `swap` gets that record back together
 * with the folder to keep it in. The commands go through a shell session.
 */
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import { createHostDisk } from '../../../src/services/undo/host-disk.ts'
import { smallDisk, testWithMounts } from '../../fixtures/files/small-disk.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { shellHost } from '../../fixtures/ssh/shell-host.ts'

testWithMounts('what finds no room on another disk of a host stays, is named, and takes none', async () => {
  const [root, { folder }] = [tempDir(), smallDisk()]
  const disk = createHostDisk(root, () => shellHost().session)
  mkdirSync(join(root, 'folder'))
  for (const name of ['small', 'coming', 'folder/1']) writeFileSync(join(root, name), name)
  // `folder/1` would fit and `folder/2` does not, so the folder has to stay as a whole.
  for (const name of ['large', 'folder/2']) writeFileSync(join(root, name), Buffer.alloc(100e6, 1))

  const found = await disk.look(['large', 'folder', 'small'])
  const away = await disk.swap([...found].map(([path, found]) => ({ path, found, keptIn: folder })))
  // Here new content is to take the place of `large`. As the old one can't be set aside first, it
  // must not be replaced.
  const replaced = await disk.swap([
    { path: 'large', from: join(root, 'coming'), found: found.get('large'), keptIn: folder },
  ])
  expect([away.changed, away.errors.map(({ path }) => path)]).toEqual([[], ['large', 'folder']])
  expect([replaced.changed, replaced.errors.map(({ path }) => path)]).toEqual([[], ['large']])
  await expect(disk.copyInto(folder, ['large'])).rejects.toThrow('No space left')
  await expect(disk.writeInto(folder, 'text', Buffer.alloc(100e6))).rejects.toThrow('ENOSPC')
  expect(readdirSync(folder)).toEqual(['small'])
  expect(statSync(join(root, 'large')).size).toBe(100e6)
  expect(readdirSync(join(root, 'folder'))).toEqual(['1', '2'])

  // The name is already taken in the folder: the second `small` is refused, and the first keeps
  // its text.
  writeFileSync(join(root, 'small'), 'another')
  const another = (await disk.look(['small'])).get('small')
  const { errors: taken } = await disk.swap([{ path: 'small', found: another, keptIn: folder }])
  expect([taken.length, readFileSync(join(folder, 'small'), 'utf8')], 'what lies there').toEqual([1, 'small'])
})
