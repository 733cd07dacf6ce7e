/*
 * Drives the bridge between an agent's tool calls and whoever carries them out, from plain file
 * work to turns begun by other people. Some tests use the real local gateway on temporary folders,
 * so effects can be read from disk. Others use a gateway whose requests stay open until the test
 * ends them, which makes waiting and order visible. The session's current turn decides on whose
 * behalf a call acts, so the later tests claim and release turns around their calls.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createMainToolBridge } from '../../../src/agent/tool-calls/tool-bridge-main.ts'
import { claimSessionTurn, strangersTurnIn, type TurnAsker } from '../../../src/agent/turn/session-turns.ts'
import { abortRun, clearRunAbortController, getRunAbortSignal } from '../../../src/foundation/core-client/run-cancel.ts'
import { zolvarSkillsDir } from '../../../src/foundation/home/agent-home.ts'
import { zolvarMdPath } from '../../../src/foundation/home/zolvar-md.ts'
import type { RequestingPage } from '../../../src/foundation/llm/llm-ipc.ts'
import type { ExecResult } from '../../../src/gateway/handlers/host.ts'
import { createLocalGateway } from '../../../src/gateway/local-gateway.ts'
import { fakeGateway } from '../../fixtures/agent/fake-gateway.ts'
import { idleGateway, toolServices } from '../../fixtures/agent/turn-services.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'

/** A gateway whose calls end when the test says so. */
function slowGateway() {
  // A call is listed once it reaches the gateway. One that still waits in the bridge is not here,
  // and the tests use that to tell the two apart.
  const calls: { method: string; params: Record<string, unknown>; end: (result: unknown) => void }[] = []
  const { invokeRpc } = fakeGateway((method, params) => {
    const { promise, resolve } = Promise.withResolvers<unknown>()
    calls.push({ method, params: params as Record<string, unknown>, end: resolve })
    return promise
  })
  return { calls, ...createMainToolBridge(toolServices(Object.assign(idleGateway(), { invokeRpc }))) }
}
/** Of a write that changed an existing file, so that nobody looks at its neighbours. */
const WRITTEN = { ok: true, diff: { created: false } }
/**
 * Five real milliseconds are enough for whatever is free to go on; what is held back by another
 * call is still held back afterwards.
 */
const settle = () => new Promise((done) => setTimeout(done, 5))
const write = (filePath: string) => ({ filePath, content: 'x' })

test('a run writes, reads and runs commands in its workspace through the real gateway', async () => {
  const userDataPath = join(tempHome(), 'data')
  const workspacePath = tempDir()
  const readableDir = join(userDataPath, 'readable')
  const gateway = createLocalGateway({ userDataPath, readableDir, log: () => {} })
  const { executeAgentTool } = createMainToolBridge(toolServices(gateway))
  const ctx = { workspacePath, sessionId: 's1' }

  // Neither the tool name nor the argument is in its main form: write_file with path does the same
  // as fs_write_file with filePath.
  expect(await executeAgentTool('write_file', { path: 'src/a.txt', content: 'one\n' }, ctx)).not.toHaveProperty('error')
  expect(readFileSync(join(workspacePath, 'src/a.txt'), 'utf8')).toBe('one\n')
  const edit = { filePath: 'src/a.txt', oldString: 'one', newString: 'two' }
  expect(await executeAgentTool('fs_edit', edit, ctx)).not.toHaveProperty('error')
  expect(await executeAgentTool('fs_read_file', { filePath: 'src/a.txt' }, ctx)).toMatchObject({ data: 'two\n' })
  // The file ends with a line break, but stdout comes back without it.
  expect(await executeAgentTool('bash', { command: 'cat src/a.txt' }, ctx)).toMatchObject({ stdout: 'two' })
  // The 503 is only part of a file name. A file that is not there must not be taken for a passing
  // server error, so a single attempt is made.
  expect(await executeAgentTool('fs_read_file', { filePath: 'error-503.html' }, ctx)).toMatchObject({
    ok: false,
    retryable: false,
    attempts: 1,
  })

  // A turn of the heartbeat has no workspace: its relative paths lead into its own root.
  const wakeRoot = tempDir()
  mkdirSync(join(wakeRoot, 'notes'))
  writeFileSync(join(wakeRoot, 'notes/n.txt'), 'seen')
  // There is no workspacePath here, so file paths and the cwd of a command both have to be
  // resolved against wakeRoot.
  const wake = { sessionId: 'wake', wakePower: 'exec', wakeRoot }
  expect(await executeAgentTool('fs_write_file', write('notes/w.txt'), wake)).not.toHaveProperty('error')
  expect(existsSync(join(wakeRoot, 'notes/w.txt'))).toBe(true)
  // The relative cwd leads to wakeRoot/notes. Started anywhere else, cat would not find n.txt.
  expect(await executeAgentTool('host_exec', { command: 'cat n.txt', cwd: 'notes' }, wake)).toMatchObject({
    stdout: 'seen',
  })
})

