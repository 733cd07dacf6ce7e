/*
 * Runs whole turns against a scripted model service and checks them from three sides: the requests
 * that the model received, the result the caller gets and the messages left in the session. One
 * script serves all turns of a test, and its answers are used in order, so an index into the
 * requests depends on how many rounds the earlier turns took. Model settings are read from a file
 * in the data folder, which tests rewrite before the turn that needs them. Two tests skip the loop
 * and call the snapshot and the model resolution directly. The loop runner's log is silenced for
 * all of them.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { setLoopRunnerLog } from '../../../src/agent/run/loop-runner.ts'
import { buildTurnSnapshot } from '../../../src/agent/turn/main-turn.ts'
import { resolveTurnModel } from '../../../src/agent/turn/turn-model.ts'
import type { CoreBridge } from '../../../src/foundation/core-client/core-bridge.ts'
import type { TraceRow } from '../../../src/foundation/core-client/core-protocol.ts'
import { createLocalGateway } from '../../../src/gateway/local-gateway.ts'
import type { GatewaySshPool } from '../../../src/gateway/ssh/workspace-ssh.ts'
import { startSession } from '../../fixtures/agent/turn-session.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { waitFor } from '../../fixtures/waiting.ts'

setLoopRunnerLog(() => {})

const call = (name: string, args: object = {}) => ({ name, args })

test('stores what was asked and answered, with its trace, and lets the caller take part in the tools', async () => {
  const { gateway, service, sessionId, workspacePath, turn, stored } = await startSession([
    {
      reasoning: '先看看',
      toolCalls: [call('place'), call('fs_list_dir', { dirPath: '.' }), call('grep', { pattern: 'x' })],
    },
    { text: ['好', '了 '] },
  ])
  const seen: string[] = []
  const afterAgentRun = vi.fn()
  const result = await turn({
    userText: ' 看图 ',
    ledgerText: '看图\n附件：a.png',
    imageParts: [{ type: 'image_url', image_url: { url: 'data:image/png;base64,iVBORw0KGgo=' } }],
    triggerMeta: { kind: 'channel' },
    sessionTitle: ' 新标题 ',
    extraTools: [{ type: 'function', function: { name: 'place', description: '', parameters: { type: 'object' } } }],
    // No real tool is called place, so this hook has to answer for it: the object becomes the
    // tool's result. Returning null passes the other calls on to the real tools.
    preTool: async (name) => (name === 'place' ? { moved: true } : null),
    // What this returns replaces the result that the model sees, as with fs_list_dir. When it
    // throws, as for grep, the tool's own result stands and the turn goes on. It is not called for
    // place, which preTool has already answered.
    async postTool(name) {
      seen.push(name)
      if (name === 'grep') throw new Error('only an observer')
      return { seen: name }
    },
    sink: { push: (text) => seen.push(text) },
    afterAgentRun,
  })
  expect(result).toMatchObject({ sessionId, content: '好了', aborted: false, stopReason: null })
  // The sink receives the whole text so far, with its trailing space, while the result has it
  // trimmed. Sorting keeps the check independent of which tool finishes first.
  const whole = seen.filter((text) => text !== '好') // pieces that arrive together are shown as one
  expect(whole.toSorted()).toEqual(['fs_list_dir', 'grep', '好了 '].toSorted())
  expect(service.requests[0]!.headers).toMatchObject({ 'x-session': sessionId })
  const [first, second] = service.requests.map(({ body }) => body)
  expect(first!.tools!.at(-1)!.function.name).toBe('place')
  // The test does not fix whether plans are on offer. It only requires that the system prompt and
  // the tool list agree, as a model told of a tool it lacks would try to call it.
  const isTold = String(first!.messages[0]!.content).includes('plan_create')
  expect(isTold, 'told of plans as it can make them').toBe(
    first!.tools!.some((tool) => tool.function.name === 'plan_create'),
  )
  expect(first!.messages.at(-1)!.content).toContainEqual(expect.objectContaining({ type: 'image_url' }))
  // Tool results keep the order of the calls: the answer from preTool, the replacement from
  // postTool, then grep's own untouched result.
  expect(second!.messages.slice(-3).map(({ content }) => content)).toEqual([
    '{"moved":true}',
    '{"seen":"fs_list_dir"}',
    expect.stringContaining('"matches":[]'),
  ])

  const [asked, answered] = await stored()
  // The stored question is ledgerText, not the userText that was passed beside it, and the trigger
  // sits in a header line of its own ahead of it.
  expect(asked!.content).toMatch(/^【Zadizediva】\{"trigger":\{"kind":"channel"\}\}\n看图\n附件：a\.png$/)
  expect(answered).toMatchObject({ role: 'assistant', reasoning: '先看看' })
  // The header of the stored answer holds the id of the trace run, and the trace points back to
  // both messages, so the link can be followed from either end.
  const traceId = /^【Zadizediva】\{"traceRunId":"(trace-[0-9a-f-]{36})"\}\n好了$/.exec(answered!.content)?.[1]
  const trace = (await gateway.invokeRpc('agent.trace_get', { runId: traceId })) as TraceRow
  expect(trace).toMatchObject({ sessionId, messageId: answered!.id, userMessageId: asked!.id, status: 'completed' })
  expect(await gateway.invokeRpc('memory.session_get', { sessionId })).toMatchObject({ title: '新标题' })
  const { opts } = afterAgentRun.mock.lastCall![0]
  expect(opts).toMatchObject({ sessionId, workspacePath, model: 'scripted', userText: '看图\n附件：a.png' })
})

test('a stopped turn leaves its note, and stays a stop when the core is gone first', async () => {
  // The model never begins to answer, so nothing but the abort can end these turns.
  const { core, service, turn, stored } = await startSession(() => ({ holdStart: new Promise(() => {}) }))
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // In the first round the stop does nothing and the note can be stored. In the second the core
  // goes down right after the abort: storing the note fails with a warning, but the caller still
  // gets the same aborted result. The stored messages are read only while the core is up.
  for (const [round, stop] of [() => {}, core.stop].entries()) {
    const controller = new AbortController()
    const running = turn({ signal: controller.signal })
    // Aborting before the request has arrived would test a turn that never reached the model. The
    // count covers both rounds, hence round + 1.
    await service.received(round + 1)
    controller.abort()
    await stop()
    expect(await running).toMatchObject({ content: '（任务已中止）', trace: [], runId: null, aborted: true })
    if (round === 0) expect((await stored()).map(({ content }) => content)).toEqual(['go', '（任务已中止）'])
  }
  expect(String(warn.mock.lastCall)).toMatch('[turn] 中止留痕落库失败')
})

test('each turn is refused anew to replace what its agent has not seen', async () => {
  const letter = 'Dear Ann, by hand\n'
  // At 17 characters a line this comes to 153,000 characters, and a write over it is refused as
  // seen only in part.
  const chapter = 'The sea is grey.\n'.repeat(9000)
  const writes = ['letter.md', 'chapter.md'].map((filePath) => call('fs_write_file', { filePath, content: 'mine\n' }))
  // The four turns use 2, 2, 2 and 3 answers. The last two requests therefore both belong to the
  // fourth turn: one carries its refusals, the other the results of the repeated writes.
  const { service, turn, workspacePath } = await startSession([
    { toolCalls: [call('fs_read_file', { filePath: 'chapter.md' }), writes[0]!] },
    { text: 'written' },
    ...[{ toolCalls: [call('fs_read_file', { filePath: 'letter.md' })] }, { text: 'Yes, the date is right.' }],
    ...[{ toolCalls: writes }, { text: 'You have changed it. Shall I replace it?' }],
    ...[{ toolCalls: writes }, { toolCalls: writes }, { text: 'replaced' }],
  ])
  const files = () => ['letter.md', 'chapter.md'].map((name) => readFileSync(join(workspacePath, name), 'utf8'))
  writeFileSync(join(workspacePath, 'chapter.md'), chapter)
  await turn()
  // The agent itself wrote this file in the first turn; the user's version now takes its place.
  // That the agent reads it in the second turn does not entitle a later turn to overwrite it.
  writeFileSync(join(workspacePath, 'letter.md'), letter)
  await turn({ userText: 'Is the date right?' })
  // This turn ends after the refusal, so both files must be untouched. Its refusal does not count
  // for the next turn either, which is refused once more before its second attempt goes through.
  await turn()
  expect(files()).toEqual([letter, chapter])
  await turn({ userText: 'No, leave mine. Write one for the office.' })
  const [refused, allowed] = service.requests.slice(-2).map(({ body }) => JSON.stringify(body.messages.slice(-2)))
  expect(refused).toMatch(/FILE_NOT_SEEN.*FILE_SEEN_IN_PART/)
  expect(allowed, 'who writes again in the same turn knows what he does').not.toContain('FILE_')
  expect(files()).toEqual(['mine\n', 'mine\n'])
})

test('the turn after one that failed or was stopped hears what that one has done', async () => {
  // Each command leaves a lasting trace in the file sent, so the test can tell what really
  // happened from what the turn reported.
  const mail = (to: string, then = '') => ({ toolCalls: [call('host_exec', { command: `echo ${to} >> sent${then}` })] })
  // Six lookups follow the first mail. They must not push the one call that had an effect out of
  // the note about the failed turn.
  const looks = Array.from({ length: 6 }, (_, n) => call('glob', { pattern: `*.${n}` }))
  // The text arrives before the stream breaks. The turn rejects with the stream's error, but what
  // had been said by then is kept for the next turn.
  const refused = { text: '信已寄出', streamError: { message: 'bad' } }
  const { service, turn, workspacePath } = await startSession([
    ...[mail('ann'), { toolCalls: looks }, refused],
    mail('bob', '; sleep 99'),
    { text: 'ok' },
  ])
  await expect(turn()).rejects.toThrow('bad')
  const stop = new AbortController()
  const stopped = turn({ signal: stop.signal })
  // The echo has written its line while the sleep still holds the command open. Stopping at this
  // point falls between effect and result, which is why the note must say that the command may
  // already have taken effect.
  await waitFor(() => expect(readFileSync(join(workspacePath, 'sent'), 'utf8')).toBe('ann\nbob\n'))
  stop.abort()
  await stopped
  await turn({ userText: '【完成验收】是什么？' }) // the words of a notice of ours
  const { messages } = service.requests.at(-1)!.body
  // A user may type the very words that head a notice. They must still reach the model as the
  // question, not be taken for a notice.
  expect(messages.at(-1)!.content).toContain('你本轮只需要完成下面这个问题：\n【完成验收】是什么？')
  const told = messages.filter(({ role }) => role === 'assistant')
  expect(told.map(({ content }) => content)).toEqual([
    expect.stringMatching(/^调用失败：.*bad\n.*信已寄出\n.*- host_exec（echo ann >> sent）：exit 0\n/s),
    expect.stringMatching(
      /- host_exec（echo bob >> sent; sleep 99）：没有等到结果：可能已经生效，也可能仍在运行\n\n（任务已中止）$/,
    ),
  ])
})

test('a turn can look up what its history shows only in part', async () => {
  // The first reply has 100,000 characters, too many for the history to show whole. Only the
  // second turn has such a history, so only there is the recall tool offered.
  const { service, turn } = await startSession([{ text: 'word '.repeat(20_000) }, { text: 'ok' }])
  await turn()
  await turn()
  const offered = service.requests.map(({ body }) => JSON.stringify(body.tools).includes('"session_recall"'))
  expect(offered).toEqual([false, true])
})

test('a turn at its limit does not pass for a finished one', async () => {
  const step = { text: '接着改第三处', toolCalls: [call('host_exec', { command: 'echo x >> sent' })] }
  // Each answer calls a tool again, so the round limit is what ends the turn.
  const { core, turn, stored } = await startSession(() => step)
  const file = join(core.dataDir, 'model-settings.json')
  // Merging into the existing file keeps the fixture's other settings, without which the turn
  // might not find its model.
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), agentMaxRounds: 15 }))
  expect(await turn()).toMatchObject({
    content: expect.stringMatching(/^接着改第三处\n\n——（.*可能还没有做完/),
    stopReason: 'round_limit',
  })
  // The stored message also lists the calls that were made, while the text returned to the caller
  // starts with the model's words.
  expect((await stored()).at(-1)!.content).toMatch(/- host_exec（echo x >> sent）：exit 0\n.*接着改第三处/s)
})

test('two turns at once in one session each answer their own question', async () => {
  // The answer repeats the question found in the last message of the request. Had the two turns
  // mixed their messages, one reply would carry the other's question.
  const { turn } = await startSession(({ body }) => ({
    text: /question \w+/.exec(String(body.messages.at(-1)!.content))![0],
  }))
  const questions = ['question one', 'question two']
  const answers = await Promise.all(questions.map((userText) => turn({ userText })))
  expect(answers.map(({ content }) => content)).toEqual(questions)
})

test('only a wake turn may end without words, and it has its own few tools', async () => {
  const list = { toolCalls: [call('fs_list_dir', { dirPath: '.' })] }
  const { service, turn, stored } = await startSession([list, { text: '' }, { text: '' }, { text: '' }])
  await expect(turn()).rejects.toMatchObject({
    message: '模型执行了 1 次工具调用但未生成任何正文，请查看日志后重试',
    code: 'EMPTY_REPLY',
    userSafe: true,
  })
  // The failed turn is still recorded, together with the call it made, so a later turn can know of
  // it.
  expect((await stored()).at(-1)!.content).toMatch(/调用失败：模型执行了 1 次.*- fs_list_dir：/s)

  const toolScope = { readOnly: true, senses: { eyes: true } }
  // Here the same lack of words is a normal end: the caller gets an empty string, and a fixed note
  // is stored in its place.
  expect(await turn({ internal: true, toolScope })).toMatchObject({ content: '', aborted: false })
  expect((await stored()).at(-1)!.content).toMatch(/（模型未生成文字答复。）$/)
  const offered = service.requests.at(-1)!.body.tools!.map((tool) => tool.function.name)
  // The eyes bring the camera tool, and readOnly takes the writing one away.
  expect(offered).toContain('camera_look')
  expect(offered).not.toContain('fs_write_file')
})

test('says what is missing before anything is stored', async () => {
  const { turn, stored } = await startSession([])
  // Each row spoils one precondition and leaves the others met, so the code must come from that
  // one. The empty script shows that no answer of the model is needed for any of them.
  for (const [missing, code] of [
    [{ coreBridge: null }, 'CORE_UNAVAILABLE'],
    [{ userText: ' ' }, 'EMPTY_TEXT'],
    [{ route: 'custom:deleted' }, 'NO_API_KEY'],
  ] as const)
    await expect(turn(missing)).rejects.toMatchObject({ code, userSafe: true })
  await expect(turn({ sessionId: '' })).rejects.toThrow('会话未就绪')
  // Not even the question may be stored, or a refused attempt would show up as history in the next
  // turn.
  expect(await stored()).toEqual([])
})

test('a model that is declared to take no authentication needs no key', async () => {
  const { turn, service, gateway } = await startSession([{ text: 'from next door' }])
  const local = { id: 'local', name: 'small', kind: 'text', baseUrl: service.baseUrl, authMode: 'none' }
  // This replaces the whole settings file, so no key is left from the fixture; the model's
  // authMode alone makes the turn possible.
  writeFileSync(join(gateway.userDataPath, 'model-settings.json'), JSON.stringify({ customModels: [local] }))
  expect((await turn()).content).toBe('from next door')
})

test('the prompt speaks of the workspace of the turn, whatever a window shows', async () => {
  tempHome()
  const [shown, own] = [tempDir(), tempDir()]
  const gateway = createLocalGateway({ userDataPath: join(tempDir(), 'data'), readableDir: shown })
  gateway.setSshConnectionPool({
    isConnected: (target) => target.kind === 'ssh' && target.host === 'up',
    findConnectedEndpoint: () => null,
  } as GatewaySshPool)
  gateway.setCore({
    isReady: () => true,
    configure: async () => ({}),
    invoke: async (_: string, { workspaceRoot }: { workspaceRoot: string }) => ({
      indexed: workspaceRoot === own,
      chunkCount: 1,
    }),
  } as unknown as CoreBridge)
  gateway.setWorkspace(shown)
  for (const [workspacePath, workspaceInfo, indexOk] of [
    [own, { workspacePath: own, kind: 'local' }, true],
    [shown, { workspacePath: shown, kind: 'local' }, false],
    ['ssh://ann@up/srv', { kind: 'ssh', sshConnected: true }, false],
    ['ssh://ann@down/srv', { kind: 'ssh', sshConnected: false }, false],
    ['', null, false],
  ] as const) {
    // The window stays on its folder throughout; only the session's context changes from row to
    // row.
    gateway.setSessionWorkspaceContext('s1', workspacePath)
    const snapshot = await buildTurnSnapshot({ gateway, sessionId: 's1', workspacePath, userQuery: '' })
    expect(snapshot.indexOk, workspacePath).toBe(indexOk)
    if (workspaceInfo) expect(snapshot.workspaceInfo).toMatchObject(workspaceInfo)
    else expect(snapshot.workspaceInfo).toBeNull()
  }
})

test('a route that no longer exists falls back only when it may, and a hint sets the tier', () => {
  const userData = tempDir()
  const settings = { baseUrl: 'http://a/v1', apiKey: 'key', textModel: 'one' }
  writeFileSync(join(userData, 'model-settings.json'), JSON.stringify(settings))
  const route = 'custom:deleted'
  // By default a missing route is an error, even though the settings hold a usable model and key.
  // Only strict: false lets the resolution fall back to those.
  expect(() => resolveTurnModel({ userData, route })).toThrow('未配置 API Key')
  expect(resolveTurnModel({ userData, route, strict: false })).toMatchObject({
    llmModel: 'one',
    apiCfg: { apiKey: 'key' },
  })
  expect(resolveTurnModel({ userData }).contextTierId).toBe('default')
  // The spaces around the hint do no harm, and its ending is enough to leave the default tier.
  expect(resolveTurnModel({ userData, tierHint: ' some-model-1m ' }).contextTierId).not.toBe('default')
})

test('a model that takes pictures sees those that it reads, as many as a request may carry; another is told that it does not', async () => {
  const reads = ['a', 'b', 'c'].map((name) => call('fs_read_file', { filePath: `${name}.png`, encoding: 'base64' }))
  // Five answers serve two turns: requests 0 to 2 belong to the model that sees, 3 and 4 to the
  // one that does not. The third picture is over the budget at first and is read again on its own.
  const { core, service, workspacePath, turn } = await startSession([
    ...[{ toolCalls: reads }, { toolCalls: reads.slice(2) }, { text: 'seen' }],
    ...[{ toolCalls: reads.slice(0, 1) }, { text: 'unseen' }],
  ])
  const eyes = { id: 'e', name: 'eyes', kind: 'vision', baseUrl: service.baseUrl, apiKey: 'key' }
  // Address and key are the same as for the other model, so the difference in behaviour comes from
  // the kind.
  const blind = { ...eyes, id: 'b', name: 'blind', kind: 'text' }
  writeFileSync(join(core.dataDir, 'model-settings.json'), JSON.stringify({ customModels: [eyes, blind] }))
  // The PNG signature followed by plain text is no picture that could be drawn, but it is enough
  // here. The latin1 encoding keeps \x89 a single byte; UTF-8 would make two of it and break the
  // signature.
  const png = Buffer.from('\x89PNG\r\n\x1a\n and its pixels', 'latin1')
  for (const name of ['a', 'b', 'c']) writeFileSync(join(workspacePath, `${name}.png`), png)
  await turn({ model: 'eyes' })

  const messages = service.requests[1]!.body.messages
  const picture = { type: 'image_url', image_url: { url: `data:image/png;base64,${png.toString('base64')}` } }
  expect(messages.at(-1)?.content).toEqual([
    { type: 'text', text: expect.stringContaining('历史附件图片（2 张') },
    picture,
    picture,
  ])
  const results = messages.filter(({ role }) => role === 'tool').map(({ content }) => JSON.parse(String(content)))
  expect(results.filter(({ errorCode }) => errorCode === 'VISION_BUDGET_EXCEEDED')).toHaveLength(1)
  // The result of the read no longer holds the image data, which travels in the message after it.
  // Leaving it in both places would send each picture twice.
  const seen = results.find(({ visionInjected }) => visionInjected)
  expect(seen).not.toHaveProperty('data')
  expect(seen.imagePaths[0], 'a copy that outlasts the workspace').toContain(
    join(core.dataDir, 'gateway-readable/attachments'),
  )
  const later = JSON.stringify(service.requests[2]!.body.messages)
  // Splitting gives one part more than there are matches, hence the minus one. Only the picture
  // read again is still attached.
  expect(later.split('data:image/png').length - 1, 'the first two are gone').toBe(1)
  expect(later.split('它只附这一次').length - 1).toBe(3)

  await turn({ model: 'blind' })
  expect(service.requests[4]!.body.messages.at(-1)?.content).toMatch(/^\{"note":"你看不到这张图/)
})
