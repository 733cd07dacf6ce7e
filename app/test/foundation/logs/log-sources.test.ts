/*
 * Checks the reading and cleaning of two logs, main and gateway, in a temporary user data folder.
 * Reading returns the tail of each file, including lines the log writer still held in memory.
 * Cleaning either drops entries and archives past a retention period, or in mode all empties the
 * logs and deletes the archives.
 */
import { existsSync, mkdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { cleanLogs, fetchAllLogs, readLogTail } from '../../../src/foundation/logs/log-sources.ts'
import { getRotatingLog } from '../../../src/foundation/logs/rotating-log.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

const DAY = 86_400_000
const iso = (daysAgo: number) => new Date(Date.now() - daysAgo * DAY).toISOString()
function local(daysAgo: number) {
  const time = new Date(Date.now() - daysAgo * DAY)
  // Shifts the time by the zone offset so that toISOString prints local wall time, then drops the
  // Z. At UTC+8 the offset is -480 minutes, so eight hours are added.
  return new Date(time.getTime() - time.getTimezoneOffset() * 60_000).toISOString().slice(0, -1).replace('T', ' ')
}

function setUp() {
  const userData = tempDir()
  mkdirSync(join(userData, 'logs', 'folder'), { recursive: true })
  mkdirSync(join(userData, 'gateway-readable'))
  return {
    userData,
    main: join(userData, 'logs', 'main.log'),
    gateway: join(userData, 'gateway-readable', 'gateway.log'),
    archive(name: string, daysAgo: number) {
      const path = join(userData, 'logs', name)
      writeFileSync(path, 'x')
      // An archive's age is read from its modification time, so that is set back; the content
      // holds no date.
      utimesSync(path, new Date(), new Date(Date.now() - daysAgo * DAY))
      return path
    },
  }
}

test('shows the tail of both logs with their newest lines', () => {
  const { userData, main, gateway } = setUp()
  writeFileSync(main, 'a\r\nb\n')
  getRotatingLog(gateway)!.write('just written\n')
  const { sections, retentionDays } = fetchAllLogs(userData)
  expect(retentionDays).toBe(3)
  // lineCount is 3 for two lines of text, because the split after the last line break yields an
  // empty third.
  expect(sections).toEqual([
    { id: 'app', label: '应用主日志', path: main, missing: false, content: 'a\nb\n', lineCount: 3, totalLines: 3 },
    expect.objectContaining({ id: 'gateway', label: '本地 Gateway', path: gateway, content: 'just written\n' }),
  ])
  expect(readLogTail(main, 0)).toMatchObject({ content: '', lineCount: 1, totalLines: 3 })
  expect(readLogTail('')).toEqual({ path: '', missing: true, content: '', lineCount: 0 })
  expect(readLogTail(userData)).toMatchObject({
    missing: false,
    lineCount: 0,
    error: expect.stringContaining('EISDIR'),
  })
})

test('removes what is older than the retention period', () => {
  const { userData, main, gateway, archive } = setUp()
  // The last line has an impossible time, so it belongs to the entry above and stays with it.
  const recent = `[${local(1)}] [info] new\n  its second line\n[2026-12-20T99:99] no time\n`
  writeFileSync(main, `no time yet\n[${local(4)}] [info] old\n  its second line\n[${iso(5)}] old\n${recent}`)
  writeFileSync(gateway, `[${iso(1)}] new\r\n`)
  const old = archive('main.old.log', 4)
  const young = archive('main.1.log', 2)

  const result = cleanLogs(userData, { retentionDays: -1 })
  expect(result).toMatchObject({ ok: true, mode: 'retention', retentionDays: 3, deletedArchives: [old] })
  // Four lines leave the main log but 2 are reported, which matches the two dated entries; the
  // undated first line and the continuation line go uncounted.
  expect(result.results).toEqual([
    { path: main, removedLines: 2, deleted: false },
    { path: gateway, removedLines: 0, deleted: false },
  ])
  expect(readFileSync(main, 'utf8')).toBe(recent)
  expect(readFileSync(gateway, 'utf8')).toMatch(/\r\n$/)
  expect(existsSync(young)).toBe(true)

  // A fraction of a day is a valid period, so the line from yesterday goes now.
  expect(cleanLogs(userData, { retentionDays: 0.5 }).results[1]).toMatchObject({ removedLines: 1 })
  expect(readFileSync(gateway, 'utf8')).toBe('')
})

test('clears everything, with the main log wherever it is', () => {
  const { userData, main, archive } = setUp()
  const elsewhere = join(userData, 'elsewhere.log')
  writeFileSync(elsewhere, 'a\n\nb\n')
  // With the main log set elsewhere, this file counts as an archive and is deleted although it is
  // new.
  archive('main.log', 0)
  const result = cleanLogs(userData, { mode: 'all', mainLogPath: ` ${elsewhere} ` })
  // previousLines is 2 because the blank line is not counted.
  expect(result).toMatchObject({
    mode: 'all',
    results: [
      { path: elsewhere, cleared: true, previousLines: 2 },
      { cleared: false, missing: true },
    ],
    deletedArchives: [main],
  })
  expect(readFileSync(elsewhere, 'utf8')).toBe('')
  expect(existsSync(join(userData, 'logs', 'folder'))).toBe(true)
  expect(cleanLogs(join(userData, 'nowhere')).deletedArchives).toEqual([])
})