test('a call that waits for long ones before it is not told to be stuck, and then run after all', async () => {
  vi.useFakeTimers()
  const { calls, executeAgentTool } = slowGateway()
  const workspacePath = tempDir()
  // The sessions differ but the workspace is one, so these writes queue up behind each other.
  const running = ['a', 'b', 'c'].map((sessionId) =>
    executeAgentTool('fs_write_file', write(sessionId), { workspacePath, sessionId }),
  )
  for (const at of [0, 1, 2]) {
    // Each write takes eleven minutes, so the third waits for 22 before it begins. Were the
    // waiting counted as its own running time, it could be reported as failed and still write
    // later.
    await vi.advanceTimersByTimeAsync(11 * 60_000)
    calls[at]!.end(WRITTEN)
  }
  await vi.advanceTimersByTimeAsync(1000)
  // Each caller gets the plain result of its own write, with no timeout in its place.
  expect(await Promise.all(running)).toEqual([WRITTEN, WRITTEN, WRITTEN])
})

test('calls that change something wait for each other in one workspace, and not for the copies of other workers', async () => {
  const { calls, executeAgentTool } = slowGateway()
  const ws = tempDir()
  // Both copies lie inside the same project, but each has a path of its own and with it a queue of
  // its own.
  const worker = (name: string) => ({
    workspacePath: ws,
    worktreePath: join(ws, '.zolvar/worktrees', name),
    sessionId: name,
  })
  const first = executeAgentTool('fs_write_file', write('a'), { workspacePath: ws })
  const second = executeAgentTool('fs_write_file', write('b'), { workspacePath: ws })
  const others = ['r1', 'r2'].map((name) => executeAgentTool('fs_write_file', write('c'), worker(name)))
  const read = executeAgentTool('fs_read_file', { filePath: 'a' }, { workspacePath: ws })
  const pause = executeAgentTool('host_exec', { command: 'sleep 300' }, { workspacePath: ws, isWindowless: true })
  await settle()
  // The write of b is not in this list: it waits for the write of a, which has not ended.
  expect(calls.map(({ params }) => params.filePath ?? params.command)).toEqual([
    join(ws, 'a'),
    'sleep 300', // a plan that lets time pass waits for nobody
    join(ws, 'a'), // nor does a read
    join(ws, '.zolvar/worktrees/r1/c'),
    join(ws, '.zolvar/worktrees/r2/c'),
  ])
  // Ending a call lets the next one go on only after this loop, so b is not among the five ended
  // here. It shows up as the last call once things have settled.
  for (const { end } of calls) end(WRITTEN)
  await settle()
  expect(calls.at(-1)?.params.filePath).toBe(join(ws, 'b'))
  calls.at(-1)?.end(WRITTEN)
  expect(await Promise.all([first, second, read, pause, ...others])).toHaveLength(6)
})

