// Plans and goals in the real window.
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { PlanRecord } from '../../../src/agent/plans/plan-record.ts'
import { saveAgentLimitsToDisk } from '../../../src/foundation/settings/agent-limits.ts'
import type { ScriptedAnswer } from '../../fixtures/agent/model-service.ts'
import { type Desktop, startDesktop } from '../../fixtures/desktop/desktop.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, newChat, reload, send, textOfRequest, view, viewedSession } from '../sessions/session-steps.ts'
import { replies, writes } from '../turn/turn-steps.ts'

/**
 * As the end of an answer, this keeps a turn streaming until it is stopped or the program ends.
 */
const never = new Promise(() => {})
const calls = (name: string, args: object): ScriptedAnswer => ({ toolCalls: [{ name, args }] })
/**
 * Plans are read from disk and not from the window. The tests address them by position, which
 * follows the order of creation.
 */
const storedPlans = ({ userData }: Desktop): PlanRecord[] =>
  JSON.parse(readFileSync(join(userData, 'plans.json'), 'utf8')).plans

async function openPlans({ page }: Desktop) {
  await page.click('#menu-app-trigger')
  await page.click('.settings-nav-item[data-skills-tab=automation]')
}

test('plans from the form, from a rule and from words are kept, fire, stream and stop', async () => {
  const script: ScriptedAnswer[] = []
  // Each model request takes the next scripted answer. With the queue empty it gets a 400, so a
  // request too many fails instead of hanging.
  const app = await startDesktop(() => script.shift() ?? { status: 400 })
  const { page } = app
  const tile = (name: string) => page.locator('#automation-grid .grid-tile', { hasText: name })
  const pick = async (menu: string, label: string) => {
    await page.click(`#automation-${menu}-trigger`)
    await page.getByRole('option', { name: label }).click()
  }
  // The list comes back only after a save that was accepted. A save that should be refused has to
  // click the button itself.
  const save = async () => {
    await page.click('#automation-save')
    await page.waitForSelector('#automation-list-layer')
  }

  await openPlans(app)
  await page.setViewportSize({ width: 1238, height: 778 })
  await page.click('#automation-add')
  await page.click('[data-schedule=goal]')
  // The topmost element a few pixels inside the field's corner must be the field itself, or
  // something lies over it in this small window.
  const isUncovered = (field: Element) => {
    const { x, y } = field.getBoundingClientRect()
    return document.elementFromPoint(x + 9, y + 9) === field
  }
  expect(await page.locator('#automation-objective').evaluate(isUncovered)).toBe(true)
  await page.click('[data-schedule=interval]')
  await page.fill('#automation-interval', '1')
  await page.press('#automation-interval', 'Tab')
  // One minute is below what the form accepts, and leaving the field raises it to 5.
  expect(await page.inputValue('#automation-interval')).toBe('5')
  await page.click('[data-schedule=periodic]')
  await page.fill('#automation-name', '周报')
  await pick('unit', '每周')
  await pick('weekday', '周五')
  await page.fill('#automation-time', '18:30')
  await page.fill('#automation-until', '2999-01-31')
  await page.fill('#automation-run-count', '3')
  await page.click('#automation-save')
  await page.getByText('保存失败：prompt 必填').waitFor()
  await page.fill('#automation-prompt', '写周报')
  await save()
  // An end date was filled in too, but a recurrence rule may carry COUNT or UNTIL, not both, and
  // here the count prevails.
  expect(storedPlans(app)).toMatchObject([{ rrule: 'FREQ=WEEKLY;BYDAY=FR;BYHOUR=18;BYMINUTE=30;COUNT=3' }])

  // A rule that the controls can't show is not lost by a later save.
  const monthly = 'FREQ=MONTHLY;BYMONTHDAY=1;BYHOUR=8'
  await tile('周报').locator('[data-open]').click()
  await page.waitForSelector('#automation-editor-layer')
  expect(await page.innerText('#automation-weekday')).toBe('周五')
  await page.fill('#automation-rrule', monthly)
  await save()
  // Kept for comparison: later saves must leave the conversation and the start of the plan as they
  // are.
  const [{ deliver, dtstart }] = storedPlans(app) as [PlanRecord]
  await tile('周报').locator('[data-open]').click()
  await page.waitForSelector('#automation-editor-layer')
  // Form and switch keep what the agent has changed while they were in view.
  const changeElsewhere = (change: object) =>
    page.evaluate(`zolvia.plansSave(${JSON.stringify({ ...storedPlans(app)[0], ...change })})`)
  // The plan changes behind the open editor. Saving a new name there must keep this prompt,
  // although the editor was filled with the old one.
  await changeElsewhere({ prompt: '写长报告' })
  await page.fill('#automation-name', '月报')
  await save()
  expect(storedPlans(app)).toMatchObject([{ name: '月报', prompt: '写长报告', rrule: monthly, deliver, dtstart }])
  await tile('月报').locator('[data-open]').click()
  await page.waitForSelector('#automation-editor-layer')
  await page.fill('#automation-time', '09:30')
  await save()
  // Only the time is replaced: hour 8 becomes 9 with minute 30, while the day of the month, which
  // has no control, stays.
  expect(storedPlans(app)).toMatchObject([{ rrule: 'FREQ=MONTHLY;BYMONTHDAY=1;BYHOUR=9;BYMINUTE=30' }])
  await changeElsewhere({ prompt: '写月报', todos: ['发给安娜'] })
  // The plan starts out enabled, so the first click turns it off and the second on again. Neither
  // may write back the prompt from before the change.
  for (const enabled of [false, true]) {
    await tile('月报').getByRole('checkbox').click()
    await until(() => storedPlans(app)).toMatchObject([{ enabled, prompt: '写月报' }])
  }

  // Run from its tile, and stopped there in the middle of a command.
  script.push(calls('host_exec', { command: 'touch begun; sleep 300' }))
  await tile('月报').getByRole('button', { name: '运行' }).click()
  // The file shows that the command is really running, so the stop below hits it halfway.
  await until(() => existsSync(join(app.workspace, 'begun'))).toBe(true)
  await tile('运行中').getByRole('button', { name: '停止' }).click()
  await tile('月报').getByRole('button', { name: '运行' }).waitFor()
  // The tile alone is not enough: the process of the command has to be gone as well.
  await until(() => app.processes().filter(({ command }) => command.includes('sleep 300'))).toEqual([])
  // A run that was stopped is neither a success nor a failure, and the plan stays enabled.
  expect(storedPlans(app)).toMatchObject([{ enabled: true, lastRunOk: null, runState: null }])
  await tile('月报').locator('[data-open]').click()
  await page.waitForSelector('#automation-editor-layer')
  // The editor shows prompt and to-dos as one text. Once that text is edited and saved, it is the
  // whole prompt and the separate list is emptied, or the to-dos would be told twice.
  expect(await page.inputValue('#automation-prompt'), 'all that a run is told').toBe('写月报\n\n1. 发给安娜')
  await page.fill('#automation-prompt', '写月报，发给伯特')
  // A rule that can't be read is still saved, with a notice that the plan won't run.
  await page.fill('#automation-rrule', 'every day')
  await save()
  expect(storedPlans(app)).toMatchObject([{ prompt: '写月报，发给伯特', todos: [] }])
  await page.getByText('已保存，但不会执行').waitFor()
  await page.keyboard.press('Escape')

  // From words, into the chat that asked for it. The time is set once the chat's own turn is over.
  const parsed = { name: '喝水', onceAt: '2999-01-01T09:00:00', prompt: '提醒我喝水', todos: ['倒水'] }
  // The order counts: the chat calls the tool, the tool's description is turned into a plan by a
  // request of its own, and then the chat gets its closing words.
  script.push(calls('plan_create', { description: '提醒我喝水' }), { text: JSON.stringify(parsed) }, { text: '记下了' })
  await send(page, '到时候提醒我喝水')
  await answered(page, '记下了')
  // This copy, with its far-off time, is the base of the later saves and of the way back to the
  // original time.
  const water = storedPlans(app)[1]!
  expect(water.deliver.sessionId).toBe(await viewedSession(page))
  const end = Promise.withResolvers<void>()
  // The answers must be queued before the plan falls due. The first lists a missing folder and so
  // fails, and the second is held open to be seen while it streams.
  script.push(calls('fs_list_dir', { dirPath: 'gone' }), { text: '该喝水了', holdEnd: end.promise })
  await page.evaluate(`zolvia.plansSave({ ...${JSON.stringify(water)}, onceAt: new Date(Date.now() + 3000).toJSON() })`)
  await page.waitForSelector('#chat-list .msg.assistant.loading:has-text("该喝水了")')
  await page.getByText('定时任务触发').waitFor()
  end.resolve()
  await answered(page, '该喝水了')
  // The line break appears in escaped form in the text of a request, hence the doubled backslash.
  expect(textOfRequest(app.model.requests.at(-1)!)).toContain('执行 TODO：\\n1. 倒水')
  // A plan with a single time is switched off once it has run. Its summary names the failed tool
  // call below the answer, although the run as a whole counts as a success.
  await until(() => storedPlans(app)[1]).toMatchObject({
    enabled: false,
    lastRunOk: true,
    lastRunSummary: expect.stringMatching(/^该喝水了\n.*fs_list_dir✗$/s),
  })
  await reload(page)
  expect(await page.locator('#chat-list .msg.assistant').allInnerTexts()).toEqual([
    expect.stringContaining('记下了'),
    expect.stringContaining('该喝水了'),
  ])
  await page.locator('.msg-thinking-outer-summary').last().click()
  await page.locator('.msg-thinking-tools > li', { hasText: 'gone' }).waitFor()

  // A run that is due while the chat is at work waits for the end of that turn.
  const chat = Promise.withResolvers<void>()
  // The first answer goes to the chat and stays open, and the second is meant for the waiting
  // plan.
  script.push({ text: '在聊', holdEnd: chat.promise }, { text: '又该喝水了' })
  await send(page, '聊聊')
  await page.waitForSelector('#chat-list .msg.assistant.loading:has-text("在聊")')
  await openPlans(app)
  // The second press falls on a plan that is already waiting. A refusal would be recorded as the
  // last result, so the old summary below shows that there was none.
  for (let press = 0; press < 2; press++) await tile('喝水').getByRole('button', { name: '运行' }).click()
  await tile('喝水').getByRole('button', { name: '停止' }).waitFor()
  expect(storedPlans(app)[1]?.lastRunSummary, 'no second start was refused').toContain('该喝水了')
  await page.keyboard.press('Escape')
  // One answer is left in the queue, so the waiting plan has not asked the model yet.
  expect(script).toHaveLength(1)
  chat.resolve()
  await answered(page, '在聊')
  await answered(page, '又该喝水了')

  // Its time is told at once; and whoever puts it off or deletes it while it waits does not get it after all.
  const waiting = Promise.withResolvers<void>()
  script.push({ text: '还在聊', holdEnd: waiting.promise })
  await send(page, '接着聊')
  await page.waitForSelector('#chat-list .msg.assistant.loading:has-text("还在聊")')
  // The fields are source text that is evaluated in the window, after the copied plan, so they
  // override it and the time is counted from that moment.
  const saveWater = (fields: string) => page.evaluate(`zolvia.plansSave({ ...${JSON.stringify(water)}, ${fields} })`)
  await saveWater('onceAt: new Date(Date.now() + 3000).toJSON()')
  // A run that still waits is already on disk, with an empty session id because it has not entered
  // the conversation.
  await until(() => storedPlans(app)[1]?.runState).toMatchObject({ sessionId: '' })
  await until(app.mainLog).toContain('到点了，等对话空闲、模型连得上时执行 · 喝水 提醒我喝水')
  // The id of the waiting run is remembered: a new time must replace that run by another one, not
  // leave the old one in place.
  const first = storedPlans(app)[1]!.runState!
  await saveWater('onceAt: new Date(Date.now() + 3000).toJSON()')
  // Between the two runs there may be no state at all. Falling back to the old id keeps the wait
  // going until the new run is there.
  await until(() => storedPlans(app)[1]?.runState?.runId ?? first.runId).not.toBe(first.runId) // its new time comes too
  // Going back to the far-off time withdraws the waiting run, so nothing may follow when the chat
  // becomes free.
  await saveWater(`onceAt: '${water.onceAt}'`)
  waiting.resolve()
  await answered(page, '还在聊')
  await until(() => storedPlans(app)[1]).toMatchObject({ enabled: true, onceAt: water.onceAt, runState: null })
  // The two are the run at its time and the one from the tile; the withdrawn ones left no trace in
  // the chat.
  expect(await page.getByText('定时任务触发').count()).toBe(2)

  // One that still waits when the program ends is not forgotten.
  script.push({ text: '又在聊', holdEnd: never })
  await send(page, '再聊聊')
  await page.waitForSelector('#chat-list .msg.assistant.loading:has-text("又在聊")')
  // `void` matters: otherwise the call would wait for a run that can't begin while the chat's
  // answer is held open.
  await page.evaluate(`void zolvia.plansRunNow('${water.id}')`)
  await until(() => storedPlans(app)[1]?.runState).toMatchObject({ sessionId: '' })

  // The chat's own stop button reaches a plan, and a run that the program's end cuts off is closed at the next start.
  await view(page, deliver.sessionId)
  // Returns as soon as the text is streaming. The answer never ends by itself, so each caller has
  // to cut it off.
  const runMonthly = async (text: string) => {
    script.push({ text, holdEnd: never })
    await page.evaluate(`void zolvia.plansRunNow('${storedPlans(app)[0]!.id}')`)
    await page.waitForSelector(`#chat-list .msg.assistant.loading:has-text("${text}")`)
  }
  await runMonthly('写到一半')
  await page.click('#composer-send-btn')
  // One of the two notes comes from the earlier stop on the tile.
  await until(() => page.getByText('（计划已停止）').count()).toBe(2)
  expect(await page.locator('#chat-list .msg.assistant').last().innerText()).toMatch(/写到一半\s+（计划已停止）/)
  await runMonthly('又写到一半')
  await app.restart()
  // The restart opens a new window, so from here on `app.page` is used instead of the old `page`.
  await app.page.getByText('本次运行被中断：应用在计划执行期间退出或重启').waitFor()
  // Two runs that were stopped and one that was interrupted, each with a message of its own.
  expect(await app.page.locator('#chat-list .msg.assistant').count()).toBe(3)
  await view(app.page, water.deliver.sessionId)
  await app.page.getByText('本次运行被中断：应用在计划执行期间退出或重启').waitFor()
  // The reminder had not begun when the program ended, yet it is closed as failed and doesn't wait
  // forever.
  await until(() => storedPlans(app)[1]).toMatchObject({ lastRunOk: false, runState: null })
})

