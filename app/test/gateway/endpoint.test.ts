/*
 * Checks where the local gateway listens and how a running one is detected. The address depends on
 * the port variable, the platform and the data folder; the detection is tried on a real socket.
 */
import { once } from 'node:events'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import {
  describeLocalGatewayEndpoint,
  isEndpointListening,
  resolveLocalGatewayEndpoint,
} from '../../src/gateway/endpoint.ts'
import { tempDir } from '../fixtures/files/temp-dir.ts'

test('the endpoint is private unless a port is named', () => {
  const resolveFor = (port: string | undefined, platform: NodeJS.Platform, userDataPath = '/home/u/Data') =>
    describeLocalGatewayEndpoint(
      resolveLocalGatewayEndpoint({ userDataPath, platform, env: port ? { ZOLVIA_GATEWAY_PORT: port } : {} }),
    )
  // A named port needs no data folder, so the empty path passes here but throws further down.
  expect(resolveFor('4100', 'linux', '')).toBe('ws://127.0.0.1:4100')
  for (const port of [undefined, '0', '-5', 'abc'])
    expect(resolveFor(port, 'linux')).toBe('unix:/home/u/Data/gateway.sock')
  const pipe = resolveFor(undefined, 'win32')
  expect(pipe).toMatch(/^pipe:\\\\\.\\pipe\\zolvar-gateway-[0-9a-f]{16}$/)
  // The pipe name is derived from the data path without regard to case, so one folder gives one
  // pipe.
  expect(resolveFor(undefined, 'win32', '/HOME/u/data')).toBe(pipe)
  expect(resolveFor(undefined, 'win32', '/home/u/other')).not.toBe(pipe)
  expect(() => resolveFor(undefined, 'linux', '')).toThrow('resolveLocalGatewayEndpoint 需要 userDataPath')
  expect(describeLocalGatewayEndpoint(null)).toBe('未启动')
})

test('a running instance is found by one that is too busy to listen, and would take its socket away', async () => {
  const path = join(tempDir(), 's')
  const server = createServer().listen(path)
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const isListening = isEndpointListening({ transport: 'unix', path }, 1)
  const busyUntil = Date.now() + 20
  // This loop blocks the event loop for 20 ms, so the probe can handle neither its connection nor
  // a timer meanwhile. Judging by elapsed time alone it would report false, and the caller would
  // take the socket for abandoned.
  while (Date.now() < busyUntil);
  expect(await isListening).toBe(true)
})
