// Sub-agents and planner runs in the real window, from the first card to the files in the workspace.

import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { RUNTIME_BY_TIER_FILE } from '../../../src/foundation/settings/model-runtime-by-tier.ts'
import type { ChatBody, ModelScript, ScriptedAnswer } from '../../fixtures/agent/model-service.ts'
import { switchPlannerOn } from '../../fixtures/agent/planner-host.ts'
import { acting, PLANNER_ANSWER, plannerModel, roleOf, writeCall } from '../../fixtures/agent/planner-model.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { gitRepo } from '../../fixtures/files/git-repo.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { until } from '../../fixtures/waiting.ts'
import { showPane, workIn } from '../panes/pane-steps.ts'
import { answered, newChat, reload, send, textOfRequest, view, viewedSession } from '../sessions/session-steps.ts'
import { NEVER, stored } from './turn-steps.ts'

const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='

/**
 * The last message tells where a conversation stands: a tool result means that the calls were made
 * and the closing text is due.
 */
const hasActed = ({ messages }: ChatBody) => messages.at(-1)?.role === 'tool'
const textsOf = (page: Page, selector: string) => until(() => page.locator(selector).allTextContents())
const cardStates = (page: Page) => textsOf(page, '#chat-list .msg-thinking-subagent-status')
const changeIds = (page: Page) =>
  until(() => page.locator('.changes-review-item').evaluateAll((rows) => rows.map((row) => row.dataset.changeKey)))

const lookAround = (n: number) => ({ name: 'glob', args: { pattern: `*.${n}` } })

const fanningOut = (body: ChatBody): ScriptedAnswer =>
  hasActed(body)
    ? { text: '交给并行执行。' }
    : {
        toolCalls: [
          { name: 'fan_out', args: { reason: '两件事互不相干', subtasks: [{ title: '甲', instruction: '做甲' }] } },
        ],
      }

/**
 * Opens the app with the planner on and a repository as its workspace, where shared.txt holds
 * 'old'. The runtime values go both into the settings and into the per-tier file as its default.
 */
async function startInRepository(script: ModelScript, runtime: object = {}, limits?: object) {
  const app = await startDesktop(script, {
    settings: runtime,
    prepare({ userData, project }) {
      switchPlannerOn(userData, limits)
      writeFileSync(join(userData, RUNTIME_BY_TIER_FILE), JSON.stringify({ default: runtime }))
      gitRepo({ 'shared.txt': 'old\n' }, project)
    },
  })
  await workIn(app.page, app.project)
  // A missing file reads as null, so a test can also demand that a file was not written.
  const read = (name: string) =>
    existsSync(join(app.project, name)) ? readFileSync(join(app.project, name), 'utf8') : null
  return {
    app,
    filesAre: (files: Record<string, string | null>) =>
      until(() => Object.keys(files).map(read)).toEqual(Object.values(files)),
  }
}

