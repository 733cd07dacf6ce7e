/*
 * Runs the knowledge upkeep in the real window against a scripted model. The first test follows
 * one project's map file from its first filling through accepted, outdated and rejected diffs, and
 * reads the last turn's request to see what the model was told. The second saves memories to a
 * Postgres database and lets a separate headless run recall them. Both delete the user's switch
 * files before the start, and both rely on scriptOf to keep the upkeep's requests apart from those
 * of the conversation.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { generateKeyFile } from '../../../src/foundation/home/secret-storage.ts'
import type { ReceivedRequest, ScriptedAnswer } from '../../fixtures/agent/model-service.ts'
import { type Desktop, startDesktop } from '../../fixtures/desktop/desktop.ts'
import type { DesktopUser } from '../../fixtures/desktop/desktop-program.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { postgresAvailable, startPostgres } from '../../fixtures/servers/postgres.ts'
import { until } from '../../fixtures/waiting.ts'
import { startInFolder } from '../panes/files/files-steps.ts'
import { answered, questions, send, textOfRequest } from '../sessions/session-steps.ts'
import { openSettings, runHeadless } from '../settings/settings-steps.ts'

/** The upkeep begins a quarter of a minute after a turn. */

const json = (answer: object) => ({ text: JSON.stringify(answer) })
const systemTextOf = ({ body }: ReceivedRequest) => String(body.messages[0]?.content)

/**
 * Handed over as `prepare`, so the switch files are deleted before the window starts.
 */
function switchUpkeepOn({ knowledgeSwitches }: DesktopUser) {
  for (const file of knowledgeSwitches) rmSync(file)
}

/** The upkeep's requests are answered aside from the turns' own. */
const scriptOf =
  (upkeep: { coldStart?: object; afterTask: object }, turns: ScriptedAnswer[]) => (request: ReceivedRequest) => {
    // Requests are told apart by their system text. An upkeep request that took the next entry of
    // `turns` would leave the conversation with the wrong answer. That list is used up from the
    // front, and then each further request gets "Fine."
    if (systemTextOf(request).startsWith('初始化')) return json(upkeep.coldStart ?? {})
    if (systemTextOf(request).includes('知识归纳器')) return json(upkeep.afterTask)
    return turns.shift() ?? { text: 'Fine.' }
  }

/**
 * Only streamed requests count here, so an upkeep request that is not streamed can come last
 * without being mistaken for the turn.
 */
const lastTurnOf = ({ model }: Desktop) => textOfRequest(model.requests.findLast(({ body }) => body.stream)!)

test('a new map is filled, a turn is learned from, the user accepts the diff, and the next turn knows it all', async () => {
  const coldStart = { updates: [{ section: 'overview', action: 'replace', content: '## 项目概览\nA shop for lamps' }] }
  const afterTask = {
    memories: [{ content: 'Prices are kept in cents', scope: 'project' }],
    agents_updates: [{ section: 'commands', content: 'npm run lamps' }],
  }
  const proposal = { name: 'agents_md_propose', args: { section: 'gotchas', content: 'Never lick the bulb' } }
  // The first two entries serve "Look around", a tool call and its closing text. The third is the
  // proposal made in "And now?", whose closing "Fine." comes from the fallback.
  const app = await startDesktop(
    scriptOf({ coldStart, afterTask }, [
      { toolCalls: [{ name: 'fs_list_dir', args: { dirPath: '.' } }] },
      { text: 'Looked.' },
      { toolCalls: [proposal] },
    ]),
    { prepare: switchUpkeepOn },
  )
  const { page, project } = app
  const mapFile = join(project, '.zolvar/AGENTS.md')
  const dialog = page.locator('#agents-md-preview')
  const added = () => dialog.locator('.diff-add').allInnerTexts()
  // Written before the project is opened, because the first upkeep request must already quote it.
  writeFileSync(join(project, 'README.md'), '# Lamps')
  await startInFolder(page, project)

  await until(added).toContain('- A shop for lamps')
  expect(textOfRequest(app.model.requests[0]!)).toContain('【README.md】\\n# Lamps\\n\\n【根目录】\\nREADME.md')
  await page.keyboard.press('Enter') // the user was typing
  await page.click('#agents-md-accept')
  await dialog.waitFor({ state: 'hidden' })

  await send(page, 'Look around')
  await answered(page, 'Looked.')
  await openSettings(page, 'agent-knowledge')
  await page.click('#agents-md-review')
  await until(added).toContain('- npm run lamps')
  // The file changes while its diff is open. The first accept is therefore refused with a notice,
  // and the second goes through; the user's own line must survive it, as the last request shows.
  writeFileSync(mapFile, `My own first line\n${readFileSync(mapFile, 'utf8')}`)
  await page.click('#agents-md-accept')
  await dialog.getByText('文件刚被改动过').waitFor()
  await page.click('#agents-md-accept')
  await dialog.waitFor({ state: 'hidden' })
  expect(await page.isHidden('#agents-md-review')).toBe(true)
  // With the upkeep off, the model's own proposal in the next turn must still bring up the dialog.
  await page.click('#knowledge-mode-tabs [data-mode=off]')
  await page.getByText('已关闭 · 尚未运行').waitFor()
  await page.keyboard.press('Escape')

  await send(page, 'And now?')
  // At 150 ms a key the 15 characters take over two seconds. A dialog that opened in between would
  // take the focus and swallow the rest of the sentence.
  await page.keyboard.type('And afterwards?', { delay: 150 })
  expect(await page.inputValue('#chat-input'), 'it waits for a pause').toBe('And afterwards?')
  await until(added).toContain('- Never lick the bulb')
  await page.click('#agents-md-reject')
  await answered(page, 'Fine.')
  // These come from four sources: the user's edit, the first filling, the upkeep after a turn, and
  // the project memory.
  for (const known of [
    'My own first line',
    '## 项目概览\\n- A shop for lamps',
    '- npm run lamps',
    '- Prices are kept in cents',
  ])
    expect(lastTurnOf(app)).toContain(known)
  expect(readFileSync(mapFile, 'utf8')).not.toContain('lick')

  // Takes back the newest turn, then the one before. Waiting for the shorter list matters, since
  // the next round again clicks the last button. With "Look around" goes the memory learned from
  // it.
  for (const left of [['project q1', 'Look around'], ['project q1']]) {
    await page.locator('.msg-turn').last().hover()
    await page.locator('[data-action=withdraw]').last().click()
    await until(() => questions(page)).toEqual(left)
  }
  expect(readFileSync(join(project, '.zolvar/memory.md'), 'utf8')).not.toContain('cents')
})

