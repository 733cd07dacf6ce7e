// Segments of a page's turn, through the real core and gateway.

import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { buildCurrentTaskText } from '../../../src/agent/context/system-prompt-pack.ts'
import { generateSessionHandoff } from '../../../src/agent/sessions/session-handoff.ts'
import { createMainToolBridge } from '../../../src/agent/tool-calls/tool-bridge-main.ts'
import { createChatSegments } from '../../../src/agent/turn/chat-segment.ts'
import type { ChatTurnRequest, LoopPhaseMessage, SubagentTraceMessage } from '../../../src/agent/turn/chat-turn.ts'
import { createSessionRuns } from '../../../src/agent/turn/session-runs.ts'
import { hasActiveRuns } from '../../../src/foundation/core-client/run-cancel.ts'
import { setLlmCompleteBridge } from '../../../src/foundation/llm/llm-complete.ts'
import { packMessageMeta } from '../../../src/foundation/messages/message-meta.ts'
import { startCoreGateway } from '../../fixtures/agent/core-gateway.ts'
import { type ModelScript, startModelService } from '../../fixtures/agent/model-service.ts'
import { toolServices, turnServices } from '../../fixtures/agent/turn-services.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { waitFor } from '../../fixtures/waiting.ts'

/**
 * Given as holdEnd, this promise keeps an answer open for good, so a run that waits on it can end
 * only from outside: by a stop, a newer run or its page going away.
 */
const never = new Promise(() => {})
const write = { toolCalls: [{ name: 'fs_write_file', args: { filePath: 'a.txt', content: 'one\n' } }] }

/**
 * Settings come from a function because the address of the model service is known only once it has
 * started. The returned arrays are live: callbacks go on filling them while runs proceed, so a
 * test must await a run or wait for a condition before it reads them.
 */
async function openSegments(script: ModelScript, settingsFor = (_baseUrl: string): object => ({})) {
  const { gateway, bridge, dataDir: userData } = await startCoreGateway()
  const service = await startModelService(script)
  onTestFinished(() => service[Symbol.asyncDispose]())
  setLlmCompleteBridge(bridge)
  writeFileSync(join(userData, 'model-settings.json'), JSON.stringify(settingsFor(service.baseUrl)))
  const workspacePath = tempDir()
  const { id: sessionId } = await gateway.invokeRpc('memory.session_create', { workspacePath })
  const logged: string[] = []
  // The log has to follow the spread, or the one from turnServices would win and no warning would
  // reach the array.
  const deps = {
    ...turnServices(gateway, bridge),
    log: { warn: (line: string) => logged.push(line) },
  }
  const runs = createSessionRuns(deps)
  // Segments and cancel share one set of runs. With a second set, a stop would look for its token
  // among runs that were never registered there.
  const segments = { ...createChatSegments(deps, runs), cancel: runs.cancel }
  const phases: LoopPhaseMessage[] = []
  const cards: SubagentTraceMessage[] = []
  const titles: string[] = []
  const page = new AbortController()
  // Since the overrides are spread last, a test can replace even the session or the address with
  // null. Each run gets the same page signal, so aborting that one controller ends whichever of
  // them is still open.
  const run = (more: ChatTurnRequest = {}) =>
    segments.run(
      {
        sessionId,
        model: 'm',
        apiConfig: { baseUrl: service.baseUrl, apiKey: 'key', headers: { 'X-Team': 'blue' } },
        startParams: { messages: [{ role: 'user', content: buildCurrentTaskText('light the lamp') }] },
        ...more,
      },
      {
        toolBridge: createMainToolBridge(toolServices(gateway)),
        onPhase: (message) => phases.push(message),
        onTitle: ({ title }) => titles.push(title),
        onSubagentTrace: (message) => cards.push(message),
        gone: page.signal,
      },
    )
  return { gateway, userData, service, segments, sessionId, workspacePath, run, phases, cards, titles, page, logged }
}