test('sub-agents show as live cards, in their tabs and in the graph, and stay with their turn', async () => {
  // Holds back the closing text of the second sub-agent, so that the window can be looked at while
  // one is done and one still runs.
  const slow = Promise.withResolvers<void>()
  const { app, filesAre } = await startInRepository(({ body }) => {
    // One script answers the main conversation and its sub-agents. The prompt of a sub-agent names
    // its task; without one, the request comes from the main conversation.
    const task = /调研任务：(.+)/.exec(String(body.messages[0]?.content))?.[1]
    const sendOut = (label: string) => ({ name: 'subagent', args: { task: label, label } })
    if (!task && hasActed(body)) return { text: '两边都查清了。' }
    if (!task)
      return {
        toolCalls: JSON.stringify(body.messages).includes('再查')
          ? [sendOut('不回来的')]
          : [sendOut('快的'), sendOut('慢的')],
      }
    if (task === '不回来的') return { reasoning: '还在想', holdEnd: NEVER }
    if (hasActed(body))
      return {
        reasoning: `${task}有结论了`,
        text: `${task}：找到了`,
        holdEnd: task === '慢的' ? slow.promise : undefined,
      }
    // The markup in the thought must show up as plain text, and the attempted write must never
    // reach the workspace.
    return {
      reasoning: `${task}<img src=x>`,
      toolCalls: [{ name: 'grep', args: { pattern: 'old' } }, writeCall('sub.txt', 'x')],
    }
  })
  const { page } = app
  await send(page, '查两件事')
  await cardStates(page).toEqual(['已完成 · 2 步', '运行中…'])
  await page.locator('.msg-thinking-subagent-detail').last().click()
  await textsOf(page, '.subagent-tab').toEqual(['调研子 Agent #1 · 快的', '调研子 Agent #2 · 慢的'])
  await textsOf(page, '#subagent-panel-meta').toEqual(['2 个 · 1 运行中'])
  await textsOf(page, '#subagent-panel-detail-body .msg-thinking-thought').toEqual(['慢的<img src=x>', '慢的有结论了'])

  await page.click('#trace-pane-modes [data-mode=graph]')
  await until(() => page.locator('#trace-graph [data-lane]').count()).toBe(3)
  await page.hover('#trace-graph')
  await page.mouse.wheel(0, -400)
  const zoom = () => page.getAttribute('#trace-graph > g', 'transform')
  await until(zoom).not.toContain('scale(1)')
  // The zoom and the opened card are set by hand while the turn runs; the updates that follow
  // slow.resolve() must leave both as they are.
  const zoomed = await zoom()
  await page.locator('.msg-thinking-subagent-name').first().click()
  slow.resolve()
  await answered(page, '两边都查清了。')
  await textsOf(page, '#subagent-panel-meta').toEqual(['2 个 · 已结束'])
  expect([await zoom(), await page.locator('.msg-thinking-subagent[open]').count()]).toEqual([zoomed, 1])
  expect(JSON.stringify(app.model.requests.at(-1)?.body.messages)).toMatch(/快的：找到了.*慢的：找到了/)
  await filesAre({ 'sub.txt': null })

  await send(page, '再查一件')
  await page.getByText('还在想').first().waitFor()
  await textsOf(page, '#subagent-panel-meta').toEqual(['1 个 · 1 运行中'])
  // A card of the earlier turn can be looked at while the new one runs. Leaving the tab and coming
  // back returns to the running turn.
  await page.locator('.msg-thinking-subagent-detail').first().click()
  await textsOf(page, '#subagent-panel-detail-title').toEqual(['调研子 Agent #1 · 快的'])
  for (const tab of ['files', 'subagents']) await page.click(`[data-side-tab=${tab}]`)
  await textsOf(page, '#subagent-panel-detail-title').toEqual(['调研子 Agent #1 · 不回来的'])
  await page.click('#composer-send-btn')
  await answered(page, '已停止生成。')
  await reload(page)
  // The stopped sub-agent made no call, so its card has no step count.
  await cardStates(page).toEqual(['已完成 · 2 步', '已完成 · 2 步', '未完成'])
  await page.locator('.msg-thinking-subagent-detail').first().click()
  await textsOf(page, '#subagent-panel-detail-title').toEqual(['调研子 Agent #1 · 快的'])
})

