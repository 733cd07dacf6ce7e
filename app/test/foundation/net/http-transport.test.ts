import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import { syncBuiltinESMExports } from 'node:module'
import type { Socket } from 'node:net'
import os from 'node:os'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { transportFor } from '../../../src/foundation/net/http-transport.ts'
import { listen } from '../../fixtures/network/listen.ts'
import { waitFor } from '../../fixtures/waiting.ts'

/** As when a VPN is switched on. */
function changeNetwork() {
  const interfaces = vi.spyOn(os, 'networkInterfaces').mockReturnValue({})
  syncBuiltinESMExports()
  onTestFinished(() => {
    interfaces.mockRestore()
    syncBuiltinESMExports()
  })
}

test('a connection is kept for the next request until the network changes; what is under way goes on', async () => {
  const sockets: Socket[] = []
  const server = createServer((request, response) => request.url === '/slow' || response.end('OK'))
  server.on('connection', (socket) => sockets.push(socket))
  const base = `http://127.0.0.1:${await listen(server)}`
  onTestFinished(() => void server.close())
  const ask = async (path: string) => {
    const url = new URL(path, base)
    const { open, agent } = await transportFor(url)
    const [response] = await once(open(url, { agent }).end(), 'response')
    return text(response)
  }
  const closed = () => sockets.map((socket) => socket.destroyed)

  await ask('/')
  const slowRequest = once(server, 'request')
  const slow = ask('/slow')
  const [, slowResponse] = (await slowRequest) as [unknown, ServerResponse]
  await ask('/')
  await ask('/')
  expect(closed()).toEqual([false, false])

  changeNetwork()
  await ask('/')
  await waitFor(() => expect(closed()).toEqual([false, true, false]))
  slowResponse.end('late')
  expect(await slow).toBe('late')
  await waitFor(() => expect(closed()).toEqual([true, true, false]))
})