test('a turn works in its session’s folder, reports its text before its end, and titles the session once', async () => {
  // Answers are used up in the order of requests: 0 writes the file, 1 streams the reply, 2 is
  // asked for a title and 3 serves the second run.
  const script = [write, { text: ['a', 'b', 'c'] }, { text: '\n标题：「点灯」\nmore' }, { text: 'again' }]
  const { run, phases, titles, service, workspacePath, gateway, sessionId } = await openSegments(script)
  expect(await run()).toMatchObject({ content: 'abc', readiness: { ok: true }, goal: null })
  expect(existsSync(join(workspacePath, 'a.txt'))).toBe(true)
  // Deltas are cumulative: the last one holds 'abc', not just the final piece 'c', and it comes
  // before the response is reported as complete.
  expect(phases.slice(-3)).toMatchObject([
    { phase: 'llm_delta', data: { content: 'abc' }, cancelToken: expect.stringMatching(/^rl-\w+-\w{6}$/) },
    { phase: 'llm_response' },
    { phase: 'done', data: { content: 'abc' } },
  ])
  expect(JSON.stringify(phases.at(-1)), 'the reply brings them').not.toMatch(/"trace"|"messages"/)

  // The title arrives apart from the reply, hence the wait. Of the model's raw answer, the blank
  // first line, the label, the brackets and the line after it are all dropped, which leaves 点灯.
  await waitFor(() => expect(titles).toEqual(['点灯']))
  const { headers, body } = service.requests[2]!
  expect(headers).toMatchObject({ authorization: 'Bearer key', 'x-team': 'blue' })
  // The user's words went in wrapped by buildCurrentTaskText; the title prompt has them without
  // that wrapping.
  expect(body.messages[1]?.content).toBe(
    '【用户需求】\nlight the lamp\n\n【本轮答复节选】\nabc\n\n请用不超过 20 个字给出这段对话的标题。',
  )
  await run()
  expect(await gateway.invokeRpc('memory.session_get', { sessionId })).toMatchObject({
    title: '点灯',
    titleSource: 'ai',
  })
  // Two requests for the first turn, one for the title and one for the second turn make four. A
  // session that already has an AI title causes no further title request.
  expect(service.requests).toHaveLength(4)
})

test('the stored key goes to the stored address only', async () => {
  const { run, service } = await openSegments(
    () => ({ text: 'ok' }),
    (baseUrl) => ({ baseUrl, apiKey: 'stored' }),
  )
  // A slash at the end is enough to make this another address, so the request goes out without the
  // stored key. With no apiConfig at all, address and key both come from the settings. Having no
  // session keeps title requests out of the count.
  await run({ sessionId: null, apiConfig: { baseUrl: `${service.baseUrl}/` } })
  await run({ sessionId: null, apiConfig: null })
  expect(service.requests.map(({ headers }) => headers.authorization)).toEqual([undefined, 'Bearer stored'])
})

test('a run ends by its stop, before or while it runs, by a newer run, and with its page', async () => {
  // By index, 0 is the stopped run, 1 the older, 2 the newer, 3 the title request for the newer
  // and 4 the orphan. Only index 2 ever finishes its answer.
  const { run, segments, service, page, logged } = await openSegments((_request, index) =>
    index === 2 ? { text: 'newer' } : { text: 'x', holdEnd: never },
  )
  const requested = (count: number) => waitFor(() => expect(service.requests.length).toBeGreaterThanOrEqual(count))
  // A stop may overtake its own run. The token is remembered, so the run that brings it later ends
  // as aborted before it sends a request.
  await segments.cancel({ cancelToken: 'early' })
  expect(await run({ cancelToken: 'early' })).toMatchObject({ aborted: true })
  expect(service.requests).toEqual([])

  const stopped = run({ cancelToken: 'running' })
  await requested(1)
  await segments.cancel({ cancelToken: 'running' })
  expect(await stopped).toMatchObject({ aborted: true, content: '' })
  // Waiting for the service to see the hang-up shows that a stop closes the connection to the
  // model, and does not merely settle the reply to the page.
  await service.requests[0]!.hungUp

  const older = run({ cancelToken: 'older' })
  await requested(2)
  // Both runs belong to the same session, so starting this one aborts the older, whose answer
  // would otherwise stay open for good.
  expect(await run({ cancelToken: 'newer' })).toMatchObject({ content: 'newer' })
  expect(await older).toMatchObject({ aborted: true })
  expect(logged).toEqual([expect.stringMatching(/run\.superseded session=\S+ old=older new=newer waitMs=8000$/)])

  // It has no cancel token and no successor, which leaves the page's signal as the one thing that
  // can end it.
  const orphan = run()
  await requested(5) // the fourth asked for a title
  page.abort()
  expect(await orphan).toMatchObject({ aborted: true })
  expect(hasActiveRuns()).toBe(false)
})

