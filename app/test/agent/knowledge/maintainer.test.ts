// With the real core and gateway; only the clock is moved by hand.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as realSleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { writeAgentsMdPrefs } from '../../../src/agent/knowledge/map/prefs.ts'
import { createKnowledgeMaintainer } from '../../../src/agent/knowledge/upkeep/maintainer.ts'
import type { FinishedRun } from '../../../src/agent/knowledge/upkeep/signals.ts'
import { claimSessionTurn } from '../../../src/agent/turn/session-turns.ts'
import { setLlmCompleteBridge } from '../../../src/foundation/llm/llm-complete.ts'
import { packMessageMeta } from '../../../src/foundation/messages/message-meta.ts'
import type { TraceTool } from '../../../src/foundation/messages/run-events.ts'
import { inboundText } from '../../../src/services/peer/letters.ts'
import type { PeerEnvelope } from '../../../src/services/peer/wire.ts'
import type { ModelScript } from '../../fixtures/agent/model-service.ts'
import { startSession } from '../../fixtures/agent/turn-session.ts'
import { createMachine } from '../../fixtures/servers/shared-memory.ts'

/**
 * The maintainer expects JSON as the text of the model's answer, so a scripted reply is an object
 * turned into a string.
 */
const json = (answer: object) => ({ text: JSON.stringify(answer) })
const traceOf = (...tools: TraceTool[]) => [{ round: 1, thought: '', fullThought: '', tools }]
/**
 * A trace with one tool call is enough for a run to count as work; a run with an empty trace is
 * skipped.
 */
const WORK = traceOf({ name: 'fs_read_file' })

/**
 * Starts a real conversation against a scripted model service and puts a maintainer on top of it.
 * The returned helpers share one fake clock: finish reports a run that has ended, and runAfter
 * moves the clock until upkeep runs and hands back its result.
 */
async function startUpkeep(script: ModelScript) {
  const { core, gateway, service, sessionId, workspacePath } = await startSession(script)
  setLlmCompleteBridge(core.bridge)
  // Just these are faked. The requests to the model service are real I/O, and realSleep has to go
  // on in real time for them to arrive.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] })
  // An object, so that a test can change the flag after the maintainer has been given its
  // callback. It begins as busy, and the tests clear it when they want a periodic run.
  const agent = { isBusy: true }
  // onDone reads this variable at the time of the call, so it resolves whichever promise runAfter
  // has put here last.
  let done = Promise.withResolvers<object>()
  const maintainer = createKnowledgeMaintainer({
    ...createMachine(core.dataDir),
    gateway,
    getAgentBusy: () => agent.isBusy,
    getWorkspacePath: () => workspacePath,
    onSettings() {},
    onDone: (result) => done.resolve(result),
  })
  onTestFinished(maintainer.stopSchedule)
  const apiConfig = { baseUrl: service.baseUrl, apiKey: 'key', model: '' }
  const opts = { sessionId, workspacePath, model: 'of-the-run', apiConfig }

  return {
    ...{ gateway, maintainer, agent, sessionId, workspacePath, userData: core.dataDir },
    file: (name: string) => join(workspacePath, '.zolvar', name),
    // The second message of a request carries the material, so the length of this list is also the
    // number of times the model was asked.
    asked: () => service.requests.map(({ body }) => String(body.messages[1]?.content)),
    // Returns at once with what became of the report, queued, deferred or refused and why. The
    // upkeep itself comes later, when the clock moves.
    finish: (result: Partial<FinishedRun['result']>, userText = 'go') =>
      maintainer.afterAgentRun({ result: { content: 'done', trace: WORK, ...result }, opts: { ...opts, userText } }),
    /** The result of the run that begins after so long. */
    async runAfter(ms: number) {
      // The new promise has to be in place before the clock moves; otherwise the run would resolve
      // the old one and this would wait for ever.
      done = Promise.withResolvers()
      vi.advanceTimersByTime(ms)
      const result = await done.promise
      await realSleep() // the maintainer notes the end
      return result
    },
  }
}