test('a goal goes on by itself until its check passes, within its budget and unless it is paused', async () => {
  const finish = calls('goal_finish', { outcome: 'complete' })
  const check = calls('goal_check', { check_id: 'test' })
  // The first five answers end with the budget used up, the sixth is held until the goal is
  // paused, and the last four repair the workspace and finish. Ten in all, which the request
  // counts below rely on.
  const script: ScriptedAnswer[] = [
    calls('goal_start', { objective: '让测试通过', checks: [{ id: 'test', command: 'sh test.sh' }] }),
    check,
    { text: '先看了看' },
    finish,
    { text: '还不行' },
    { text: '再想想', holdEnd: never },
    calls('fs_write_file', { filePath: 'fixed', content: 'yes' }),
    check,
    finish,
    { text: '修好了' },
  ]
  const app = await startDesktop(() => script.shift() ?? { status: 400 }, {
    prepare({ userData, workspace }) {
      // The check fails with exit code 1 until a file named `fixed` exists, which the model writes
      // after the second continue.
      writeFileSync(join(workspace, 'test.sh'), 'test -e fixed || { echo "1 failing"; exit 1; }')
      // One round on its own is all that the goal gets before it must ask the user.
      saveAgentLimitsToDisk(userData, { goalMaxAttempts: 1 })
    },
  })
  const { page, model } = app
  const shows = (part: string, text: string) => until(() => page.innerText(`#goal-${part}`)).toContain(text)
  await page.click('[data-side-tab=goal]')
  await shows('meta', '本会话暂无目标')

  await send(page, '一直修到测试通过')
  await shows('meta', '预算用尽 · 第 1/1 轮')
  await answered(page, '还不行')
  await page.locator('.agent-toast-title', { hasText: '任务未完成' }).last().waitFor()
  await shows('body', '验收通过 0/1 · 最近一次检查未通过')
  await shows('body', '1 failing')
  // Request 3 opens the round that the goal started by itself, so it has to carry the objective.
  // Request 4 follows the attempt to finish, which was turned down because the check still fails.
  expect(textOfRequest(model.requests[3]!)).toContain('【当前目标】让测试通过')
  expect(textOfRequest(model.requests[4]!)).toContain('检查还没通过：「sh test.sh」→ exit 1')

  await page.click('#goal-continue')
  await page.getByText('再想想').waitFor()
  await page.click('#goal-stop')
  await shows('meta', '已暂停')
  await page.waitForSelector('#goal-continue')
  // Five requests up to the end of the budget and the one that was paused; pausing asks for
  // nothing more.
  expect(model.requests).toHaveLength(6)

  await page.click('#goal-continue')
  await answered(page, '修好了')
  await shows('meta', '已完成 · 收尾于')
  await shows('body', '验收通过 1/1')
  // Rounds that go on by themselves or by the button add no message in the user's name.
  expect(await page.locator('#chat-list .msg.user').count()).toBe(1)
  await page.click('#goal-clear')
  await shows('meta', '本会话暂无目标')
  expect(model.requests).toHaveLength(10)

  // A goal goes on only in view, and whoever leaves it is not told that its task is done.
  const left = Promise.withResolvers<void>()
  script.push(calls('goal_start', { objective: '再来' }), { text: '才开始', holdEnd: left.promise })
  await send(page, '再来一次')
  await page.getByText('才开始').waitFor()
  // Leaving for a new chat while the answer is still open makes it a task in the background, whose
  // notice must say that it is not complete.
  await newChat(page)
  left.resolve()
  await page.locator('.agent-toast-title', { hasText: '后台任务未完成' }).waitFor()
})