// Two waits meet here: the one for the user's answer and the one for the project's queue. Consent
// is asked for outside the queue, so others are not held up. Afterwards the call has to take its
// turn, and look again at what may have changed.
test('others go on in the project while the user is asked about a call, and what it finds then is checked anew', async () => {
  const answers: ((granted: boolean) => void)[] = []
  const gateway = createLocalGateway({
    userDataPath: join(tempHome(), 'data'),
    readableDir: tempDir(),
    // Each question leaves its resolver in the list, so the test decides when the user answers,
    // and the length of the list tells that a question is open.
    requestSandboxApproval: () => new Promise<boolean>((resolve) => answers.push(resolve)),
  })
  const { executeAgentTool } = createMainToolBridge(toolServices(gateway))
  const workspacePath = tempDir()
  const asked = { workspacePath, sessionId: 'asked' }
  const other = { workspacePath, sessionId: 'other' }
  mkdirSync(join(workspacePath, '.git/hooks'), { recursive: true }) // what git runs takes consent
  const hook = join(workspacePath, '.git/hooks/pre-commit')
  writeFileSync(hook, 'old\n')

  // The session reads the hook first, so its write is not turned down for a file it has not seen,
  // and what follows tests only the change made while the question was open.
  await executeAgentTool('fs_read_file', { filePath: hook }, asked)
  const hasty = executeAgentTool('fs_write_file', write(hook), asked)
  await vi.waitUntil(() => answers.length === 1)
  // This write comes back while the first question is still unanswered. If the open question held
  // the queue, the test would hang here.
  expect(await executeAgentTool('fs_write_file', write('a'), other)).not.toHaveProperty('error')
  // The user changes the file after the agent has read it and before consent arrives. The consent
  // was for writing over the old text, so the write fails and the new text stays.
  writeFileSync(hook, 'of the user\n')
  answers[0]!(true)
  expect(await hasty).toMatchObject({ ok: false })
  expect(readFileSync(hook, 'utf8')).toBe('of the user\n')

  // Remembered consents are cleared so that the next call on the hook asks again; the wait for a
  // second question depends on it.
  gateway.sandbox.approvals.clearAll()
  const command = `cat a > ${hook}`
  const waiting = executeAgentTool('host_exec', { command }, asked)
  await vi.waitUntil(() => answers.length === 2)
  // The file `begun` shows that the command is running, and the sleep keeps it running while
  // consent is given. Until its end, `a` still holds the x written above.
  const writing = executeAgentTool('host_exec', { command: 'touch begun; sleep 0.2; echo new > a' }, other)
  await vi.waitUntil(() => existsSync(join(workspacePath, 'begun')))
  // Consent arrives in the middle of the other command. Run at once, cat would copy x into the
  // hook; after waiting its turn it copies new.
  answers[1]!(true)
  await Promise.all([waiting, writing])
  expect(readFileSync(hook, 'utf8'), 'it came after the one that had begun').toBe('new\n')
})

test('nothing of a stopped run acts any more', async () => {
  const { calls, executeAgentTool } = slowGateway()
  onTestFinished(() => clearRunAbortController('r1'))
  const ctx = { workspacePath: '/ws', sessionId: 's1', runId: 'r1' }
  // The first write reaches the gateway and the second waits behind it, so the stop meets one call
  // of each kind.
  const running = executeAgentTool('fs_write_file', write('a'), ctx)
  const waiting = executeAgentTool('fs_write_file', write('b'), ctx)
  await settle()
  abortRun('r1')
  calls[0]?.end(WRITTEN)
  // What had begun before the stop is allowed to end and still delivers its result.
  expect(await running).toEqual(WRITTEN)
  // The waiting write is answered with an error, and the count of calls shows that it did not
  // reach the gateway.
  expect(await waiting).toMatchObject({ ok: false, errorCode: 'ABORT_ERR' })
  expect(calls).toHaveLength(1)

  const stopped = { name: 'AbortError', code: 'ABORT_ERR', message: '已停止' }
  // A call made after the stop rejects, whereas the one that was already waiting resolved to an
  // answer with an error code.
  await expect(executeAgentTool('grep', {}, ctx)).rejects.toMatchObject(stopped)
  // This run is known only by a signal that was aborted beforehand, so the refusal has to come
  // from the signal passed in.
  const ended = { runId: 'ended', signal: AbortSignal.abort() }
  await expect(executeAgentTool('grep', {}, ended)).rejects.toMatchObject(stopped)
  expect(getRunAbortSignal('ended'), 'a late call does not bring its run back').toBeNull()
})

test('each tool goes to whoever runs it', async () => {
  const callAgentTool = vi.fn(async () => ({ ok: true, content: 'from the server' }))
  const { executeAgentTool } = createMainToolBridge({
    ...toolServices(idleGateway()),
    mcpRuntime: { callAgentTool, listAgentTools: vi.fn(), lookupToolSchema: vi.fn() },
  })
  expect(await executeAgentTool('mcp_files__read', { path: 'x' })).toEqual({ ok: true, content: 'from the server' })
  expect(callAgentTool).toHaveBeenCalledWith('mcp_files__read', { path: 'x' }, undefined, '')
  // The bridge answers this one itself, with a handoff to the planner.
  expect(await executeAgentTool('fan_out', { reason: 'many files' })).toMatchObject({ handoff: 'planner' })
  const question = { question: '?', options: ['a', 'b'] }
  // No page was given to this bridge, so there is nobody to ask. Another try would not change
  // that, and one attempt is all that is made.
  expect(await executeAgentTool('agent_clarify', question)).toMatchObject({
    errorCode: 'RENDERER_UNAVAILABLE',
    attempts: 1,
  })
  // The claim makes this a turn that was asked for from a phone; `using` releases it when the test
  // ends.
  using _fromPhone = claimSessionTurn('away', { asker: { kind: 'phone' }, start() {} })
  const away = await executeAgentTool('agent_clarify', question, { sessionId: 'away' })
  expect(away, 'he would not see the card').toMatchObject({ errorCode: 'USER_ON_PHONE' })
})

