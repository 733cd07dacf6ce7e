import { cpSync, existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ScriptedAnswer } from '../../fixtures/agent/model-service.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { startInternet } from '../../fixtures/network/internet.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, send, textOfRequest } from '../sessions/session-steps.ts'
import { runHeadless } from './settings-steps.ts'

test('skills are made, installed, read, changed and deleted, in the page and by the agent', async () => {
  const { proxy } = await startInternet(({ pathname }, response) => {
    const files = [{ path: 'SKILL.md', contents: '---\nname: Tea\ndescription: Brews\n---\n<b>Boil</b> water' }]
    response.end(
      JSON.stringify(pathname === '/api/search' ? { skills: [{ id: 'o/r/tea', installs: 1250 }] } : { files }),
    )
  })
  // Answers are queued later, because their paths need the home folder that exists once the app
  // has started. While the queue is empty, the model says "Done."
  const script: ScriptedAnswer[] = []
  // The market's address is plain http, so requests to it go through the proxy, where the handler
  // above answers them.
  const env = { http_proxy: proxy, ZOLVAR_SKILL_MARKET_URL: 'http://market.example' }
  const app = await startDesktop(() => script.shift() ?? { text: 'Done.' }, { env })
  const { page, model } = app
  const folder = (name: string) => join(app.home, '.zolvar/skills', name)
  const tile = (name: string) => page.locator('#skills-grid .grid-tile', { hasText: name })
  /** The user's own come first. */
  const skillsInPrompt = () =>
    textOfRequest(model.requests.findLast(({ body }) => body.tools)!)
      .match(/(?<=### 技能：)\w+/g)!
      .slice(0, 2)

  await page.keyboard.press('Alt+K')
  await tile('Photos').getByText('已启用').waitFor() // it came with the program
  await page.click('#skill-catalog-open-btn')
  await page.locator('#skill-catalog-grid .grid-tile', { hasText: '1.3k 次安装' }).click({ position: { x: 20, y: 50 } })
  // The tags have to be readable as text, which shows that the skill's markup was not rendered.
  await page.getByText('<b>Boil</b> water').waitFor()
  await page.click('#skill-market-install')
  await page.getByText('已安装：Tea').waitFor()
  await page.keyboard.press('Escape')
  await page.click('#skill-catalog-back')
  // An installed skill is off until the user switches it on. Coffee, made by hand below, gets into
  // the prompt without this step.
  await tile('Tea').locator('input').click()
  await tile('Tea').getByText('已启用').waitFor()

  await page.click('#skill-create-btn')
  await page.fill('#skill-create-name', 'Coffee')
  await page.fill('#skill-create-description', 'Grinds')
  await page.keyboard.press('Enter')
  await page.click('.question [data-answer=ok]')
  await until(() => page.locator('#skills-grid h3').allInnerTexts()).toEqual(['Coffee'])
  await page.keyboard.press('Escape')

  script.push({
    toolCalls: [
      { name: 'fs_read_file', args: { filePath: join(folder('Tea'), 'SKILL.md') } },
      { name: 'skill_update', args: { dir: folder('Tea'), content: 'Steep it' } },
      { name: 'skill_delete', args: { dir: folder('Coffee') } },
      { name: 'skill_create', args: { name: 'Juice', description: 'Presses', content: 'Press' } },
    ],
  })
  await send(page, 'Tidy my skills')
  await answered(page, 'Done.')
  // The turn has already deleted Coffee and created Juice, yet its last request still lists the
  // skills it began with. The next turn, run from the command line on the same data, shows the
  // change.
  expect(skillsInPrompt()).toEqual(['Coffee', 'Tea'])
  const kept = join(app.home, '.zolvar/backup/skills')
  const textsKept = readdirSync(kept).map((name) => readFileSync(join(kept, name, 'SKILL.md'), 'utf8'))
  // Updating and deleting each leave the former text in the backup: Tea's copy has the market's
  // wording, not "Steep it". Creating Juice replaced nothing and leaves no copy.
  expect(textsKept).toEqual([expect.stringContaining('name: Coffee'), expect.stringContaining('<b>Boil</b> water')])
  await runHeadless(app, 'Hello')
  expect(skillsInPrompt()).toEqual(['Juice', 'Tea'])

  await page.keyboard.press('Alt+K')
  await page.click('#skills-tabs [data-category=all]')
  // The s flag lets the pattern run across the lines of the tile.
  await until(() => tile('Tea').innerText()).toMatch(/安装后已改动.*最近使用：今天/s)
  await tile('Tea').locator('[data-open]').click()
  await page.locator('#skill-detail-body').getByText('Steep it').waitFor()
  await page.keyboard.press('Escape')
  await tile('Tea').locator('[data-delete]').click()
  await page.click('.question [data-answer=ok]')
  await tile('Tea').waitFor({ state: 'detached' })
  expect(existsSync(folder('Tea'))).toBe(false)

  // A copy has the key of the skill that it was made from, which stays on when the copy goes. Not so a workspace's own.
  cpSync(folder('Juice'), folder('Juice copy'), { recursive: true })
  cpSync(folder('Juice'), join(app.project, '.zolvar/skills/Juice'), { recursive: true })
  await page.evaluate((path) => zolvia.setLocalWorkspace?.(path), app.project)
  // Closing and opening again makes the page show the folders copied in behind its back.
  await page.keyboard.press('Escape')
  await page.keyboard.press('Alt+K')
  await page.click('#skills-tabs [data-category=user]')
  // Chosen by its folder, because the copied skill has the same name as its source.
  await page.locator(`[data-delete="${folder('Juice copy')}"]`).click()
  await page.click('.question [data-answer=ok]')
  await until(() => existsSync(folder('Juice copy'))).toBe(false)
  // The first tile must be the user's own, without the workspace label and still on; the second
  // must carry that label.
  await until(() => tile('Juice').allInnerTexts()).toEqual([
    expect.stringMatching(/^Juice\n(?!\s*工作空间).*已启用/s),
    expect.stringMatching(/^Juice\s+工作空间\s.*启用/s),
  ])
})