test('a turn fans out and keeps the best attempts; the user applies some, restores the backup, applies again and takes the turn back', async () => {
  const { app, filesAre } = await startInRepository(
    plannerModel({
      tasks: { a: 'A', b: 'B' },
      reviews: [{ accepted: false, notes: 'B 写错了文件', retry: [{ worker: 'B', reason: '应该是 b.txt' }] }],
      other: fanningOut,
      pick: (worker) => ({ text: `{"pick": ${worker === 'A' ? 3 : 1}, "reason": "${worker} 更简单"}` }),
      work(turn) {
        // B misses its file in the first go, which gives the review its reason for a retry. The
        // contents tell who wrote: the own file holds the attempt's number, shared.txt the
        // worker's name.
        const own = turn.worker === 'B' && !turn.isRetry ? 'wrong.txt' : `${turn.taskId}.txt`
        return acting(turn, writeCall(own, `${turn.attempt}\n`), writeCall('shared.txt', `${turn.worker}\n`))
      },
    }),
    {},
    { plannerBestOfN: 3 },
  )
  const { page } = app
  const untouched = { 'a.txt': null, 'b.txt': null, 'wrong.txt': null, 'shared.txt': 'old\n' }
  // For A the third attempt wins, hence the BN3 in its change ids; the retry of B has the bare id.
  const allChanges = ['A-BN3::a.txt', 'B::b.txt', 'A-BN3::shared.txt', 'B::shared.txt']
  async function apply(...wanted: string[]) {
    await changeIds(page).toEqual(allChanges)
    // Every box is set, not just the wanted ones, so nothing depends on what was ticked before.
    for (const id of allChanges) await page.setChecked(`[data-change-key="${id}"] input`, wanted.includes(id))
    await page.click('#changes-review-apply')
    await page.waitForSelector('#changes-review-restore:enabled')
  }

  await send(page, '把甲和乙都做了')
  await answered(page, PLANNER_ANSWER)
  const [kept, gone] = ['已完成 · 2 步', '未保留 · 2 步']
  // Three attempts each for A and B, and one retry of B after the review, make seven cards. Two of
  // them are kept: A's third attempt, and the retry, which alone writes b.txt.
  await cardStates(page).toEqual([gone, gone, kept, gone, kept, gone, gone])
  expect(await page.textContent('.msg-thinking-body')).toMatch(/两件事互不相干.*A 更简单.*B 写错了文件.*验收通过/s)
  expect(JSON.stringify(app.model.requests.find(({ body }) => roleOf(body) === '规划')?.body)).toContain('1. 甲：做甲')
  await until(() => page.locator('.changes-review-item.is-conflict').count()).toBe(2)
  await textsOf(page, '.changes-preview-detail').toEqual([expect.stringContaining('第 3 次（择优：A 更简单）')])
  await filesAre(untouched)

  await apply('A-BN3::a.txt', 'A-BN3::shared.txt')
  await filesAre({ ...untouched, 'a.txt': '3\n', 'shared.txt': 'A\n' })
  // Files are counted, not changes: of a.txt, shared.txt and b.txt only the last is left out,
  // though two of the four boxes were empty.
  await page.getByText('已写回 2 个文件，1 个没有应用。「恢复备份」').waitFor()
  await page.click('#changes-review-restore')
  await filesAre(untouched)
  await apply('B::b.txt', 'B::shared.txt')
  await filesAre({ ...untouched, 'b.txt': '1\n', 'shared.txt': 'B\n' })
  // Taking the turn back also undoes what was applied from it, so shared.txt is 'old' again.
  await page.click('[data-action=withdraw]')
  await filesAre(untouched)
})

test('a planner run goes on from its checkpoint, also for a goal: at its limit, after a kill and after a stop', async () => {
  // Counts how often B starts, over all continuations. The first start runs into the round limit,
  // the second is killed, the third is stopped and the fourth finishes.
  let attempt = 0
  // Answers for the main loop, each used once; a fourth request would get a 400.
  const others = [
    { toolCalls: [{ name: 'goal_start', args: { objective: '甲和乙都有了' } }] },
    { toolCalls: [{ name: 'fan_out', args: { reason: '两件事互不相干', subtasks: [] } }] },
    { text: '交给并行执行。' },
  ]
  const { app, filesAre } = await startInRepository(
    plannerModel({
      tasks: { a: 'A', b: 'B' },
      other: () => others.shift() ?? { status: 400 },
      work(turn) {
        if (turn.worker === 'B' && !turn.hasActed) attempt++
        // B gets stuck only after its first call, so each start makes one call before the
        // interruption.
        const isStuck = turn.worker === 'B' && turn.hasActed && attempt < 4
        // Only the first attempt writes: its file must outlast all that follows.
        if (!isStuck)
          return acting(
            turn,
            turn.worker === 'B' && attempt > 1 ? lookAround(0) : writeCall(`${turn.taskId}.txt`, 'new\n'),
          )
        // The transcript grows with each round, so its length keeps these calls from being the
        // same, and they go on until the rounds are used up.
        return attempt === 1
          ? { toolCalls: [lookAround(turn.body.messages.length)] }
          : { reasoning: `第 ${attempt} 次卡住了`, holdEnd: NEVER }
      },
    }),
    { agentMaxRounds: 15 },
  )
  writeFiles(app.home, { '.zolvar/zolvar.md': '## 甲和乙\n\n- 迁移只由我来跑\n' })
  writeFiles(app.project, { '.zolvar/memory.md': '- 税率是 8.1%\n' })
  await send(app.page, '把甲和乙都做了')
  await answered(app.page, '本段预算用完')
  // Steps are tool calls: A made one, while B made its write and 14 searches, one in each of the
  // 15 rounds.
  await cardStates(app.page).toEqual(['已完成 · 1 步', '未完成 · 15 步'])
  await app.page.click('.msg-continue-row button')
  await app.page.getByText('第 2 次卡住了').waitFor()
  await app.kill()
  await app.restart()

  await app.page.click('.msg-continue-row button')
  await app.page.getByText('第 3 次卡住了').waitFor()
  await app.page.click('#composer-send-btn')
  await app.page.waitForSelector('.msg-continue-row')
  // An empty message goes on with the stopped run, like the button.
  await send(app.page, '')
  await until(() => app.page.getByText(PLANNER_ANSWER).count()).toBe(2)
  await answered(app.page, PLANNER_ANSWER)
  const roles = app.model.requests.map(({ body }) => roleOf(body))
  // Over all three continuations the planner is asked once and A twice, for its call and for its
  // end: finished work is not done again.
  expect(['规划', '执行器 A'].map((role) => roles.filter((asked) => asked === role).length)).toEqual([1, 2])
  const toldRules = app.model.requests.filter((request) => /迁移只由我来跑.*税率是 8.1%/.test(textOfRequest(request)))
  const told = toldRules.map(({ body }) => roleOf(body)).filter(Boolean)
  // Comparing the whole lists in order shows that no request of the planner, the workers or the
  // summary went without the rules.
  expect(told).toEqual(roles.filter((role) => /规划|执行器|汇总/.test(role)))

  await reload(app.page)
  await showPane(app.page, 'changes')
  await changeIds(app.page).toEqual(['A::a.txt', 'B::b.txt'])
  expect(await app.page.locator('.msg-continue-row').count()).toBe(0)
  await app.page.click('#changes-review-apply')
  await filesAre({ 'a.txt': 'new\n', 'b.txt': 'new\n' })
})

