// The goal tools on the real gateway, sandbox and ledger.

import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readGoalView } from '../../../src/agent/goals/goal-view.ts'
import { loadGoal, pauseGoal } from '../../../src/agent/goals/session-goal.ts'
import { createMainToolHandlers } from '../../../src/agent/main-tools/registry.ts'
import { type PlanRecord, zonedTimeText } from '../../../src/agent/plans/plan-record.ts'
import { createPlanSessions } from '../../../src/agent/plans/plan-session.ts'
import { createMainToolBridge } from '../../../src/agent/tool-calls/tool-bridge-main.ts'
import { capToolResultValue } from '../../../src/agent/tool-results/tool-result-cap.ts'
import { zolvarDefaultWorkspaceDir } from '../../../src/foundation/home/agent-home.ts'
import { AGENT_LIMITS_DEFAULTS, saveAgentLimitsToDisk } from '../../../src/foundation/settings/agent-limits.ts'
import { bootHeadless } from '../../../src/headless/boot.ts'
import { createLogger } from '../../../src/headless/log.ts'
import { withoutPeers } from '../../fixtures/desktop/without-peers.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'

/**
 * Boots the headless program on a temporary home, user data folder and workspace, and opens one
 * conversation in that workspace. Every test calls it afresh, so no goal or plan passes from one
 * test to another.
 */
async function startSession() {
  tempHome()
  const [userData, workspacePath] = [tempDir(), tempDir()]
  withoutPeers(userData)
  // The long tails let the noisy checks of the first test outgrow what the ledger holds.
  saveAgentLimitsToDisk(userData, { goalEvidenceTailChars: 20_000 })
  const log = createLogger({ level: 'error' })
  const boot = await bootHeadless({ userData, workspace: workspacePath, log, plans: true })
  onTestFinished(boot.stop)
  const { gateway } = boot
  const { id: sessionId } = await gateway.invokeRpc('memory.session_create', { workspacePath })
  const plansCreateFromText = boot.plans?.createFromText
  const tools = createMainToolHandlers({ ...boot.toolServices, plansCreateFromText, gateway, userDataPath: userData })
  // Calls a handler directly, so a test can choose the open folder and the conversation for each
  // call. Refusals come back as values with an errorCode or a reason, which is why the tests match
  // results and expect no exceptions.
  const call = async (name: string, args = {}, folder = workspacePath, chat = sessionId) =>
    (await tools[name]!(args, { sessionId: chat, workspacePath: folder, userDataPath: userData })) as Record<
      string,
      unknown
    >
  const { plansStore } = boot.plans!
  const sessions = createPlanSessions({ gateway, plansStore, warn: log.warn })
  const bridge = createMainToolBridge({ ...boot.toolServices, gateway, userDataPath: userData })
  // Goes through the bridge instead, with conversation and workspace fixed. The test about edits
  // uses it for file writes and goal tools alike, so both take the same path.
  const callAsAgent = (name: string, args = {}) => bridge.executeAgentTool(name, args, { sessionId, workspacePath })
  return { gateway, plansStore, sessions, sessionId, workspacePath, call, callAsAgent }
}

