/*
 * Sets a round limit for one context tier in the help pages and lets a model that never stops
 * calling tools run into it, first in the window and then in a headless run. The 16 rounds of the
 * first run also give the numbers for the statistics page. In between, the stored limits are
 * damaged and must be restored, so the later steps also depend on that recovery.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { APP_VERSION } from '../../../src/foundation/base/app-version.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { until } from '../../fixtures/waiting.ts'
import { send } from '../sessions/session-steps.ts'
import { openHelp, runHeadless, textOf } from './settings-steps.ts'

const ROUNDS = '#encoding-param-runtime-agentMaxRounds'
const UNDO_STEPS = '#encoding-param-limit-maxUndoSteps'

test('a tier’s round limit pauses a turn in the window and on the command line; statistics and logs tell of it', async () => {
  const model = { id: 'm', name: 'scripted', apiKey: 'key', contextTier: 'ctx-128k' }
  const app = await startDesktop(
    ({ body }, index) =>
      body.tools ? { toolCalls: [{ name: 'glob', args: { pattern: `*.${index}` } }] } : { text: 'so far' },
    { settings: null },
  )
  // The model entry needs the address of the model service, which is known only once the program
  // has been started. The restart makes the program read it.
  app.configureModel(app.model.baseUrl, { customModels: [{ ...model, baseUrl: app.model.baseUrl }] })
  await app.restart()
  let { page } = app
  const rounds = () => app.model.requests.filter(({ body }) => body.tools).length

  await openHelp(page, 'encoding-params')
  await page.click('[data-tier="ctx-128k"]')
  await textOf(page, '#encoding-param-runtime-contextWindow-value').toBe('128,000')
  await page.press(ROUNDS, 'Home')
  await page.keyboard.press('ArrowRight') // the slider was not redrawn, and still has the focus
  await page.fill(UNDO_STEPS, '3')
  // The default tier still shows 500, so the values just set belong to the 128K tier alone.
  await page.click('[data-tier="default"]')
  await textOf(page, `${ROUNDS}-value`).toBe('500')
  await page.click('[data-tier="ctx-128k"]')
  await page.keyboard.press('Escape')
  await send(page, 'search on and on')
  await page.waitForSelector('.msg-continue-row')
  expect(rounds()).toBe(16)

  // What the window shows also holds for the agent when its own record was damaged.
  const limitsFile = join(app.userData, 'agent-limits-by-tier.json')
  // Both files are left as broken JSON. The wait after the restart shows that the limits file is
  // written again with the 3 undo steps chosen before.
  for (const file of [limitsFile, join(app.userData, 'model-runtime-by-tier.json')]) writeFileSync(file, '{ "ctx-')
  await app.restart()
  await until(() => readFileSync(limitsFile, 'utf8')).toContain('"maxUndoSteps": 3')
  ;({ page } = app)
  await openHelp(page, 'stats')
  await textOf(page, '#help-tool-success').toBe('100% (16/16)')
  await textOf(page, '#help-tool-list').toContain('glob')
  await textOf(page, '#model-usage-today').toContain('scripted')
  await page.click('#help-stats-clear')
  await textOf(page, '#help-tool-list').toBe('暂无工具调用记录')
  await textOf(page, '#meta-tokens-today').toBe('0')

  await until(app.mainLog).toContain('统计信息已清空')
  await openHelp(page, 'logs')
  await textOf(page, '#help-logs-view').toMatch(/════ 应用主日志 ════.*统计信息已清空.*════ 本地 Gateway ════/s)
  await page.click('#help-logs-copy')
  await textOf(page, '#help-logs-meta').toBe('已复制到剪贴板')
  await page.click('#help-logs-clean')
  await textOf(page, '#help-logs-meta').toMatch(/^已清理全部日志 · 清空 [1-9]\d* 行/)
  await textOf(page, '#help-logs-view').toContain('（空）')
  await openHelp(page, 'about')
  await textOf(page, '#help-about-version').toBe(`版本 v${APP_VERSION}`)

  await runHeadless(app, 'search on and on')
  // 16 from the window and 16 more from the command line: the restored limit holds there too.
  expect(rounds()).toBe(32)

  await openHelp(page, 'encoding-params')
  const values = () => Promise.all([page.inputValue(ROUNDS), page.inputValue(UNDO_STEPS)])
  expect(await values()).toEqual(['16', '3'])
  await page.click('#encoding-params-reset')
  await textOf(page, '#encoding-params-hint').toBe('已恢复当前档位：128K')
  expect(await values()).toEqual(['500', '10'])
})
