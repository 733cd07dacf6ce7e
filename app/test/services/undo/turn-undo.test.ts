/*
 * Runs the turn undo service through its whole cycle: a turn begins, the content that stood at a
 * path is captured before the write, the turn is finalized, and a rollback is planned and then
 * committed. Planning changes nothing; the commit takes the turn off the stack. The tests up to
 * the "On disk" heading keep records in memory. Those after it give the service a data folder, and
 * a new service over the same folder plays the restart. Since writing to disk happens in the
 * background, they await flush, or the store's own promise, before they look at the files.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { assertSeenToItsEnd, noteShownToAgent } from '../../../src/services/files/seen-parts.ts'
import { enforceContentBudget } from '../../../src/services/undo/content-budget.ts'
import { createTurnUndoService, type TurnUndo } from '../../../src/services/undo/turn-undo.ts'
import { undoRelativeKey } from '../../../src/services/undo/undo-disk.ts'
import type { UndoFiles } from '../../../src/services/undo/undo-entry.ts'
import { createTurnUndoStore } from '../../../src/services/undo/undo-store.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

/**
 * Also names the files on disk: openStore builds 's.json' and 's.blobs' from the same letter by
 * hand, so a change here has to be made there too.
 */
const sessionId = 's'
const workspaceRoot = '/ws'

/** A turn in a workspace that git knows nothing of. Each write names a path and what stood there before. */
async function runTurn(service: TurnUndo, turnId: string, writes: Record<string, string | null> = {}) {
  // Under 'ssh' a write counts as remote unless the capture says otherwise; the plan with the
  // 'local:' key below relies on this.
  await service.beginTurn({ sessionId, turnId, workspaceKind: 'ssh', workspaceRoot })
  for (const [path, beforeText] of Object.entries(writes))
    service.captureWrite({ sessionId, filePath: `/ws/${path}`, beforeText })
  return service.finalizeTurn({ sessionId, turnId })
}

const contentsOf = (files: UndoFiles) => Object.fromEntries(Object.entries(files).map(([key, e]) => [key, e.before]))

/**
 * Folds both results of planning into one value: the error text if the plan is refused, otherwise
 * a map from path to the content to restore. A test can thus compare either with a single
 * expectation.
 */
function planned(plan: ReturnType<TurnUndo['planRollback'] | TurnUndo['planRollbackBatch']>) {
  if (!plan.ok) return plan.error
  return Object.fromEntries(plan.restore.map(({ path, before }) => [path, before]))
}

test('a path is kept under its name in the workspace', () => {
  // A trailing separator on the root makes no difference. Backslashes become slashes under a
  // Windows root, while under '/ws' a backslash is an ordinary character of the name and stays.
  // '/ws2/a.ts' merely shares its first letters with '/ws', so it lies outside and keeps its full
  // path.
  for (const [path, root, key] of [
    ['/ws/src/a.ts', '/ws/', 'src/a.ts'],
    ['C:\\ws\\src\\a.ts', 'C:\\ws\\', 'src/a.ts'],
    ['/ws/odd\\name', '/ws', 'odd\\name'],
    ['/ws2/a.ts', '/ws', '/ws2/a.ts'],
    ['/ws', '/ws', ''],
    ['/a', '', '/a'],
  ])
    expect(undoRelativeKey(path, root)).toBe(key)
})

