// Whole planner runs: the real core, gateway and git, and a scripted model.
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { listCheckpoints, saveCheckpoint } from '../../../src/agent/planner/checkpoint-store.ts'
import type { PlannerRunReply } from '../../../src/agent/planner/planner-turn.ts'
import { roleOfWorker } from '../../../src/foundation/core-client/planner-protocol.ts'
import { hasActiveRuns } from '../../../src/foundation/core-client/run-cancel.ts'
import { isIsolatedCardEntry } from '../../../src/foundation/messages/run-events.ts'
import { buildSshUri } from '../../../src/foundation/workspace/target.ts'
import { listRoleIds } from '../../../src/services/worktree/local/run-folders.ts'
import { previewRunWorktreeChanges } from '../../../src/services/worktree/local/run-preview.ts'
import { normalizePlan } from '../../../src/zolvar-core/planner/replies.ts'
import type { ChatBody, ModelScript, ModelService } from '../../fixtures/agent/model-service.ts'
import { startPlannerHost } from '../../fixtures/agent/planner-host.ts'
import { acting, PLANNER_ANSWER, plannerModel, planOf, roleOf, writeCall } from '../../fixtures/agent/planner-model.ts'
import { gitRepo } from '../../fixtures/files/git-repo.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { isRunning, pidIn } from '../../fixtures/processes.ts'
import { connectTrusting, startSshServer } from '../../fixtures/ssh/ssh-server.ts'
import { until } from '../../fixtures/waiting.ts'

/**
 * Used as holdStart it keeps a reply from ever beginning, so only an abort gets the run past it.
 */
const never = new Promise(() => {})

/**
 * Narrows a reply to one with a run id. Anything else, such as a fallback to the loop, fails with
 * its content in the message.
 */
function delivered(reply: PlannerRunReply) {
  if (!('runId' in reply)) throw new Error(`not delivered: ${JSON.stringify(reply)}`)
  return reply
}

/**
 * The requests stay in the order in which they came, so an index or at(-1) picks a certain moment
 * of that role's work.
 */
const askedAs = ({ requests }: ModelService, role: string) =>
  requests.map(({ body }) => body).filter((body) => roleOf(body) === role)
const toolResults = (body: ChatBody | undefined) =>
  body?.messages.filter(({ role }) => role === 'tool').map(({ content }) => String(content)) ?? []

async function changesOf(root: string, runId: string) {
  return (await previewRunWorktreeChanges(root, runId)).changes.map(({ changeId }) => changeId)
}

