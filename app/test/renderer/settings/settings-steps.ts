// What a user does and sees on the way through the settings.
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { APP_ROOT } from '../../../src/foundation/base/app-root.ts'
import type { DesktopUser } from '../../fixtures/desktop/desktop-program.ts'
import { until } from '../../fixtures/waiting.ts'

export const textOf = (page: Page, selector: string) => until(() => page.locator(selector).innerText())

/** The cells of a table's body, row by row. It is not shown while an editor is open, which closes only once it is stored. */
export const rowsOf = (page: Page, body: string) =>
  until(async () =>
    Promise.all((await page.locator(`${body} tr:visible`).all()).map((row) => row.locator('td').allInnerTexts())),
  )

export async function openSettings(page: Page, tab: string) {
  if (await page.isHidden('#settings-overlay')) await page.click('#menu-app-trigger')
  await page.click(`#settings-nav-model :is([data-model-tab="${tab}"], [data-settings-tab="${tab}"])`)
}

export async function openHelp(page: Page, tab: string) {
  if (await page.isHidden('#help-overlay')) await page.click('#menu-help-trigger')
  await page.click(`nav [data-help-tab="${tab}"]`)
}

/** What a turn from the command line prints, on the window's own data. */
export function runHeadless({ home, userData, project }: DesktopUser, text: string, more: object = {}) {
  const env = { PATH: process.env.PATH, HOME: home, ZOLVAR_USER_DATA: userData, ...more }
  const args = ['run', text, '--workspace', project]
  return new Promise<string>((resolve) =>
    execFile(join(APP_ROOT, '../bin/zolvar-headless'), args, { env }, (_failure, out, log) => resolve(out + log)),
  )
}