test('turns are taken back one by one, the newest first', async () => {
  // Four turns on a stack of three push out 'a', the oldest, and it answers 'no-record' from then
  // on.
  const service = createTurnUndoService({ maxStack: () => 3 })
  for (const turnId of ['a', 'b', 'c', 'd']) await runTurn(service, turnId, { f: `before ${turnId}` })
  const reasons = () => ['a', 'b', 'c', 'd', 'e'].map((id) => service.describeCanRollback(sessionId, id).reason)
  expect(reasons(), 'only three turns are kept').toEqual(['no-record', 'not-latest', 'not-latest', '', 'no-record'])
  // The record of 'c' still exists, but taking it back before 'd' would mix the states of two
  // turns, so the plan is refused.
  expect(planned(service.planRollback({ sessionId, turnId: 'c' }))).toBe('只能按倒序撤回最近一轮')
  expect(planned(service.planRollback({ sessionId, turnId: 'd' }))).toEqual({ f: 'before d' })
  expect(service.commitRollback({ sessionId, turnId: 'd' })).toEqual({ ok: true, turnId: 'd' })
  // A commit works once. The turn is off the stack by now, and a second commit gets an error
  // instead of taking 'c' along.
  expect(service.commitRollback({ sessionId, turnId: 'd' })).toEqual({ ok: false, error: '记录不可提交' })
  expect(service.captureWrite({ sessionId, turnId: 'd', filePath: '/ws/g' })).toEqual({ ok: false, skipped: true })
  // With 'd' gone from the stack 'c' is the newest and may be taken back. 'd' keeps a record, so
  // it is told apart from a turn that was never known.
  expect(reasons()).toEqual(['no-record', 'not-latest', '', 'already-rolled-back', 'no-record'])
  await service.beginTurn({ sessionId, turnId: 'e' })
  expect(service.describeCanRollback(sessionId, 'e').reason).toBe('not-finalized')
  expect(service.describeCanRollback(' ', 'e').reason).toBe('no-session')
  service.finalizeTurn({ sessionId, turnId: 'e' })
  // A turn taken back uses no place on the stack: 'b', 'c' and 'e' make three, so 'b' has not been
  // pushed out.
  expect(reasons()).toEqual(['no-record', 'not-latest', 'not-latest', 'already-rolled-back', ''])
  expect(JSON.stringify(service.listRecords(sessionId))).not.toContain('before d')
})

test('the first content of a path counts, and no file is not an empty one', async () => {
  const service = createTurnUndoService()
  const writes = { sessionId, workspaceRoot }
  await service.beginTurn({ sessionId, turnId: 't', workspaceKind: 'ssh', workspaceRoot })
  expect(service.captureWrite({ ...writes, filePath: '/ws/a', beforeText: '' })).toMatchObject({ path: 'a' })
  // The second capture of 'a' reports existed and leaves the first content alone. What counts is
  // the state before the turn, not before its latest write.
  expect(service.captureWrite({ ...writes, filePath: '/ws/a', beforeText: 'x' })).toMatchObject({ existed: true })
  service.captureWrite({ ...writes, filePath: '/ws/b', beforeText: null })
  // Another folder with the same files, and a file of this machine with the path of one on the host.
  service.captureWrite({ ...writes, filePath: '/tree/a', beforeText: 'tree', workspaceRoot: '/tree' })
  // Gets the key 'local:/ws/b', so it cannot be mistaken for the 'b' of the host, which was
  // captured as missing.
  service.captureWrite({ ...writes, filePath: '/ws/b', beforeText: 'mine', remote: false })
  // Assigning to this name on an ordinary object sets its prototype and creates no entry. The path
  // would then be absent from the plan without any error.
  service.captureWrite({ ...writes, filePath: '/ws/__proto__', beforeText: 'odd' })
  expect(service.captureWrite({ ...writes, filePath: '/ws' })).toEqual({ ok: false, skipped: true })
  // Without a turnId the turn in progress is finalized.
  service.finalizeTurn({ sessionId })
  const plan = service.planRollback({ sessionId, turnId: 't' })
  expect(plan.ok && plan.restore.map(({ path, before, remote }) => [path, before, remote])).toEqual([
    ['a', '', true],
    ['b', null, true],
    ['/tree/a', 'tree', true],
    ['local:/ws/b', 'mine', false],
    ['__proto__', 'odd', true],
  ])
})