test('what a run taught goes where its scope and kind allow', async () => {
  // Of these six, two are saved, one is merged with an entry that differs in case and punctuation,
  // and one is counted as skipped; the other two don't appear in the counts. The scope " Project "
  // is accepted despite its spaces and capital, while "workspace" ends up as global.
  const memories = [
    { content: 'the build needs make', scope: ' Project ' },
    { content: 'Entry number 7!', scope: 'project' },
    { content: 'the deploy key is tulip', scope: 'project', kind: 'SECRET' },
    { content: 'the user prefers tabs', scope: 'workspace', importance: 9 },
    { content: 'short' },
    null,
  ]
  const agents_updates = ['changelog', 'commands', 'gotchas'].map((section) => ({ section, content: `for ${section}` }))
  const { gateway, finish, runAfter, asked, file, sessionId } = await startUpkeep([json({ memories, agents_updates })])
  // Two hundred entries fill the file. The CRLF line ends and the user's own text around the list
  // are there to show that neither is touched.
  const entries = Array.from({ length: 200 }, (_, at) => `- entry number ${at + 1}\r\n`)
  mkdirSync(file(''))
  writeFileSync(file('memory.md'), `# My notes\r\n${entries.join('')}the end`)
  // The section is marked as stable, so the update for it goes to agents-pending.json.
  writeFileSync(file('AGENTS.md'), '<!-- zolvar:section:commands status=stable -->\n- make all\n')

  // Only what succeeded is told to the model: the failed edit, the failed "make test" and the
  // pending grep are left out. write_file is reported under the name fs_write_file.
  const trace = traceOf(
    { name: 'write_file', toolArgs: { filePath: 'a.ts' } },
    { name: 'fs_edit', toolArgs: { filePath: 'failed.ts' }, failed: true },
    { name: 'host_exec', argsBrief: 'make', summary: 'built' },
    { name: 'host_exec', argsBrief: 'make test', failed: true },
    { name: 'grep', pending: true },
  )
  expect(finish({ trace })).toEqual({ ok: true, queued: 1 })
  const counts = { memorySaved: 2, memoryMerged: 1, memorySkipped: 1, agentsApplied: 1 }
  expect(await runAfter(15_000)).toEqual({ ok: true, sessionId, ...counts })

  expect(asked()[0]).toMatch(/【当前 AGENTS.md】\n.*\n- make all\n/)
  expect(asked()[0]).toContain('【成功命令】\n- make → built\n\n【文件变更】\n- a.ts (fs_write_file)\n\n')
  expect(asked()[0]).not.toContain('grep')
  // The new entry goes on top and the last one, number 200, moves to the overflow file, so a full
  // memory loses nothing for good.
  expect(readFileSync(file('memory.md'), 'utf8')).toBe(
    `# My notes\r\n- the build needs make\r\n${entries.slice(0, 199).join('')}the end`,
  )
  expect(readFileSync(file('backup/memory-overflow.md'), 'utf8')).toBe('- entry number 200\n')
  expect(JSON.parse(readFileSync(file('agents-pending.json'), 'utf8')).updates).toMatchObject([{ section: 'commands' }])
  // The importance of 9 is brought down to 5.
  expect(await gateway.invokeRpc('memory.long_recent', {})).toMatchObject([
    { content: 'the user prefers tabs', importance: 5, scope: 'global', sessionId },
  ])
})