test('a goal finishes only on passed runs of the commands that it now declares', async () => {
  const { gateway, sessionId, workspacePath, call } = await startSession()
  const finish = () => call('goal_finish', { outcome: 'complete' })
  expect(await finish()).toMatchObject({ errorCode: 'NO_SESSION_GOAL' })
  await call('goal_start', { objective: 'done', checks: [{ id: 't', command: 'true' }], todos: ['write'] })
  // While a goal is open, a second start changes nothing and hands back the first one.
  expect(await call('goal_start', { objective: 'other' })).toMatchObject({ existing: true, objective: 'done' })
  expect((await finish()).reason).toContain('还没有任何检查事实')

  await call('goal_check', { check_id: 't' })
  // The id stays but the command changes. The passed run of "true" no longer counts, because a
  // result belongs to the command that was run and not to the id.
  await call('goal_update', { checks: [{ id: 't', command: 'echo other' }] })
  expect((await finish()).reason).toBe('检查还没通过：「echo other」→ 没有结果')
  await call('goal_check', { check_id: 't' })
  const movedTo = tempDir()
  // A check runs in the folder of its own call, so pwd prints the new folder and not the one in
  // which the goal began.
  expect(await call('goal_check', { command: 'pwd' }, movedTo)).toMatchObject({ tail: movedTo })

  // For a shell the part after # is a comment, so running this would create the file "made". That
  // the file is absent shows that the command was refused before it ran, and not cut short and
  // run.
  const tooLong = `touch made #${'x'.repeat(2000)}`
  expect(await call('goal_update', { checks: [tooLong] })).toMatchObject({ errorCode: 'GOAL_CHECK_TOO_LONG' })
  expect(await call('goal_check', { command: tooLong })).toMatchObject({ passed: false, note: 'error' })
  expect(existsSync(join(workspacePath, 'made'))).toBe(false)
  // The target lies outside the workspace, so the sandbox stops it. The blocked run is still
  // noted, and as the latest check it stands in the way of finishing.
  expect(await call('goal_check', { command: 'touch /opt/zolvar-goal' })).toMatchObject({ note: 'blocked' })
  expect((await finish()).reason).toBe('最近一次检查「touch /opt/zolvar-goal」没通过（blocked），不能按完成收尾')

  // The first pipeline ends in a tail that succeeds, yet the 4 of its first stage must come
  // through. In the second, head closes the pipe early and yes dies of it, which must not count as
  // a failure.
  for (const [command, exitCode] of [
    ['(echo failed; exit 4) 2>&1 | tee log | tail -5', 4],
    ['yes | head -1 | tail -1', 0],
  ] as const)
    expect(await call('goal_check', { command })).toMatchObject({ passed: exitCode === 0, exitCode })

  // More output than the ledger takes: the older tails go, and the newest keeps its end.
  const noisy = { command: 'seq 9000; echo the error >&2; exit 3' }
  // One run prints about 44,000 characters, so nine tails of up to 20,000 are far too much to keep
  // together. They run at once, so the ledger also has to take in writes that overlap.
  await Promise.all(Array.from({ length: 9 }, () => call('goal_check', noisy)))
  const { evidence = [] } = (await loadGoal(gateway, sessionId)) ?? {}
  // Seven checks ran before these nine: two by id, pwd, the one that was too long, the blocked one
  // and two pipelines. All 16 facts are there, so room is made by shortening tails and not by
  // dropping facts.
  expect(evidence).toHaveLength(16)
  expect(evidence.at(-1)).toMatchObject({
    exitCode: 3,
    tail: expect.stringMatching(/9000\n--- stderr ---\nthe error$/),
  })

  // The declared check has the id "t", but its command text is taken as a check_id too. This run
  // satisfies the declared check and also replaces the failed noisy run as the latest one;
  // finishing needs both.
  await call('goal_check', { check_id: 'echo other' })
  expect(await finish()).toMatchObject({ accepted: true, undoneTodos: ['write'] })
  expect(await call('goal_check', { command: 'true' })).toMatchObject({ errorCode: 'GOAL_CLOSED' })
  // Pausing a goal that is already finished leaves its status and outcome as they were.
  await pauseGoal(gateway, sessionId)
  const view = () => readGoalView(gateway, sessionId, AGENT_LIMITS_DEFAULTS)
  expect(await view()).toMatchObject({ status: 'active', outcome: 'complete', progress: 1, superseded: false })
  // A new message of the user marks the finished goal as superseded, and the next goal_start may
  // then replace it.
  await gateway.invokeRpc('memory.message_append', { sessionId, role: 'user', content: 'and now?' })
  expect(await view()).toMatchObject({ superseded: true })
  expect(await call('goal_start', { objective: 'next' })).toMatchObject({ replaced: { outcome: 'complete' } })
})

