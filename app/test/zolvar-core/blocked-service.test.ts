// A model service behind a network that lets nobody through to it.
import { once } from 'node:events'
import { createServer, type Socket } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { askModel } from '../../src/zolvar-core/llm/request.ts'
import { listen } from '../fixtures/network/listen.ts'

test.each<[string, (hello: Socket) => void, url?: string]>([
  ['drops its packets', () => vi.advanceTimersByTime(15_000)],
  ['cuts it off', (hello) => hello.resetAndDestroy()],
  ['drops those of a proxy', () => vi.advanceTimersByTime(15_000), 'https://model.example/v1'],
])('a network that %s is named soon, with the way out', async (_what, block, remote) => {
  // Only setTimeout is faked, so the sockets work as usual while the 15 seconds of silence pass at
  // once.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const server = createServer()
  onTestFinished(() => void server.close())
  const place = `127.0.0.1:${await listen(server)}`
  vi.stubEnv('https_proxy', place)
  // Without an address of its own, a row asks the silent server directly; the row with one can
  // reach that server only as its proxy.
  const url = remote ?? `https://${place}/v1`
  const signal = new AbortController().signal
  const answer = askModel({ url, headers: undefined, body: {}, stream: true, signal, onPiece() {} })
  answer.catch(() => {}) // it is looked at below
  const [socket] = (await once(server, 'connection')) as [Socket]
  // Once the first bytes are here, the connection stands and the client is waiting for a reply,
  // which is when the block must strike.
  await once(socket, 'data')
  block(socket)
  await expect(answer).rejects.toThrow(`${url}：从当前网络连不上这个服务：请使用代理`)
})