test('a planner run that fails is no finished turn, and goes on from where it failed', async () => {
  // Takes the place of the model's summary: first a refusal, then an answer that never ends, and
  // with null the model's own.
  let summary: ScriptedAnswer | null = { status: 402, body: { error: { message: 'no quota' } } }
  const model = plannerModel({
    tasks: { a: 'A', b: 'B' },
    other: fanningOut,
    work: (turn) => acting(turn, writeCall(`${turn.taskId}.txt`, 'new\n')),
  })
  const { app } = await startInRepository((request) =>
    summary && roleOf(request.body) === '汇总' ? summary : model(request),
  )
  await send(app.page, '把甲和乙都做了')
  await app.page.waitForSelector('.msg-continue-row')
  await until(() => stored(app.page)).toMatchObject({ status: 'failed' })
  expect((await stored(app.page)).texts.at(-1)).toMatch(
    /^调用失败：.*no quota.*- \[执行器 A 的副本\] fs_write_file：a\.txt/s,
  )

  await changeIds(app.page).toEqual(['A::a.txt', 'B::b.txt'])
  summary = { reasoning: '卡住了', holdEnd: NEVER }
  await app.page.click('.msg-continue-row button')
  // The first summary request failed, so the second shows that the continued run is back at that
  // point and can be stopped there.
  await until(() => app.model.requests.filter(({ body }) => roleOf(body) === '汇总').length).toBe(2)
  await app.page.click('#composer-send-btn')
  await app.page.waitForSelector('.msg-continue-row')
  // After this stop the changes can't be applied until the run has gone on.
  await app.page.waitForSelector('#changes-review-toolbar', { state: 'hidden' })

  summary = null
  await app.page.click('.msg-continue-row button')
  await answered(app.page, PLANNER_ANSWER)
  await changeIds(app.page).toEqual(['A::a.txt', 'B::b.txt'])
})

test('a finished planner run that is killed before its answer is stored gives it after the restart, and then its work', async () => {
  // Settles when the reviewer is asked, which is after the planner run and before its answer is
  // stored: the moment for the kill.
  const judged = Promise.withResolvers<void>()
  const model = plannerModel({
    tasks: { a: 'A', b: 'B' },
    other: fanningOut,
    work: (turn) => acting(turn, writeCall(`${turn.taskId}.txt`, 'new\n')),
  })
  const { app } = await startInRepository((request) => {
    if (request.body.model !== 'judge') return model(request)
    judged.resolve()
    return { holdStart: NEVER }
  })
  const { baseUrl } = app.model
  app.configureModel(baseUrl, { reviewerEnabled: true, reviewerModel: 'judge', reviewerBaseUrl: baseUrl })
  await send(app.page, '把甲和乙都做了')
  await judged.promise
  await app.kill()
  // Without the reviewer now, whose held answer would block the turn again.
  app.configureModel(baseUrl)
  await app.restart()
  await app.page.click('.msg-continue-row button')
  await answered(app.page, PLANNER_ANSWER)
  await changeIds(app.page).toEqual(['A::a.txt', 'B::b.txt'])
  // Two workers with two requests each, all from before the kill; the restart must not repeat
  // their work.
  expect(app.model.requests.filter(({ body }) => roleOf(body).startsWith('执行器'))).toHaveLength(4)
  await until(() => app.page.evaluate('zolvia.agentCheckpointList().then(({ items }) => items.length)')).toBe(0)
})

