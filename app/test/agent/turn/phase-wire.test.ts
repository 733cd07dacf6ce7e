/*
 * Sends cumulative model texts through a shortener and a restorer, both of which remember the
 * message before, so messages must pass each in order.
 */
import { expect, test } from 'vitest'
import type { LoopPhaseMessage } from '../../../src/agent/turn/chat-turn.ts'
import { createPhaseRestorer, createPhaseShortener } from '../../../src/agent/turn/phase-wire.ts'

const delta = (reasoning: string, content: string): LoopPhaseMessage => ({
  cancelToken: 'token',
  phase: 'llm_delta',
  data: { runId: 'run', round: 1, reasoning, content, contentChannel: 'answer', hasToolCalls: false },
})

test('only what a delta adds travels, and the page gets the whole texts back, also when they start anew', () => {
  const sent = [delta('th', ''), delta('think', 'an'), delta('think', 'answer'), delta('', 'other')]
  const travelled = sent.map(createPhaseShortener())
  // From 'an' to 'answer' only 'swer' travels, while 'other' does not continue 'answer' and goes
  // whole.
  expect(travelled).toMatchObject([delta('th', ''), delta('ink', 'an'), delta('', 'swer'), delta('', 'other')])
  expect(travelled.map(createPhaseRestorer())).toEqual(sent)
})