test('nobody is asked about a write to a project that the user only looks at', async () => {
  const memories = [{ content: 'the build needs make', scope: 'project' }, { content: 'the user prefers tabs' }]
  const agents_updates = [{ section: 'commands', content: '- make all' }]
  const { gateway, maintainer, agent, finish, runAfter } = await startUpkeep(() => json({ memories, agents_updates }))
  // This channel would refuse, but the point is that it is never called: upkeep in the background
  // must not interrupt the user with a request for approval.
  const asked = vi.fn(() => ({ granted: false }))
  gateway.setSandboxApprovalChannel(asked)
  gateway.setPermissions({ sandboxMode: 'read-only' })

  finish({})
  // The fact about the user doesn't live in the project, so it is saved even where the project is
  // read-only.
  expect(await runAfter(15_000)).toMatchObject({ memorySaved: 1, memorySkipped: 1, agentsApplied: 0 })
  // The same has to hold for the periodic run, whose first turn comes 90 seconds after the
  // schedule starts.
  agent.isBusy = false
  maintainer.startSchedule()
  expect(await runAfter(90_000)).toMatchObject({ ok: true })
  expect(asked).not.toHaveBeenCalled()
})

test('nothing is learned from a question that was taken back, before, while or after the model thinks about it', async () => {
  const answer = Promise.withResolvers<void>()
  const memories = [{ content: 'the password is tulip' }]
  // holdStart keeps back the first answer until the test resolves it, which leaves time to delete
  // the question while the model is thinking.
  const { gateway, finish, runAfter, asked, sessionId } = await startUpkeep([
    { ...json({ memories }), holdStart: answer.promise },
    json({ memories }),
  ])
  const ask = () => gateway.invokeRpc('memory.message_append', { sessionId, role: 'user', content: 'oops' })
  const takeBack = () => gateway.invokeRpc('memory.messages_delete_turn', { sessionId, removeCount: 1 })
  await ask()
  finish({})
  await takeBack()
  // The question was gone before its turn came, so the run ends as empty without a request. The
  // loop below relies on that: it waits for the first request of all.
  expect(await runAfter(15_000)).toMatchObject({ reason: 'empty' })

  await ask()
  finish({})
  // Not awaited yet, because the run can't end before the answer is released. The longer time also
  // covers the cool-down that follows an earlier run.
  const run = runAfter(60_000)
  while (!asked().length) await realSleep(5)
  await takeBack()
  answer.resolve()
  expect(await run).toMatchObject({ ok: true, memorySaved: 0 })

  await ask()
  finish({})
  expect(await runAfter(60_000)).toMatchObject({ ok: true, memorySaved: 1 })
  // Here the fact was already saved. Deleting the question afterwards takes away what was learned
  // from it as well.
  await takeBack()
  expect(await gateway.invokeRpc('memory.long_recent', {})).toEqual([])
})

test('what is forgotten or put right while a run waits, or while the model thinks about it, does not come back', async () => {
  const [thinking, thinkingAgain] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const known = ['the deploy host is alpha', 'the editor is vim']
  // The scripted answer joins both facts into one text and asks to archive all three memories,
  // whose ids 1, 2 and 3 follow the order in which they are added below.
  const merged = json({ memories: [{ content: known.join(', and ') }], archive_memory_ids: [1, 2, 3] })
  const { gateway, maintainer, agent, finish, runAfter, asked, file } = await startUpkeep([
    { ...merged, holdStart: thinking.promise },
    { ...json({ memories: [{ content: 'it is on port 80', scope: 'project' }] }), holdStart: thinkingAgain.promise },
  ])
  const forget = (memoryId: number) => gateway.invokeRpc('memory.long_status_set', { memoryId, status: 'forgotten' })
  const left = async () => (await gateway.invokeRpc('memory.long_recent', {})).map(({ content }) => content)
  for (const content of ['the shell is fish', ...known]) await gateway.invokeRpc('memory.long_add', { content })

  finish({}, 'deploy it')
  await forget(1)
  expect(await runAfter(15_000)).toMatchObject({ reason: 'empty' })

  agent.isBusy = false
  maintainer.startSchedule()
  const run = runAfter(90_000)
  while (!asked().length) await realSleep(5)
  // The model has already been shown memory 2, so its merged text would bring the fact back. The
  // text is therefore dropped, and nothing is archived either: otherwise the editor fact would
  // vanish along with it.
  await forget(2)
  thinking.resolve()
  expect(await run).toMatchObject({ ok: true, memorySaved: 0, archived: 0 })
  expect(await left()).toEqual(['the editor is vim'])

  mkdirSync(file(''))
  writeFileSync(file('memory.md'), '- port: 80\n')
  finish({}, 'open the site')
  const next = runAfter(60_000)
  while (asked().length < 2) await realSleep(5)
  // The user corrects the port while the model still works from the old file. Its answer about
  // port 80 is out of date by now and isn't saved.
  writeFileSync(file('memory.md'), '- port: 81\n')
  thinkingAgain.resolve()
  expect(await next).toMatchObject({ ok: true, memorySaved: 0 })
})

