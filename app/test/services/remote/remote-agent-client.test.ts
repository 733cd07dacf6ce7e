/*
 * Runs the client of the remote agent against a WebSocket server on the local machine, to check
 * how calls share, lose and replace their connections. Each call goes through a client looked up
 * by host name, socket path and workspace root, and that client opens a channel and greets the
 * server before it sends. The clients outlive a single call, so every server started here drops
 * them when its test ends. Calls the server holds back let a test cut or answer them at a chosen
 * moment.
 */
import { once } from 'node:events'
import { type AddressInfo, connect } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type WebSocket, WebSocketServer } from 'ws'
import {
  getRemoteAgentClient,
  invalidateRemoteAgentClient,
  invalidateRemoteAgentsForEndpoint,
  isChannelDownError,
  type RemoteAgentInfo,
  remoteAgentKey,
} from '../../../src/services/remote/remote-agent-client.ts'

/** Answers `echo` with its name and the declared root, and holds every other call. */
async function startDaemon(name = 'ann@box:22') {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  await once(server, 'listening')
  onTestFinished(() => {
    // The clients go first, because closing the server does not end connections that are already
    // open.
    invalidateRemoteAgentClient()
    server.close()
  })
  const held: { socket: WebSocket; answer(fields: object): void }[] = []
  server.on('connection', (socket) => {
    let root = ''
    socket.on('message', (message) => {
      const { type, id, method, workspace } = JSON.parse(String(message))
      const answer = (fields: object) => socket.send(JSON.stringify({ type: 'result', id, ...fields }))
      // The first root named on a connection sticks, so the answer to echo shows what the
      // connection was opened for, not what a later call says.
      root ||= workspace
      if (type === 'hello') answer({ type: 'hello_ok' })
      else if (method === 'echo') answer({ ok: true, data: `${name} ${root}` })
      else held.push({ socket, answer })
    })
  })
  // Counting how often this runs is how the tests tell a shared connection from a new one.
  const openChannel = vi.fn(async () => connect((server.address() as AddressInfo).port, '127.0.0.1'))
  const infoOf = (workspaceRoot: string): RemoteAgentInfo => ({
    key: remoteAgentKey(name, '/agent.sock', workspaceRoot),
    socketPath: '/agent.sock',
    workspaceRoot,
    runtimeSource: 'bundled',
    remoteAgent: true,
    remoteGateway: true,
    openChannel,
  })
  const call = (method: string, root = '/app', timeoutMs?: number) =>
    getRemoteAgentClient(infoOf(root)).call(method, {}, timeoutMs)
  const untilHeld = (count: number) => expect.poll(() => held.length).toBe(count)
  return { call, held, untilHeld, openChannel, server }
}

test('calls share one channel, and one whose channel is lost is reported and never sent again', async () => {
  const { call, held, untilHeld, openChannel } = await startDaemon()
  // Both promises are watched from the start, so neither rejection is left unhandled while the
  // test waits.
  const writes = Promise.allSettled([call('write'), call('write')])
  await untilHeld(2)
  expect(openChannel).toHaveBeenCalledTimes(1)
  held[0]!.socket.terminate()
  for (const outcome of await writes) {
    expect(outcome).toMatchObject({ reason: { code: 'REMOTE_AGENT_DISCONNECTED', message: 'Remote Agent 已断开' } })
    expect(isChannelDownError(Object(outcome).reason)).toBe(true)
  }
  expect(await call('echo')).toBe('ann@box:22 /app')
  // A second channel was opened for echo, and still only two writes arrived: the lost ones were
  // not repeated.
  expect([openChannel.mock.calls.length, held.length]).toEqual([2, 2])
})

test("a time-out and a failure end only their own call, and the daemon's fields arrive", async () => {
  const { call, held, untilHeld } = await startDaemon()
  await expect(call('slow', '/app', 5)).rejects.toMatchObject({ code: 'REMOTE_AGENT_RPC_TIMEOUT', method: 'slow' })
  const refused = call('refused').catch(Object)
  // The call that timed out stays in the list as the first entry, so the refused one is the
  // second.
  await untilHeld(2)
  // An answer to a call that has already ended must be dropped and must not settle the other one.
  held[0]!.answer({ ok: true, data: 'late' })
  // The error has no message, so the client's own default text is expected below.
  held[1]!.answer({ ok: false, error: { code: 'NO', retryable: false, suggestedFix: 'stop' } })
  const fields = { code: 'NO', message: 'Remote Agent RPC 失败', retryable: false, suggestedFix: 'stop' }
  expect(await refused).toMatchObject(fields)
  expect(isChannelDownError(await refused)).toBe(false)
})

test('an attempt that is given up does not disturb the next one', async () => {
  const { call, openChannel } = await startDaemon()
  // Object returns the error it is given, which turns the rejection into a value to look at later.
  const overtaken = call('echo').catch(Object)
  invalidateRemoteAgentClient()
  expect(await call('echo')).toBe('ann@box:22 /app')
  expect(await overtaken).toMatchObject({ code: 'REMOTE_AGENT_CLOSED', retryable: true })
  const [first, second] = await Promise.all(openChannel.mock.results.map(({ value }) => value))
  expect([first.destroyed, second.destroyed]).toEqual([true, false])
})

test('two hosts with the same paths have connections of their own', async () => {
  const [one, other] = await Promise.all([startDaemon('ann@one:22'), startDaemon('ann@other:22')])
  expect([await one.call('echo'), await other.call('echo')]).toEqual(['ann@one:22 /app', 'ann@other:22 /app'])
  invalidateRemoteAgentsForEndpoint('ann@one:22')
  await Promise.all([one.call('echo'), other.call('echo')])
  // Only the first host had to open a second channel.
  expect([one.openChannel.mock.calls.length, other.openChannel.mock.calls.length]).toEqual([2, 1])
})

test('a seventh root closes an idle connection, never one that is writing', async () => {
  const { call, held, untilHeld, server } = await startDaemon()
  const write = call('write', '/0')
  await untilHeld(1)
  // With /0 there are eight roots and room for six connections. /0 is the oldest but has a call
  // under way, so two idle ones must go instead.
  for (let root = 1; root < 8; root++) await call('echo', `/${root}`)
  await expect.poll(() => server.clients.size).toBe(6)
  held[0]!.answer({ ok: true, data: 'written' })
  expect(await write).toBe('written')
})
