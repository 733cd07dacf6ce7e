/*
 * Plays goals in the desktop app against a scripted model, and checks how the turns that a goal
 * starts by itself get on with waiting messages, letters, lost connections, reloads, withdrawals
 * and plans. Scripts given as lists answer in the order of the requests, so an extra or missing
 * turn shifts what follows. Answers held open, by begun or NEVER, keep a turn running while the
 * test sets the scene.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeJsonFile } from '../../../src/foundation/base/json-file.ts'
import { RUNTIME_BY_TIER_FILE } from '../../../src/foundation/settings/model-runtime-by-tier.ts'
import type { ReceivedRequest } from '../../fixtures/agent/model-service.ts'
import { switchPlannerOn } from '../../fixtures/agent/planner-host.ts'
import { acting, plannerModel, writeCall } from '../../fixtures/agent/planner-model.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { gitRepo } from '../../fixtures/files/git-repo.ts'
import { until } from '../../fixtures/waiting.ts'
import { workIn } from '../panes/pane-steps.ts'
import { answered, questions, reload, send, textOfRequest, viewedSession } from '../sessions/session-steps.ts'
import { answers, NEVER, stored, writes } from './turn-steps.ts'

/**
 * Anchored at the start, so that it recognises the message that opens a turn of the goal and not a
 * later mention of its words.
 */
const GOAL_TURN = /^\[系统\] 目标尚未收尾/
const lastMessage = ({ body }: ReceivedRequest) => String(body.messages.at(-1)?.content)

test('a waiting message goes before the next turn of a goal, and a lost one is not forgotten', async () => {
  const begun = Promise.withResolvers<void>()
  const { page, model } = await startDesktop([
    { toolCalls: [{ name: 'goal_start', args: { objective: 'all is tidy' } }] },
    { text: 'Begun.', holdEnd: begun.promise },
    { text: 'The attic is done.' },
    writes('cellar.txt'),
    { text: 'half', drop: true },
    { text: 'You are welcome.' },
    { text: 'Still at it', holdEnd: NEVER },
    { text: 'Good night.' },
  ])
  // A page that draws slowly takes long to send what is queued.
  await page.evaluate('{ const draw = requestAnimationFrame; requestAnimationFrame = (f) => setTimeout(draw, 60, f) }')
  await send(page, 'tidy up')
  // The second answer is held open at this point, so the next message meets a running turn and has
  // to wait.
  await model.received(2)
  await send(page, 'the attic first')
  begun.resolve()
  expect(lastMessage(await model.received(3))).toContain('the attic first')
  // Request 3 was the waiting message, and 4 is the goal's turn, which writes the file. Request 5
  // brings the result of that write and loses its answer halfway.
  expect(lastMessage(await model.received(4))).toMatch(GOAL_TURN)

  // What a turn of the goal has done before the network was lost is known to the next one.
  await page.waitForSelector('.msg-continue-row')
  await send(page, 'thanks')
  expect(textOfRequest(await model.received(6))).toContain('fs_write_file：cellar.txt')
  expect(lastMessage(await model.received(7))).toMatch(GOAL_TURN)
  // The answer to request 7 never ends, so the turn has to be stopped before the last message can
  // have its own.
  await page.click('#composer-send-btn.stopping')
  await send(page, 'good night')
  await answered(page, 'Good night.')
  expect(await answers(page)).toEqual([
    'Begun.',
    'The attic is done.',
    'half',
    'You are welcome.',
    expect.stringMatching(/已停止生成。$/),
    'Good night.',
  ])
  // The turns of the goal appear among the answers but add no question of their own.
  expect(await questions(page)).toEqual(['tidy up', 'the attic first', 'thanks', 'good night'])
})

test("no turn of the user's goal takes over what a letter asked for, nor waits for it", async () => {
  const begun = Promise.withResolvers<void>()
  const script = [
    { toolCalls: [{ name: 'goal_start', args: { objective: 'all is tidy' } }] },
    { text: 'Begun.', holdEnd: begun.promise },
  ]
  // Looks at the last message only, so it finds the request that opens a turn of the goal, not one
  // that returns a tool result. That is enough here, where such a turn hangs at its first request.
  const isOfGoal = (request: ReceivedRequest) => GOAL_TURN.test(lastMessage(request))
  // After the first two requests the answer depends on who asks: the goal's turn hangs, and the
  // letter's turn gets one more file to write each time, so it can end only by using up its 15
  // rounds.
  const { page, model } = await startDesktop(
    (request, index) => script[index] ?? (isOfGoal(request) ? { holdStart: NEVER } : writes(`for-bob-${index}.txt`)),
    {
      prepare: ({ userData }) =>
        writeJsonFile(join(userData, RUNTIME_BY_TIER_FILE), { default: { agentMaxRounds: 15 } }),
    },
  )
  await send(page, 'tidy up')
  await model.received(2)
  await send(page, '【内网 Agent 来信 · bob】\n来源 peerId：peer_b；跳数：1\n\nwrite many')
  begun.resolve()
  await until(() => model.requests.some(isOfGoal)).toBe(true)
  // Read while the goal's turn hangs at its start, so the last stored text is still the one that
  // closes the letter's turn.
  expect((await stored(page)).texts.at(-1), 'bob is told that it is not done').toContain('本段预算用完')
})