test('workers run side by side in their copies, and one that is rejected starts over', async () => {
  const repo = gitRepo({ 'readme.md': 'old\n' })
  // No worker gets its first answer until two different ones have asked. If they ran one after
  // another, the first would wait here without end, so the test proves that they overlap.
  const bothAsked = Promise.withResolvers<void>()
  const asking = new Set<string>()
  const script = plannerModel({
    tasks: { a1: 'A', a2: 'A', b1: 'B' },
    reviews: [{ accepted: false, notes: 'B 不对', retry: [{ worker: 'B', reason: '文件名写错了' }] }],
    work(turn) {
      if (asking.add(turn.worker).size === 2) bothAsked.resolve()
      // B writes wrong.txt at first and b1.txt on its retry. That the changes later list only
      // b1.txt for B shows that the retry began from a clean copy.
      const file = turn.worker === 'B' && !turn.isRetry ? 'wrong.txt' : `${turn.taskId}.txt`
      return { ...acting(turn, writeCall(file, 'new\n')), holdStart: bothAsked.promise }
    },
  })
  await using host = await startPlannerHost(repo.root, script)
  // More than 30,000 characters, with a rule of the user at the start, the hint about cut text in
  // the middle and another rule after it, so that shortening the block again would be noticed.
  const chatHistoryBlock = `迁移只由我来跑${'x'.repeat(15_000)}（先用 session_recall 取全文）标题用蓝色${'x'.repeat(15_000)}`
  const { runId, content, results, review, trace, tokenUsage } = delivered(await host.run({ chatHistoryBlock }))

  expect([content, review?.accepted]).toEqual([PLANNER_ANSWER, true])
  expect(results.map(({ output }) => output)).toEqual(['a1 完成', 'a2 完成', 'b1 完成'])
  expect(await changesOf(repo.root, runId)).toEqual(['A::a1.txt', 'A::a2.txt', 'B::b1.txt'])
  expect(repo.git('status', '--porcelain')).toBe('')
  expect(JSON.stringify(askedAs(host.model, '验收')[0])).toContain('B added wrong.txt')
  const secondTry = JSON.stringify(askedAs(host.model, '执行器 B').at(-1))
  expect(secondTry).toMatch(/文件名写错了.*不要再做一遍/)
  // Worker A asks twice for a1, once to get its tool call and once to finish, so index 2 is the
  // first request for a2. Its six messages show that the second task continues the conversation of
  // the first instead of opening a new one.
  const secondTask = askedAs(host.model, '执行器 A')[2]!
  expect(secondTask.messages.map(({ role }) => role)).toEqual([
    'system',
    'user',
    'assistant',
    'tool',
    'assistant',
    'user',
  ])
  expect(JSON.stringify(secondTask), 'as whole as for the first').toContain(chatHistoryBlock)
  expect(JSON.stringify(askedAs(host.model, '汇总')), 'the answer follows his rules too').toContain('迁移只由我来跑')
  const offered = secondTask.tools?.map((tool) => tool.function.name)
  expect(offered).not.toContain('fan_out')
  expect(offered, 'for what was cut from the history').toContain('session_recall')

  const cards = trace.filter(isIsolatedCardEntry)
  // Three tasks ran side by side and the retry ran alone, hence the single false in the middle
  // column.
  expect(cards.map(({ worker, parallel, runDone }) => [worker, parallel, runDone])).toEqual([
    ['A', true, true],
    ['A', true, true],
    ['B', true, true],
    ['B', false, true],
  ])
  expect(cards[0]?.rounds[0]).toMatchObject({
    thought: '先做 a1',
    tools: [{ argsBrief: 'a1.txt', pending: false, diff: { created: true } }],
  })
  expect(JSON.stringify(cards)).not.toContain('"result"')
  // The total has to take in every request to the model, those for planning, review, retry and
  // summary as well as the workers' own.
  expect(tokenUsage.totalTokens).toBe(110 * host.model.requests.length)
  expect(host.coordinator.getTrace(runId)).toMatchObject({
    status: 'completed',
    tasks: expect.arrayContaining([expect.objectContaining({ taskId: 'b1-retry', status: 'completed' })]),
  })
  // A finished run is no longer active, but its checkpoint stays.
  expect([listCheckpoints(host.zolvarHome), hasActiveRuns()], 'until its answer is stored').toMatchObject([
    [{ runId }],
    false,
  ])
})

