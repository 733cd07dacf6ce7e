/*
 * Runs the peer server on loopback and talks to it as other machines would, over WebSocket, TLS
 * and plain HTTP on one port. startServer gives each test a server with its own store and tight
 * limits, and dial opens a connection whose ask pairs a frame with the next message to arrive. A
 * connection has to say hello before anything else is accepted, and what it says there decides who
 * its later messages come from. The remaining tests cover size limits, floods and refused
 * connections.
 */
import { spawn } from 'node:child_process'
import { on, once } from 'node:events'
import { connect } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { WebSocket } from 'ws'
import { AGENT_LIMITS_DEFAULTS } from '../../../src/foundation/settings/agent-limits-schema.ts'
import { loadPeerKey } from '../../../src/services/peer/peer-key.ts'
import { createPeerServer } from '../../../src/services/peer/server.ts'
import { createPeerStore } from '../../../src/services/peer/store.ts'
import { normalizeIntroduction } from '../../../src/services/peer/wire.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { freePort } from '../../fixtures/network/listen.ts'

/**
 * Each call looks in a new folder, so it makes a new key and with it a different peer id.
 */
const keyOf = () => loadPeerKey(join(tempDir(), 'key'), () => {})

/**
 * The handler hands the envelope back as its result, which lets a test see what the server has
 * made of a frame. Five characters of text and a claim lifetime of one second are small enough to
 * be exceeded at once.
 */
async function startServer(portBase: number, tries = 20, friends = ['friend']) {
  const store = createPeerStore(tempDir(), () => {})
  for (const friend of friends) store.setTrust(friend, 'allow')
  const ports = { peerPortBase: portBase, peerPortTryCount: tries }
  const limits = { ...AGENT_LIMITS_DEFAULTS, ...ports, peerMaxMessageChars: 5, peerClaimTtlMs: 1000 }
  const server = createPeerServer(
    { store, limits: () => limits, log() {} },
    () => normalizeIntroduction({ peerId: 'me', name: 'Me', claims: [{ key: 'a.ts' }] }),
    async (_peer, env) => ({ ok: true, data: env }),
  )
  onTestFinished(server.stop)
  return { ...server, bound: await server.start() }
}

async function dial(port: number, tls?: () => Promise<object>) {
  const link = new WebSocket(`${tls ? 'wss' : 'ws'}://127.0.0.1:${port}/peer`, await tls?.())
  // Listening starts before the connection opens, and messages are queued from then on, so a quick
  // answer isn't missed.
  const answers = on(link, 'message')
  // Resolves with the close code. The empty error listener is needed because an 'error' event
  // without one is thrown.
  const closed = new Promise((resolve) => link.on('close', resolve).on('error', () => {}))
  await once(link, 'open')
  async function ask(frame: object | string) {
    link.send(typeof frame === 'string' ? frame : JSON.stringify(frame))
    return JSON.parse((await answers.next()).value?.[0])
  }
  return { link, ask, closed }
}

test('every frame gets its answer, and a connection speaks only for the peer of its handshake', async () => {
  const server = await startServer(await freePort())
  const { ask, closed } = await dial(server.bound)
  // Each field breaks a rule: the text is 7 characters long where 5 are allowed, 100 hops are cut
  // to 64, 'GRANT' is no known decision, and the sender is someone else.
  const env = {
    type: 'message',
    text: '1234567',
    hops: 100,
    decision: 'GRANT',
    from: { peerId: 'friend', role: 'boss' },
  }
  // The sender as the handshake gave it, with the id cut from 500 to 96 characters and the line
  // break turned into a space. The 'friend' and 'boss' of the envelope must not show up.
  const from = { peerId: 'e'.repeat(96), name: 'two lines', role: '' }
  const steps: [object | string, object][] = [
    ['{', { t: 'ack', id: null, ok: false, error: 'BAD_JSON' }],
    [
      { t: 'ping', id: 'p' },
      { id: 'p', error: 'NOT_AUTHED' },
    ],
    [
      { t: 'hello', peerId: 'e'.repeat(500), name: 'two\nlines' },
      { t: 'hello_ok', v: 1, trusted: false, claims: [] },
    ],
    [{ t: 'ping' }, { t: 'pong' }],
    ['[]', { error: 'UNKNOWN_FRAME' }],
    [
      { t: 'msg', env: { ...env, type: 'Message' } },
      { id: null, error: 'BAD_ENVELOPE' },
    ],
    [{ t: 'msg', env: { ...env, from: {} } }, { error: 'BAD_ENVELOPE' }],
    [
      { t: 'msg', env },
      { id: expect.stringMatching(/^pin_/), data: { text: '12345', hops: 64, decision: null, from } },
    ],
  ]
  // The order matters: the ping is refused before the hello and answered after it.
  for (const [frame, answer] of steps) expect(await ask(frame)).toMatchObject(answer)
  const { data } = await ask({ t: 'msg', env: { ...env, claim: { kind: 'folder', key: 'k', expiresAt: 9e15 } } })
  expect(data.claim.kind).toBe('file')
  expect(data.claim.expiresAt).toBeLessThanOrEqual(Date.now() + 1000)

  for (const peerId of [' ', ['friend'], 'static:127.0.0.1:1']) {
    const nameless = await dial(server.bound)
    expect(await nameless.ask({ t: 'hello', peerId })).toMatchObject({ t: 'hello_err', code: 'BAD_PEER_ID' })
    expect(await nameless.closed).toBe(4002)
  }
  // The first connection is still open, so stopping has to close it, with 1001 for "going away".
  server.stop()
  expect(await closed).toBe(1001)
})