// Each row has a label, the reviewer's answers in order and the note expected from them. In the
// prose row none of the three answers counts as acceptance, not even "true" as a string instead of
// a boolean. A reviewer that breaks down with a 500 leaves the note empty and does not hold the
// turn back.
test.each([
  [
    'refuses',
    [{ text: '{"accepted":false,"reason":"dark","missing":["wick"]}' }],
    'Reviewer 目标验收未通过：dark\n缺失项：wick',
  ],
  ['accepts', [{ text: '{"accepted":true}' }], ''],
  [
    'knows no JSON mode and answers in prose',
    [
      { status: 400, body: { error: { message: 'response_format?' } } },
      { text: 'no' },
      { text: '{"accepted":"true"}' },
    ],
    'Reviewer 目标验收未通过：Reviewer 判定目标尚未可靠完成。',
  ],
  ['fails', [{ status: 500, body: {} }], ''],
])('a reviewer that %s', async (_what, answers, note) => {
  // The reviewer's address is the same scripted service, so its requests follow the turn's own
  // two, and the first of them has index 2.
  const { run, service } = await openSegments([write, { text: 'done' }, ...answers], (reviewerBaseUrl) => ({
    reviewerEnabled: true,
    reviewerModel: 'judge',
    reviewerBaseUrl,
  }))
  // The session's folder goes with the session, so the run names one itself. As it is empty, the
  // written file shows up as new in the evidence. No title request can shift the indexes either.
  const { readiness } = await run({ sessionId: null, workspacePath: tempDir() })
  expect(readiness).toMatchObject({ ok: !note, note, evidence: { hasWriteSignal: true } })
  expect(service.requests[2]?.body.messages[1]?.content).toMatch(
    /"userTask": "light the lamp".*\(new file\)\\n\+\+\+ after\\none/s,
  )
})

test('a handoff holds the summary, also of a conversation too long for the model, and then what was said', async () => {
  const tooLong = { status: 400, body: { error: { message: 'maximum context length is 600 tokens' } } }
  // The first attempt fails on the empty session without using an answer. The second gets the
  // blank text, and the third takes both the length error and, on its retry, the summary.
  const { gateway, userData, sessionId, service } = await openSegments(
    [{ text: ' ' }, tooLong, { text: 'summary' }, { text: 'next' }],
    (baseUrl) => ({ baseUrl, apiKey: 'key', textModel: 'm' }),
  )
  const generate = () => generateSessionHandoff({ userData, gateway }, { sessionId })
  await expect(generate()).rejects.toMatchObject({ code: 'EMPTY_SESSION' })
  await gateway.invokeRpc('memory.message_append', { sessionId, role: 'user', content: 'x'.repeat(700) })
  // The packed metadata is as long as the user's message, yet the snapshot below ends in plain
  // 'done': only the visible text is handed on.
  const content = packMessageMeta('done', { inputText: 'x'.repeat(700) })
  await gateway.invokeRpc('memory.message_append', { sessionId, role: 'assistant', content })
  await expect(generate()).rejects.toMatchObject({ code: 'EMPTY_HANDOFF' })
  await generate()
  // Of the 700 letters, between 500 and 599 survive, followed by an ellipsis. The same pattern
  // must match the stored handoff and the retried request.
  const snapshot = String.raw`\[用户\] （说于\d{4}年\d+月\d+日星期.）\nx{500,599}…\n\[助手\] done`
  expect((await gateway.invokeRpc('memory.handoff_get', { sessionId }))?.payload).toMatch(
    new RegExp(`^## 归纳（模型整理，可能有误）\nsummary\n\n## 原文快照（未经模型改写）\n${snapshot}$`),
  )
  expect(String(service.requests[2]!.body.messages[1]!.content)).toMatch(new RegExp(snapshot))
  // A conversation that has taken over another one hands on what it knows from there.
  await generate()
  expect(String(service.requests[3]!.body.messages[1]!.content)).toMatch(/更早的交接.*\nsummary\n/s)
})