test('what refused and dropped work has started ends, with the results that it has left', async () => {
  const repo = gitRepo({ '.gitignore': 'model\n' })
  const pids = tempDir()
  // With two attempts for each worker the names are A1, A2, B1 and B2, and the refused B adds
  // B-again. Pick 1 keeps the first attempts, so A1 and B-again are the only ones whose processes
  // may live on.
  const script = plannerModel({
    tasks: { a: 'A', b: 'B' },
    pick: () => ({ text: '{"pick": 1}' }),
    reviews: [{ accepted: false, retry: [{ worker: 'B', reason: '不对' }] }],
    work(turn) {
      const name = `${turn.worker}${turn.isRetry ? '-again' : turn.attempt}`
      // The file model is ignored by git and is written only if it is not there yet. Reading
      // 'B-again' from it later proves that the retry did not inherit ignored files from the
      // refused attempt.
      const server = `[ -e model ] || echo ${name} > model; sleep 600 & echo $! > ${pids}/${name}`
      // The shell writes its own process id and then becomes the sleep through exec, so the id in
      // the file is that of the long process itself.
      const job = `cd ${pids}; echo $$ > ${name}-job; exec sleep 600`
      return acting(
        turn,
        writeCall(`${turn.taskId}.txt`, name),
        { name: 'host_exec', args: { command: server } },
        { name: 'host_exec', args: { command: job, detached: true } },
      )
    },
  })
  await using host = await startPlannerHost(repo.root, script, { plannerBestOfN: 2 })
  const { runId } = delivered(await host.run())
  const pidOf = (name: string) => Number(readFileSync(join(pids, name), 'utf8'))
  // The list is taken before the survivors are killed. Killing them keeps their ten-minute sleeps
  // from outliving the test, and comes before the checks so that a failing one cannot skip it.
  const running = readdirSync(pids).filter((name) => isRunning(pidOf(name)))
  for (const name of running) process.kill(pidOf(name))
  expect(running).toEqual(['A1', 'A1-job', 'B-again', 'B-again-job'])
  expect(readFileSync(join(repo.root, '.zolvar/worktrees', runId, 'B/model'), 'utf8')).toBe('B-again\n')
  // Five pieces of work left two files each, so the dropped ones did start their processes and
  // were not merely skipped.
  expect(readdirSync(pids)).toHaveLength(10)
  const { jobs } = await host.gateway.invokeRpc('host.proc_settled', { sessionId: host.sessionId, limit: 8 })
  expect(jobs, 'of those that were given up').toEqual([])
})

test('a worker searches its copy, and finds no way to the main checkout', async () => {
  const repo = gitRepo({ 'src/code.txt': 'committed\n', '.gitignore': '.zolvar/\n' })
  repo.write('src/code.txt', 'half an idea\n')
  // Puts an entry of the user on the stash, which all worktrees of a repository share. In a copy
  // with only new files 'git stash' saves nothing, so the pop after it would take this entry.
  repo.git('stash')
  repo.write('src/mine.txt', 'needle of the user\n')
  const script = plannerModel({
    tasks: { write: 'A', search: 'A', escape: 'B' },
    work(turn) {
      // The path points into the main checkout, but the file has to land in the copy of A. The
      // search task has the same worker and so sees it there.
      if (turn.taskId === 'write') return acting(turn, writeCall(join(repo.root, 'src/new.txt'), 'needle\n'))
      if (turn.taskId === 'search')
        return acting(
          turn,
          { name: 'grep', args: { pattern: 'needle' } },
          { name: 'grep', args: { pattern: 'needle', path: 'src' } },
          { name: 'glob', args: { pattern: 'src/*.txt' } },
        )
      // A copy lies in .zolvar/worktrees, then the run id, then the role, so four steps up lead to
      // the main checkout and one step up leads to the copies of the other workers.
      const commands = [
        'echo x > ../../../../a.txt',
        'cd ../../../.. && rm src/mine.txt',
        `touch ${repo.root}/b.txt`,
        'echo x > ../A/c.txt',
        'git stash; make test; git stash pop', // it has only new files, which a stash leaves out
      ]
      return acting(turn, ...commands.map((command) => ({ name: 'host_exec', args: { command } })), {
        name: 'worktree',
        args: { action: 'list' },
      })
    },
  })
  await using host = await startPlannerHost(repo.root, script)
  await host.run()

  // The search carries on the conversation of the write task, so the first tool result is that of
  // the write and is left out.
  const found = toolResults(askedAs(host.model, '执行器 A').at(-1)).slice(1)
  expect(found).toHaveLength(3)
  for (const result of found) {
    expect(result).toContain('"src/new.txt"')
    expect(result).not.toContain('mine.txt')
  }
  // The five commands and the worktree call must each be refused. One that slipped through would
  // also show in the status or in the stash below.
  expect(toolResults(askedAs(host.model, '执行器 B').at(-1))).toEqual(
    Array(6).fill(expect.stringContaining('WORKER_SCOPE_DENIED')),
  )
  expect(repo.git('status', '--porcelain')).toBe('?? src/mine.txt')
  expect(repo.git('stash', 'show', '--name-only')).toBe('src/code.txt')
})

