// Addresses, project keys, stored files and the discovery's table.
import { createHash, generateKeyPairSync } from 'node:crypto'
import { createSocket, Socket } from 'node:dgram'
import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { readJsonFile } from '../../../src/foundation/base/json-file.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../../src/foundation/settings/agent-limits-schema.ts'
import { peerAge, peerRowsFor } from '../../../src/renderer/panes/bot/peer-rows.ts'
import { lanHosts, subnetBroadcastAddresses } from '../../../src/services/net/lan-addresses.ts'
import { createPeerDiscovery } from '../../../src/services/peer/discovery.ts'
import { askingPeerIn, inboundText, replyText } from '../../../src/services/peer/letters.ts'
import { findPeerIn, listPeers } from '../../../src/services/peer/peer-list.ts'
import { createPeerStore } from '../../../src/services/peer/store.ts'
import { normalizeIntroduction, type PeerEnvelope } from '../../../src/services/peer/wire.ts'
import { workspaceInfoFor } from '../../../src/services/peer/workspace-key.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { freePort } from '../../fixtures/network/listen.ts'
import { waitFor } from '../../fixtures/waiting.ts'

test('addresses are ranked, and each subnet has one broadcast address', () => {
  // Splits each CIDR into the entry shape the address functions take. Each entry is IPv4 and not
  // internal, so only its range, its number and its interface's name are left to decide its rank.
  const at = (...cidrs: string[]) =>
    cidrs.map((cidr) => ({ address: cidr.split('/')[0]!, cidr, family: 'IPv4', internal: false }))
  // A virtual adapter stands first and Ethernet near the end, so a list that merely kept the input
  // order would fail.
  const interfaces = {
    'VirtualBox Host-Only Network': at('192.168.56.1/24'),
    eth0: at('10.0.0.10/8', '10.0.0.9/8', '172.20.5.6/20', '169.254.1.1/16', '198.18.0.1/15', '100.64.0.1/32'),
    campus: at('11.22.33.44/24'),
    Ethernet: at('10.0.0.50/8'),
    virbr0: at('192.168.122.1/24'),
  }
  expect(lanHosts(interfaces)).toEqual([
    '10.0.0.50',
    '10.0.0.9',
    '10.0.0.10',
    '172.20.5.6',
    '11.22.33.44',
    '192.168.122.1',
    '192.168.56.1',
    '100.64.0.1',
  ])
  expect(subnetBroadcastAddresses(interfaces)).toEqual([
    '192.168.56.255',
    '10.255.255.255',
    '172.20.15.255',
    '11.22.33.255',
    '192.168.122.255',
  ])
})

test('a project is known by its remote, else by the name of its repository, else by its path', () => {
  const dir = tempDir()
  // Only 'a' names a remote, whose host is lower-cased and whose '.git' ending is dropped. 'App'
  // has an empty config, so its folder name counts, in lower case. 'a/sub' has no config of its
  // own and falls back to its path: the remote of the folder above is not inherited.
  writeFiles(dir, { 'a/.git/config': '[remote "origin"]\nurl = git@Host:org/repo.git', 'App/.git/config': '' })
  for (const [folder, identity] of [
    ['a', 'git:host/org/repo'],
    ['App', 'repo:app'],
    ['a/sub', `path:${dir.toLowerCase()}/a/sub`],
  ] as const)
    expect(workspaceInfoFor(join(dir, folder)).key).toBe(createHash('sha1').update(identity).digest('hex').slice(0, 12))
  // An ssh address is no local folder: the last part of its path gives the name, and the address
  // itself is kept whole as the path.
  const onHost = 'ssh://ann@build:22/srv/app'
  expect(workspaceInfoFor(onHost)).toMatchObject({ name: 'app', path: onHost })
})

