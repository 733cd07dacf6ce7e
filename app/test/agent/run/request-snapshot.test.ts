/*
 * Checks the record kept of each model request, first as a row built in memory, then as a write
 * through a core call. The early tests go through one helper that varies a fixed request or its
 * limits. The later ones give a writer either a failing call or a real core, where a snapshot may
 * travel as a mere addition to the one before and still has to read back in full. A writer
 * therefore carries state from one write to the next.
 */
import { hash } from 'node:crypto'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test, vi } from 'vitest'
import {
  buildRequestSnapshotPayload,
  createRequestSnapshotWriter,
  type SnapshotDescription,
} from '../../../src/agent/run/request-snapshot.ts'
import type { ChatMessage, CoreInvoke, CoreToolSchema } from '../../../src/foundation/core-client/core-protocol.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../../src/foundation/settings/agent-limits.ts'
import { startRealCore } from '../../fixtures/agent/real-core.ts'

/**
 * The picture sits between two texts to show that the system text skips it. The 5000 characters
 * make the JSON longer than the head and tail of 2000 each that a cut row keeps.
 */
const messages: ChatMessage[] = [
  {
    role: 'system',
    content: [
      { type: 'text', text: '规则' },
      { type: 'image_url', image_url: { url: 'x' } },
      { type: 'text', text: 'two' },
    ],
  },
  { role: 'user', content: 'x'.repeat(5000) },
]
const tools: CoreToolSchema[] = [{ type: 'function', function: { name: 'grep' } }]
const messagesJson = JSON.stringify(messages)

/**
 * `more` is spread last, so a test can replace the whole body. The padded session id comes out
 * trimmed.
 */
const build = (more: Partial<SnapshotDescription> = {}, limits: Partial<typeof AGENT_LIMITS_DEFAULTS> = {}) =>
  buildRequestSnapshotPayload({
    sessionId: ' s ',
    body: { model: 'm', messages, tools },
    limits: { ...AGENT_LIMITS_DEFAULTS, ...limits },
    ...more,
  })?.row ?? null

test('a row holds the request whole, and says how large it was', () => {
  // Round 0 must survive as a number and not turn into null, whereas the NaN archive id does
  // become null. The six system characters are two, a line break and three.
  expect(build({ round: 0, compaction: { compacted: true, tokensBefore: 9, archiveId: Number.NaN } })).toMatchObject({
    ...{ sessionId: 's', runId: null, round: 0, source: 'chat', model: 'm', stream: null, reason: 'initial' },
    ...{ messagesJson, messagesChars: messagesJson.length, messageCount: 2, truncated: false },
    ...{ systemText: '规则\ntwo', systemChars: 6, toolsNames: '["grep"]', toolsJson: JSON.stringify(tools) },
    ...{ compacted: true, tokensBefore: 9, compactionArchiveId: null, contextAuditJson: null },
    ...{ keepPerSession: 30, keepCompacted: 10, keepTotalRows: 400 },
  })
  // Without the first message there is no system text, and this body has no tools. Both are stored
  // as null, not as empty strings or lists.
  const bare = build({ body: { messages: messages.slice(1), stream: true } })
  expect(bare).toMatchObject({ model: null, stream: true, systemText: null, systemChars: null, systemHash: null })
  expect(bare).toMatchObject({ toolsNames: null, toolsJson: null, toolsHash: null })
})

test('a picture leaves its size behind, and none of its pixels', () => {
  // The prefix has 23 characters and the data 4 × 100, which gives the 423 in the placeholder.
  const url = `data:image/jpeg;base64,${'/9j/'.repeat(100)}`
  const seen: ChatMessage = { role: 'user', content: [{ type: 'image_url', image_url: { url } }] }
  const row = build({ body: { messages: [seen] } })!
  expect(JSON.parse(row.messagesJson)[0].content[0].image_url.url).toBe('data:image/jpeg;base64,（423 字符）')
})

test('texts above their caps leave their size and hash behind', () => {
  // A text exactly as long as its cap is kept whole; one character less in the cap cuts it.
  const whole = build({}, { requestSnapshotMaxMessagesChars: messagesJson.length })!
  expect(whole.truncated).toBe(false)
  // A cap of zero means no cap, not an empty text.
  expect(build({}, { requestSnapshotMaxMessagesChars: 0 })!.truncated).toBe(false)
  const cut = build({}, { requestSnapshotMaxMessagesChars: messagesJson.length - 1, requestSnapshotSystemMaxChars: 5 })!
  // The hash is that of the full text, so a cut row can still be matched with a whole one. The
  // system text of 6 characters exceeds its cap of 5 and leaves only its length.
  expect(cut).toMatchObject({ truncated: true, systemText: null, systemChars: 6, messagesHash: whole.messagesHash })
  expect(JSON.parse(cut.messagesJson)).toEqual({
    ...{ truncated: true, chars: messagesJson.length, maxChars: messagesJson.length - 1, hash: whole.messagesHash },
    ...{ head: messagesJson.slice(0, 2000), tail: messagesJson.slice(-2000) },
  })
})