test('a long turn keeps a checkpoint for every stretch of it', async () => {
  const service = createTurnUndoService()
  await service.beginTurn({ sessionId, turnId: 't', workspaceKind: 'ssh', workspaceRoot })
  service.captureWrite({ sessionId, filePath: '/ws/a', beforeText: 'start' })
  // The text carries the number of the round, so a plan shows which checkpoint it was made from.
  const take = (round: number) =>
    service.captureBatchCheckpoint({
      sessionId,
      round,
      filesSnapshot: { a: { before: `round ${round}`, encoding: 'utf8' } },
    })
  // The start of the turn is itself a checkpoint, b0. Together with rounds 1 to 31 that makes 32,
  // and nothing has been merged so far.
  for (let round = 1; round < 32; round++) expect(take(round)).toMatchObject({ batchIndex: round, mergedBatches: 0 })
  // The 33rd checkpoint folds b1 into b0, which then stands for two. The list is back at 32
  // entries, so the new one has index 31 although its id is b32. Ids stay fixed while indexes
  // shift.
  expect(take(32)).toMatchObject({ batchId: 'b32', batchIndex: 31, mergedBatches: 2 })
  const { batches } = service.getRecord(sessionId, 't')!
  expect(batches[0]).toMatchObject({ id: 'b0', round: 0, mergedCount: 2 })
  const back = (batchId: string) => planned(service.planRollbackBatch({ sessionId, turnId: 't', batchId }))
  expect(back('b1')).toMatch('已被合并')
  expect(back('b32')).toEqual({ a: 'round 32' })
  // First touched after all the checkpoints, so none of them holds this path. Its content at b2
  // must have been the one it had before this write, and that is what a rollback to b2 has to
  // restore.
  service.captureWrite({ sessionId, filePath: '/ws/late', beforeText: 'untouched till then' })
  expect(back('b2')).toEqual({ a: 'round 2', late: 'untouched till then' })
})

test('a checkpoint that is read for so long that the next batch has begun still holds the start of its own', async () => {
  const service = createTurnUndoService()
  await service.beginTurn({ sessionId, turnId: 't', workspaceKind: 'ssh', workspaceRoot })
  const write = (path: string, beforeText: string) =>
    service.captureWrite({ sessionId, filePath: `/ws/${path}`, beforeText })
  write('a', 'a0')
  write('b', 'b0')
  service.beginToolBatch({ sessionId })
  // Taken while its batch is still the current one. The handle is passed back further down, so
  // that the slow snapshot is assigned to this batch and not to the next.
  const toolBatch = service.openBatchCheckpoint(service.getRecord(sessionId, 't')!, false)
  write('a', 'a1')
  service.beginToolBatch({ sessionId })
  write('a', 'a2')
  write('b', 'b1')
  // Read too late: both files have been written since the batch began. The first content captured
  // after that moment must win over the snapshot, which is 'a1' for a, from the batch itself, and
  // 'b1' for b, from the batch after it.
  const filesSnapshot: UndoFiles = { a: { before: 'a3', encoding: 'utf8' }, b: { before: 'b2', encoding: 'utf8' } }
  const { batchId } = service.captureBatchCheckpoint({ sessionId, filesSnapshot, toolBatch })
  expect(planned(service.planRollbackBatch({ sessionId, turnId: 't', batchId }))).toEqual({ a: 'a1', b: 'b1' })
})