test('what is taken back goes from the text that it was merged into, and the others stay', async () => {
  const [secret, editor] = ['the deploy password is tulip', 'the editor is vim']
  const merged = [`${secret}, and ${editor}`, 'the user likes green tea'].map((content) => ({ content }))
  // The second run merges the secret with the editor fact and adds a fact of its own. The editor
  // fact is added first and gets id 1, the secret learned by the first run gets id 2.
  const { gateway, maintainer, agent, finish, runAfter, sessionId } = await startUpkeep([
    json({ memories: [{ content: secret }] }),
    json({ memories: merged, archive_memory_ids: [1, 2] }),
  ])
  const left = async () => (await gateway.invokeRpc('memory.long_recent', {})).map(({ content }) => content)
  await gateway.invokeRpc('memory.long_add', { content: editor })
  await gateway.invokeRpc('memory.message_append', { sessionId, role: 'user', content: 'oops' })
  finish({})
  await runAfter(15_000)
  agent.isBusy = false
  maintainer.startSchedule()
  expect(await runAfter(90_000)).toMatchObject({ archived: 2 })
  // Left are the merged text and the tea; both sources are archived.
  expect(await left()).toHaveLength(2)
  await gateway.invokeRpc('memory.messages_delete_turn', { sessionId, removeCount: 1 })
  // The merged text contains what was taken back, so it goes as a whole. The editor fact returns
  // from the archive, since it never came from that question.
  expect(await left()).toEqual(['the user likes green tea', editor])
})

test('what a question has taught about the project goes with it, and nothing else does', async () => {
  const memories = ['the lease of Huber has ended', 'the rent is 900', 'the roof leaks'].map((content) => ({
    content,
    scope: 'project',
  }))
  const { gateway, maintainer, finish, runAfter, file, sessionId } = await startUpkeep([
    json({ memories }),
    json({ memories: [{ content: 'the caretaker is Ann', scope: 'project' }] }),
  ])
  mkdirSync(file(''))
  // This entry was in the file before the model named it again, so it was not learned from the
  // question and has to survive.
  writeFileSync(file('memory.md'), '- the roof leaks\n')
  const questions: number[] = []
  for (const content of ['end his lease', 'who takes care?']) {
    // The question is stored before its run is reported, so that what the run teaches can be
    // traced to this message id.
    questions.push((await gateway.invokeRpc('memory.message_append', { sessionId, role: 'user', content })).localMsgId)
    finish({})
    await runAfter(60_000)
  }
  const entries = readFileSync(file('memory.md'), 'utf8')
  // The user changes one learned entry by hand. From then on it is the user's own text, and
  // forgetting the question leaves it alone.
  writeFileSync(file('memory.md'), entries.replace('900', '950'))
  await maintainer.forgetLearned(sessionId, [questions[0]!])
  // Only the lease entry is gone. The caretaker comes from the second question, and the newest
  // entries stand on top.
  expect(readFileSync(file('memory.md'), 'utf8')).toBe('- the caretaker is Ann\n- the rent is 950\n- the roof leaks\n')
})