test('a number that would empty the store is never sent', () => {
  // 2.7 is rounded down to 2, while a total of 0 is left out of the row altogether.
  const row = build({}, { requestSnapshotKeepPerSession: 2.7, requestSnapshotMaxTotalRows: 0 })!
  expect(row.keepPerSession).toBe(2)
  expect(row).not.toHaveProperty('keepTotalRows')
})

test('a store that fails costs one log line a minute, and without a session nothing is written', async () => {
  vi.useFakeTimers()
  const invoke = vi.fn(async () => Promise.reject(new Error('disk full'))) as unknown as CoreInvoke
  const warn = vi.fn()
  const writer = createRequestSnapshotWriter({ invoke, sessionId: 's', logger: { warn } })
  // A failed write resolves to null instead of rejecting, so recording cannot break the run it
  // describes. Five failures within the same minute share one warning.
  for (let i = 0; i < 5; i++) expect(await writer.write({ body: { messages } })).toBeNull()
  expect(warn.mock.calls).toEqual([['[zolvar:agent] REQUEST_SNAPSHOT_SKIPPED session=s err=disk full']])
  vi.advanceTimersByTime(60_000)
  await writer.write({ body: { messages } })
  expect([warn.mock.calls.length, writer.count]).toEqual([2, 0])

  const limits = { ...AGENT_LIMITS_DEFAULTS, requestSnapshotEnabled: false }
  for (const options of [{ sessionId: ' ' }, { sessionId: 's', limits }]) {
    const silent = createRequestSnapshotWriter({ invoke, ...options })
    expect([silent.enabled, await silent.write({ body: { messages } })]).toEqual([false, null])
  }
  // Five writes and the one after the minute make six; the two disabled writers add none.
  expect(invoke).toHaveBeenCalledTimes(6)
})

test('a round sends only what it adds, and every kept snapshot reads back whole', async () => {
  await using core = await startRealCore()
  await core.bridge.configure({ data_dir: core.dataDir })
  const invoke = vi.fn(core.bridge.invoke)
  const limits = { ...AGENT_LIMITS_DEFAULTS, requestSnapshotKeepPerSession: 2 }
  // Both writers record into the same session, but each one remembers only what it sent itself.
  const [run, otherRun] = [0, 1].map(() =>
    createRequestSnapshotWriter({ invoke: invoke as CoreInvoke, sessionId: 's', limits }),
  )
  const say = (content: string): ChatMessage => ({ role: 'user', content })

  /** Answers the list that travelled. */
  async function write(messages: ChatMessage[], writer = run, offered = tools) {
    const { id } = (await writer!.write({ body: { messages, tools: offered } }))!
    const json = JSON.stringify(messages)
    // Reading back goes past the spy, so `lastCall` below is still the write. The hash and length
    // must be those of the full list even when only a part of it travelled.
    expect(await core.bridge.invoke('memory.request_snapshot_get', { id })).toMatchObject({
      messagesJson: json,
      messagesChars: json.length,
      messagesHash: hash('sha256', json),
      systemText: '规则\ntwo',
      toolsJson: JSON.stringify(offered),
    })
    return JSON.parse(Object(invoke.mock.lastCall![1]).messagesJson)
  }

  const transcript = [...messages]
  await write(transcript)
  // The empty step stands for a round that adds nothing: an empty list travels, yet the snapshot
  // reads back whole.
  for (const added of [[say('一')], [], [say('二'), say('三')], [say('四')]]) {
    transcript.push(...added)
    expect(await write(transcript)).toEqual(added)
  }
  // `with` returns a copy whose second message differs. The old list is no longer a prefix of the
  // new one, so everything is sent again.
  const folded = transcript.with(1, say('短'))
  expect(await write(folded)).toEqual(folded)
  // Changed tools also force the whole list, even though the messages are the same.
  expect(await write(folded, run, [...tools, ...tools])).toEqual(folded)
  await write(folded)
  await write(messages, otherRun)
  await write(transcript, otherRun)
  // Only two snapshots are kept per session, and the other run has just written two. The unchanged
  // list can't build on this run's earlier snapshot and travels whole.
  expect(await write(folded)).toEqual(folded)

  await core.bridge.invoke('memory.session_delete', { sessionId: 's' })
  // Reads the database file directly to show that deleting the session leaves none of the shared
  // texts behind. `using` closes this connection before the core is disposed of.
  using ledger = new DatabaseSync(join(core.dataDir, 'ledger.sqlite'))
  expect(ledger.prepare('SELECT id FROM snapshotTexts').all()).toEqual([])
})