test('a check that passed before the last edit finishes no goal', async () => {
  const { callAsAgent } = await startSession()
  const finish = () => callAsAgent('goal_finish', { outcome: 'complete' })
  const write = (filePath: string, content: string) => callAsAgent('fs_write_file', { filePath, content })
  await write('a.txt', 'good')
  await callAsAgent('goal_start', { objective: 'good', checks: [{ id: 'a', command: 'grep -q good a.txt' }] })
  expect(await callAsAgent('goal_check', { check_id: 'a' })).toMatchObject({ passed: true })
  await write('a.txt', 'bad')
  // This unrelated check passes after the edit, so the latest check is a good one. The refusal can
  // then only come from check "a" being older than the write to a.txt, which the reason names.
  await callAsAgent('goal_check', { command: 'true' })
  expect(await finish()).toMatchObject({ accepted: false, reason: expect.stringContaining('a.txt') })
  expect(await callAsAgent('goal_check', { check_id: 'a' })).toMatchObject({ passed: false })
  await write('a.txt', 'good')
  expect(await callAsAgent('goal_check', { check_id: 'a' })).toMatchObject({ passed: true })
  expect(await finish()).toMatchObject({ accepted: true })
})

test('a goal with more checks than facts are kept for finishes all the same', async () => {
  const { call } = await startSession()
  // "true" ignores its argument, so the commands all pass and yet differ as text. With the three
  // extra runs there are 27 facts, and the result of c0 must still count after 26 others.
  const checks = Array.from({ length: 24 }, (_, at) => ({ id: `c${at}`, command: `true ${at}` }))
  await call('goal_start', { objective: 'all', checks })
  for (const { id } of checks) await call('goal_check', { check_id: id })
  for (let extra = 0; extra < 3; extra++) await call('goal_check', { command: 'true' })
  expect(await call('goal_finish', { outcome: 'complete' })).toMatchObject({ accepted: true })
})

test('a reminder that has come is put off to another time, and one that the user has paused stays so', async () => {
  const { plansStore, call } = await startSession()
  const reminder = { prompt: 'p', onceAt: '2020-01-01T09:00:00' }
  // Written straight to the store, because the tools refuse a time that has passed.
  const { id } = plansStore.upsert(reminder)
  // A one-time plan is switched off once its run is recorded. The user did not ask for that, so a
  // new time switches it on again.
  plansStore.updateRunResult(plansStore.get(id)!, { ok: true })
  expect(plansStore.get(id)).toMatchObject({ enabled: false })
  const later = { onceAt: '2999-01-01T09:00:00' }
  expect(await call('plan_update', { id, ...later })).toMatchObject({
    plan: { enabled: true },
    schedule: { once: true },
  })

  // This time it is switched off on purpose. A new rule is saved but does not wake the plan, and
  // the note has to tell the model so.
  await call('plan_set_enabled', { id, enabled: false })
  const paused = await call('plan_update', { id, rrule: 'FREQ=DAILY' })
  expect(paused).toMatchObject({ plan: { enabled: false }, note: expect.stringContaining('计划仍停用') })
})

test('among the reminders of many months the model finds the one that is still to come', async () => {
  const { plansStore, call } = await startSession()
  // Sixty used-up reminders, "old 10" to "old 69", with the one live plan added after "old 40", so
  // it is neither the oldest nor the newest entry.
  for (let day = 10; day < 70; day++) {
    const { id } = plansStore.upsert({ name: `old ${day}`, prompt: 'p', onceAt: '2020-01-01T09:00:00' })
    // Each summary has 360 characters, about 21,600 in all, which makes the list large before it
    // is capped.
    plansStore.updateRunResult(plansStore.get(id)!, { ok: true, summary: 'It is time to go. '.repeat(20) })
    if (day === 40) plansStore.upsert({ name: 'pills', prompt: 'p', rrule: 'FREQ=DAILY' })
  }
  // Reads the list as the model gets it, after the cap. The plan still to come stands first, then
  // the old ones from the newest down, "old 69" to "old 51".
  const shown = JSON.stringify(capToolResultValue(await call('plan_list')))
  expect(shown.match(/pills|old \d+/g)?.slice(0, 20)).toEqual([
    'pills',
    ...Array.from({ length: 19 }, (_, at) => `old ${69 - at}`),
  ])
})

