// The budget, queue and memory of a run's sub-agents, what they hand back, and the graph of a trace with their cards.
import { expect, test } from 'vitest'
import { toolsByNames } from '../../../src/agent/catalog/tool-catalog.ts'
import type { LoopResult } from '../../../src/agent/run/loop-runner.ts'
import { buildIsolatedCard, createSubagentNamer } from '../../../src/agent/subagents/isolated-card.ts'
import { createSubagentRunner, type SubagentLoopRequest } from '../../../src/agent/subagents/subagent-runner.ts'
import { summarizeSubagent } from '../../../src/agent/subagents/subagent-texts.ts'
import { buildTraceGraph } from '../../../src/agent/subagents/trace-graph.ts'
import type { CardRound } from '../../../src/foundation/messages/run-events.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../../src/foundation/settings/agent-limits-schema.ts'

const ended = (more: Partial<LoopResult>): LoopResult => ({ phase: 'done', runId: 'r', content: '', ...more })
const roundOf = (more: Partial<CardRound> = {}): CardRound => ({
  round: 1,
  thought: '',
  fullThought: '',
  tools: [],
  ...more,
})

/**
 * Builds a runner whose child loops end only when the test calls end or fail on their entry in
 * `loops`. An entry appears when a child really starts, so the length of `loops` tells started
 * ones from queued ones.
 */
function openRunner(limits: object) {
  const loops: (SubagentLoopRequest & { end(): void; fail(error: Error): void })[] = []
  const stop = new AbortController()
  const call = createSubagentRunner({
    allTools: toolsByNames(['grep', 'fs_write_file', 'subagent']),
    limits: { ...AGENT_LIMITS_DEFAULTS, ...limits },
    signal: stop.signal,
    runChildLoop: (request) =>
      new Promise((resolve, fail) => {
        // The result carries the messages of the request back, which gives a later follow-up a
        // conversation to go on from.
        loops.push({ ...request, fail, end: () => resolve(ended({ content: 'found', messages: request.messages })) })
      }),
  }).coordinate(() => 'elsewhere')
  return {
    loops,
    stop,
    status: () => call('subagent_status', {}),
    send: (task: string, more = {}) => call('subagent', { task, ...more }),
  }
}

test('sub-agents queue, count against the budget, and can be asked again while they are remembered', async () => {
  const { loops, send, status } = openRunner({
    subagentMaxConcurrent: 2,
    subagentMaxPerRun: 4,
    subagentFollowupRetention: 1,
  })
  const [first, second, third] = ['one', 'two', 'three'].map((task) => send(task))
  // Three were sent and two may run at once, so the third is counted as dispatched although it has
  // no loop yet.
  expect(status()).toMatchObject({ dispatched: 3, active: 2, queued: 1 })
  // Of the three tools offered only grep is left: a sub-agent of this kind gets neither the
  // writing tool nor the one that sends out sub-agents.
  expect(loops.map(({ allowedToolNames }) => allowedToolNames)).toEqual([['grep'], ['grep']])

  loops[0]!.end()
  // The failure comes back as an answer with an error code and does not reject. It also frees its
  // place, as the end of the first does, so the third has a loop by the time it is ended below.
  loops[1]!.fail(new Error('zolvar-core 已停止'))
  expect(await first).toMatchObject({ ok: true, subagentId: 'sa-explore-1', summary: 'found', reason: 'ok' })
  expect(await second).toMatchObject({ errorCode: 'SUBAGENT_FAILED' })
  loops[2]!.end()
  await third
  // With room to remember one, the end of the third pushes out the first. The error names the one
  // that can still be continued.
  expect(await send('more', { continueFrom: 'sa-explore-1' })).toMatchObject({
    error: expect.stringMatching(/当前可续用的：sa-explore-3$/),
  })

  const followUp = send('more', { continueFrom: 'sa-explore-3' })
  // The follow-up starts with the earlier task in its messages and puts the new question after it.
  expect(loops[3]!.messages.map(({ content }) => content)).toEqual([
    expect.stringContaining('调研任务：three'),
    expect.stringContaining('追问：more'),
  ])
  loops[3]!.end()
  expect(await followUp).toMatchObject({ subagentId: 'sa-explore-4', continuedFrom: 'sa-explore-3' })
  // The budget of four is used up by the first three and the follow-up. The refused attempt to
  // continue the first took neither a place nor an id, or the follow-up could not have become
  // number 4.
  expect(await send('fifth')).toMatchObject({ errorCode: 'SUBAGENT_BUDGET_EXCEEDED' })
  expect(await openRunner({ subagentMaxDepth: 0 }).send('any')).toMatchObject({ errorCode: 'SUBAGENT_DEPTH_EXCEEDED' })
})

