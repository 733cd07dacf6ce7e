import { readdirSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import {
  planReclaim,
  pruneDefaultWorkspace,
  scanWorkspaceEntries,
  scheduleDefaultWorkspaceGc,
  type WorkspaceEntry,
} from '../../../src/foundation/home/default-workspace-gc.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { waitFor } from '../../fixtures/waiting.ts'

const DAY = 86_400_000
const MB = 1024 * 1024
const now = Date.now()

/** Files with their age in days; a folder takes the age of what was written into it. */
function workspace(files: Record<string, number>) {
  const root = tempDir()
  for (const [name, days] of Object.entries(files)) {
    writeFiles(root, { [name]: 'x' })
    const time = new Date(now - days * DAY)
    for (let at = join(root, name); at !== root; at = dirname(at)) utimesSync(at, time, time)
  }
  return root
}

test('reclaims what lies unused and leaves projects alone', async () => {
  const root = workspace({
    'old.txt': 40,
    'package.json': 41,
    'clips/a/b.mp4': 50,
    'app/deep/package.json': 60,
    'README.md': 90,
    '.zolvar/x': 90,
    'recent.txt': 5,
    'emptied/old.txt': 90,
  })
  const outside = workspace({ 'kept.txt': 90 })
  symlinkSync(outside, join(root, 'clips/link'))
  utimesSync(join(root, 'clips'), new Date(), new Date(now - 50 * DAY))
  utimesSync(join(root, 'emptied'), new Date(), new Date(now - DAY)) // a child went yesterday
  symlinkSync(outside, join(root, 'link'))

  const dry = await pruneDefaultWorkspace({ root, now, dryRun: true })
  expect(dry).toMatchObject({
    checked: 8,
    deleted: 0,
    wouldDelete: ['clips', 'package.json', 'old.txt'],
    wouldFreeBytes: 3,
  })
  expect(dry.keptProtected!.sort()).toEqual(['.zolvar', 'README.md', 'app'])

  const lines: string[] = []
  const log = { info: (line: string) => lines.push(line), warn: (line: string) => lines.push(line) }
  expect(await pruneDefaultWorkspace({ root, now, log })).toMatchObject({ deleted: 3, deletedBytes: 3, keptBytes: 5 })
  expect(lines).toEqual(['[zolvar:agent] 默认工作区回收：删除 3 项，释放 0 MB，当前 0 MB（保留 3 项工程/受保护条目）'])
  expect(readdirSync(root).sort()).toEqual(['.zolvar', 'README.md', 'app', 'emptied', 'link', 'recent.txt'])
  expect(readdirSync(outside)).toEqual(['kept.txt'])
  expect(await pruneDefaultWorkspace({ root: join(root, 'none') })).toMatchObject({ checked: 0, totalBytes: 0 })
  expect(await scanWorkspaceEntries(root, { maxEntries: 2 })).toHaveLength(2)
})

test('decides by age, then by capacity, oldest first', () => {
  const entry = (name: string, idleDays: number, mb: number, protectedByMarker = false): WorkspaceEntry => ({
    name,
    full: `/${name}`,
    kind: 'dir',
    bytes: mb * MB,
    lastActivityMs: now - idleDays * DAY,
    protectedByName: false,
    protectedByMarker,
  })
  const cfg = { retentionMs: 30 * DAY, graceMs: DAY, maxBytes: 50 * MB }
  const plan = (entries: WorkspaceEntry[], over = {}) => {
    const { reclaim, overBudget, keptFresh } = planReclaim(entries, { ...cfg, ...over }, now)
    return [reclaim.map(({ name }) => name).join(), overBudget, keptFresh.join()]
  }
  expect(plan([entry('exact', 30, 1), entry('past', 30 + 1 / DAY, 1)])).toEqual(['past', false, ''])
  expect(plan([entry('c', 3, 20), entry('b', 5, 20), entry('a', 5, 20), entry('new', 23 / 24, 20)])).toEqual([
    'a,b',
    false,
    'new',
  ])
  expect(plan([entry('project', 99, 80, true), entry('a', 2, 1)])).toEqual(['a', true, ''])
  expect(plan([entry('a', 99, 80)], { retentionMs: 0, maxBytes: 0 })).toEqual(['', false, ''])
})

test('runs at once and then at each interval', async () => {
  const root = workspace({ 'one.txt': 40 })
  const { stop } = scheduleDefaultWorkspaceGc({ root, limits: { defaultWorkspaceGcIntervalMs: 20 } })
  await waitFor(() => expect(readdirSync(root)).toEqual([]))
  const path = join(root, 'two.txt')
  writeFileSync(path, 'x')
  utimesSync(path, 1, 1)
  await waitFor(() => expect(readdirSync(root)).toEqual([]))
  stop()
})
