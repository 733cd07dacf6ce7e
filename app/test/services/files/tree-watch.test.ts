/*
 * Watches a real temporary tree and drives the watcher through one chain of file system changes.
 * Its callbacks write lines into one shared list, with paths relative to the root. The steps can't
 * be reordered, since each change builds on the tree that the one before it left. The last checks
 * read the whole list, so they also catch reports that came while some other step was waiting.
 */
import { renameSync, rmSync } from 'node:fs'
import { join, relative } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { watchTree } from '../../../src/services/files/tree-watch.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { waitFor } from '../../fixtures/waiting.ts'

test('files are followed through saves by rename, and through folders that come, move and are replaced', async () => {
  const root = tempDir()
  writeFiles(root, { 'src/deep/a.ts': '', 'src/quiet.ts': '', 'node_modules/x/i.js': '' })
  const told: string[] = []
  const tell = (what: string) => (path: string) => told.push(`${what} ${relative(root, path)}`)
  const watch = watchTree(root, {
    ignoredDirs: new Set(['node_modules']),
    onFile: tell('file'),
    onRemoved: tell('gone'),
    onError: (error) => told.push(`error ${error}`),
  })
  onTestFinished(watch.close)
  await watch.ready
  async function after(change: () => void, expected: string) {
    // The length is taken before the change, so an equal line from an earlier step cannot satisfy
    // this one.
    const before = told.length
    change()
    await waitFor(() => expect(told.slice(before)).toContain(expected))
  }
  const move = (from: string, to: string) => renameSync(join(root, from), join(root, to))

  // Nothing is awaited for these writes. Reports from node_modules, at the top or deeper down,
  // would show up in the last check.
  writeFiles(root, { 'node_modules/x/i.js': '1', 'src/node_modules/y.js': '', 'src/deep/a.tmp': '1' })
  await after(() => move('src/deep/a.tmp', 'src/deep/a.ts'), 'file src/deep/a.ts')
  await after(() => writeFiles(root, { 'src/deep/a.ts': '2' }), 'file src/deep/a.ts')
  await after(() => writeFiles(root, { 'new/er/b.ts': '' }), 'file new/er/b.ts')
  await after(() => move('new', 'moved'), 'file moved/er/b.ts')
  await after(() => writeFiles(root, { 'moved/er/c.ts': '' }), 'file moved/er/c.ts')
  await after(() => {
    // Both calls are synchronous, so the watcher's callbacks cannot run between the removal and
    // the return of the folder.
    rmSync(join(root, 'moved'), { recursive: true })
    writeFiles(root, { 'moved/er/d.ts': '' })
  }, 'file moved/er/d.ts')
  await after(() => rmSync(join(root, 'moved/er/d.ts')), 'gone moved/er/d.ts')

  // While the folder is looked at again, for it has come back.
  for (let round = 0; round < 30; round++) {
    const file = `moved/er/${round}.ts`
    await after(() => writeFiles(root, { [file]: '' }), `file ${file}`)
    move('moved', 'away')
    move('away', 'moved')
    // The removal comes after 0 to 5 turns of the event loop, and 30 rounds try each delay five
    // times.
    for (let turn = 0; turn < round % 6; turn++) await setImmediate()
    await after(() => rmSync(join(root, file)), `gone ${file}`)
  }
  expect(told).toContain('gone new')
  expect(told.filter((line) => /node_modules|quiet|error/.test(line))).toEqual([])
})
