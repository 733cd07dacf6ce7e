/*
 * Drives the real window through the bridge and checks what the calls leave behind: the zoom, the
 * maximised state, the token counts and the logs. Callbacks are set up inside the page before the
 * call that sets them off, and their values come back together with its answer. The counts add up
 * from call to call, so they are checked before `clearStats`.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { StatusPayload } from '../../../src/bridge/channels/app.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'

test('the window’s controls, usage statistics and logs', async () => {
  const app = await startDesktop()
  const { page } = app
  await expect.poll(() => page.textContent('#meta-version')).toMatch(/^v\d/)

  // The order counts: 2 is cut to 1.5, the next two values must leave that alone, and null sets
  // 0.85.
  for (const [value, zoom] of [
    [2, '1.5'],
    ['no number', '1.5'],
    [undefined, '1.5'],
    [null, '0.85'],
  ] as const) {
    await page.evaluate((value) => zolvia.setWindowZoom?.(value as never), value)
    await expect.poll(() => page.evaluate(() => document.documentElement.style.zoom)).toBe(zoom)
  }
  const maximised = await page.evaluate(async () => {
    const told = new Promise((resolve) => zolvia.onWindowMaxState?.((state) => state && resolve(state)))
    zolvia.windowToggleMaximize?.()
    return [await told, await zolvia.windowIsMaximized?.()]
  })
  expect(maximised).toEqual([true, true])

  const totals = await page.evaluate(async () => {
    // 5 + 30 + 3 make 38; model `a` gets 30 + 1, and the 5 without a model go to `未知模型`.
    await zolvia.addTokens(5)
    await zolvia.addTokens({ totalTokens: 30, model_id: 'a' })
    await zolvia.addTokens({ totalTokens: 3, modelUsage: { a: 1, b: 2 } })
    return zolvia.addTokens({})
  })
  expect(totals).toMatchObject({ tokensToday: 38, modelUsageMonth: { 未知模型: 5, a: 31, b: 2 } })

  const [answer, status] = await page.evaluate(async () => {
    let last: StatusPayload | undefined
    zolvia.onStatus?.((pushed) => {
      last = pushed
    })
    return [await zolvia.clearStats?.(), last] as const
  })
  expect(answer?.cleared).toEqual({ activity: true, toolTelemetry: true, compactionTelemetry: true })
  expect(status).toMatchObject({ tokensToday: 0, statsMonth: expect.stringMatching(/^\d{4}-\d\d$/) })

  // A path given by the page must not replace the program's own log.
  const mainLogPath = join(app.home, 'private.txt')
  writeFileSync(mainLogPath, 'not for the page')
  const logs = await page.evaluate((options) => zolvia.fetchAllLogs?.(options), { maxLinesPerFile: 99, mainLogPath })
  expect(logs?.sections[0]?.path).toBe(join(app.userData, 'logs', 'main.log'))
})