test('a goal whose objective changes during a round goes on with the new one', async () => {
  const finish = calls('goal_finish', { outcome: 'complete' })
  const change = Promise.withResolvers<void>()
  // The claim to be finished is held back until the objective has changed. The next two answers
  // belong to the second round, and the last one to a round that never claims to be finished.
  const app = await startDesktop([
    { ...finish, holdStart: change.promise },
    { text: '红了' },
    finish,
    { text: '蓝了' },
    { text: '没做成' },
  ])
  const { page, model } = app
  const noticed = (title: string) => page.getByText(`${title} · 未命名计划`, { exact: true }).waitFor()
  // The call returns when the run is over, so the stored result can be read right after it.
  const runIt = () => page.evaluate('zolvia.plansList().then(([plan]) => zolvia.plansRunNow(plan.id))')
  await page.evaluate(`zolvia.plansSave({ prompt: 'x', trigger: 'goal', goal: { objective: '涂红' } })`)
  const round = runIt()
  await until(() => model.requests.length).toBe(1)
  await page.evaluate(`zolvia.plansList().then(([plan]) => zolvia.plansSave({ ...plan, goal: { objective: '涂蓝' } }))`)
  change.resolve()
  await round
  // The claim was about the old objective, so the goal stays open and enabled, without an outcome.
  expect(storedPlans(app)).toMatchObject([{ lastRunOk: false, enabled: true, outcome: null }])
  await runIt()
  expect(storedPlans(app)).toMatchObject([{ lastRunOk: true, enabled: false, outcome: 'complete' }])
  await noticed('计划完成')
  await until(app.mainLog).toContain('计划完成 · 未命名计划 蓝了')
  expect(app.mainLog(), 'a round that went well and goes on is not told').not.toContain('未命名计划 红了')
  expect(textOfRequest(model.requests[2]!)).toContain('涂蓝')

  // A round that went well is no goal that was reached.
  const restart = 'zolvia.plansSave({ ...plan, enabled: true, budget: { maxAttempts: 1 } })'
  // With one attempt allowed, a round that ends without the finishing call uses up the budget, and
  // that is told as a failure.
  await page.evaluate(`zolvia.plansList().then(([plan]) => ${restart})`)
  await runIt()
  await noticed('计划失败')
})