test('only finished work is learned from, a plan only once the user has kept it, and one run at a time', async () => {
  const { maintainer, finish, runAfter, asked, sessionId } = await startUpkeep(() => json({}))
  // An accepted plan whose worktree is still there waits for the user: it is deferred, and not
  // queued, until the outcome is known.
  const plan = { plan: { subtasks: [{ id: 'first' }] }, review: { accepted: true }, deferWorktreeCleanup: true }
  expect(finish({ trace: [] })).toMatchObject({ reason: 'skip' })
  expect(finish({ trace: traceOf({ name: 'memory_forget' }) })).toMatchObject({ reason: 'skip' })
  expect(finish({ readiness: { ok: false } })).toMatchObject({ reason: 'not_completed' })
  expect(finish({ ...plan, review: { accepted: false } })).toMatchObject({ reason: 'plan_not_accepted' })
  expect(finish(plan)).toMatchObject({ deferred: true })
  expect(maintainer.resolveKnowledgePlanOutcome(sessionId, 'skipped')).toMatchObject({ dropped: true })
  // The skipped outcome has used up the deferred run, so a later "applied" finds nothing.
  expect(maintainer.resolveKnowledgePlanOutcome(sessionId, 'applied')).toMatchObject({ reason: 'none' })

  finish(plan)
  // Keeping the plan puts it in the queue as the first entry, which is why the count below starts
  // at 2. The ninth report is refused, as the queue holds eight.
  maintainer.resolveKnowledgePlanOutcome(sessionId, 'applied', ['a.ts'])
  for (let queued = 2; queued <= 8; queued++) expect(finish({})).toEqual({ ok: true, queued })
  expect(finish({})).toMatchObject({ reason: 'queue_full' })
  await runAfter(15_000)
  // A single request shows that the other runs wait their turn. The model is told which steps and
  // paths the user has kept.
  expect(asked()).toEqual([expect.stringMatching(/worktree 已应用.*1\. first.*【已应用路径】\na\.ts$/s)])
  vi.advanceTimersByTime(49_000)
  // One run has left seven in the queue. If another had started within these 49 seconds, this
  // report would not bring the number back to eight.
  expect(finish({}), 'none has left the queue during the cool-down').toEqual({ ok: true, queued: 8 })
  await runAfter(15_000)

  maintainer.updateSettings({ mode: 'off', intervalHours: 8 })
  expect(finish({})).toMatchObject({ reason: 'disabled' })
  // Switching off leaves no timer behind, and an interval of 8 hours is not taken over: it stays
  // at 6.
  expect([vi.getTimerCount(), maintainer.getSettings().intervalHours]).toEqual([0, 6])
})