test('content over the budget goes from the oldest turn first, and only where that frees something', async () => {
  const service = createTurnUndoService()
  const shared = 's'.repeat(10)
  await runTurn(service, 'shares', { f: shared })
  await runTurn(service, 'old', { f: 'o'.repeat(10) })
  await service.beginTurn({ sessionId, turnId: 'new', workspaceKind: 'ssh', workspaceRoot })
  service.captureWrite({ sessionId, filePath: '/ws/f', beforeText: shared })
  for (const text of ['1', '2'])
    service.captureBatchCheckpoint({ sessionId, filesSnapshot: { f: { before: text.repeat(10), encoding: 'utf8' } } })
  const records = ['shares', 'old', 'new'].map((turnId) => service.getRecord(sessionId, turnId)!)
  // Built by hand around the service's own record objects, so whatever the budget drops here is
  // also gone for the service asked at the end.
  const state = { activeTurnId: null, stack: [], records: new Map(records.map((record) => [record.turnId, record])) }
  // There are four different contents of 10 characters each, 40 in all. The shared text is counted
  // once although two turns hold it; counted twice it would make 50 and something would have to
  // go.
  expect(enforceContentBudget(state, 40)).toEqual({ droppedBatches: 0, droppedRecords: 0 })
  // Dropping 'shares' would free nothing, as 'new' holds the same text, so it is passed over.
  // 'old' frees 10, which leaves 30, and one checkpoint of 'new' brings that to 20, below 25.
  expect(enforceContentBudget(state, 25)).toEqual({ droppedBatches: 1, droppedRecords: 1 })
  expect(records.map((record) => record.contentDropped)).toEqual([undefined, true, undefined])
  // The other checkpoint goes, and the 10 characters of the shared text remain. The result may
  // therefore stay above the budget: the files of the newest turn are kept.
  expect(enforceContentBudget(state, 1)).toEqual({ droppedBatches: 1, droppedRecords: 0 })
  expect(contentsOf(records[2]!.files)).toEqual({ f: shared })
  expect(planned(service.planRollbackBatch({ sessionId, turnId: 'new', batchId: 'b2' }))).toMatch('按体积预算丢弃')
})

// ---- On disk -----------------------------------------------------------------------------------------------------

function openStore() {
  const userDataPath = tempDir()
  const dir = join(userDataPath, 'undo-sessions')
  const meta = join(dir, 's.json')
  const blobs = join(dir, 's.blobs')
  const stored = () => JSON.parse(readFileSync(meta, 'utf8'))
  const start = () => createTurnUndoService({ userDataPath })
  // Starts a new service for each call, so the plan comes from what is on disk at that moment,
  // including damage done by the test just before.
  const plan = (turnId: string) => start().planRollback({ sessionId, turnId })
  return { userDataPath, dir, meta, blobs, stored, start, plan }
}

test('a turn can be taken back after a restart, also when its file is damaged in part', async () => {
  const { meta, blobs, start, plan } = openStore()
  const before = { empty: '', none: null, text: 'äöü 中文\r\n', lost: 'lost', cut: 'a longer text' }
  const service = start()
  await runTurn(service, 't', before)
  // Without this the next service could read the folder before the turn has been written.
  await service.flush()
  expect(planned(plan('t'))).toEqual(before)
  // The test does not know how blobs are named, so it finds one by its content.
  const blobOf = (text: string) =>
    join(blobs, readdirSync(blobs).find((n) => readFileSync(join(blobs, n), 'utf8') === text)!)
  rmSync(blobOf('lost'))
  // The file is still there but holds 5 of its 13 bytes. Existence alone is not enough; a
  // shortened content must count as lost too.
  truncateSync(blobOf('a longer text'), 5)
  expect(plan('t'), 'a lost content is no missing file').toMatchObject({
    files: ['empty', 'none', 'text'],
    lost: ['lost', 'cut'],
  })
  const text = readFileSync(meta, 'utf8')
  // JSON.parse throws on a byte order mark, so it has to be removed before parsing.
  writeFileSync(meta, `\uFEFF${text}`)
  expect(plan('t')).toMatchObject({ ok: true })
  // Cut JSON cannot be parsed. The session then counts as having no records, and the question is
  // answered without an exception.
  writeFileSync(meta, text.slice(0, -9))
  expect(start().describeCanRollback(sessionId, 't').reason).toBe('no-record')
})

test('records of the first format are read, and written in the present one', async () => {
  const { dir, meta, blobs, stored, start, plan } = openStore()
  mkdirSync(dir)
  // The first format keeps the content itself under 'before', with no version and no blobs folder.
  // The null record beside it must not spoil the reading of the good one.
  const record = { finalized: true, workspaceKind: 'local', files: { a: { before: 'old', encoding: 'utf8' } } }
  writeFileSync(meta, JSON.stringify({ stack: ['t'], records: { t: record, broken: null } }))
  expect(planned(plan('t'))).toEqual({ a: 'old' })
  const service = start()
  await runTurn(service, 't2', { b: 'old' })
  await service.flush()
  // Both turns hold the text 'old', so they share one blob, and its file name is the beforeRef of
  // the record. The old turn has been converted along with the new one.
  expect(stored()).toMatchObject({ version: 2, blobCount: 1, stack: ['t', 't2'] })
  expect(readdirSync(blobs)).toEqual([stored().records.t.files.a.beforeRef])
})