test('no worker types into the page that another has opened', async () => {
  // Two gates fix the order: B may not begin until A has used the browser, and A may not end until
  // B has had its answer. Without the second, A could finish early and free the page before B
  // tries.
  const [isOpen, isRefused] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const script = plannerModel({
    tasks: { a: 'A', b: 'B' },
    reviews: [{ accepted: false, notes: 'B 没看过页面', retry: [{ worker: 'B', reason: '在浏览器里看一下' }] }],
    work(turn) {
      const isFirst = turn.worker === 'A'
      // hasActed is true once the tool results are in the conversation, so a gate opens only after
      // the browser call has been answered.
      if (turn.hasActed) (isFirst ? isOpen : isRefused).resolve()
      const answer = acting(turn, writeCall(`${turn.taskId}.txt`, 'new\n'), { name: 'browser_status', args: {} })
      if (isFirst) return { ...answer, holdEnd: turn.hasActed ? isRefused.promise : undefined }
      return { ...answer, holdStart: isOpen.promise }
    },
  })
  await using host = await startPlannerHost(gitRepo({ 'readme.md': 'old\n' }).root, script)
  await host.run()
  const looks = [...askedAs(host.model, '执行器 A'), ...askedAs(host.model, '执行器 B')].flatMap((body) =>
    toolResults(body).slice(1),
  )
  // A gets the page, B is told that A is using it, and the retry of B gets it because A has
  // finished by then.
  expect(looks.map((result) => /执行器 . 正在用/.exec(result)?.[0])).toEqual([undefined, '执行器 A 正在用', undefined])
})

test('neither the survey nor its researcher can write, and a plan of one worker goes back to the loop', async () => {
  const repo = gitRepo()
  writeFileSync(join(repo.root, 'draft.txt'), 'not committed')
  // Tries to write as long as the last message is not a tool result, then answers with its note.
  // The survey and the researcher that it starts both go through here.
  const tryWriting = ({ messages }: ChatBody, ...more: { name: string; args: object }[]) =>
    messages.at(-1)?.role === 'tool'
      ? { text: '笔记：只有一处要改' }
      : { toolCalls: [writeCall('a.txt', 'x'), ...more] }
  const script = plannerModel({
    tasks: { a1: 'A', a2: 'A' },
    survey: (body) => tryWriting(body, { name: 'subagent', args: { task: '看看' } }),
    other: tryWriting,
    // A worker that was started after all would meet an error, since this plan must not reach one.
    work: () => ({ status: 400 }),
  })
  await using host = await startPlannerHost(repo.root, script)
  const reply = await host.run({ plannerRoutePhase: '' })

  // Two tasks make no parallel work when both belong to A: the number of workers counts, not that
  // of the tasks.
  expect(reply).toMatchObject({ plannerFallback: { reason: expect.stringContaining('计划只有 1 个执行器（A）') } })
  // Both lists are sorted because only the set of phases matters. None of them is a worker's.
  expect('trace' in reply && reply.trace.map(({ phase }) => phase).sort()).toEqual(
    ['调度 · 拆解', '调度 · 放弃并行', '勘察子 Agent #1', '调研子 Agent #2'].sort(),
  )
  expect(toolResults(askedAs(host.model, '').at(-1))).toEqual([expect.stringContaining('SUBAGENT_TOOL_SCOPE')])
  expect(JSON.stringify(askedAs(host.model, '规划')), 'the copies lack it').toMatch(/笔记：只有一处要改.*draft\.txt/)
  // Ignored files are asked for too, so that a copy left under an ignored folder would show as
  // well.
  expect([repo.git('status', '--porcelain', '--ignored'), listCheckpoints(host.zolvarHome)]).toEqual([
    '?? draft.txt',
    [],
  ])
})