test('a plan that could not do its work does not pass for done', async () => {
  const step = { text: '接着备份', toolCalls: [{ name: 'host_exec', args: { command: 'echo x >> log' } }] }
  let script: ScriptedAnswer[] = []
  // Without a scripted answer the model asks for the same command again and again, so the first
  // run ends at the limit of 15 rounds and counts as failed.
  const app = await startDesktop(() => script.shift() ?? step, { settings: { agentMaxRounds: 15 } })
  const { page } = app
  await page.evaluate(`zolvia.plansSave({ name: '备份', prompt: 'x', rrule: 'FREQ=DAILY' })`)
  await page.evaluate('zolvia.plansList().then(([plan]) => zolvia.plansRunNow(plan.id))')
  await page.getByText('计划失败 · 备份', { exact: true }).waitFor()
  expect(storedPlans(app)).toMatchObject([{ enabled: true, lastRunOk: false }])
  // The same text is a success when the model stopped by itself and a failure when it was cut off
  // for length. An answer that opens with the cross fails too, even inside bold marks.
  for (const [text, finishReason, lastRunOk] of [
    ['备份好的有', 'stop', true],
    ['备份好的有', 'length', false],
    ['**✗ 备份盘没有接上**', 'stop', false],
  ] as const) {
    script = [{ text, finishReason }]
    await page.evaluate('zolvia.plansList().then(([plan]) => zolvia.plansRunNow(plan.id))')
    expect(storedPlans(app)).toMatchObject([{ lastRunOk }])
  }
  // The model is told of that sign, or it could not report a failure by it.
  expect(textOfRequest(app.model.requests.at(-1)!)).toContain('答复以「✗」开头')
  script = [{ text: '✗ 备份盘没有接上' }]
  await openPlans(app)
  await page.locator('[data-run]').click()
  await page.locator('#automation-hint', { hasText: '计划失败 · 备份' }).waitFor()
  await page.keyboard.press('Escape')

  // Nor does one whose host was away all the time, whatever the model makes of it.
  script = [step, { text: '连不上主机' }]
  const away = { name: '远程备份', prompt: 'x', trigger: 'idle', workspace: 'ssh://ann@127.0.0.1:1/srv' }
  await page.evaluate(`zolvia.plansSave(${JSON.stringify(away)}).then(({ plan }) => zolvia.plansRunNow(plan.id))`)
  await page.getByText('计划失败 · 远程备份', { exact: true }).waitFor()
  expect(storedPlans(app)[1]).toMatchObject({ enabled: true, lastRunOk: false }) // it is tried again

  // A goal waits longer each time, so that its rounds last until the host is back.
  const goal = { ...away, name: '备份好', trigger: 'goal', goal: { objective: '备份好' } }
  const { plan } = (await page.evaluate(`zolvia.plansSave(${JSON.stringify(goal)})`)) as { plan: PlanRecord }
  const waits: number[] = []
  for (let round = 0; round < 3; round++) {
    script = [step, { text: '还是连不上' }]
    await page.evaluate(`zolvia.plansRunNow('${plan.id}')`)
    const { nextRunAt, lastRunAt } = storedPlans(app)[2]!
    // The distance from the last run to the next in whole minutes; rounding takes up the seconds a
    // run needs. Three failures in a row double it from 1 to 2 to 4.
    waits.push(Math.round((Date.parse(nextRunAt!) - Date.parse(lastRunAt!)) / 60_000))
  }
  expect(waits).toEqual([1, 2, 4])
  await page.getByText('计划失败 · 备份好', { exact: true }).first().waitFor()

  // The model of its conversation is gone by now: another one does only where nobody has picked it.
  script = [{ text: '到点了' }]
  // The route that was assigned automatically falls back to the model at hand and uses the one
  // scripted answer. The route that was picked fails, and its summary names the missing model.
  for (const modelRoute of ['auto-custom:gone', 'custom:gone']) {
    const reminder = JSON.stringify({ name: modelRoute, prompt: 'x', rrule: 'FREQ=DAILY', modelRoute, model: 'gone' })
    await page.evaluate(`zolvia.plansSave(${reminder}).then(({ plan }) => zolvia.plansRunNow(plan.id))`)
  }
  // The first three plans are the backup, the remote one and the goal.
  expect(storedPlans(app).slice(3)).toMatchObject([
    { lastRunOk: true, lastRunSummary: '到点了' },
    { lastRunOk: false, lastRunSummary: expect.stringContaining('custom:gone') },
  ])

  // A reminder that is tried out before its time is used up, and whoever counts on it is told.
  script = [{ text: '喝水' }]
  const early = JSON.stringify({ name: '试试', prompt: 'x', onceAt: '2999-01-01T09:00' })
  await page.evaluate(`zolvia.plansSave(${early})`)
  await openPlans(app)
  await page.locator('.grid-tile', { hasText: '试试' }).locator('[data-run]').click()
  await page.locator('#automation-hint', { hasText: '原定时间不再执行' }).waitFor()
  // The early trial counts as the single run, so the plan is off long before its time.
  expect(storedPlans(app).at(-1)).toMatchObject({ enabled: false, lastRunOk: true })

  // One whose folder was renamed keeps to it, whatever its conversation moves to: it has to be told another itself.
  const renamed = JSON.stringify({
    name: '改名',
    prompt: 'x',
    rrule: 'FREQ=DAILY',
    workspace: join(app.workspace, 'old'),
  })
  await page.evaluate(`zolvia.plansSave(${renamed}).then(({ plan }) => zolvia.plansRunNow(plan.id))`)
  // The failure names the folder that is missing instead of running in another one.
  expect(storedPlans(app).at(-1)?.lastRunSummary).toMatch(/^找不到工作空间文件夹 .*old/)

  // A reminder that reaches no model is heard of all the same, at its time.
  const busy = { status: 503, headers: { 'retry-after': '0' } }
  // Four refusals that allow an immediate retry come before the answer, so the reminder is
  // announced in the log first and completed later.
  script = [busy, busy, busy, busy, { text: '该出门了' }]
  await page.evaluate(
    `zolvia.plansSave({ name: '出门', prompt: '六点的火车', onceAt: new Date(Date.now() + 3000).toJSON() })`,
  )
  await until(app.mainLog).toMatch(/到点了，.* · 出门 六点的火车.*计划完成 · 出门 该出门了/s)

  // Whoever deletes it meanwhile does not get it after all.
  script = Array(99).fill(busy)
  await page.evaluate(
    `zolvia.plansSave({ name: '群发', prompt: '发出通讯', onceAt: new Date(Date.now() + 3000).toJSON() })`,
  )
  // The announcement shows that the run is under way. Deleting it earlier would merely remove a
  // plan that had not come due.
  await until(app.mainLog).toContain(' · 群发 发出通讯')
  await page.evaluate(`zolvia.plansDelete('${storedPlans(app).at(-1)!.id}')`)
  await until(app.mainLog).toContain('计划结束: 群发 stopped')
})