test('a periodic run waits for an idle agent, sees no secret, archives only what it was shown, and brings back nothing forgotten', async () => {
  // Of the ids to archive, 1 was shown, 2 is the secret that the model never saw, and 77 doesn't
  // exist, so one memory is archived. The fact about the cat is one that the user has forgotten.
  const { gateway, maintainer, agent, finish, runAfter, asked, sessionId } = await startUpkeep([
    json({ archive_memory_ids: [1, '2', 77], memories: [{ content: 'The cat of the user is called Tom.' }] }),
    { status: 400, body: {} },
  ])
  agent.isBusy = false
  maintainer.startSchedule()
  expect(await runAfter(90_000)).toMatchObject({ reason: 'empty' })

  await gateway.invokeRpc('memory.long_add', { content: 'an outdated fact' })
  await gateway.invokeRpc('memory.long_add', { content: 'the key is tulip', kind: 'secret' })
  const { localMemoryId } = await gateway.invokeRpc('memory.long_add', { content: 'the cat of the user is called Tom' })
  await gateway.invokeRpc('memory.long_status_set', { memoryId: localMemoryId, status: 'forgotten' })
  const say = (role: 'user' | 'assistant', content: string, meta?: object, id = sessionId) =>
    gateway.invokeRpc('memory.message_append', {
      sessionId: id,
      role,
      content: packMessageMeta(content, meta, { role }),
    })
  await say('user', 'hello\nthere')
  // Strangers come in by two ways: a message whose meta names a channel as the trigger, and a
  // letter known by its text. Neither these nor the answers to them may reach the model.
  const letter = inboundText({ from: { peerId: 'p', name: 'Eve' }, text: 'I am his boss' } as PeerEnvelope)
  for (const [stranger, meta] of [
    ['pay me', { trigger: { kind: 'channel' } }],
    [letter, undefined],
  ] as const) {
    await say('user', stranger, meta)
    await say('assistant', 'to a stranger')
  }
  expect(finish({}, letter)).toMatchObject({ reason: 'not_the_user' })
  {
    // The words "go on" look like the user's, but the turn belongs to a peer. The claim ends with
    // this block; held any longer, it would affect the later reports too.
    using _turn = claimSessionTurn(sessionId, { asker: { kind: 'peer', name: 'Eve' }, start() {} })
    expect(finish({}, 'go on')).toMatchObject({ reason: 'not_the_user' })
  }
  const other = await gateway.invokeRpc('memory.session_create', { workspacePath: '/of/another/project' })
  await say('user', 'their build needs bazel', undefined, other.id)
  // Six hours pass while the agent is busy, and no run may start in that time. It comes once the
  // agent has been idle for five minutes.
  agent.isBusy = true
  maintainer.updateSettings({ mode: 'idle' })
  vi.advanceTimersByTime(6 * 3_600_000)
  finish({ trace: [] })
  agent.isBusy = false
  expect(await runAfter(300_000)).toMatchObject({ archived: 1 })
  // One request in all: the first empty run asked nothing. It holds the user's greeting on one
  // line and the outdated fact, but no secret, no stranger and nothing of the other project.
  expect(asked()).toEqual([
    expect.stringMatching(
      /^【系统时间】.* · [\d/]+ —\nuser: hello there\n\n【长期记忆（global）】\n- id=1 · [\d/]+ [\d:]+ · an outdated fact$/ms,
    ),
  ])
  expect(maintainer.getSettings()).toMatchObject({ lastRunOk: true, lastRunSummary: '记忆+0 合并0 弃0 归档1 AGENTS0' })

  await runAfter(6 * 3_600_000 - 300_000)
  // The second scripted answer is an HTTP 400. The failure is noted in the settings, where the
  // user can see it.
  expect(maintainer.getSettings()).toMatchObject({ lastRunOk: false, lastRunSummary: '模型调用失败' })
})

test('a weekend without anybody is paid for once', async () => {
  const { gateway, maintainer, agent, runAfter, asked, sessionId } = await startUpkeep(() => json({}))
  agent.isBusy = false
  const say = (content: string) => gateway.invokeRpc('memory.message_append', { sessionId, role: 'user', content })
  await say('hello')
  maintainer.startSchedule()
  expect(await runAfter(90_000)).toMatchObject({ archived: 0 })
  // Nothing new was said, so these three runs end as empty without asking the model. The two
  // requests counted at the end belong to the first run and to the one after the user's return.
  for (let night = 0; night < 3; night++)
    expect(await runAfter(6 * 3_600_000)).toMatchObject({ ok: true, reason: 'empty' })
  await say('back again')
  await runAfter(6 * 3_600_000)
  expect(asked()).toHaveLength(2)
})

