import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type CoreBridgeOptions, createCoreBridge } from '../../../src/foundation/core-client/core-bridge.ts'
import { findCore, resolveZolvarCoreBinary } from '../../../src/foundation/core-client/core-bridge-path.ts'
import type { CoreEvent } from '../../../src/foundation/core-client/core-protocol.ts'
import { resolveCoreRpcTimeoutMs } from '../../../src/foundation/core-client/core-rpc-timeouts.ts'
import { waitFor } from '../../fixtures/waiting.ts'

type AnyInvoke = (method: string, params?: object, timeoutMs?: number) => Promise<unknown>
interface Received {
  id: unknown
  method?: string
  params?: object
  type?: string
}

const FAKE_CORE = path.join(import.meta.dirname, '../../fixtures/agent/fake-core.ts')

/** Bytes as the fake core takes them, so that a piece can end inside a character. */
const bytes = (text: string) => Buffer.from(text).toString('latin1')

async function startFake(options: Partial<CoreBridgeOptions> = {}) {
  const log: string[] = []
  const bridge = createCoreBridge({
    binaryPath: process.execPath,
    args: [FAKE_CORE],
    log: (line) => void log.push(line),
    ...options,
  })
  onTestFinished(bridge.stop)
  const invoke = bridge.invoke as AnyInvoke
  const received = async () => (await invoke('fake.received')) as Received[]
  return { bridge, invoke, log, received }
}

test('lines: split, joined and broken ones are each read once and whole', async () => {
  const { bridge, invoke, log } = await startFake()
  await bridge.start()
  const events: CoreEvent[] = []
  bridge.onCoreEvent(() => {
    throw new Error('a listener')
  })
  bridge.onCoreEvent((event) => void events.push(event))
  const event = (content: string) => JSON.stringify({ type: 'event', event: { type: 'agent.delta', content } })
  const long = bytes(event('语'.repeat(50_000)))
  const middle = long.indexOf('è') + 1001
  await invoke('fake.write', {
    pieces: [
      bytes(`${event('一')}\r\n\n${event('二')}\nno json ${'x'.repeat(300)}\n[]\n`),
      long.slice(0, middle),
      long.slice(middle, middle + 1),
      `${long.slice(middle + 1)}\n`,
    ],
  })
  await waitFor(() => expect(events).toHaveLength(3))
  expect(events.map((each) => (each as { content: string }).content)).toEqual(['一', '二', '语'.repeat(50_000)])
  expect(log).toContain(`zolvar-core 无效 JSON: no json ${'x'.repeat(192)}`)
  expect(log).toContain('core event listener 抛错: a listener')
})

test('a call that times out is cancelled in the core by its kind, and its late answer is dropped', async () => {
  const { bridge, invoke, log, received } = await startFake()
  await bridge.start()
  const calls = ['agent.run.start', 'planner.run.continue', 'memory.sessions_list']
  for (const method of calls)
    await expect(invoke(method, { runId: 'run-1' }, 20)).rejects.toMatchObject({
      message: `zolvar-core 超时: ${method}`,
      code: 'CORE_RPC_TIMEOUT',
    })
  await invoke('fake.write', { pieces: [`${JSON.stringify({ id: 2, result: 'late' })}\n`] })
  const methods = (await received()).map(({ method }) => method)
  expect(methods.filter((method) => method?.endsWith('.cancel'))).toEqual(['agent.run.cancel', 'planner.run.cancel'])
  expect(log.filter((line) => !line.includes('RPC_SLOW'))).toEqual(
    calls.map((method) => expect.stringMatching(`RPC_TIMEOUT ${method} id=\\d+ timeoutMs=20`)),
  )
})

test('a run is waited for as long as its answer grows', async () => {
  const { bridge, invoke } = await startFake()
  await bridge.start()
  const heard = vi.fn()
  bridge.onCoreEvent(heard)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const ended = vi.fn()
  const [run, other] = ['run-1', 'run-2'].map((runId) => invoke('agent.run.tools', { runId }).catch(ended))
  const event = { type: 'agent.delta', runId: 'run-1', content: '', reasoning: '' }
  for (const count of [1, 2, 3]) {
    vi.advanceTimersByTime(300_000)
    await invoke('fake.write', { pieces: [`${JSON.stringify({ type: 'event', event })}\n`] })
    await waitFor(() => expect(heard).toHaveBeenCalledTimes(count))
  }
  await other
  expect(ended).toHaveBeenCalledOnce()
  vi.advanceTimersByTime(660_000)
  await run
  expect(ended).toHaveBeenCalledTimes(2)
})

test('abortPending ends the calls of one run at once and tells the core', async () => {
  const { bridge, invoke, received } = await startFake()
  await bridge.start()
  const outcome = (params: object, method = 'memory.request_snapshot_append') =>
    invoke(method, params).catch((error) => `${error.name} ${error.code} ${error.message}`)
  const first = outcome({ runId: 'run-1' })
  const second = outcome({ run_id: ' run-1 ' })
  const other = outcome({ runId: 'run-2' })
  const plain = outcome({}, 'memory.sessions_list')

  expect(bridge.abortPending()).toEqual({ abortedIds: [], runId: null, runIds: [] })
  expect(bridge.abortPending({ runId: 'run-1' })).toEqual({ abortedIds: [2, 3], runId: 'run-1', runIds: ['run-1'] })
  expect(await Promise.all([first, second])).toEqual(Array(2).fill('AbortError CORE_RPC_CANCELLED 已停止'))
  expect(bridge.abortPending({ ids: [5], reason: 'enough' })).toEqual({ abortedIds: [5], runId: null, runIds: [] })
  expect(await plain).toBe('AbortError CORE_RPC_CANCELLED enough')
  expect((await received()).slice(5, -1).map(({ method, params }) => [method, params])).toEqual([
    ['rpc.cancel', { runId: 'run-1', ids: [2, 3] }],
    ['agent.run.cancel', { runId: 'run-1' }],
    ['planner.run.cancel', { runId: 'run-1' }],
    ['rpc.cancel', { ids: [5] }],
  ])
  await bridge.stop()
  expect(await other).toBe('Error undefined zolvar-core 已停止')
})