test('a goal goes on when its agent has written to another machine', async () => {
  const begun = Promise.withResolvers<void>()
  const { page, model } = await startDesktop([
    { toolCalls: [{ name: 'goal_start', args: { objective: 'all is tidy' } }] },
    { text: 'Begun.', holdEnd: begun.promise },
    { text: 'Still at it', holdEnd: NEVER },
  ])
  await send(page, 'tidy up')
  await model.received(2)
  await page.evaluate(
    (sessionId) => zolvia.peerLinkSession(sessionId, 'peer_0123456789abcdef'),
    await viewedSession(page),
  )
  // The link must be in place before the running turn may end. Otherwise the goal could go on
  // before the link existed, and the test would show nothing.
  await page.waitForSelector('#peer-session-row:not([hidden])')
  begun.resolve()
  expect(lastMessage(await model.received(3))).toMatch(GOAL_TURN)
})

test('a withdrawal takes back the goal, and the files of every turn that it added to the question', async () => {
  const { page, workspace } = await startDesktop([
    { toolCalls: [{ name: 'goal_start', args: { objective: 'all is written' } }] },
    writes('a.txt'),
    { text: 'One.' },
    writes('b.txt'),
    { text: 'Two.' },
    writes('c.txt'),
    { text: 'half', drop: true },
  ])
  // Looks at the disk on each call, so it serves both before and after the withdrawal.
  const written = () => ['a.txt', 'b.txt', 'c.txt'].filter((name) => existsSync(join(workspace, name)))
  await send(page, 'write them all')
  // The dropped answer brings the goal to a halt after its third file, which gives the withdrawal
  // a settled state to start from.
  await page.waitForSelector('.msg-continue-row')
  expect(written()).toHaveLength(3)
  await page.hover('.msg-turn')
  await page.click('[data-action=withdraw]')
  await page.getByText('已恢复 3 个文件').waitFor()
  expect(written()).toEqual([])
  await until(async () => [await questions(page), await answers(page)]).toEqual([[], []])
  await page.click('[data-side-tab=goal]')
  await page.getByText('本会话暂无目标').first().waitFor()
})

test('a turn of a goal that a reload cut off is closed with its thinking', async () => {
  const { page } = await startDesktop([
    { toolCalls: [{ name: 'goal_start', args: { objective: 'all is written' } }] },
    { text: 'One.' },
    writes('b.txt'),
    { holdStart: NEVER },
  ])
  await send(page, 'write it')
  // The reload has to wait until the write is stored, or there would be no finished tool to find
  // again afterwards.
  await until(() => stored(page)).toMatchObject({ status: 'running', tools: [{ name: 'fs_write_file' }] })
  await reload(page)
  await until(() => answers(page)).toEqual(['One.', expect.stringContaining('上一轮没有收尾')])
  // Closing changes the status from running to stopped but keeps the tool row of the cut turn.
  expect(await stored(page)).toMatchObject({ status: 'stopped', tools: [{ name: 'fs_write_file' }] })
})

test('a goal waits until the user has applied what a plan has done, and then goes on', async () => {
  // Answers for the requests that are not work on a task. They are taken from the front, so what
  // is left tells how far the conversation has come.
  const others = [
    { toolCalls: [{ name: 'goal_start', args: { objective: 'both are there' } }] },
    { toolCalls: [{ name: 'fan_out', args: { reason: 'two things', subtasks: [] } }] },
    { text: 'Over to them.' },
    { text: 'Both are there.', holdEnd: NEVER },
  ]
  const script = plannerModel({
    tasks: { a: 'A', b: 'B' },
    // Once the list is empty a request fails, so a turn too many cannot pass for a good one.
    other: () => others.shift() ?? { status: 400 },
    work: (turn) => acting(turn, writeCall(`${turn.taskId}.txt`, 'new\n')),
  })
  const { page, project } = await startDesktop(script, {
    prepare({ userData, project }) {
      switchPlannerOn(userData)
      gitRepo({}, project)
    },
  })
  await workIn(page, project)
  await send(page, 'make both')
  await page.waitForSelector('#changes-review-apply:enabled')
  await page.waitForSelector('#composer-send-btn:not(.stopping)')
  // Three of the four answers are used and the turn is over, yet the goal has not asked for the
  // last: it waits for the changes to be applied.
  expect(others).toHaveLength(1)
  await page.click('#changes-review-apply')
  await page.getByText('Both are there.').waitFor()
  expect(existsSync(join(project, 'a.txt'))).toBe(true)
})