test('without git the workers take turns in the workspace, and a failed one is reported', async () => {
  const folder = tempDir()
  const script = plannerModel({
    tasks: { a1: 'A', b1: 'B' },
    work: (turn) =>
      turn.worker === 'B' ? { status: 400, body: { error: { message: 'no' } } } : acting(turn, writeCall('a.txt', 'A')),
  })
  await using host = await startPlannerHost(folder, script)
  // The address and key that the run was given have been mended since.
  const mended = { id: 'c', name: 'm', baseUrl: host.model.baseUrl, apiKey: 'mended' }
  writeFileSync(join(host.userData, 'model-settings.json'), JSON.stringify({ customModels: [mended] }))
  // Nothing is expected to answer at this address. The run can only succeed by looking the route
  // up in the settings again, and the one authorization header below shows that the old key was
  // never sent to the model.
  const given = { modelRoute: 'custom:c', apiConfig: { baseUrl: 'http://127.0.0.1:1/v1', apiKey: 'old' } }
  const { results, review, trace } = delivered(await host.run(given))

  expect([...new Set(host.model.requests.map(({ headers }) => headers.authorization))]).toEqual(['Bearer mended'])
  expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('A')
  // The fallback is announced as a phase with its reason, so the turn-taking is not silent.
  expect(host.phases.find(({ phase }) => phase === 'workers_serial_fallback')?.data).toMatchObject({
    jobs: 2,
    note: expect.stringContaining('本地工作区建不出隔离副本'),
  })
  // B's failure stands in its own result and also keeps the review from accepting the run, while
  // A's file stays in the folder.
  expect([results[1]?.error, review?.accepted]).toEqual([expect.stringContaining('HTTP 400'), false])
  expect(trace.filter(isIsolatedCardEntry).map(({ cutShort }) => cutShort)).toEqual([false, true, true])
})

test('the switch is checked where the planner runs', async () => {
  await using host = await startPlannerHost(tempDir(), [], { plannerMultiAgentEnabled: false })
  // The refusal is thrown, not returned as a fallback reply. The script is empty because no model
  // should be needed to get this far.
  await expect(host.run()).rejects.toThrow('「多 Agent 并行执行」未开启')
})

test('a run is not resumed without the copy of a worker that had finished', async () => {
  const repo = gitRepo({ 'kept.txt': 'kept\n' })
  const tasks = { a: 'A', b: 'B' }
  const script = plannerModel({ tasks, work: (turn) => acting(turn, writeCall(`${turn.taskId}.txt`, 'new\n')) })
  await using host = await startPlannerHost(repo.root, script)
  // By this record A is done and has changes, and only B remains. Going on without A's copy would
  // deliver a result that lacks those changes.
  const completedOutputs = [{ id: 'a', worker: 'A', subagentId: null, output: 'done', error: null, hasChanges: true }]
  saveCheckpoint(host.zolvarHome, 'r', { plan: normalizePlan(planOf(tasks)), completedOutputs })
  // Git does not check out one branch in two worktrees, so with this branch in the main checkout
  // the copy of A cannot be set up again.
  repo.git('checkout', '-qb', 'zolvar/agent-r-A') // the user has a look at it
  await expect(host.run({ resumeFromRunId: 'r' })).rejects.toThrow('无法恢复执行器 A 的副本')
  // A new run would take turns in the plain folder here, but a resumed one must still refuse,
  // because A's finished work is not in that folder.
  rmSync(join(repo.root, '.git'), { recursive: true }) // now no worker gets one
  await expect(host.run({ resumeFromRunId: 'r' })).rejects.toThrow('无法恢复执行器 A 的副本')
  // Both refusals leave the checkpoint in place, so the run can be tried again later.
  expect(listCheckpoints(host.zolvarHome)).toMatchObject([{ runId: 'r' }])
})

