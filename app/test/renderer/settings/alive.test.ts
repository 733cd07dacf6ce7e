/*
 * Runs the desktop program against a scripted model and follows one alive session from switched
 * off to reset. The seven scripted answers are used strictly in order: one for the chat message,
 * then two for each of three wakes, a tool call and a closing text. Each wake therefore has to end
 * before the next begins. What the wakes leave behind is read from the settings page, from the
 * side pane after a restart, and from the requests that the model received.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readSettings } from '../../../src/entrances/alive/settings.ts'
import { lastUserText } from '../../entrances/alive/alive-steps.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, send, viewedSession } from '../sessions/session-steps.ts'
import { openSettings, textOf } from './settings-steps.ts'

/**
 * Every decision carries the same intent, so one check at the side pane is enough to show that it
 * is not displayed there.
 */
const decide = (args: object) => ({ name: 'alive_decide', args: { intent: '私心', ...args } })

test('it is switched on and woken; it acts, defers and refuses; all of that is shown, and survives a restart', async () => {
  const loops = [
    { id: 'a', text: '看看花' },
    { id: 'b', text: '整理书' },
  ]
  const app = await startDesktop([
    { text: '明天下雨' },
    { toolCalls: [decide({ decision: 'ACT', loops }), { name: 'alive_note', args: { text: '窗外很安静' } }] },
    { text: '记下了' },
    { toolCalls: [decide({ decision: 'DEFER', done: ['b'] })] },
    { text: '先不急' },
    { toolCalls: [decide({ decision: 'REFUSE', loopId: 'a' })] },
    { text: '不看了' },
  ])
  let { page } = app
  // Waits until the button is no longer busy, which keeps wakes from overlapping and taking each
  // other's answers. It reads the outer page variable, which has to be set anew after a restart.
  const wake = async () => {
    await page.click('#alive-wake-once')
    await page.waitForSelector('#alive-wake-once:not([aria-busy])')
  }
  await send(page, '明天天气怎样')
  await answered(page, '明天下雨')
  expect(existsSync(join(app.userData, 'alive'))).toBe(false)
  expect(await page.getAttribute('#side-tab-alive', 'title')).toContain('（现在停着）')

  await openSettings(page, 'alive-setup')
  await page.fill('#alive-setup', ' 多留意天气 \n')
  await textOf(page, '#alive-setup-hint').toBe('已保存')
  expect(await page.inputValue('#alive-setup')).toBe(' 多留意天气 \n')
  await page.click('[data-settings-tab=alive]')
  await textOf(page, '#alive-status').toContain('未启用')
  await wake()
  await textOf(page, '#alive-hint').toBe('没醒：生命模式未启用')
  await page.check('#alive-enabled')
  await textOf(page, '#alive-status').toContain('跳动中 · 相位 警觉')

  // The first wake opens loops a and b, the second closes b as done, and the third refuses a and
  // thereby closes it: 0 open, and one decision of each kind.
  for (let turn = 0; turn < 3; turn++) await wake()
  await textOf(page, '#alive-detail').toMatch(
    /未闭合 0 条 · 今日唤醒 3\/12 · 做 1 \/ 放下 1 \/ 拒 1 · 今日 token 660\/500.0k · 累计 660/,
  )
  // Request 0 is the chat and requests 1 and 2 are the first wake, so request 3 opens the second
  // wake and must carry what the first one left.
  const secondBlock = lastUserText(app.model.requests[3]!)
  for (const fact of [
    '  多留意天气',
    '[a] 看看花（张力 10）',
    '] 窗外很安静',
    '最后一句：明天下雨',
    '「明天天气怎样」',
  ])
    expect(secondBlock).toContain(fact)
  await page.hover('#alive-trend')
  await textOf(page, '#alive-trend-note').toMatch(/^\d\d:\d\d · .+ · 张力 /)

  await page.click('#alive-wake-power-trigger')
  await page.getByRole('option', { name: '2 级' }).click()
  await page.fill('#alive-wake-root', '/no/such/folder')
  await textOf(page, '#alive-wake-root-hint').toContain('根目录不存在或不可用：/no/such/folder')
  await page.check('#alive-sense-eyes')
  await textOf(page, '#alive-eyes-cap').toContain('待授权')

  await page.click('[data-settings-tab=alive-setup]')
  await page.fill('#alive-setup', '多留意花')
  await app.restart() // before the typing has paused
  page = app.page
  await until(() => page.getAttribute('#side-tab-alive', 'title')).toContain('（相位 ')
  await page.click('#side-tab-alive')
  await textOf(page, '#alive-pane-detail').toContain('今日唤醒 3/12')
  // The events are listed newest first, so the pattern runs from the refusal back to the birth.
  await textOf(page, '#alive-pane-events').toMatch(
    /决定不做（REFUSE） · 关掉 a.*收口缺依据.*先放下（DEFER） · 做完收口 1 条.*做（ACT）.*出生/s,
  )
  expect(await page.innerText('#alive-pane')).not.toContain('私心')
  await page.click('#alive-pane [data-alive-tab=note]')
  await textOf(page, '#alive-pane-note').toContain('窗外很安静')
  await page.click('#alive-pane-wake')
  await until(() => viewedSession(page)).toBe(readSettings(app.userData).sessionId)
  await textOf(page, '#chat-list').toContain('不看了')

  // A model that is gone fails the wake; it is never replaced by another.
  await page.evaluate(`zolvia.aliveSetOption({ name: 'modelRoute', value: 'custom:gone' })`)
  await openSettings(page, 'alive')
  await textOf(page, '#alive-model-route-label').toBe('原绑定（当前不可选）：custom:gone')
  await textOf(page, '#alive-model-hint').toContain('绑定的模型现在解析不到')
  await wake()
  await until(() => page.textContent('#alive-decisions')).toContain('醒来失败')
  // One chat request and three wakes of two make 7. Neither the wake while switched off nor the
  // failed one reached the model.
  expect(app.model.requests).toHaveLength(7)

  await page.click('#alive-reset')
  await until(() => page.textContent('#alive-decisions')).toBe('还没有事件。')
  await textOf(page, '#alive-status').toBe('已启用，尚未产生第一次心跳')
  // A reset empties the events but keeps the settings, among them the text typed just before the
  // restart and the level chosen as 2 级.
  expect(readSettings(app.userData)).toMatchObject({ enabled: true, setup: '多留意花', wakePower: 'write' })
})