test('the model makes, changes, switches and deletes plans', async () => {
  const { gateway, plansStore, sessions, sessionId, workspacePath, call } = await startSession()
  // The conversation works in a worktree copy inside the project while the calls still name the
  // project folder. The plan has to keep the two apart: its record names the project, its run goes
  // to the copy.
  const copy = join(workspacePath, '.zolvar/worktrees/w')
  mkdirSync(copy, { recursive: true })
  await gateway.invokeRpc('memory.session_workspace_set', { sessionId, workspacePath: copy })
  const made = await call('plan_create', { name: 'a', prompt: 'p', onceAt: '2999-01-01T09:00:00' })
  expect(made.message).toBe('已创建计划「a」')
  const { id } = made.plan as { id: string }
  // Making a plan must not move the conversation out of its copy.
  expect(await gateway.invokeRpc('memory.session_get', { sessionId })).toMatchObject({ workspacePath: copy })
  expect(await sessions.workspaceOfRun(made.plan as PlanRecord), 'where its conversation works').toBe(copy)
  // Every seventh hour makes 24 / 7 runs a day, rounded to 3.43.
  expect(await call('plan_update', { id, rrule: 'FREQ=HOURLY;INTERVAL=7' })).toMatchObject({
    schedule: { runsPerDay: 3.43, once: false },
  })
  // A count counts from now, and a promise that the clock can't keep is not made.
  expect(await call('plan_update', { id, rrule: 'FREQ=DAILY;COUNT=2' })).toMatchObject({ schedule: { runsPerDay: 1 } })
  // The refusal tells the model what time it is now. Just the start of that text is compared, so
  // that the clock may move on between this line and the calls.
  const past = { errorCode: 'PLAN_NEVER_RUNS', error: expect.stringContaining(zonedTimeText(new Date()).slice(0, 9)) }
  expect(await call('plan_update', { id, onceAt: '2020-01-01T09:00:00' })).toMatchObject(past)
  expect(await call('plan_create', { prompt: 'p', rrule: 'FREQ=DAILY;UNTIL=20200101' })).toMatchObject(past)
  // An exception date is not supported, and the whole rule is refused: a plan that silently ran on
  // that day would break what was promised.
  const exceptAtEaster = 'RRULE:FREQ=DAILY\nEXDATE:20270328T090000'
  expect(await call('plan_create', { prompt: 'p', rrule: exceptAtEaster })).toMatchObject({
    errorCode: 'PLAN_RULE_UNSUPPORTED',
  })
  // A plan made without a goal can't be given one later.
  expect(await call('plan_update', { id, goal: {} })).toMatchObject({ errorCode: 'PLAN_MODE_FIXED' })
  expect(await call('plan_update', { id, prompt: '' })).toMatchObject({ errorCode: 'INVALID_PROMPT' })
  // Both ways of setting a workspace go through the sandbox, so a folder outside is refused
  // whether the plan is new or changed.
  for (const tool of ['plan_create', 'plan_update'])
    expect(await call(tool, { id, prompt: 'p', rrule: 'FREQ=DAILY', workspace: '/opt' })).toMatchObject({
      errorCode: expect.stringMatching(/^SANDBOX_/),
    })
  expect(await call('plan_cancel', { id })).toMatchObject({ ok: false, result: { error: '计划未在运行' } })
  await call('plan_set_enabled', { id, enabled: false })
  // The error text of a failed run is what the list shows as its summary.
  plansStore.updateRunResult(plansStore.get(id)!, { ok: false, error: 'disk full' })
  const goal = await call('plan_create', { prompt: 'p', goal: { objective: 'o', checks: ['a', 'b'] } })
  expect(goal.message).toContain('验收检查 「a」、「b」。')
  // Matching an array also fixes its length and order, so the refused creations above have left no
  // plan behind. The prompt is still "p" after the refused empty one, and the goal plan has a
  // conversation of its own.
  expect((await call('plan_list')).plans).toMatchObject([
    {
      id,
      prompt: 'p',
      enabled: false,
      sessionId,
      workspace: workspacePath,
      lastRunOk: false,
      lastRunSummary: 'disk full',
    },
    { goal: { checks: ['a', 'b'] }, workspace: workspacePath, sessionId: expect.not.stringContaining(sessionId) },
  ])
  // Marks the plan as running in the store without starting any work. Changing or deleting it then
  // doesn't stop the run, and the notes must say so.
  plansStore.beginRun(id, { runId: 'r', sessionId })
  expect(await call('plan_update', { id, prompt: 'q' })).toMatchObject({ note: expect.stringContaining('没有停下') })
  plansStore.endRun(id)
  expect((await call('plan_set_enabled', { id, enabled: false })).note).toMatch(/^已停用/)
  plansStore.beginRun(id, { runId: 'r', sessionId })
  const { note } = await call('plan_delete', { id })
  expect(note).toContain('没有停下')
  // The note ends with the path under which the deleted plan is kept. The prompt "q" in that file
  // shows that the last saved version was kept.
  expect(readFileSync(String(note).split('保留在 ')[1]!, 'utf8')).toContain('"prompt": "q"')
  // Deleting a plan twice gives a note, whereas running a deleted one gives an error code.
  expect(await call('plan_delete', { id })).toMatchObject({ note: expect.stringMatching(/^没有这个计划/) })
  expect(await call('plan_run', { id })).toMatchObject({ errorCode: 'PLAN_NOT_FOUND' })
})