test('a run goes on in its own workspace only, and does again what somebody has deleted', async () => {
  const repo = gitRepo()
  const page = new AbortController()
  const script = plannerModel({
    tasks: { a: 'A', b: 'B' },
    work(turn) {
      // B is held until the page has gone, while A completes. On the resumed run the signal is
      // already aborted, so both act at once.
      if (turn.worker === 'A' || page.signal.aborted) return acting(turn, writeCall(`${turn.taskId}.txt`, 'new\n'))
      return { holdStart: never }
    },
  })
  await using host = await startPlannerHost(repo.root, script)
  const stopped = host.run({}, page.signal)
  const checkpoint = () => join(host.zolvarHome, 'agent-checkpoints', `${host.lastRunId()}.json`)
  // The stop must come after A's result has been saved. An earlier one would leave nothing
  // finished in the checkpoint, and the resume would have nothing to lose.
  await until(() => existsSync(checkpoint()) && readFileSync(checkpoint(), 'utf8')).toContain('a 完成')
  page.abort()
  await stopped
  const elsewhere = { resumeFromRunId: host.lastRunId(), workspacePath: tempDir() }
  await expect(host.run(elsewhere)).rejects.toThrow(`另一个工作空间里开始的，请先切回去再点「继续」：${repo.root}`)
  const branches = repo.git('branch', '--list', 'zolvar/*', '--format=%(refname:short)').split('\n')
  // Git deletes a branch only while no worktree has it checked out, so this step relies on the
  // stopped run having let go of its copies.
  repo.git('branch', '-D', ...branches)
  const { runId } = delivered(await host.run({ resumeFromRunId: host.lastRunId() }))
  // a.txt is there although the checkpoint counted A as done: its branch was gone, so the task was
  // done once more.
  expect(await changesOf(repo.root, runId)).toEqual(['A::a.txt', 'B::b.txt'])
})

test('on an SSH host the work is merged into the copy of the session, a conflict overwrites nothing, and a later plan starts from there', async () => {
  await using server = await startSshServer()
  const repo = gitRepo({ 'shared.txt': 'old\n' }, join(server.home, 'repo'))
  const remotePath = join(repo.root, '.zolvar/worktrees/sess-12345678/main')
  // The session has its own worktree on its own branch, apart from the checkout of the user.
  // Merges have to go here.
  repo.git('worktree', 'add', '-q', '-b', 'session', remotePath)
  const target = { kind: 'ssh', host: server.host, port: server.port, username: server.username, remotePath } as const
  // The script keeps this very object, and generate as well, so changing them further down changes
  // what the later runs plan and do.
  const tasks: Record<string, string> = { a1: 'A', b1: 'B', c1: 'C' }
  // Makes a repository inside the copy of C. Git does not take the files of a nested repository
  // into the outer one, so this work cannot be merged and its copy has to be named to the user.
  const generate = { name: 'host_exec', args: { command: 'git init -q app && echo new > app/main.rb' } }
  const script = plannerModel({
    tasks,
    work: (turn) => acting(turn, turn.worker === 'C' ? generate : writeCall('shared.txt', `${turn.worker}\n`)),
  })
  await using host = await startPlannerHost(buildSshUri(target), script)
  await connectTrusting((request) => host.sshConnectionPool.acquire(target, request), server.login)
  const { runId, trace, content } = delivered(await host.run())

  const read = (folder: string) => readFileSync(join(folder, 'shared.txt'), 'utf8')
  // A and B both change the one line 'old'. A is merged first, B then conflicts and stays in its
  // own copy, and the checkout of the user keeps 'old'.
  expect([repo.root, remotePath, join(repo.root, '.zolvar/worktrees', runId, 'B')].map(read)).toEqual([
    'old\n',
    'A\n',
    'B\n',
  ])
  expect(trace.find(({ phase }) => phase === '调度 · 并回副本')?.thought).toContain('- B（冲突）；冲突文件：shared.txt')
  const copies = ['B', 'C'].map((role) => join(repo.root, '.zolvar/worktrees', runId, role))
  expect(content).toContain(`可以让我去合并：${copies.join('、')}）`)
  delete tasks.c1
  expect(delivered(await host.run()).content).toBe(PLANNER_ANSWER)
  // This plan began from 'A', so A's write changes nothing and B's turns 'A' into 'B' without a
  // conflict. Had it begun from 'old', the two would have clashed as before.
  expect(read(remotePath)).toBe('B\n')

  // A session that began in the project works there itself, and no plan of its commits to the user's branch.
  const head = repo.git('rev-parse', 'HEAD')
  await host.run({ workspacePath: buildSshUri({ ...target, remotePath: repo.root }) })
  // The files did change while HEAD did not, so the work arrived as an edit that the user can
  // still look at before committing.
  expect([repo.git('rev-parse', 'HEAD'), read(repo.root)]).toEqual([head, 'B\n'])

  // Where there is no git, its turn is taken back whole, with no word of commands that it never ran.
  const plain = join(server.home, 'plain')
  mkdirSync(plain)
  const runWorkspaceRoot = buildSshUri({ ...target, remotePath: plain })
  // One object serves the beginning, the end and the rollback, so all three name the same session,
  // turn and root.
  const turn = { sessionId: host.sessionId, turnId: 't', runWorkspaceRoot }
  await host.gateway.invokeRpc('undo.turn_begin', turn)
  await host.run({ workspacePath: runWorkspaceRoot, undoTurnId: turn.turnId })
  expect(read(plain)).toBe('B\n')
  await host.gateway.invokeRpc('undo.turn_finalize', turn)
  // A and B both wrote shared.txt, but it counts as one restored file.
  expect(await host.gateway.invokeRpc('undo.rollback', turn)).toMatchObject({ restored: 1, warning: '' })

  // The commands of its workers end with a run that is stopped.
  const page = new AbortController()
  Object.assign(tasks, { c1: 'C' })
  // The pid file tells the test that the command is really running before it stops the page, and
  // exec makes the id that of the sleep.
  generate.args.command = 'echo $$ > running.pid; exec sleep 300'
  const stopped = host.run({ workspacePath: runWorkspaceRoot }, page.signal)
  const running = await pidIn(join(plain, 'running.pid'))
  page.abort()
  await stopped
  // The remote process may take a moment to end, so its state is asked for repeatedly.
  await until(() => isRunning(running)).toBe(false)

  await host.sshConnectionPool.disconnectAll()
  await expect(host.run(), 'it would end as done, far from the work').rejects.toThrow('SSH 未连接')
})