test('what the core asks of the host is answered whatever the handler does', async () => {
  const { bridge, invoke, received } = await startFake()
  await bridge.start()
  const answers: Record<string, () => unknown> = {
    nothing: () => undefined,
    failing: () => Promise.reject(new Error('no luck')),
  }
  for (const [method, handler] of Object.entries(answers))
    bridge.onCoreCall(method as 'round.prepare', handler as () => { messages: null })
  const ask = (id: string, method: string) => `${JSON.stringify({ type: 'call', id, method })}\n`
  await invoke('fake.write', { pieces: [ask('a', 'nothing'), ask('b', 'failing'), ask('c', 'unknown')] })
  const replies = async () => (await received()).filter(({ type }) => type === 'reply')
  await waitFor(async () =>
    expect((await replies()).sort((a, b) => (String(a.id) < String(b.id) ? -1 : 1))).toEqual([
      { type: 'reply', id: 'a', result: null },
      { type: 'reply', id: 'b', error: { code: 'HOST_CALL_FAILED', message: 'no luck' } },
      { type: 'reply', id: 'c', error: { code: 'HOST_CALL_UNSUPPORTED', message: '宿主未实现 unknown' } },
    ]),
  )
})

test('an exit keeps the last answer, fails the other calls with the last words, and a new start goes on counting', async () => {
  const { bridge, invoke, received } = await startFake()
  await bridge.start()
  const answered = invoke('memory.sessions_list')
  const lost = invoke('memory.sessions_with_messages')
  const exit = invoke('fake.exit', { code: 3, stderr: 'disk `x` full\n', pieces: ['{"id":2,"result":"saved"}\n'] })
  await expect(answered).resolves.toBe('saved')
  for (const call of [lost, exit])
    await expect(call).rejects.toThrow("zolvar-core 已退出\ncode=3 signal=\ndisk 'x' full")
  expect(bridge.isReady()).toBe(false)
  await expect(invoke('core.ping')).rejects.toThrow('zolvar-core 未启动')
  expect(await bridge.configure({})).toEqual({ ok: false, reason: 'not_running' })

  await Promise.all([bridge.start(), bridge.start()])
  expect(bridge.isReady()).toBe(true)
  expect((await received()).map(({ id }) => id)).toEqual([5, 6])
})

test('a start that fails says why', async () => {
  const silent = await startFake({ env: { FAKE_CORE_PING: 'none' }, pingTimeoutMs: 300 })
  await expect(silent.bridge.start()).rejects.toMatchObject({
    code: 'CORE_RPC_TIMEOUT',
    message: 'zolvar-core 超时: core.ping',
  })
  const missing = await startFake({ binaryPath: '/no/such/core' })
  await expect(missing.bridge.start()).rejects.toMatchObject({ code: 'ENOENT' })
  const dying = await startFake({ args: ['-e', 'console.error("no ledger"); process.exit(4)'] })
  await expect(dying.bridge.start()).rejects.toMatchObject({
    code: 'CORE_START_FAILED',
    message: 'zolvar-core 已退出\ncode=4 signal=\nno ledger',
  })
  for (const { bridge } of [silent, missing, dying]) expect(bridge.isReady()).toBe(false)
})

test('the executable is the configured file or that of the development tree, unless the core is switched off', () => {
  vi.stubEnv('ZOLVAR_CORE_BIN', ` ${FAKE_CORE} `)
  expect(resolveZolvarCoreBinary()).toBe(FAKE_CORE)
  vi.stubEnv('ZOLVAR_CORE_BIN', '/no/such/core')
  expect(resolveZolvarCoreBinary()).toMatch(/app\/build\/zolvar-core\/zolvar-core$/)
  expect(findCore()).toBe(resolveZolvarCoreBinary())
  vi.stubEnv('ZOLVAR_CORE', '0')
  expect(findCore()).toBe(null)
})

test('a positive time-out of the caller wins over the table', () => {
  const cases = [
    ['agent.run.tools', undefined, 660_000],
    ['codebase.status', 0, 15_000],
    ['memory.sessions_list', '5', 120_000],
    ['memory.sessions_list', 5, 5],
    ['memory.sessions_list', Number.POSITIVE_INFINITY, 2 ** 31 - 1],
  ] as const
  for (const [method, given, expected] of cases) expect(resolveCoreRpcTimeoutMs(method, given)).toBe(expected)
})

test('a start does not fail because the host was too busy to read the answer', async () => {
  const { bridge } = await startFake({ pingTimeoutMs: 60_000 })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const started = bridge.start()
  const now = Date.now
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 5000) // the timer comes late
  vi.advanceTimersByTime(60_000)
  await expect(started).resolves.toBeUndefined()
})