test('damaged files give defaults, and what is changed is there at the next start', () => {
  const dir = tempDir()
  const room = (roomId: string, status: string, createdAt: number) => ({ roomId, status, createdAt })
  // Each file is damaged in its own way: a malformed id, values of the wrong type, an unknown
  // status, JSON that breaks off, a room with an unknown status. One bad entry must not cost the
  // good ones beside it.
  writeFiles(join(dir, 'peer'), {
    'identity.json': '{"peerId":"peer_ABC","name":" a\\tb "}',
    'settings.json': '{"enabled":0,"autoTurn":"yes","autoTrust":"true"}',
    'trusted-peers.json': '{"a":{"status":"maybe"},"__proto__":{"status":"deny"}}',
    'session-links.json': '{"s',
    'rooms.json': JSON.stringify({
      rooms: [room('a', 'open', 1), room('b', 'closed', 2), room('c', 'closed', 3), room('d', '?', 4)],
    }),
  })
  const store = createPeerStore(dir, () => {})
  // The malformed id is replaced by a new one, while the name survives with its tab turned into a
  // space and its ends trimmed.
  expect(store.identity()).toMatchObject({ peerId: expect.stringMatching(/^peer_[0-9a-f]{32}$/), name: 'a b' })
  // Only real booleans count. 0, "yes" and "true" are all ignored, which leaves the defaults on,
  // on and off.
  expect(store.settings()).toEqual({ enabled: true, autoTurn: true, autoTrust: false })
  // The host is trimmed and the port "80" becomes a number; the entry with port 80.5 does not
  // survive.
  expect(
    store.setStaticPeers([
      { host: ' h ', port: '80' },
      { host: 'h', port: 80.5 },
    ]),
  ).toEqual([{ host: 'h', port: 80, name: '' }])
  // The same store has to notice an edit made on disk while it runs, and to read it despite the
  // trailing comma. Since the default is true, false can only come from the file.
  writeFiles(join(dir, 'peer'), { 'settings.json': '{"enabled":false,}' })
  expect(store.settings().enabled).toBe(false)
  store.setTrust('b', 'allow', 'Bob')
  store.linkSession('s', 'b')
  store.markChatSession('s')
  store.createRoom({ roomId: 'e', title: 'new', projectKey: '', members: ['b'] }, 3)

  // A second store on the same folder stands in for a restart: whatever the first kept only in
  // memory would be missing here.
  const next = createPeerStore(dir, () => {})
  expect(next.identity()).toEqual(readJsonFile(join(dir, 'peer/identity.json')))
  expect(next.identity().peerId).toBe(store.identity().peerId)
  // '__proto__' must be kept as an ordinary key, and 'toString' must not find the method every
  // object inherits. The method is passed to map on its own, so it has to work without its store
  // as receiver.
  expect(['a', 'b', '__proto__', 'toString'].map(next.trustStatus)).toEqual(['', 'allow', 'deny', ''])
  expect(next.bindings()).toEqual({ links: { s: 'b' }, chatSessions: ['s'] })
  // The 3 given to createRoom leaves three rooms, newest first. 'b' goes as the oldest closed one,
  // while 'a' is older still but open and stays; 'd' was dropped for its unknown status.
  expect(next.rooms().map(({ roomId }) => roomId)).toEqual(['e', 'c', 'a'])
  // The unreadable links were set aside under a new name before being overwritten, and just once
  // although two stores have opened the folder.
  const copies = readdirSync(join(dir, 'peer')).filter((name) => name.startsWith('session-links.json.corrupt-'))
  expect(copies).toHaveLength(1)
})