// PLANNER_SEEDS=200 plays more of them.
const SEEDS = Array.from({ length: Number(process.env.PLANNER_SEEDS) || 3 }, (_, at) => at + 1)

test.each(SEEDS)('stops at random moments lose no work and never touch the main checkout (seed %i)', async (seed) => {
  // A small generator makes the draws repeatable for a seed: each step multiplies by 48271 and
  // takes the remainder, and the products stay well below the limit of exact integers. Seed 1
  // starts at 7919, steps to 382258049 and leaves 2 for the first below(3), so it plans five
  // tasks. Draws made during the run also depend on the order in which requests arrive.
  let state = seed * 7919
  const below = (limit: number) => (state = (state * 48_271) % 2_147_483_647) % limit
  const repo = gitRepo({ 'kept.txt': 'kept\n', 'doomed.txt': 'doomed\n' })
  repo.write('kept.txt', 'edited by the user\n')
  // The first two tasks always go to A and B, because a plan with a single worker would fall back
  // to the loop. The others fall to any of the three.
  const tasks = Object.fromEntries(
    Array.from({ length: 3 + below(3) }, (_, at) => [`t${at}`, 'ABC'[at < 2 ? at : below(3)]!]),
  )
  // One of four ways to work is drawn: a plain write, writes aimed at the main checkout, a shell
  // command that also deletes a tracked file, or a commit made by the worker itself. Each leaves a
  // file named after the task, so the check at the end holds even if a repeated task draws another
  // way.
  const callsOf = (id: string) =>
    [
      [writeCall(`${id}.txt`, id)],
      [writeCall(join(repo.root, `${id}.txt`), id), writeCall('../../../../kept.txt', id)],
      [{ name: 'host_exec', args: { command: `printf ${id} > ${id}.txt; rm -f doomed.txt` } }],
      [
        writeCall(`${id}.txt`, id),
        {
          name: 'host_exec',
          args: { command: 'git add -A && git -c user.name=w -c user.email=w@w commit -qm work' },
        },
      ],
    ][below(4)]!
  // Drawn in advance for each worker, so a comparison that is asked again after a stop gets the
  // same answer. With two attempts a pick can be 3, which names none of them.
  const picks = Array.from({ length: 3 }, () => ({ text: JSON.stringify({ pick: 1 + below(3), reason: 'best' }) }))
  const roles = plannerModel({
    tasks,
    reviews: below(2) ? [{ accepted: false, retry: ['A'] }] : [],
    pick: (worker) => picks['ABC'.indexOf(worker)]!,
    work: (turn) => acting(turn, ...callsOf(turn.taskId)),
  })
  let page = new AbortController()
  let stopsLeft = 3
  // Seed 1 gives two attempts, seed 2 three and seed 3 none, so the three default seeds cover each
  // setting.
  const plannerBestOfN = [0, 2, 3][seed % 3]!
  const script: ModelScript = (request) => {
    const answer = roles(request)
    // Planning is never interrupted. Any other request has one chance in three to bring a stop,
    // and after three stops the rest runs through, so the loop below comes to an end.
    if (roleOf(request.body) === '规划' || !stopsLeft || below(3)) return answer
    stopsLeft--
    // The timer keeps the controller of its own round. If it read page when it fires, a late one
    // could stop the round that has just been resumed.
    const stopped = page
    setTimeout(() => stopped.abort(), below(40))
    // Half of the stops find a reply that never begins, the others one that may already have
    // finished, so the abort falls both inside and between steps.
    return below(2) ? answer : { ...answer, holdStart: never }
  }
  await using host = await startPlannerHost(repo.root, script, { plannerBestOfN })

  let reply = await host.run({}, page.signal)
  while ('aborted' in reply) {
    // An aborted signal stays aborted, so each round needs a new controller before it resumes from
    // the newest checkpoint.
    page = new AbortController()
    reply = await host.run(
      { userText: '继续', resumeFromRunId: listCheckpoints(host.zolvarHome)[0]?.runId },
      page.signal,
    )
  }
  const { runId, plan } = delivered(reply)
  const roleOfTask = (worker: string) => roleOfWorker(plan!, worker)
  // Other changes are allowed beside these, since a worker may also have deleted doomed.txt in its
  // copy.
  expect(await changesOf(repo.root, runId)).toEqual(
    expect.arrayContaining(Object.entries(tasks).map(([id, worker]) => `${roleOfTask(worker)}::${id}.txt`)),
  )
  const copies = [...new Set(Object.values(tasks).map(roleOfTask))].sort()
  // One branch for each role and nothing more: attempts that were not chosen and rounds that were
  // stopped must leave none behind.
  expect(repo.git('branch', '--list', 'zolvar/*', '--format=%(refname:lstrip=3)').split('\n')).toEqual(
    copies.map((role) => `agent-${runId}-${role}`),
  )
  expect(listRoleIds(repo.root, runId).sort()).toEqual(copies)
  // Without several attempts the expected length is 0, otherwise there is one choice for each
  // copy.
  expect(Object.keys(plan!.chosen)).toHaveLength(plannerBestOfN && copies.length)
  // The user's uncommitted edit is the only difference in the main checkout, so doomed.txt is
  // still there and no task file has strayed into it.
  expect([repo.git('status', '--porcelain'), readFileSync(join(repo.root, 'kept.txt'), 'utf8')]).toEqual([
    ' M kept.txt',
    'edited by the user\n',
  ])
  // A resumed run takes its plan from the checkpoint, so planning is asked for once however often
  // it was stopped.
  expect(askedAs(host.model, '规划')).toHaveLength(1)
  expect(JSON.stringify(askedAs(host.model, '汇总').at(-1))).toContain('把两件事都做了')
})
