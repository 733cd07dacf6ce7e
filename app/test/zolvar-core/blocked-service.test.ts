// A model service behind a network that lets nobody through to it.
import { once } from 'node:events'
import { createServer, type Socket } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { askModel } from '../../src/zolvar-core/llm/request.ts'
import { listen } from '../fixtures/network/listen.ts'

test.each<[string, (hello: Socket) => void]>([
  ['drops its packets', () => vi.advanceTimersByTime(15_000)],
  ['cuts it off', (hello) => hello.resetAndDestroy()],
])('a network that %s is named soon, with the way out', async (_what, block) => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const server = createServer()
  onTestFinished(() => void server.close())
  const url = `https://127.0.0.1:${await listen(server)}/v1`
  const signal = new AbortController().signal
  const answer = askModel({ url, headers: undefined, body: {}, stream: true, signal, onPiece() {} })
  answer.catch(() => {}) // it is looked at below
  const [socket] = (await once(server, 'connection')) as [Socket]
  await once(socket, 'data')
  block(socket)
  await expect(answer).rejects.toThrow(`${url}：从当前网络连不上这个服务：请使用代理`)
})
