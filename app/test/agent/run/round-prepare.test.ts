/*
 * Checks the step that rewrites a message list just before each model request. Runs attach their
 * handlers to a bridge under a run id, and the handler made for a run replaces or adds images,
 * shortens what is too long and reports phases. It answers first and writes the snapshot in a
 * later turn, which is why some tests wait a turn before looking. Queued images live outside the
 * handler, keyed by run id, so several handlers can see the same queue.
 */
import { expect, test, vi } from 'vitest'
import type { LoopPhaseListener } from '../../../src/agent/run/loop-runner.ts'
import {
  attachRoundPrepare,
  createRoundPreparation,
  type RoundPreparationDeps,
  type RoundPrepareHandler,
} from '../../../src/agent/run/round-prepare.ts'
import {
  recordVisionImage,
  resolveVisionLimits,
  takePendingVisionImages,
  type VisionSource,
} from '../../../src/agent/vision/vision-buffer.ts'
import type { CoreBridge } from '../../../src/foundation/core-client/core-bridge.ts'
import type { ChatMessage } from '../../../src/foundation/core-client/core-protocol.ts'

const user = (content: ChatMessage['content']): ChatMessage => ({ role: 'user', content })

test('the runs of one core share its one registration', () => {
  let ask: RoundPrepareHandler | undefined
  // Holds a single handler, as a second registration would overwrite the first. If each run
  // registered its own, run a would lose its answers as soon as b attached.
  const bridge = {
    onCoreCall(_method: string, handler: RoundPrepareHandler) {
      ask = handler
      return () => {
        ask = undefined
      }
    },
  } as unknown as CoreBridge
  const answerOf = (text: string) => () => ({ messages: [user(text)] })
  const detachA = attachRoundPrepare(bridge, 'a', answerOf('A'))
  const detachB = attachRoundPrepare(bridge, 'b', answerOf('B'))
  const messages = [user('own')]
  const asked = (runId: string) => ask?.({ runId, round: 0, messages })
  // A run that nobody attached gets its own messages back unchanged.
  expect([asked('a'), asked('b'), asked('other')]).toEqual([answerOf('A')(), answerOf('B')(), { messages }])
  detachA()
  // Detaching twice must not count as the release of b, which still needs the registration.
  detachA()
  expect([asked('a'), asked('b')]).toEqual([{ messages }, answerOf('B')()])
  detachB()
  expect(ask).toBeUndefined()
  // Once the last run has left, a new one has to register afresh.
  attachRoundPrepare(bridge, 'c', answerOf('C'))
  expect(asked('c')).toEqual(answerOf('C')())
})

/**
 * `more` is spread last and overrides these defaults. Round 7 is what the handler falls back on
 * when a request carries no round.
 */
function prepare(more: Partial<RoundPreparationDeps> = {}) {
  const phases: [phase: string, data: object][] = []
  const onPhase: LoopPhaseListener = (phase, data) => void phases.push([phase, data])
  const write = vi.fn(async () => null)
  const handler = createRoundPreparation({
    ...{ runId: 'r', model: 'm', tools: [], toolsChars: 0, userData: null, contextTierId: undefined },
    ...{ acceptsImages: false, contextAudit: null, signal: null, watchdog: { note() {} } },
    snapshots: { enabled: true, write },
    onPhase,
    currentRound: () => 7,
    ...more,
  })
  return { handler, phases, write }
}
const nextTurn = () => new Promise((resolve) => setImmediate(resolve))

test('images that no endpoint takes are replaced, and the snapshot is written after the answer', async () => {
  const { handler, phases, write } = prepare()
  const image = { type: 'image_url', image_url: { url: 'data:image/png;base64,bm90IGFuIGltYWdl' } }
  // The round is left out on purpose, hence the cast; the phase and the snapshot below both report
  // 7.
  const params = { runId: 'r', messages: [user([{ type: 'text', text: 'see' }, image])] } as Parameters<
    typeof handler
  >[0]
  const answer = await handler(params)
  expect(answer).toEqual({
    messages: [user([{ type: 'text', text: 'see' }, expect.objectContaining({ type: 'text' })])],
  })
  expect(phases).toEqual([['llm_images_sanitized', { runId: 'r', round: 7 }]])
  // Nothing is written by the time the answer is there, so the model request does not wait for the
  // snapshot. What is written later holds the prepared messages, not the originals.
  expect(write).not.toHaveBeenCalled()
  await nextTurn()
  expect(write.mock.calls).toMatchObject([[{ body: { model: 'm', messages: answer.messages }, round: 7 }]])
})