test('a plan that was stopped for another question leaves the pane, and can go on later', async () => {
  // Keeps the answer to the second question open, so the cleared worktrees are seen while that
  // turn still runs.
  const mayAnswer = Promise.withResolvers<void>()
  let isStopped = false
  const { app } = await startInRepository(
    plannerModel({
      tasks: { a: 'A', b: 'B' },
      other: (body) => (isStopped ? { text: '三点。', holdEnd: mayAnswer.promise } : fanningOut(body)),
      work: (turn) =>
        turn.worker === 'B' && !isStopped
          ? { reasoning: '卡住了', holdEnd: NEVER }
          : acting(turn, writeCall(`${turn.taskId}.txt`, 'new\n')),
    }),
  )
  const { page, project } = app
  const { git } = gitRepo(null, project)
  await send(page, '把甲和乙都做了')
  await page.getByText('卡住了').first().waitFor()
  await changeIds(page).toEqual(['A::a.txt'])
  // Set before the stop, so that the requests from then on get the new script and B no longer gets
  // stuck.
  isStopped = true
  await page.click('#composer-send-btn')
  await page.waitForSelector('.history-row.active:not(.thinking)')
  await send(page, '几点了？')
  // git lists one worktree per line, so a single line means that just the project's own is left.
  await until(() => git('worktree', 'list').split('\n')).toHaveLength(1)
  mayAnswer.resolve()
  await answered(page, '三点。')
  await changeIds(page).toEqual([])

  await reload(page)
  await send(page, '')
  await answered(page, PLANNER_ANSWER)
  await changeIds(page).toEqual(['A::a.txt', 'B::b.txt'])

  // Behind 'please apply the changes', the next message reads as if that had been done.
  async function requestFor(question: string) {
    // Asked for before sending, so that the request can't slip by unnoticed.
    const asked = app.model.received(app.model.requests.length + 1)
    await send(page, question)
    const request = await asked
    await answered(page, '三点。')
    return textOfRequest(request)
  }
  // This b.txt differs from the planned one, which counts as applied and worked on since; the
  // reminder then names a.txt alone.
  writeFileSync(join(project, 'b.txt'), 'applied, and gone on since')
  expect(await requestFor('部署')).toMatch(/还没有应用.*：a\.txt。/)
  rmSync(join(project, 'b.txt'))
  await page.click('#changes-review-apply')
  await page.waitForSelector('#changes-review-restore:enabled')
  expect(await requestFor('现在部署')).not.toContain('还没有应用')
})