test('with its first key a machine gets its id for good, and forgets whom it has allowed by an id that proves nothing', async () => {
  const dir = tempDir()
  const [proved, unproved] = [`peer_${'a'.repeat(32)}`, `peer_${'a'.repeat(18)}`]
  const allow = { status: 'allow', name: 'Bob' }
  // An X25519 key is valid PEM but can't sign, so it is of no use for a certificate, and the store
  // has to cope with finding one in the key's place.
  writeFiles(dir, {
    'peer-identity.key': generateKeyPairSync('x25519').privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    'peer/identity.json': JSON.stringify({ peerId: unproved, name: 'me' }),
    'peer/trusted-peers.json': JSON.stringify({ [proved]: allow, [unproved]: allow, eve: { status: 'deny' } }),
    'peer/session-links.json': JSON.stringify({ one: proved, two: unproved }),
    'peer/rooms.json': JSON.stringify({
      rooms: [proved, unproved].map((peerId) => ({ roomId: peerId, members: [proved, peerId], status: 'open' })),
    }),
  })
  // Both stores are made before either is asked for anything, and must still end up with one and
  // the same identity.
  const [store, second] = [createPeerStore(dir, () => {}), createPeerStore(dir, () => {})]
  // The permission for the short id is gone, but the refusal of 'eve' stays, although that id
  // proves no more: forgetting it would undo the user's decision.
  expect([proved, unproved, 'eve'].map(store.trustStatus)).toEqual(['allow', '', 'deny'])
  expect(second.identity()).toEqual({ ...store.identity(), name: 'me', peerId: expect.stringMatching(/^peer_\w{32}$/) })
  expect([store.bindings().links, store.rooms()]).toMatchObject([{ one: proved }, [{ roomId: proved }]])
  // Permissions are swept once, when the key is first made. One given to such an id afterwards has
  // to outlive the next start, as does the certificate.
  store.setTrust(unproved, 'allow')
  const { cert } = await store.tls()
  const next = createPeerStore(dir, () => {})
  expect([next.trustStatus(unproved), await next.tls()]).toMatchObject(['allow', { cert }])
  expect(statSync(join(dir, 'peer-identity.key')).mode & 0o777).toBe(0o600)
})

test('discovery answers announcements once, and forgets who falls silent', async () => {
  const sender = createSocket('udp4')
  onTestFinished(() => void sender.close())
  await new Promise<void>((bound) => sender.bind(0, '127.0.0.1', bound))
  // Takes hold of the real send before the next line replaces it on the prototype; otherwise the
  // test's own packets would be swallowed too.
  const deliver = Socket.prototype.send.bind(sender) as (text: string, port: number, host: string) => void
  const sent = vi.spyOn(Socket.prototype, 'send').mockReturnValue() // nothing is broadcast
  // Only the clock and the intervals are faked, so peers can be aged by hand while sockets and
  // setTimeout go on in real time.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval'] })
  const discoveryPort = await freePort()
  const changes: object[] = []
  const store = createPeerStore(tempDir(), () => {})
  store.setStaticPeers([{ host: 'h', port: 2 }])
  const limits = { ...AGENT_LIMITS_DEFAULTS, peerDiscoveryPort: discoveryPort, peerPresenceTtlMs: 3000 }
  const introduce = () => normalizeIntroduction({ peerId: 'me' })
  const discovery = createPeerDiscovery({ store, limits: () => limits, log() {} }, introduce, 1, (change) =>
    changes.push(change),
  )
  discovery.start()
  onTestFinished(discovery.stop)
  // A datagram to a port where nobody listens yet is simply lost, so nothing is delivered before
  // discovery has begun to send.
  await waitFor(() => expect(sent).toHaveBeenCalled())
  for (const [t, peerId, port] of [
    ['announce', 'me', 5],
    ['announce', 'no port', 65536],
    ['other', 'no kind', 5],
    ['here', 'static:h:2', 5], // would hear what is for the machine at that address
    ['here', 'a', 5],
    ['announce', 'b', '5'],
  ])
    deliver(JSON.stringify({ t, peerId, port }), discoveryPort, '127.0.0.1')
  await waitFor(() => expect(changes).toEqual([{ added: 'static:h:2' }, { added: 'a' }, { added: 'b' }]))
  // Only the announcement of 'b' is answered. If a "here" were answered as well, two machines
  // could go on replying to each other without end.
  expect(sent.mock.calls.filter(([packet]) => `${packet}`.includes('"here"'))).toHaveLength(1)
  // Both peers are still listed after 30 seconds, despite the lifetime of 3000 ms. At 120 seconds
  // they are gone, and only the static one remains, as it never has to announce itself.
  vi.advanceTimersByTime(30_000)
  expect(discovery.list()).toHaveLength(3)
  vi.advanceTimersByTime(90_000)
  expect(discovery.list()).toMatchObject([{ name: 'h:2' }])
})