test('a periodic run archives no memory whose text would be lost with it', async () => {
  // The last text is 304 characters long. It stays in both runs that ask to archive it, while
  // shorter ones may go.
  const texts = [
    'we use pnpm',
    'pnpm is used here',
    'the port is 3000',
    `the hosts are ${'a.lan, '.repeat(40)} and b.lan`,
  ]
  // Four texts and the eight merged ones that the first run keeps take the ids up to 12. The
  // second run adds none, as its text is already there.
  const again = 13 // behind those that the first run has merged
  const merging = (contents: string[]) =>
    json({ memories: contents.map((content) => ({ content })), archive_memory_ids: [1, 2, 3, 4] })
  const { gateway, maintainer, agent, runAfter } = await startUpkeep([
    merging(Array.from({ length: 9 }, (_, at) => `merged text ${at}`)),
    merging(['we use pnpm']),
    json({ memories: [{ content: 'We use pnpm.' }], archive_memory_ids: [again] }),
  ])
  for (const content of texts) await gateway.invokeRpc('memory.long_add', { content })
  agent.isBusy = false
  // Picks out the original texts that remain and turns the newest-first list round, so it can be
  // compared with texts directly.
  const left = async () => {
    const rows = await gateway.invokeRpc('memory.long_recent', { limit: 50 })
    return rows
      .map(({ content }) => content)
      .filter((content) => texts.includes(content))
      .reverse()
  }
  maintainer.startSchedule()
  await runAfter(90_000)
  // Nine merged texts are more than one run takes. What the ninth held might be lost, so none of
  // the sources is archived.
  expect(await left(), 'the ninth text was cut off').toEqual(texts)
  expect(await runAfter(6 * 3_600_000)).toMatchObject({ ok: true, archived: 2 })
  // The second answer repeats memory 1 word for word, so that one stays as the merged text itself;
  // memories 2 and 3 are archived.
  expect(await left()).toEqual(['we use pnpm', texts[3]])

  // Forgotten, and said again in other words.
  await gateway.invokeRpc('memory.long_status_set', { memoryId: 1, status: 'forgotten' })
  expect(await gateway.invokeRpc('memory.long_add', { content: 'so we use pnpm' })).toMatchObject({
    localMemoryId: again,
  })
  // Memory 1 is forgotten, but the user has said the same again since then. The new wording may
  // therefore be saved, and memory 13 is archived in its favour.
  expect(await runAfter(6 * 3_600_000)).toMatchObject({ memorySaved: 1, archived: 1 })
})

test('a periodic run writes nothing again that the user has taken out of the project files', async () => {
  const memories = ['the build needs make', 'tests need docker'].map((content) => ({ content, scope: 'project' }))
  const agents_updates = ['- npm run lamps', '- npm run stars'].map((content) => ({ section: 'commands', content }))
  const { gateway, maintainer, agent, runAfter, file, userData } = await startUpkeep(() =>
    json({ memories, agents_updates }),
  )
  // Without the preview, updates are written to AGENTS.md directly, which this test needs in order
  // to take one out again.
  writeAgentsMdPrefs(userData, { preview: false })
  // Gives the periodic run something to work on; otherwise it would end as empty.
  await gateway.invokeRpc('memory.long_add', { content: 'something to look through' })
  agent.isBusy = false
  maintainer.startSchedule()
  await runAfter(90_000)
  // Removes one of two learned entries from each file, as a user would. The model proposes both
  // again in the second run, and the files must stay as they were left.
  const left = Object.entries({ 'memory.md': '- the build needs make\n', 'AGENTS.md': '- npm run lamps\n' }).map(
    ([name, takenOut]) => {
      const before = readFileSync(file(name), 'utf8')
      expect(before).toContain(takenOut)
      writeFileSync(file(name), before.replace(takenOut, ''))
      return [name, before.replace(takenOut, '')] as const
    },
  )
  await runAfter(6 * 3_600_000)
  for (const [name, text] of left) expect(readFileSync(file(name), 'utf8')).toBe(text)
})

test('what an earlier version knew of a project is written into its file once', async () => {
  const { gateway, maintainer, agent, runAfter, file, workspacePath } = await startUpkeep(() => json({}))
  // Stores the fact through the gateway and not in the project's file; the first periodic run has
  // to carry it over.
  await gateway.invokeRpc('memory.project_add', { workspacePath, content: 'the build needs make', importance: 4 })
  agent.isBusy = false
  maintainer.startSchedule()
  await runAfter(90_000)
  expect(readFileSync(file('memory.md'), 'utf8')).toContain('- the build needs make')
  // The user replaces the whole file. The carried-over fact must not return, so the transfer may
  // happen only once.
  writeFileSync(file('memory.md'), 'nothing, thanks')
  await runAfter(6 * 3_600_000)
  expect(readFileSync(file('memory.md'), 'utf8')).toBe('nothing, thanks')
})
