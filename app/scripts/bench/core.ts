// The core beside the model: how soon it answers, what a round of a run adds, and what a long run keeps in memory.
import { readFileSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { createCoreBridge } from '../../src/foundation/core-client/core-bridge.ts'
import { resolveZolvarCoreBinary } from '../../src/foundation/core-client/core-bridge-path.ts'
import type { ChatMessage } from '../../src/foundation/core-client/core-protocol.ts'
import { startRealCore } from '../../test/fixtures/agent/real-core.ts'
import type { BenchRow } from '../bench.ts'
import { under } from '../bench-report.ts'
import { askRepeatedly, bareStartTime, median } from '../measure.ts'

/**
 * The model's one answer asks for a tool, so the run goes on from round to round until its budget
 * ends it.
 */
const TOOL_CALL = [{ index: 0, id: 'call', type: 'function', function: { name: 'look', arguments: '{}' } }]
const ANSWER = [
  { choices: [{ index: 0, delta: { content: 'looking', tool_calls: TOOL_CALL }, finish_reason: null }] },
  { choices: [{ index: 0, delta: {}, finish_reason: 'tool_calls' }], usage: { prompt_tokens: 100 } },
]
/**
 * A server-sent event ends with a blank line, hence the two line breaks after each one.
 */
const RESPONSE = `${ANSWER.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('')}data: [DONE]\n\n`

/** Answers every request at once and notes the time from each answer's last byte to the next request's first. */
async function startModel() {
  const gaps: number[] = []
  let answeredAt = 0
  const server = http.createServer((req, res) => {
    // The first request has no answer before it and adds no gap, so 100 requests give 99 gaps. The
    // handler runs once the headers are in, so the time to receive a long body is not part of the
    // gap.
    if (answeredAt) gaps.push(performance.now() - answeredAt)
    // The body is read to its end before the answer goes out, so the clock for the next gap starts
    // only after the whole exchange.
    req.resume().on('end', () => {
      res.writeHead(200, { 'content-type': 'text/event-stream' })
      res.end(RESPONSE)
      answeredAt = performance.now()
    })
  })
  // Port 0 lets the system pick a free port, which is known only once the server listens; the
  // address is built after that.
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/chat/completions`
  const close = () => {
    // Connections kept alive for a next request would otherwise hold the server open after close.
    server.closeAllConnections()
    server.close()
  }
  return { url, gaps, close }
}

/** The same exchange without a core: a client that sends its next request as soon as it has the answer. */
async function bareRoundTrips(rounds: number, body: string): Promise<number> {
  const model = await startModel()
  await askRepeatedly(rounds, model.url, body)
  model.close()
  return median(model.gaps)
}

async function runRounds(rounds: number, messages: ChatMessage[]) {
  await using core = await startRealCore()
  const { bridge } = core
  const model = await startModel()
  // Resident memory of the core's process, which Linux gives in kB, divided by 1,024 to make MB:
  // 51,200 becomes 50. Without /proc the read throws, and without a match the result is NaN.
  const memory = () => Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${core.pid()}/status`, 'utf8'))?.[1]) / 1024
  const memoryBefore = memory()
  // Hands the messages back unchanged, so the gap holds the core's own work and this call's way
  // there and back, but no preparation.
  bridge.onCoreCall('round.prepare', ({ messages: prepared }) => ({ messages: prepared }))
  const transport = { runId: 'run-bench', url: model.url, llm: { headers: { 'Content-Type': 'application/json' } } }
  const budgets = { maxRounds: rounds, maxToolCalls: rounds }
  let answer = await bridge.invoke('agent.run.start', { ...transport, ...budgets, model: 'm', messages })
  // Each tool call gets a ready result under its own id. The loop ends with the first answer that
  // asks for no tools, whatever its phase.
  while (answer.phase === 'need_tools') {
    const results = answer.delegates.map(({ id }) => ({ id, result: { ok: true } }))
    answer = await bridge.invoke('agent.run.tools', { ...transport, results })
  }
  // Read while the core still runs; it is disposed of only when this function returns.
  const memoryAfter = memory()
  model.close()
  return { gap: median(model.gaps), memoryBefore, memoryAfter }
}

/**
 * The 40 messages share the characters: a phrase of 11 times 40 is 440, so 20,000 gives 45 repeats
 * each, as repeat drops the fraction, and 19,800 characters in total.
 */
const historyOf = (chars: number): ChatMessage[] =>
  Array.from({ length: 40 }, (_, i) => ({
    role: i % 2 ? 'assistant' : 'user',
    content: 'some words '.repeat(chars / 440),
  }))

function roundRow(name: string, chars: number): BenchRow {
  return {
    name,
    unit: 'ms',
    floor: 'bare HTTP round trip',
    async measure() {
      const messages = historyOf(chars)
      const { gap } = await runRounds(100, messages)
      return { value: gap, floor: await bareRoundTrips(100, JSON.stringify({ messages })) }
    },
  }
}

export const rows: BenchRow[] = [
  {
    name: 'start to the answered ping',
    unit: 'ms',
    floor: 'bare start of the runtime',
    async measure() {
      const bridge = createCoreBridge({ binaryPath: resolveZolvarCoreBinary()!, log: () => {} })
      const samples: number[] = []
      // Only the start is timed. Stopping in between makes the next sample a fresh start instead
      // of a call on a running core.
      for (let i = 0; i < 10; i++) {
        const start = performance.now()
        await bridge.start()
        samples.push(performance.now() - start)
        await bridge.stop()
      }
      return { value: median(samples), floor: await bareStartTime() }
    },
  },
  roundRow('from the end of an answer to the next request, 20 KB history', 20_000),
  roundRow('from the end of an answer to the next request, 1 MB history', 1_000_000),
  {
    name: 'memory after 1,000 rounds',
    unit: 'MB',
    floor: 'after the start',
    goal: under(120),
    async measure() {
      const { memoryBefore, memoryAfter } = await runRounds(1000, historyOf(20_000))
      // The goal of 120 MB applies to the whole memory after the run, not to its growth; the
      // figure from before the first round stands beside it as the floor.
      return { value: memoryAfter, floor: memoryBefore }
    },
  },
]