test('a request stays below what endpoints accept, with room for the tools and the whole task', async () => {
  // Ten messages of 8,000 characters and two of 12,000 make 104,000, about twice what the result
  // may have.
  const history = Array.from({ length: 12 }, (_, i) => user(`${i} `.repeat(4000)))
  // This tools size alone exceeds the limit, yet some history must remain and the last message
  // must stay uncut.
  const { handler } = prepare({ toolsChars: 10_000_000 })
  const { messages } = await handler({ runId: 'r', round: 0, messages: [...history, user('the task')] })
  expect(JSON.stringify(messages).length).toBeLessThan(52_000)
  expect(messages!.length).toBeGreaterThan(2)
  expect(messages!.at(-1)).toEqual(user('the task'))
})

test('a core that asks so gets positions in place of the messages that stay as they are', async () => {
  const { handler, phases } = prepare()
  const image = { type: 'image_url', image_url: { url: 'data:image/png;base64,bm90IGFuIGltYWdl' } }
  // With `known: 0` the list starts from nothing. Message 0 was changed and is returned in full,
  // while the untouched message 1 is given as its position.
  const first = await handler({ runId: 'r', round: 0, known: 0, messages: [user([image]), user('go')] })
  expect(first).toEqual({ messages: [user([expect.objectContaining({ type: 'text' })]), 1], known: 2 })
  const long: ChatMessage = { role: 'assistant', content: 'x'.repeat(100_000) }
  // Only the two new messages are sent, and they take positions 2 and 3. The answer still covers
  // all four: 0 and 2 were changed and come in full, 1 and 3 as numbers.
  const next = await handler({ runId: 'r', round: 1, known: 2, messages: [long, { role: 'assistant', content: 'y' }] })
  expect(next).toEqual({
    messages: [first.messages![0], 1, { role: 'assistant', content: expect.stringContaining('已截断') }, 3],
    known: 4,
  })
  expect(phases.map(([phase]) => phase)).toEqual(['llm_images_sanitized', 'llm_images_sanitized'])
  // Another `known: 0` discards the four remembered messages, so positions start again at 0.
  expect(await handler({ runId: 'r', round: 2, known: 0, messages: [user('go')] })).toEqual({ messages: [0], known: 1 })
})

test('queued images join the next request only', async () => {
  const queue = (source: VisionSource) => recordVisionImage('r', { source, base64: 'AAAA' }, resolveVisionLimits())
  for (const source of ['browser', 'browser', 'mcp', 'computer'] as const) queue(source)
  const { handler, phases } = prepare({ acceptsImages: true })
  const ask = () => handler({ runId: 'r', round: 1, messages: [user('go')] })
  // Four images and one further part make up the five.
  expect(await ask()).toEqual({
    messages: [user('go'), { role: 'user', content: expect.toSatisfy((parts) => parts.length === 5) }],
    visionInjected: 4,
  })
  // The computer image is part of the total of 4 but has no phase of its own.
  expect(phases).toEqual([
    ['browser_vision_injected', { runId: 'r', round: 1, count: 2 }],
    ['mcp_vision_injected', { runId: 'r', round: 1, count: 1 }],
  ])
  // The first request emptied the queue, so the images are not sent twice.
  expect(await ask()).toEqual({ messages: [user('go')], visionInjected: 0 })
  queue('mcp')
  // A handler that accepts no images leaves the queue alone, and the image is still there to be
  // taken.
  expect(await prepare({}).handler({ runId: 'r', round: 1, messages: [] })).toEqual({ messages: [] })
  expect(takePendingVisionImages('r')).toHaveLength(1)
})

test('a stopped run writes no snapshot', async () => {
  const { handler, write } = prepare({ signal: AbortSignal.abort() })
  expect(await handler({ runId: 'r', round: 0, messages: [user('go')] })).toEqual({ messages: [user('go')] })
  // The write would come only after the answer, so without this wait the check would pass even if
  // a snapshot were on its way.
  await nextTurn()
  expect(write).not.toHaveBeenCalled()
})