test.skipIf(!postgresAvailable)('what the window has learned, another program recalls from the database', async () => {
  // `await using` shuts the database down when the test ends, also when it fails.
  await using postgres = await startPostgres()
  const afterTask = {
    memories: [
      { content: 'The staging server is called otter' },
      { content: 'The staging key is tulip', kind: 'secret' },
    ],
  }
  // Both programs get this key file through `env`, as the second one works with copies of the
  // first one's settings.
  const env = { ZOLVAR_SECRET_KEY_FILE: generateKeyFile(join(tempDir(), 'key')) }
  const turns = [{ toolCalls: [{ name: 'fs_list_dir', args: { dirPath: '.' } }] }]
  const app = await startDesktop(scriptOf({ afterTask }, turns), { prepare: switchUpkeepOn, env })
  const { page } = app
  const hint = () => page.innerText('#shared-memory-hint')

  await openSettings(page, 'shared-memory')
  await page.getByText('缺少口令').waitFor()
  // The spread comes first, so "wrong" replaces the real password while the other login fields
  // stay right.
  for (const [name, value] of Object.entries({ ...postgres.login, password: 'wrong' }))
    await page.fill(`#shared-memory-${name}`, String(value))
  await page.click('#shared-memory-test')
  await until(hint).toContain('password authentication failed')
  await page.fill('#shared-memory-password', postgres.login.password)
  await page.keyboard.press('Enter')
  await until(hint).toBe('已保存并连上')
  expect(await page.inputValue('#shared-memory-password')).toBe('')
  await page.keyboard.press('Escape')

  await send(page, 'Look around')
  // Waits until a consolidation is on record; the one asked for by hand afterwards is then
  // expected to be skipped.
  await expect.poll(() => postgres.sql('SELECT scanned FROM memory_consolidations')).toEqual([{ scanned: 1 }])
  await openSettings(page, 'shared-memory')
  await page.click('#shared-memory-consolidate')
  await until(hint).toContain('本次跳过')

  // A fresh data folder with just the two settings files. The regular expression below also asks
  // for the shared memory heading, so an answer from elsewhere would not pass.
  const other = { ...app, userData: tempDir() }
  for (const name of ['model-settings.json', 'shared-memory.json'])
    writeFileSync(join(other.userData, name), readFileSync(join(app.userData, name)))
  await runHeadless(other, 'What is the staging server called?', env)
  // `other` shares the model service with `app`, so the headless request is found among the same
  // requests. The memory marked as secret must not be in it.
  expect(lastTurnOf(app)).toMatch(/【共享记忆.*- \d{4}\S+ \S+ The staging server is called otter/)
  expect(lastTurnOf(app)).not.toContain('tulip')
  expect(app.mainLog()).not.toContain(postgres.login.password)
})