test('a key gives its owner its id, whatever it says, and an allowed one more room than any id alone', async () => {
  const [friend, eve] = [keyOf(), keyOf()]
  const { bound } = await startServer(await freePort(), 1, ['friend', friend.peerId])
  const sayHello = async (peerId: string, tls?: () => Promise<object>) => {
    const { link, ask, closed } = await dial(bound, tls)
    return { link, closed, answer: await ask({ t: 'hello', peerId }) }
  }
  // The key outranks the id that is claimed: 'anybody' with the friend's key is the friend, and
  // eve's key stays eve under the friend's id. Without a key, an id such as 'friend' is taken at
  // its word, but gets only the small frame size.
  const cases = [
    [{ tls: friend.tls, peerId: 'anybody' }, { trusted: true, claims: [{ key: 'a.ts' }] }, 1024],
    [{ tls: eve.tls, peerId: friend.peerId }, { trusted: false, claims: [] }, 64],
    [{ peerId: 'friend' }, { trusted: true, claims: [{ key: 'a.ts' }] }, 64],
  ] as const
  for (const [{ peerId, ...by }, greeting, kilobytes] of cases) {
    const { link, closed, answer } = await sayHello(peerId, 'tls' in by ? by.tls : undefined)
    expect(answer).toMatchObject({ t: 'hello_ok', ...greeting })
    // The first two frames fit and the third is one byte over, for example 65,537 where 65,536 are
    // allowed. 1009 is the close code for a message that is too big.
    for (const length of [kilobytes * 1024, 1, kilobytes * 1024 + 1]) link.send('x'.repeat(length))
    expect(await closed).toBe(1009)
  }
  const keyless = async () => ({ rejectUnauthorized: false })
  // An id made from a key can't be claimed without that key, whether the connection is plain or
  // uses TLS with no client certificate.
  for (const tls of [undefined, keyless])
    expect((await sayHello(friend.peerId, tls)).answer).toMatchObject({ t: 'hello_err', code: 'BAD_PEER_ID' })

  // Reset before it has said anything, or with nothing but the beginning of a handshake.
  for (const bytes of ['', '16', '1603010200010001fc0303']) {
    const socket = connect(bound, '127.0.0.1')
    await once(socket, 'connect')
    // A reset reaches the server as a socket error, and one that nobody handles would end the
    // whole process. The fetch below shows that it still answers.
    socket.write(Buffer.from(bytes, 'hex'), () => socket.resetAndDestroy())
    await once(socket, 'close')
  }
  expect((await fetch(`http://127.0.0.1:${bound}/api/peer/info`)).ok).toBe(true)
})

test('a stranger that never stops is cut off, and so are its next connections', async () => {
  const callOn = (port: number) => fetch(`http://127.0.0.1:${port}/api/peer/info`)
  async function sendFrames(port: number) {
    const { link, ask, closed } = await dial(port)
    await ask({ t: 'hello', peerId: 'eve' })
    for (let count = 0; count < 200; count++) link.send('{}')
    // 1006 means that no close frame came: the socket was dropped, not closed politely.
    expect(await closed).toBe(1006)
  }
  /** For TLS: they hold no frame. A slow machine makes few, so calls use up most of its share before. */
  async function sendNewKeys(port: number) {
    for (let count = 0; count < 50; count++) await callOn(port)
    // s_client takes a line with 'k' as the order to renew its TLS keys, so this asks for renewals
    // without pause. It exits once the server hangs up.
    await once(spawn('sh', ['-c', `yes k | openssl s_client -connect 127.0.0.1:${port}`], { stdio: 'ignore' }), 'exit')
  }
  for (const flood of [sendFrames, sendNewKeys]) {
    const { bound } = await startServer(await freePort())
    await flood(bound)
    // A refused connection makes fetch reject, whereas an HTTP error status would not.
    await expect(callOn(bound), flood.name).rejects.toThrow()
  }
})

test('it takes a free port, tells who listens, and lets no web page in', async () => {
  const { bound } = await startServer(await freePort())
  // The only port it may try is taken, and 0 reports that none was found.
  expect((await startServer(bound, 1)).bound).toBe(0)
  const get = (path: string) => fetch(`http://127.0.0.1:${bound}${path}`)
  expect(await (await get('/api/peer/info?x')).json()).toMatchObject({ ok: true, v: 1, peerId: 'me', port: bound })
  expect((await get('/api/peer/info/')).status).toBe(404)
  // Browsers send an Origin with a WebSocket, so having one is enough to be refused, even from
  // 127.0.0.1. The second case sends none and fails for its path.
  for (const [path, origin] of [['/peer', 'http://127.0.0.1'], ['/other']]) {
    const [error] = await once(new WebSocket(`ws://127.0.0.1:${bound}${path}`, { origin }), 'error')
    expect(error.message).toContain('403')
  }
})
