import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ReceivedRequest } from '../../fixtures/agent/model-service.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, questions, send } from '../sessions/session-steps.ts'
import { answers, NEVER, writes } from './turn-steps.ts'

const GOAL_TURN = /^\[系统\] 目标尚未收尾/
const lastMessage = ({ body }: ReceivedRequest) => String(body.messages.at(-1)?.content)

test('a goal goes on turn by turn, lets a waiting message go first, and a stop ends the chain', async () => {
  const begun = Promise.withResolvers<void>()
  const { page, model } = await startDesktop([
    { toolCalls: [{ name: 'goal_start', args: { objective: 'all is tidy' } }] },
    { text: 'Begun.', holdEnd: begun.promise },
    { text: 'The attic is done.' },
    { text: 'So is the cellar.' },
    { text: 'Still at it', holdEnd: NEVER },
    { text: 'You are welcome.' },
  ])
  // A page that draws slowly takes long to send what is queued.
  await page.evaluate('{ const draw = requestAnimationFrame; requestAnimationFrame = (f) => setTimeout(draw, 60, f) }')
  await send(page, 'tidy up')
  await model.received(2)
  await send(page, 'the attic first')
  begun.resolve()
  expect(lastMessage(await model.received(3))).toContain('the attic first')
  for (const number of [4, 5]) expect(lastMessage(await model.received(number))).toMatch(GOAL_TURN)

  await page.click('#composer-send-btn.stopping')
  await until(() => answers(page)).toEqual(['Begun.', 'The attic is done.', 'So is the cellar.', '已停止生成。'])
  expect(await questions(page)).toEqual(['tidy up', 'the attic first'])
  await send(page, 'thanks')
  await answered(page, 'You are welcome.')
})

test('a withdrawal takes back the files of every turn that the goal added to the question', async () => {
  const { page, workspace } = await startDesktop([
    { toolCalls: [{ name: 'goal_start', args: { objective: 'all is written' } }] },
    writes('a.txt'),
    { text: 'One.' },
    writes('b.txt'),
    { text: 'Two.' },
    writes('c.txt'),
    { holdStart: NEVER },
  ])
  const written = () => ['a.txt', 'b.txt', 'c.txt'].filter((name) => existsSync(join(workspace, name)))
  await send(page, 'write them all')
  await until(written).toHaveLength(3)
  await page.click('#composer-send-btn.stopping')
  await until(() => answers(page)).toEqual(['One.', 'Two.', '已停止生成。'])
  await page.hover('.msg-turn')
  await page.click('[data-action=withdraw]')
  await page.getByText('已恢复 3 个文件').waitFor()
  expect([written(), await questions(page), await answers(page)]).toEqual([[], [], []])
})
