// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'

// startClient switches to a fake clock. Going back to the real one here also covers a test that
// fails halfway.
afterEach(() => vi.useRealTimers())

/**
 * The order matters: the host is stubbed and the module cache emptied before the import, so each
 * test gets a gateway module with fresh state. The clock is faked after the import, which
 * therefore loads in real time.
 */
async function startClient() {
  const host = { getGatewayInfo: vi.fn(), gatewayRpc: vi.fn().mockResolvedValue({ ok: true, data: 'answer' }) }
  vi.stubGlobal('zolvia', host)
  vi.resetModules()
  const client = await import('../../../src/renderer/core/gateway.ts')
  vi.useFakeTimers()
  return { host, ...client }
}

test('a call waits for a gateway that is still being built, and a failed wait does not block the next', async () => {
  const { host, gatewayCall, gwState } = await startClient()
  host.getGatewayInfo.mockResolvedValue({ rustCore: null })
  // The catch is attached at once because the call fails while the clock is being advanced, when
  // nobody awaits it yet.
  const early = gatewayCall('memory.session_get', { sessionId: 's' }).catch((error: Error) => error.message)
  await vi.advanceTimersByTimeAsync(2000)
  expect([await early, host.getGatewayInfo.mock.calls.length, gwState.authed]).toEqual([
    '本地 Gateway 未启动',
    5,
    false,
  ])

  // The same client asks again after its failed wait and now gets through.
  host.getGatewayInfo.mockResolvedValue({ transport: 'web', rustCore: { enabled: true } })
  expect(await gatewayCall('memory.session_get', { sessionId: 's' })).toBe('answer')
  await gatewayCall('memory.session_get', { sessionId: 's' }, { timeoutMs: 0 })
  // A call without options gets 90 seconds. The explicit 0 must arrive as 0, so a default chosen
  // by truthiness would break this.
  expect(host.gatewayRpc.mock.calls.map(([request]) => request.timeoutMs)).toEqual([90_000, 0])
  expect(gwState).toEqual({ authed: true, transport: 'web', port: null, rustCore: { enabled: true } })
})

test('a failure keeps what callers decide by, and a broken channel says so', async () => {
  const { host, gatewayCall } = await startClient()
  host.getGatewayInfo.mockResolvedValue({ local: { transport: 'unix' }, rustCore: null })
  const error = { code: 'FILE_NOT_FOUND', message: 'gone', retryable: false, suggestedFix: 'look again' }
  // The first call gets an answer that reports a failure, the second a rejected channel.
  host.gatewayRpc.mockResolvedValueOnce({ ok: false, error }).mockRejectedValueOnce(new Error('closed'))
  await expect(gatewayCall('fs.stat', { filePath: 'a' })).rejects.toMatchObject(error)
  await expect(gatewayCall('fs.stat', { filePath: 'a' })).rejects.toThrow('本地 Agent 通道不可用：closed')
})