test('a name finds the allowed peer before its namesake; the panel lists each machine once, who waits first', () => {
  const seen = (peerId: string, name: string, port: number, at: number) => ({
    peerId,
    name,
    role: '',
    host: 'h',
    port,
    at,
  })
  const peers = listPeers(
    [
      seen('bob', 'Bob', 1, 1),
      seen('bob', 'Bob', 2, 2),
      seen('eve', 'Bob', 3, 3),
      seen('eve2', 'Cy', 5, 5),
      seen('eve3', 'peer_0123456789', 6, 6),
      seen('Cy', 'eve4', 7, 7),
      seen('me', '', 4, 4),
    ],
    {
      peerId: 'me',
      workspaceKey: '',
      claimsOf: () => [],
      trustStatus: (peerId) => (peerId === 'bob' ? 'allow' : ''),
    },
  )
  const allowed = [
    { peerId: 'bob', name: 'Bob' },
    { peerId: 'away', name: 'Cy' },
  ]
  // Case and outer spaces don't matter. 'bob' was seen at two ports and the later sighting wins;
  // 'eve' uses the same name and was seen later still, but isn't allowed.
  expect(findPeerIn(peers, allowed, 'bob ')).toMatchObject({ peerId: 'bob', port: 2 })
  expect(findPeerIn(peers, allowed, 'BOB')).toMatchObject({ peerId: 'bob' })
  expect(findPeerIn(peers, [], 'cy')).toMatchObject({ peerId: 'eve2' })
  // The name belongs to the allowed peer even while it is absent. Neither the stranger called 'Cy'
  // nor the one with that id may receive what is meant for it.
  expect(findPeerIn(peers, allowed, 'Cy'), 'while it is away').toBeUndefined()
  expect(findPeerIn(peers, allowed, 'peer_0123456789'), 'an id is no name').toBeUndefined()

  const decided = (peerId: string, status: 'allow' | 'deny') => ({ peerId, name: '', status, at: 0 })
  const pendingTrust = [{ peerId: 'new', name: '', host: '', workspaceKey: '', preview: '', count: 1, at: 0 }]
  const trusted = [decided('denied', 'deny'), decided('gone', 'allow'), decided('bob', 'allow')]
  const rows = peerRowsFor({ peers, pendingTrust, trusted })
  // After the waiting one come the allowed peer in sight, the undecided ones by name (Bob, Cy,
  // eve4, peer_…), then the allowed one out of sight, and the denied last. 'bob' is both seen and
  // decided on, yet has one row.
  expect(rows.map(({ peerId }) => peerId)).toEqual(['new', 'bob', 'eve', 'eve2', 'Cy', 'eve3', 'gone', 'denied'])
  // Rounding comes before the choice of unit: 59,499 ms is 59 seconds, but 59,500 ms rounds to 60
  // and becomes 1 minute, just as 59.5 minutes become 1 hour. A negative age, from clocks that
  // disagree, counts as 0.
  expect([-5, 59_499, 59_500, 3_570_000].map((ms) => peerAge(ms).join())).toEqual([
    'peer_age_seconds,0',
    'peer_age_seconds,59',
    'peer_age_minutes,1',
    'peer_age_hours,1',
  ])
})

test('a paused task is known for the peer whose letter began it, whatever was answered meanwhile', () => {
  const envelope = (name: string, role = '') =>
    ({ from: { peerId: 'peer_b', name, role }, text: 'go', hops: 1 }) as PeerEnvelope
  const letter = inboundText(envelope('Bob 2', '前端'))
  const answer = replyText(envelope('Cy'))
  // The search runs back from the newest question and passes over answers from peers. In the
  // fourth case it meets the user's own 'mine' before the letter, so no peer is asking.
  const cases: [string[], string][] = [
    [['mine', letter], 'Bob 2'],
    [[inboundText(envelope('Bob 2'), '修发票'), answer], 'Bob 2'],
    [[inboundText(envelope('Bob 2'))], 'Bob 2'],
    [[letter, 'mine', answer], ''],
    [[], ''],
  ]
  for (const [questions, name] of cases)
    expect(askingPeerIn(questions)).toEqual(name ? { name, id: 'peer_b' } : undefined)
})