test('a plan of one worker hands the turn back to the loop, without the tool that led there, and what is sent stays sent', async () => {
  const offersFanOut = ({ tools }: ChatBody) => tools?.some((tool) => tool.function.name === 'fan_out')
  const isSent = ({ messages }: ChatBody) => JSON.stringify(messages).includes('echo notice >> sent.txt')
  const alone = (body: ChatBody) =>
    hasActed(body) ? { text: '自己做完了。' } : { toolCalls: [writeCall('a.txt', 'new\n')] }
  const { app, filesAre } = await startInRepository(
    plannerModel({
      tasks: { a: 'A' },
      other(body) {
        // Only the first command leaves a trace. The 40 after it are shell no-ops that make the
        // history long.
        const commands = ['echo notice >> sent.txt', ...Array.from({ length: 40 }, (_, n) => `: ${n}`)]
        const options = ['蓝', '绿'].map((label) => ({ id: label, label }))
        const ask = { name: 'agent_clarify', args: { question: '什么颜色？', options } }
        const run = commands.map((command) => ({ name: 'host_exec', args: { command } }))
        if (!isSent(body)) return { toolCalls: [...run, ask] }
        if (!offersFanOut(body)) return alone(body)
        // Until the transcript speaks of a handoff, the messages are hidden: the last one is a
        // tool result, and fanningOut would otherwise answer with its closing text instead of the
        // call.
        return fanningOut(JSON.stringify(body.messages).includes('handoff') ? body : { ...body, messages: [] })
      },
      // No worker may start for a plan of one; if one did, it would get a 400.
      work: () => ({ status: 400 }),
    }),
  )
  await send(app.page, '先发通知，再做甲')
  const card = app.page.locator('.agent-clarify-card')
  await card.getByRole('textbox').fill('像传单上那样')
  await card.getByRole('textbox').press('Enter')
  await answered(app.page, '自己做完了。')
  const planning = app.model.requests.filter(({ body }) => roleOf(body) === '规划')
  // One planning request, and it knows the question, the user's answer and the command already
  // run.
  expect(planning.map(textOfRequest)).toEqual([
    expect.stringMatching(/什么颜色？.*像传单上那样.*echo notice >> sent.txt/),
  ])
  expect(textOfRequest(app.model.requests.at(-1)!), 'a long ride loses its end').toMatch(/像传单上那样.*【系统时间】/)
  // A single line in sent.txt: the command was not run a second time after the plan was given up.
  await filesAre({ 'a.txt': 'new\n', 'sent.txt': 'notice\n' })
  await textsOf(app.page, '#changes-file-list .artifacts-file-name').toEqual(['a.txt'])
  expect(await app.page.isVisible('#changes-review-toolbar')).toBe(false)
})

test('a request with a picture, which no plan can carry, is not offered to one', async () => {
  const { app, filesAre } = await startInRepository(({ body }) => {
    // An offered fan_out is taken, and then the expected closing text never comes, so the test
    // fails if the tool is there.
    const canFanOut = body.tools?.some((tool) => tool.function.name === 'fan_out')
    if (canFanOut) return fanningOut(body)
    return hasActed(body) ? { text: '照图做完了。' } : { toolCalls: [writeCall('a.txt', 'new\n')] }
  })
  const { page } = app
  const { baseUrl } = app.model
  app.configureModel(baseUrl, { customModels: [{ id: 'seeing', name: 'seeing', baseUrl, kind: 'vision' }] })
  await reload(page)
  const shot = join(app.home, 'shot.png')
  writeFileSync(shot, Buffer.from(PNG, 'base64'))
  // The wait starts before the click that opens the chooser, or the event could be missed.
  const chooser = page.waitForEvent('filechooser')
  await page.click('#btn-upload-file')
  await (await chooser).setFiles(shot)
  await page.waitForSelector('.attachment-name')
  await send(page, '图里的两处都改好')
  await answered(page, '照图做完了。')
  await filesAre({ 'a.txt': 'new\n' })
})

test('a planner run that a kill cut off says at the next start that it can go on, until its turn is taken back', async () => {
  const { app } = await startInRepository(
    plannerModel({
      tasks: { a: 'A', b: 'B' },
      other: fanningOut,
      work: () => ({ reasoning: '卡住了', holdEnd: NEVER }),
    }),
  )
  await send(app.page, '把甲和乙都做了')
  await app.page.getByText('卡住了').first().waitFor()
  await app.kill()
  await app.restart()
  await answered(app.page, '已在断点处保存')
  await app.page.waitForSelector('.msg-continue-row')
  const unfinished = () => app.page.evaluate('zolvia.agentCheckpointList().then(({ items }) => items.length)')
  expect(await unfinished()).toBe(1)

  // To go on, and to another conversation at once: the run has not begun, and can still go on there.
  const asked = await viewedSession(app.page)
  // Both clicks happen in one script, so nothing can come between going on and leaving the
  // conversation.
  await newChat(app.page, () =>
    app.page.evaluate(
      `document.querySelector('.msg-continue-row button').click(), document.getElementById('chat-new').click()`,
    ),
  )
  await view(app.page, asked)
  await app.page.waitForSelector('.msg-continue-row')
  await app.page.hover('.msg-turn')
  await app.page.click('[data-action=withdraw]')
  // Taking the turn back removes the checkpoint, so there is nothing left to go on with.
  await until(unfinished).toBe(0)
})