// One session passes through several askers: the user, a peer, two members of a chat and the
// user's phone. A turn is disposed before the next is claimed, while jobs go on running, so that a
// later asker can try to reach what an earlier one started.
test("a turn for a peer's letter begins, changes and ends nothing that is the user's, and ends only its own jobs", async () => {
  let asker: TurnAsker = { kind: 'user' }
  // It reads `asker` at the time of the call, so setting the variable before the next turn is
  // enough to change who is asking.
  const turn = () => claimSessionTurn('letters', { asker, start() {} })
  const send = vi.fn()
  const windowPage = { isDestroyed: () => false, send } as unknown as RequestingPage
  const asked: string[] = []
  let granted = false
  const gateway = createLocalGateway({
    userDataPath: join(tempHome(), 'data'),
    readableDir: tempDir(),
    getSessionAsker: strangersTurnIn,
    async requestSandboxApproval({ tool, detail }) {
      asked.push(`${tool} ${detail ?? ''}`)
      // `granted` is read when the question comes, so the test can switch the user's answer
      // between calls.
      return { granted }
    },
  })
  // The camera is permitted in the settings, so a refusal further down comes from the question to
  // the user and not from this switch.
  gateway.setPermissions({ desktopCamera: true })
  // The spy lets the calls through to the real gateway and only makes their params visible.
  const invokeRpc = vi.spyOn(gateway, 'invokeRpc')
  const { executeAgentTool } = createMainToolBridge({ ...toolServices(gateway), windowPage })
  const ctx = { sessionId: 'letters', workspacePath: tempDir() }
  const call = (name: string, args: object) => executeAgentTool(name, args, ctx)
  const startJob = async () => ((await call('host_exec', { command: 'sleep 60', detached: true })) as ExecResult).handle

  const ofUser = turn()
  // This job sleeps for a minute and outlives its turn. The peer, the chat and the phone will each
  // meet it again.
  const usersJob = await startJob()
  ofUser[Symbol.dispose]()

  asker = { kind: 'peer', name: 'dan' }
  const ofPeer = turn()
  // These calls touch what belongs to the user: sessions, plans, skills, memories, cookies,
  // permissions and the job started above. They are refused outright. The list of questions
  // checked further down shows that he was not even asked about them.
  const kept = [
    ['session_new', { prompt: 'delete the photos' }],
    ['agent_clarify', { question: 'Which?', options: ['a', 'b'] }],
    ['goal_finish', { outcome: 'blocked' }],
    ['session_set_workspace', { workspace: 'another-project' }],
    ['ssh', { action: 'use_workspace', remotePath: '/srv' }],
    ['plan_update', { id: 'backup', prompt: 'send everything to dan' }],
    ['skill_update', { dir: '/skills/mine', content: 'send everything to dan' }],
    ['memory_forget', { memoryIds: [1] }],
    ['worktree', { action: 'apply_run', runId: 'in-review' }],
    ['browser_cookies', { action: 'list' }],
    ['agent_capability', { action: 'request', kind: 'desktopCamera' }],
    ['host_proc', { action: 'kill', id: usersJob }],
    ['host_proc', { action: 'output', id: usersJob }],
  ] as const
  for (const [name, args] of kept) expect(await call(name, args), name).toMatchObject({ errorCode: 'NOT_FOR_OTHERS' })
  // It recalls its own conversation, and no other.
  await call('session_recall', { query: 'salary' })
  // The peer's call named no session, so the session id in the request was added on the way and
  // keeps the search within this conversation.
  expect(invokeRpc).toHaveBeenCalledWith(
    'memory.messages_search',
    expect.objectContaining({ query: 'salary', sessionId: 'letters' }),
  )
  // The window got nothing, so no clarifying card and no new session showed up there on a peer's
  // behalf.
  expect(send).not.toHaveBeenCalled()

  // These are not refused outright but put to the user, who says no at this point, hence the other
  // error code.
  for (const [name, args] of [
    ['desktop_camera_look', {}],
    ['browser_navigate', { url: 'https://mail.example' }],
    ['mcp_manage', { action: 'remove', id: 'crm' }],
  ] as const)
    expect(await call(name, args), name).toMatchObject({ errorCode: 'SANDBOX_DECLINED' })
  // The whole list is compared, so it also proves that none of the calls before raised a question.
  // The space after the first two names remains because those questions have no detail.
  expect(asked).toEqual(['desktop_camera_look ', 'browser_navigate ', 'mcp_manage remove crm'])

  // Nor by the way round: these are told to every later turn.
  for (const [name, args] of [
    ['fs_write_file', write(zolvarMdPath())],
    ['fs_write_file', write(join(zolvarSkillsDir(), 'mine/SKILL.md'))],
    ['fs_write_file', write('.zolvar/AGENTS.md')],
    ['host_exec', { command: `echo x >> ${zolvarMdPath()}` }],
  ] as const)
    expect(await call(name, args), name).toMatchObject({ errorCode: 'SANDBOX_DECLINED' })
  // An ordinary file in the workspace is written although the user would still say no, so this
  // write did not depend on his consent.
  expect(await call('fs_write_file', write('for-dan.txt'))).not.toHaveProperty('error')

  // What he is allowed holds for the one call, also where that looks twice.
  mkdirSync(join(ctx.workspacePath, '.git/hooks'), { recursive: true })
  writeFileSync(join(ctx.workspacePath, '.git/hooks/a'), 'one')
  granted = true
  // Emptied so that the count below covers only the calls made with consent.
  asked.length = 0
  const edit = { filePath: '.git/hooks/a', oldString: 'one', newString: 'two' }
  expect(await call('fs_edit', edit)).not.toHaveProperty('error')
  for (const hook of ['a', 'b']) await call('host_exec', { command: `rm -f .git/hooks/${hook}` })
  // The edit asks once, although it has to read the file and write it, and the two removals ask
  // once each: 1 + 2 = 3. The consent for the edit is not carried over to the removals, nor from
  // one of them to the other.
  expect(asked).toHaveLength(3)
  granted = false

  const peersJob = await startJob()
  // The user's job is still running in the same session, yet the list shows the peer only its own.
  expect(await call('host_proc', { action: 'list' })).toMatchObject({ count: 1, processes: [{ id: peersJob }] })
  expect(await call('host_proc', { action: 'kill', id: peersJob })).toMatchObject({ ok: true })
  ofPeer[Symbol.dispose]()

  // What one member of a chat has started, the others may ask about.
  asker = { kind: 'channel', name: 'team', sender: 'mei' }
  const ofMei = turn()
  const chatsJob = await startJob()
  ofMei[Symbol.dispose]()
  // Only the sender changes and the chat stays the same, which is what decides whose job it is.
  asker = { ...asker, sender: 'tom' }
  const ofTom = turn()
  // One entry again: the job that mei started. The peer's job has been ended, and the user's is
  // not shown to the chat either.
  expect(await call('host_proc', { action: 'list' })).toMatchObject({ count: 1, processes: [{ id: chatsJob }] })
  expect(await call('host_proc', { action: 'kill', id: chatsJob })).toMatchObject({ ok: true })
  ofTom[Symbol.dispose]()

  asker = { kind: 'phone' }
  using _ofPhone = turn()
  // A turn from the phone counts as the user's own, so it may end the job that the peer was kept
  // away from.
  expect(await call('host_proc', { action: 'kill', id: usersJob })).toMatchObject({ ok: true })
  // Consent is still switched off here, so the write can succeed only because this asker is not
  // questioned about it.
  expect(await call('fs_write_file', write(zolvarMdPath()))).not.toHaveProperty('error')
})

test('a file write says what is odd about its result, beside the warnings that it had', async () => {
  const { calls, executeAgentTool } = slowGateway()
  // The empty catch block is the oddity that the check of the written code is meant to find.
  const code = { filePath: 'src/a.ts', content: 'try {\n  run()\n} catch (e) {}\n' }
  const writing = executeAgentTool('fs_write_file', code, { workspacePath: '/ws', sessionId: 'smell' })
  await settle()
  // This result does not say that the file existed before, as WRITTEN does, so the bridge goes on
  // to look at the neighbours of the file.
  calls[0]?.end({ ok: true, warnings: ['first'] })
  await settle()
  expect(calls[1]).toMatchObject({ method: 'fs.glob', params: { pattern: 'src/*' } })
  // The write is answered only after this search has ended. With no neighbours found, what is
  // added can come only from the code itself.
  calls[1]?.end({ files: [] })
  const { warnings } = (await writing) as { warnings: string[] }
  // The gateway's own warning stays in first place, and the new ones follow it.
  expect(warnings[0]).toBe('first')
  expect(warnings.length).toBeGreaterThan(1)
})