test('what was asked before a reminder came can still be taken back; the reminder stays, and a plan of the turn is told of', async () => {
  const weekly = calls('plan_create', { name: 'post it', rrule: 'FREQ=WEEKLY', prompt: 'x' })
  // The first three answers belong to the user's turn, which writes a file and creates a plan; the
  // last one is the reminder's.
  const app = await startDesktop([writes('letter.txt'), weekly, { text: 'written' }, { text: 'time to go' }])
  const { page } = app
  await send(page, 'write a letter')
  await answered(page, 'written')
  // The session id makes the reminder answer in the same chat, after the turn that is taken back.
  const reminder = { name: 'r', prompt: 'x', rrule: 'FREQ=DAILY', sessionId: await viewedSession(page) }
  await page.evaluate(`zolvia.plansSave(${JSON.stringify(reminder)}).then(({ plan }) => zolvia.plansRunNow(plan.id))`)
  await answered(page, 'time to go')

  await page.locator('#chat-list .msg.user').hover()
  await page.locator('[data-action="withdraw"]').click()
  // Taking the turn back returns its words to the input and removes the file it wrote, but leaves
  // the later answer of the reminder.
  await expect.poll(() => page.inputValue('#chat-input')).toBe('write a letter')
  expect(existsSync(join(app.workspace, 'letter.txt'))).toBe(false)
  expect(await replies(page).allInnerTexts()).toEqual([expect.stringContaining('time to go')])
  // The plan created in that turn is not undone with it, so the user is told its name.
  await page.getByText(/^这一轮创建的定时任务仍然有效.*：post it$/).waitFor()
})