test('what nothing refers to is removed, and a cleared session starts anew', async () => {
  const { userDataPath, dir, meta, blobs } = openStore()
  const store = createTurnUndoStore(userDataPath)
  const service = createTurnUndoService()
  await runTurn(service, 't', { a: 'one', b: 'two', c: 'one' })
  const record = service.getRecord(sessionId, 't')!
  const state = { activeTurnId: null, stack: ['t'], records: new Map([['t', record]]) }
  await store.writeSessionNow(sessionId, state)
  expect(readdirSync(blobs)).toHaveLength(2)
  // Leaves the blob of 'two' without a reference; the next write of the session has to remove it.
  delete record.files['b']
  // Not awaited on purpose: write, delete and write again are all under way at once and must take
  // effect in this order. A load directly after deleteSession already finds nothing, before the
  // disk has caught up.
  const writing = store.writeSessionNow(sessionId, state)
  const deleting = store.deleteSession(sessionId)
  expect(store.loadSessionSync(sessionId)).toBeNull()
  const next = store.writeSessionNow(sessionId, state)
  await writing
  expect(readdirSync(blobs)).toHaveLength(1)
  await deleting
  await next
  expect(existsSync(meta), 'the new session has not lost its files to the old one').toBe(true)
  await store.deleteSession(sessionId)
  expect(readdirSync(dir)).toEqual([])
  // The id is turned into a file name: the slash becomes one underscore, and so does the colon
  // together with the space after it.
  await store.writeSessionNow('a/b: c', state)
  expect(readdirSync(dir)).toEqual(['a_b_c.blobs', 'a_b_c.json'])
})

test('the next start knows which files the agent has seen only in part', async () => {
  const { start } = openStore()
  // Four of eight characters were shown, so the end of the file is still unseen.
  noteShownToAgent(sessionId, 'run', { path: '/ws/ch7.md', data: 'half', encoding: 'utf8', offset: 0, size: 8 })
  const service = start()
  await runTurn(service, 't')
  // Stands before the first attempt to write, so the note is saved while it is still in force.
  await service.flush()
  const write = () => assertSeenToItsEnd(sessionId, '/ws/ch7.md')
  expect(write).toThrow('只读了一部分')
  // The refusal is given once. A second attempt counts as a decision made in full knowledge and
  // passes.
  expect(write, 'knowingly').not.toThrow()
  // Loading the session in a new service brings the saved note back into the shared state, and the
  // refusal applies again.
  start().getRecord(sessionId, 't')
  expect(write).toThrow('只读了一部分')
})

test('two processes that work with one session in turn keep the turns of both', async () => {
  const { start, plan } = openStore()
  // Both start on an empty folder, so neither has seen the turn of the other. Each has to pick it
  // up from the disk later.
  const [one, two] = [start(), start()]
  await runTurn(one, 'one', { a: 'same', b: 'only one' })
  await one.flush()
  await runTurn(two, 'two', { a: 'same' })
  // 'only one' is referred to by the first process's turn alone. The second must not clear it away
  // as unused when it writes.
  await two.flush()
  expect(one.describeCanRollback(sessionId, 'one').reason).toBe('not-latest')
  expect(planned(one.planRollback({ sessionId, turnId: 'two' }))).toEqual({ a: 'same' })
  one.commitRollback({ sessionId, turnId: 'two' })
  await one.flush()
  // Taking back 'two' must leave the blob of 'same' in place, since turn 'one' refers to it as
  // well.
  expect(planned(plan('one'))).toEqual({ a: 'same', b: 'only one' })
})