test('a run that goes on gives no sub-agent the id of an earlier one', () => {
  // The earlier id is found inside the JSON text of a tool message. The highest number there is 2,
  // so the next is 3, although this namer has not given out any itself.
  const content = JSON.stringify({ ok: true, subagentId: 'sa-explore-2' })
  const namer = createSubagentNamer([{ role: 'tool', tool_call_id: 'a', content }])
  expect(namer.next('explore')).toMatchObject({ subagentId: 'sa-explore-3', subagentIndex: 3 })
})

// The end of the first frees the only place. Without the stop the second would take it; instead it
// rejects, and the count of loops stays at one.
test('a stop starts none of those that wait', async () => {
  const { loops, send, stop } = openRunner({ subagentMaxConcurrent: 1 })
  const [, waiting] = [send('one'), send('two')]
  stop.abort()
  loops[0]!.end()
  await expect(waiting).rejects.toThrow('subagent 已取消')
  expect(loops).toHaveLength(1)
})

/**
 * The thought must not get into a summary, which the negative lookahead in the table below checks
 * over all lines, while the result of the tool may.
 */
const trace = [roundOf({ fullThought: 'secret', tools: [{ name: 'grep', summary: '3 处' }] })]

test.each<[Partial<LoopResult>, string, RegExp]>([
  [{ content: 'so <invoke name="grep">' }, 'tool-markup', /标记之前的正文，可能不完整）\nso$/],
  [{ hitRoundLimit: true, trace }, 'limit', /工具调用记录）\n(?!.*secret).*3 处/s],
  [{ overflowStopped: true, content: 'half' }, 'limit', /上下文已满.*\nhalf$/],
  [{ trace: [{ ...trace[0]!, visibleContent: 'It is a.ts' }] }, 'empty', /未给出结论.*It is a\.ts.*3 处/s],
  [{}, 'empty', /未产出结论/],
  [{ content: 'x'.repeat(500) }, 'ok', /^x{400}\n…（摘要已截断/],
])('the summary of %j', (child, reason, text) => {
  expect(summarizeSubagent(ended(child), 400)).toMatchObject({ reason, summary: expect.stringMatching(text) })
})

// The card made first starts at 400 and the second at 300, so sa-explore-2 comes before
// sa-explore-1. The last round has no times and gets a span without length at 200, where the round
// before it ended. The open card runs to now, 900, but only while the run goes on.
test('the graph puts lanes and spans in the order of time, and makes up none', () => {
  const namer = createSubagentNamer()
  const card = (round: CardRound) =>
    buildIsolatedCard({ ...namer.next('explore'), worker: '', label: '', parallel: true }, [round])
  const rows = [
    roundOf({ startedAt: 100, endedAt: 200, tools: [{ name: 'a', failed: true, error: 'x' }] }),
    card(roundOf({ startedAt: 400 })),
    card(roundOf({ startedAt: 300, endedAt: 350 })),
    roundOf(),
  ]
  const { lanes, totals } = buildTraceGraph(rows, { now: 900, running: true })
  expect(
    lanes.map(({ id, running, spans }) => [id, running, spans.map(({ start, end }) => `${start}-${end}`)]),
  ).toEqual([
    ['main', false, ['100-200', '200-200']],
    ['sa-explore-2', false, ['300-350']],
    ['sa-explore-1', true, ['400-900']],
  ])
  // From 100 to 900 makes 800. Once the run is over, the open card ends where it started, at 400,
  // which leaves 300.
  expect(totals).toEqual({ lanes: 3, spans: 4, tools: 1, failed: 1, wallMs: 800 })
  expect(buildTraceGraph(rows, { now: 900, running: false }).totals.wallMs).toBe(300)
  // Without a single time the graph says that it is degraded and gives each round one unit, so two
  // rounds span 0 to 2.
  expect(buildTraceGraph([roundOf(), roundOf()], { now: 1, running: true })).toMatchObject({
    degraded: true,
    range: { start: 0, end: 2 },
  })
})