test('a plan outlives its conversation, and works on in the same project whatever else is open', async () => {
  const { gateway, plansStore, sessions, sessionId, workspacePath, call } = await startSession()
  const { id: withoutProject } = await gateway.invokeRpc('memory.session_create', {})
  // The open folder is the project for both plans, so the second one shows that a conversation
  // without a project does not take over the folder that happens to be open.
  const planOf = async (chat: string, args: object) => (await call('plan_create', args, workspacePath, chat)).plan
  const daily = { prompt: 'p', rrule: 'FREQ=DAILY' }
  const ofProject = (await planOf(sessionId, daily)) as PlanRecord
  const ofNone = (await planOf(withoutProject, daily)) as PlanRecord
  // Moves the conversation elsewhere after the plan was made. The plan goes on in the folder it
  // was made for.
  await gateway.invokeRpc('memory.session_workspace_set', { sessionId, workspacePath: tempDir() })
  const stays = await sessions.ensurePlanSession(ofProject)
  expect(await sessions.workspaceOfRun(stays), 'its conversation has moved on').toBe(workspacePath)
  // Ends the conversation of each plan and collects the folders in which the plans work
  // afterwards. It reads the plans from the store, since the records made above may name a
  // conversation that has been replaced.
  const placesAfter = async (end: 'memory.session_archive' | 'memory.session_delete') => {
    const places = []
    for (const { id } of [ofProject, ofNone]) {
      const { deliver } = plansStore.get(id)!
      await gateway.invokeRpc(end, { sessionId: deliver.sessionId, archived: true })
      const moved = await sessions.ensurePlanSession(plansStore.get(id)!)
      expect(moved.deliver.sessionId).not.toBe(deliver.sessionId)
      places.push(await sessions.workspaceOfRun(moved))
    }
    return places
  }
  // The empty string stands for a plan without a project. The second round ends conversations
  // again, so a plan survives this more than once.
  expect(await placesAfter('memory.session_archive')).toEqual([workspacePath, ''])
  expect(await placesAfter('memory.session_delete')).toEqual([workspacePath, ''])

  // With no folder open, a goal plan gets the default workspace, as its checks need a place to
  // run.
  const goal = await call('plan_create', { prompt: 'p', goal: { objective: 'o', checks: [] } }, '')
  expect(goal.plan).toMatchObject({ workspace: zolvarDefaultWorkspaceDir() })
})
