import { readdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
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

test('reclaims what lies unused and leaves projects alone', async () => {
  const root = tempDir()
  const outside = tempDir()
  const files = ['old.log', 'package.json', 'clips/a/b.webm', 'app/deep/package.json', 'README.md', '.zolvar/x']
  writeFiles(root, Object.fromEntries(files.map((name) => [name, 'x'])))
  writeFiles(outside, { 'kept.log': 'x' })
  symlinkSync(outside, join(root, 'clips/link'))
  symlinkSync(outside, join(root, 'link'))
  // As a download has it, or an unpacked archive.
  for (const name of files) utimesSync(join(root, name), 1, 1)
  expect(await pruneDefaultWorkspace({ root })).toMatchObject({ checked: 6, deleted: 0, totalBytes: 6 })

  const later = now + 40 * DAY
  const dry = await pruneDefaultWorkspace({ root, now: later, dryRun: true })
  expect(dry).toMatchObject({ deleted: 0, wouldFreeBytes: 3 })
  expect(dry.wouldDelete!.sort()).toEqual(['clips', 'old.log', 'package.json'])
  expect(dry.keptProtected!.sort()).toEqual(['.zolvar', 'README.md', 'app'])

  utimesSync(join(root, 'old.log'), new Date(), new Date(later - DAY)) // written again yesterday
  const lines: string[] = []
  const log = { info: (line: string) => lines.push(line), warn: (line: string) => lines.push(line) }
  expect(await pruneDefaultWorkspace({ root, now: later, log })).toMatchObject({ deleted: 2, keptBytes: 4 })
  expect(lines).toEqual(['[zolvar:agent] 默认工作区回收：删除 2 项，释放 0 MB，当前 0 MB（保留 3 项工程/受保护条目）'])
  expect(readdirSync(root).sort()).toEqual(['.zolvar', 'README.md', 'app', 'link', 'old.log'])
  expect(readdirSync(outside)).toEqual(['kept.log'])
  expect(await pruneDefaultWorkspace({ root: join(root, 'none') })).toMatchObject({ checked: 0, totalBytes: 0 })
  expect(await scanWorkspaceEntries(root, { maxEntries: 2 })).toHaveLength(2)
})

test('documents and photos stay, whoever had them made or sorted without choosing a folder', async () => {
  const root = tempDir()
  const documents = [
    ...['年终总结.docx', '会议纪要.txt', '报销/十二月.XLSX', '照片/春节/IMG_1.JPG', '信件/王总.md'],
    ...['旅行计划.html', '手机视频/宝宝.MP4', '旧照片.zip', '菜谱/蛋糕.md', '账单/电费.png'],
    ...['店标.svg', 'logo.png', '邮件/律师.eml', '底片/IMG_2.CR2', '备份.tar.gz', '笔记/读书.md'],
    ...['预算.xlsm', '乐谱.something', '论文/第一章.md', '论文/第二章.md', '邮件备份/.mail/收件箱'],
  ]
  writeFiles(
    root,
    Object.fromEntries(
      [
        ...[...documents, '菜谱/蛋糕.png', '账单/Thumbs.db', '笔记/.vault/app.json', '论文/refs.bib'],
        ...['probe.py', 'unpacked/LICENSE.txt', 'unpacked/a.js'],
      ].map((name) => [name, 'x']),
    ),
  )
  expect(await pruneDefaultWorkspace({ root, now: now + 400 * DAY })).toMatchObject({ deleted: 2 })
  expect(readdirSync(root).sort()).toEqual([...new Set(documents.map((name) => name.split('/')[0]))].sort())
})

test('a folder that a conversation works in stays, and one that somebody has begun to work in', async () => {
  const root = tempDir()
  const link = join(tempDir(), 'my-site')
  writeFiles(root, { 'site/public/index.html': 'x', 'plain/a.log': 'x', 'resumed/a.log': 'x', 'old/a.log': 'x' })
  symlinkSync(join(root, 'site'), link)
  const later = now + 40 * DAY
  const getChosenFolders = async () => {
    utimesSync(join(root, 'resumed/a.log'), new Date(), new Date(later)) // after the scan
    return ['ssh://me@host/srv', join(root, 'plain'), join(link, 'public')]
  }
  expect(await pruneDefaultWorkspace({ root, now: later, getChosenFolders })).toMatchObject({ deleted: 1 })
  expect(readdirSync(root).sort()).toEqual(['plain', 'resumed', 'site'])

  // With the ledger goes what tells a project; the conversations since then know nothing of it.
  writeFiles(root, { 'novel/chapter.log': 'x', 'loose.log': 'x' })
  const getHistoryStart = async () => later - 1
  expect(await pruneDefaultWorkspace({ root, now: later, getChosenFolders, getHistoryStart })).toMatchObject({
    deleted: 1,
  })
  expect(readdirSync(root).sort()).toEqual(['novel', 'plain', 'resumed', 'site'])
  rmSync(join(root, 'novel'), { recursive: true })

  const aMonth = 31 * DAY
  const lastRun = { root, now: now + aMonth, getPlanRuns: () => [now + 60_000] }
  writeFiles(root, { 'expenses.json': 'x' }) // a plan of each month goes on with it
  expect(await pruneDefaultWorkspace(lastRun)).toMatchObject({ deleted: 0 })
  expect(
    await pruneDefaultWorkspace({ ...lastRun, getPlanRuns: () => [now - aMonth], getChosenFolders }),
  ).toMatchObject({
    deleted: 1,
  })

  writeFiles(root, { 'sources.log': 'x', 'feeds/list.log': 'x', 'unread.log': 'x' })
  for (const name of ['sources.log', 'feeds/list.log']) utimesSync(join(root, name), new Date(later - DAY), new Date())
  expect(await pruneDefaultWorkspace({ root, now: later, getChosenFolders })).toMatchObject({ deleted: 1 })
  for (const name of ['sources.log', 'feeds']) rmSync(join(root, name), { recursive: true })

  const noCore = () => Promise.reject(new Error('no core'))
  await expect(pruneDefaultWorkspace({ root, now: later + 40 * DAY, getChosenFolders: noCore })).rejects.toThrow()
  expect(readdirSync(root)).toHaveLength(3)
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
  const root = tempDir()
  const write = (name: string) => writeFileSync(join(root, name), Buffer.alloc(2 * MB))
  write('one.bin')
  const limits = { defaultWorkspaceGcIntervalMs: 20, defaultWorkspaceMaxMb: 1, defaultWorkspaceGraceHours: 0 }
  const { stop } = scheduleDefaultWorkspaceGc({ root, getLimits: () => limits })
  await waitFor(() => expect(readdirSync(root)).toEqual([]))
  write('two.bin')
  await waitFor(() => expect(readdirSync(root)).toEqual([]))
  stop()
})
