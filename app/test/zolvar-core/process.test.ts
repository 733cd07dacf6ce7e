/*
 * Checks the core as a separate process: how it refuses unknown methods, keeps its ledger on disk,
 * reads files, fetches vectors and leaves. Tests talk to a core of their own through
 * `core.bridge`, where `configure` names the data folder or the embedding endpoint and `invoke`
 * makes the calls. `await using` ends that core at the close of its block, which matters where the
 * ledger file is touched afterwards. The hang-up test spawns the binary itself, because it has to
 * close the core's stdin by hand.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readFileSync, rmdirSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { resolveZolvarCoreBinary } from '../../src/foundation/core-client/core-bridge-path.ts'
import { startModelService } from '../fixtures/agent/model-service.ts'
import { startRealCore } from '../fixtures/agent/real-core.ts'
import { tempDir } from '../fixtures/files/temp-dir.ts'

test('a method that is not there says so', async () => {
  await using core = await startRealCore()
  const invoke = core.bridge.invoke as (method: string, params: object) => Promise<unknown>
  for (const method of ['planner.run.nothing', 'codebase.nothing', 'memory.nothing', 'constructor']) {
    // Memory calls wait for a data folder, so without one this call could stay pending instead of
    // being refused. 'constructor' is on the list because plain objects inherit it, and a bare
    // property lookup would find a function.
    if (method.startsWith('memory.')) await core.bridge.configure({ data_dir: core.dataDir })
    await expect(invoke(method, {})).rejects.toMatchObject({
      code: 'UNKNOWN_METHOD',
      message: expect.stringContaining('unknown method'),
    })
  }
})

test('a ledger that can’t be opened is opened by the first call after that', async () => {
  await using core = await startRealCore()
  const dataDir = tempDir()
  const inTheWay = path.join(dataDir, 'ledger.sqlite')
  // A folder at the ledger's path can't be opened as a file, and being empty it is easy to take
  // away again.
  mkdirSync(inTheWay)
  await expect(core.bridge.configure({ data_dir: dataDir })).rejects.toThrow('会话账本打不开')
  await expect(core.bridge.invoke('memory.sessions_list', {})).rejects.toThrow('会话账本打不开')
  // No second `configure` follows, so the next call has to open the ledger itself in the folder
  // named before.
  rmdirSync(inTheWay)
  expect(await core.bridge.invoke('memory.sessions_list', {})).toEqual([])
})

test('damage that shows only when a chat is read says what to do', async () => {
  const dataDir = tempDir()
  const file = path.join(dataDir, 'ledger.sqlite')
  // The end of this block stops the first core, so it no longer holds the ledger when the bytes
  // are changed.
  {
    await using core = await startRealCore()
    await core.bridge.configure({ data_dir: dataDir })
    const { id: sessionId } = await core.bridge.invoke('memory.session_create', {})
    // 100,000 characters fill about 24 pages of 4096 bytes, which leaves whole pages of plain text
    // to damage.
    await core.bridge.invoke('memory.message_append', { sessionId, role: 'user', content: 'long '.repeat(20_000) })
  }
  const bytes = readFileSync(file)
  // `& ~4095` rounds down to the start of a page: offset 90,000 gives 86,016, and eight pages back
  // is 53,248.
  const page = (bytes.lastIndexOf('long long') & ~4095) - 8 * 4096 // one that holds nothing but a part of the text
  writeFileSync(file, bytes.fill(0xab, page, page + 4096))
  await using core = await startRealCore()
  await core.bridge.configure({ data_dir: dataDir })
  const read = core.bridge.invoke('memory.messages_after', { limit: 10 })
  await expect(read).rejects.toMatchObject({ code: 'LEDGER_DAMAGED', message: expect.stringContaining(file) })
})

test('files are read by windows, folders through links', async () => {
  const dir = tempDir()
  const filePath = path.join(dir, 'a.txt')
  writeFileSync(filePath, '一二三')
  mkdirSync(path.join(dir, 'sub'))
  symlinkSync(path.join(dir, 'sub'), path.join(dir, 'link'))
  symlinkSync('/no/such/file', path.join(dir, 'broken'))
  await using core = await startRealCore()
  const { invoke } = core.bridge
  // Offsets and sizes count bytes, and these characters take 3 each in UTF-8. A window of 3 bytes
  // at offset 3 is exactly 二 with 3 bytes left, hence `truncated`; an offset past the end gives
  // empty data, not an error.
  const facts = { path: filePath, size: 9 }
  const windows = [
    [{}, { ...facts, encoding: 'utf8', data: '一二三', offset: 0, truncated: false }],
    [
      { offset: 3, maxBytes: 3 },
      { ...facts, encoding: 'utf8', data: '二', offset: 3, truncated: true },
    ],
    [
      { offset: 6, encoding: 'base64' },
      { ...facts, encoding: 'base64', data: '5LiJ', offset: 6, truncated: false },
    ],
    [{ offset: 99 }, { ...facts, encoding: 'utf8', data: '', offset: 99, truncated: false }],
  ] as const
  for (const [window, expected] of windows)
    expect(await invoke('fs.read_file', { filePath, ...window })).toEqual(expected)
  await expect(invoke('fs.read_file', { filePath: `${filePath}x` })).rejects.toThrow('No such file')
  const entries = await invoke('fs.list_dir', { dirPath: dir })
  // A link to a folder counts as a folder, and the link without a target is left out.
  expect(entries.map(({ name, isDirectory }) => [name, isDirectory]).sort()).toEqual([
    ['a.txt', false],
    ['link', true],
    ['sub', true],
  ])
  expect(await invoke('fs.list_dir', { dirPath: '/no/such/dir' })).toEqual([])
})

test('vectors come from the configured endpoint, one for each text and in order', async () => {
  await using service = await startModelService()
  await using core = await startRealCore()
  const { invoke, configure } = core.bridge
  await expect(invoke('embedding.query', { texts: ['a'] })).rejects.toMatchObject({ code: 'EMBEDDING_DISABLED' })
  await configure({ embedding: { baseUrl: service.baseUrl, model: 'vectors', dimensions: 8 } })
  const texts = Array.from({ length: 150 }, (_, i) => `text ${i}`)
  const { vectors } = await invoke('embedding.query', { texts })
  const [single] = (await invoke('embedding.query', { texts: ['text 149'] })).vectors
  expect(vectors).toHaveLength(150)
  expect(vectors[149]).toEqual(single)
})

test('when the host is gone the core hangs up the model and leaves', async () => {
  await using service = await startModelService([{ holdStart: new Promise(() => {}) }])
  const core = spawn(resolveZolvarCoreBinary()!, ['serve-stdio'], { stdio: ['pipe', 'ignore', 'inherit'] })
  // Listening starts before stdin is closed, so the exit event can't be missed.
  const exit = once(core, 'exit')
  core.stdin.write(`${JSON.stringify({ id: 1, method: 'llm.complete', params: { url: service.chatUrl, body: {} } })}\n`)
  const request = await service.received(1)
  core.stdin.end()
  await request.hungUp
  expect(await exit).toEqual([0, null])
})

test('the ledger: calls wait for its folder, and what was written just before a stop is kept', async () => {
  const first = tempDir()
  const second = tempDir()
  await using core = await startRealCore()
  const { invoke, configure, stop, start } = core.bridge
  // Awaiting this here would hang, since the call settles after `configure` has named a folder.
  const early = invoke('memory.session_create', { title: 'early' })
  await configure({ data_dir: first })
  const { id: sessionId } = await early
  const lost = invoke('memory.message_append', { sessionId, role: 'user', content: 'last words' })
  // The caller is told that the core stopped, yet the message must be on disk, as the read from
  // the first folder shows later.
  await Promise.all([expect(lost).rejects.toThrow('zolvar-core 已停止'), stop()])

  await start()
  await configure({ data_dir: second })
  expect(await invoke('memory.session_get', { sessionId })).toBeNull()
  await configure({ data_dir: first })
  expect(await invoke('memory.messages_recent', { sessionId })).toMatchObject([{ content: 'last words' }])
  // A refused folder must leave the one before it in use.
  await expect(configure({ data_dir: '/dev/null/no' })).rejects.toThrow()
  await expect(invoke('memory.session_get', { sessionId })).resolves.toMatchObject({ id: sessionId })
})
