/*
 * Drives the settings of a running desktop window as a user would, with a scripted model behind
 * the chat. Each test starts its own app, changes something in a page and then looks for the
 * effect where it counts: in the page, in the next turn, on disk or through the zolvia bridge.
 * Three of the tests have a second writer, the bridge or a restarted window, because a page must
 * neither lose a stored value nor bring back a stale one. The helpers built on until return
 * something to assert on, so such an assertion has to be awaited.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { SESSION_TITLE, startDesktop } from '../../fixtures/desktop/desktop.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { listen } from '../../fixtures/network/listen.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, newChat, questions, rowOf, send, textOfRequest, viewedSession } from '../sessions/session-steps.ts'
import { openSettings, textOf } from './settings-steps.ts'

/**
 * One scripted model answer that calls the write tool. The content is of no account, because the
 * test asks whether the file exists and nothing else.
 */
const write = (filePath: string) => ({ toolCalls: [{ name: 'fs_write_file', args: { filePath, content: 'x' } }] })

/**
 * Reads the mode from the checked entry of the group. It returns what until gives, not the mode
 * itself, so callers must put a matcher behind it and await that.
 */
const chosenMode = (page: Page) =>
  until(() => page.getAttribute('#perm-sandbox-mode [aria-checked="true"]', 'data-mode'))

// The answers are used up in order, two for each turn: a tool call, then the text that follows its
// result. The list goes on across the restart, so the third turn gets the fifth answer. A turn
// added in between would shift all that come after it.
test('the sandbox mode and the permissions hold for the next turn, and after a restart', async () => {
  // Holds back the fourth turn's request for a capability until the automation form has been
  // opened and filled.
  const editing = Promise.withResolvers<void>()
  const asks = {
    toolCalls: [{ name: 'agent_capability', args: { action: 'request', kind: 'fsWrite', reason: 'to save it' } }],
  }
  const app = await startDesktop([
    write('asked.txt'),
    { text: 'was refused' },
    write('free.txt'),
    { text: 'was written' },
    asks,
    { text: 'have asked' },
    { ...asks, holdStart: editing.promise },
    { text: 'have asked again' },
  ])
  let { page } = app
  await openSettings(page, 'sandbox')
  await chosenMode(page).toBe('workspace-write')
  await page.click('[data-mode="read-only"]')
  await textOf(page, '#sandbox-hint').toBe('权限已保存 ✓')
  await page.keyboard.press('Escape')
  await send(page, 'write a file')
  // In read-only mode the write waits for this card; without an answer the turn would never get to
  // its second scripted text.
  await page.locator('.sandbox-approval-card').getByRole('button', { name: '拒绝' }).click()
  await answered(page, 'was refused')
  // The reply is scripted and would say "was refused" whatever the tool had done, so the disk has
  // to show that nothing was written.
  expect(existsSync(join(app.workspace, 'asked.txt'))).toBe(false)

  // The composer's button asks before it opens everything, and goes back to where it came from.
  await page.click('#btn-composer-path-perm')
  await page.click('[data-answer="cancel"]')
  // Cancelling must leave the stored mode alone, so it is asked of the bridge and not of the
  // button.
  expect(await page.evaluate('zolvia.getPermissions()')).toMatchObject({ sandboxMode: 'read-only' })
  await page.click('#btn-composer-path-perm')
  await page.click('[data-answer="ok"]')
  await page.waitForSelector('#btn-composer-path-perm.is-unrestricted')
  await send(page, 'write another')
  // No approval card is answered in this turn: with everything opened, the write has to go through
  // without one.
  await answered(page, 'was written')
  expect(existsSync(join(app.workspace, 'free.txt'))).toBe(true)
  await page.click('#btn-composer-path-perm')
  await page.waitForSelector('#btn-composer-path-perm[aria-pressed="false"]')

  // What another page or program has opened meanwhile shows when the user returns.
  for (const sandboxMode of ['danger-full-access', 'read-only']) {
    // The mode is set past the page's own controls, and a dispatched focus event plays the user's
    // return to the window. The two values switch the button on and then off, and the loop ends on
    // read-only, which the checks here and after the restart expect.
    await page.evaluate(`zolvia.setPermissions({ sandboxMode: '${sandboxMode}' })`)
    await page.evaluate(() => dispatchEvent(new Event('focus')))
    await page.waitForSelector(`#btn-composer-path-perm[aria-pressed="${sandboxMode === 'danger-full-access'}"]`)
  }
  await openSettings(page, 'sandbox')
  await chosenMode(page).toBe('read-only')

  await openSettings(page, 'perms')
  await page.waitForSelector('#theme-auto-launch-hint')
  const file = join(app.userData, 'host-permissions.json')
  // A directory in place of the permissions file makes the next save fail. It holds another
  // folder, so it is not empty and does not go away as easily as an empty one.
  rmSync(file)
  mkdirSync(join(file, 'in the way'), { recursive: true })
  await page.click('#perm-host-control')
  await textOf(page, '#perms-hint').toContain('保存失败：')
  // After the failed save the box must stand checked. The next click, with the path free again,
  // therefore turns host control off, and that is the state looked for after the restart.
  await page.waitForSelector('#perm-host-control:checked')
  rmSync(file, { recursive: true })
  await page.click('#perm-host-control')
  await textOf(page, '#perms-hint').toBe('权限已保存 ✓')
  await page.uncheck('#perm-workplace-monitor')
  await textOf(page, '#perms-hint').toBe('工位监控已关闭 ✓')

  // The restart brings a new window, so page has to be taken from app again. The semicolon in
  // front keeps the parenthesis from being read as a call on the line before.
  await app.restart()
  ;({ page } = app)
  await send(page, 'write a third')
  // The request leads the user to the switch and marks it, but leaves it off: asking grants
  // nothing. It must not have the focus either, since a Space typed for the chat would then toggle
  // it.
  await page.waitForSelector('.is-requested #perm-host-control:not(:checked):not(:focus)')
  await textOf(page, '.agent-toast:has-text("Agent 申请一项能力")').toContain('启用本机控制（to save it）')
  await page.waitForSelector('#perm-workplace-monitor:not(:checked)')
  await openSettings(page, 'sandbox')
  await chosenMode(page).toBe('read-only')

  // It takes no editor away from under the user's hands.
  await page.keyboard.press('Escape')
  await send(page, 'write a fourth')
  await page.keyboard.press('Alt+K')
  await page.click('.settings-nav-item[data-skills-tab=automation]')
  await page.click('#automation-add')
  await page.fill('#automation-prompt', 'half an hour of work')
  editing.resolve()
  // The toast and the closing answer are awaited first. Looking at the form any earlier could pass
  // before the request had arrived.
  await textOf(page, '.agent-toast:has-text("Agent 申请一项能力")').toContain('启用本机控制')
  await answered(page, 'have asked again')
  expect(await page.isVisible('#automation-prompt')).toBe(true)
})

test('shortcuts, theme, size and language hold at once, and after a restart', async () => {
  const app = await startDesktop()
  let { page } = app
  // The chat input has the focus before the shortcuts are tried, so that the last Alt+E has a
  // place to give it back to, although two dialogs were open in between.
  await page.focus('#chat-input')
  await page.keyboard.press('Alt+S')
  await textOf(page, '#settings-main-title').toBe('定义模型')
  await page.keyboard.press('Alt+E')
  await textOf(page, '#execute-main-title').toBe('锚点设置')
  expect(await page.isHidden('#settings-overlay')).toBe(true)
  await page.keyboard.press('Alt+E')
  await page.waitForSelector('#chat-input:focus')

  await openSettings(page, 'shortcuts')
  for (const [keys, hint] of [
    [['J', 'Alt+S'], '「Alt+S」已被「打开设置」占用，换一个'],
    [['Escape'], '已取消'],
    [['Control+Shift+J'], '已保存：Ctrl+Shift+J'],
  ] as const) {
    // J alone has no modifier and leaves the recording running, so the Alt+S after it is what gets
    // refused. Escape ends a recording without a change. The last row is stored, and is pressed
    // for real after the restart.
    await page.click('[data-shortcut-id="help.open"]')
    for (const key of keys) await page.keyboard.press(key)
    await textOf(page, '#shortcut-save-hint').toBe(hint)
  }

  await openSettings(page, 'theme')
  await page.click('#theme-dark')
  await page.uncheck('#trace-show-reasoning')
  await page.fill('#theme-color-temp', '0')
  await page.click('[data-language="en"]')
  await textOf(page, '#settings-main-title').toBe('Theme')

  // The size moves its own slider; the drag still ends where the pointer does.
  const { x, y, width, height } = (await page.locator('#theme-font-size').boundingBox())!
  // The box is measured once, before the drag, because the slider moves as the zoom changes. One
  // sixth of the width stands for 90 + 60 / 6 = 100.
  await page.mouse.move(x + width / 6, y + height / 2)
  await page.mouse.down()
  for (const share of [0.4, 0.6, 0.9, 0.5]) {
    await page.mouse.move(x + width * share, y + height / 2)
    // The slider runs from 90 to 150 in steps of 5. A share of 0.4 gives 114, which rounds to 115
    // and a zoom of 1.15; the last share, 0.5, gives 120, the 1.2 expected after the restart.
    const size = Math.round((90 + 60 * share) / 5) * 5
    await until(() => page.evaluate('document.documentElement.style.zoom')).toBe(String(size / 100))
  }
  await page.mouse.up()

  await app.restart()
  ;({ page } = app)
  await until(() => page.evaluate('document.documentElement.style.zoom')).toBe('1.2')
  const menuHeight = `parseFloat(getComputedStyle(document.querySelector('.menu')).maxHeight) / innerHeight`
  // The computed height is in CSS pixels, which the zoom then enlarges 1.2 times. Half of the
  // window's height here is thus 60% of it on the screen.
  expect(await page.evaluate(menuHeight)).toBeCloseTo(0.6 / 1.2)
  expect(await page.evaluate('({ ...document.documentElement.dataset })')).toEqual({
    colorTemp: 'cool',
    thinkingFlow: 'damped',
  })
  // The new combination replaces the old one, so Alt+H must do nothing now.
  await page.keyboard.press('Alt+H')
  expect(await page.isHidden('#help-overlay')).toBe(true)
  await page.keyboard.press('Control+Shift+J')
  await textOf(page, '#help-main-title').toBe('Guide')
  await textOf(page, '.help-guide:visible [data-shortcut-label="help.open"]').toBe('Ctrl+Shift+J')
  await page.keyboard.press('Escape')
  await openSettings(page, 'theme')
  await textOf(page, '#color-temp-value').toBe('Cool 100%')
  expect(await page.isChecked('#trace-show-reasoning')).toBe(false)

  // Every page is in the window's language, and can be scrolled to its end. What skills say of themselves has both.
  await page.addStyleTag({ content: '.grid-tile :is(h3, .grid-tile-text) { visibility: hidden }' })
  for (const trigger of ['#menu-app-trigger', '#menu-help-trigger']) {
    await page.keyboard.press('Escape')
    await page.click(trigger)
    const dialog = page.locator('.settings-overlay:visible')
    for (const item of await dialog.locator('.settings-nav-item:not([data-help-tab="logs"])').all()) {
      await item.click()
      // The language switch names Chinese in Chinese, so that one word is taken out before the
      // search. Texts of skills are hidden by the style above, and innerText leaves hidden text
      // out.
      expect((await dialog.innerText()).replace('中文', '')).not.toMatch(/\p{Script=Han}/u)
      // No overflow on the dialog itself means that long pages scroll inside it, and nothing is
      // cut off at its lower edge.
      expect(await dialog.evaluate((element) => element.scrollHeight - element.clientHeight)).toBe(0)
    }
  }
})

test('an archived session is found, restored, opened and deleted; the user’s rules go with a turn', async () => {
  const programs = tempDir()
  // Stands in for the system's opener by coming first on the PATH. It must be executable, and it
  // fails with a message that the page is expected to show.
  writeFileSync(join(programs, 'xdg-open'), '#!/bin/sh\necho "no editor for $1" >&2\nexit 3\n', { mode: 0o755 })
  const app = await startDesktop(() => ({ text: 'noted' }), {
    env: { PATH: `${programs}:${process.env.PATH}` },
    // The first section shares the word "eslint" with the first question, the second shares
    // nothing with either question. Which of them reaches the model tells the two inject modes
    // apart.
    prepare: ({ home }) =>
      writeFileSync(join(home, '.zolvar', 'zolvar.md'), '## eslint\nNo semicolons.\n## Tea\nGreen.'),
  })
  let { page } = app
  const archive = async (sessionId: string) => {
    await rowOf(page, sessionId).hover()
    await rowOf(page, sessionId).getByText('⊟').click()
    // Waits until the row is gone, so that a restart or a look at the archive does not overtake
    // the archiving.
    await rowOf(page, sessionId).waitFor({ state: 'detached' })
  }
  // Takes the rules out of the newest request to the model, in the order in which they were sent;
  // it gives null when there are none.
  const lastRules = () => textOfRequest(app.model.requests.at(-1)!).match(/No semicolons|Green\./g)

  await send(page, 'fix the eslint config')
  await answered(page, 'noted')
  expect(lastRules()).toEqual(['No semicolons'])
  const first = await viewedSession(page)
  await openSettings(page, 'agent-knowledge')
  const rulesFile = join(app.home, '.zolvar', 'zolvar.md')
  await textOf(page, '#zolvar-md-path').toBe(rulesFile)
  await page.click('#zolvar-md-open')
  await textOf(page, '#zolvar-md-settings-hint').toBe(`打开失败：no editor for ${rulesFile}`)
  await page.click('.zolvar-md-inject-tab[data-mode="always"]')
  await page.keyboard.press('Escape')
  await archive(first)

  await app.restart()
  ;({ page } = app)
  const second = await newChat(page)
  await send(page, 'hello')
  await answered(page, 'noted')
  // "hello" matches neither section, so both being there shows that the mode "always" was kept
  // over the restart.
  expect(lastRules()).toEqual(['No semicolons', 'Green.'])
  await rowOf(page, second).getByText(SESSION_TITLE).waitFor()
  await archive(second)

  const archived = (sessionId: string) => page.locator(`#archived-sessions-list [data-session-id="${sessionId}"]`)
  await openSettings(page, 'sessions')
  await textOf(page, '#archived-sessions-summary').toBe('已归档 2 条')
  await page.fill('#archived-sessions-filter', 'no such')
  await textOf(page, '#archived-sessions-summary').toBe('已归档 2 条 · 匹配 0 条')
  await page.fill('#archived-sessions-filter', '')
  await archived(second).getByText('删除').click()
  await page.keyboard.press('Escape') // closes the question only
  // This second click works because Escape closed the question and left the settings open behind
  // it.
  await archived(second).getByText('删除').click()
  await page.click('[data-answer="ok"]')
  await textOf(page, '#archived-sessions-summary').toBe('已归档 1 条')
  // Opening an archived session also takes it out of the archive: its row is in the list again
  // when it is archived a second time below.
  await archived(first).locator('.archived-session-title').click()
  await until(() => questions(page)).toEqual(['fix the eslint config'])

  await archive(first)
  await openSettings(page, 'sessions')
  await archived(first).getByText('恢复').click()
  await textOf(page, '#archived-sessions-summary').toBe('没有已归档的对话')
  await app.restart()
  // The restored row is awaited first. Before the list has loaded, a count of zero for the deleted
  // session would prove nothing.
  await rowOf(app.page, first).waitFor()
  expect(await rowOf(app.page, second).count()).toBe(0)
})

test('a form that was left open puts back nothing that was changed elsewhere meanwhile', async () => {
  const { page } = await startDesktop()
  // Calls the bridge from within the page. Without args the text becomes "undefined", which is a
  // valid call with no value.
  const call = (name: string, args?: object) => page.evaluate(`zolvia.${name}(${JSON.stringify(args)})`)
  await call('sharedMemorySave', { enabled: false, host: 'old.lan', password: 'x' })
  await openSettings(page, 'shared-memory')
  await until(() => page.inputValue('#shared-memory-host')).toBe('old.lan')
  await call('sharedMemorySave', { host: 'new.lan', password: 'y' })
  // This field is edited while the host beside it is already out of date. Coming back must bring
  // in the new host and still keep the typed user, as the saved status shows.
  await page.fill('#shared-memory-user', 'ann')
  await openSettings(page, 'theme')
  await openSettings(page, 'shared-memory')
  await until(() => page.inputValue('#shared-memory-host')).toBe('new.lan')
  await page.click('#shared-memory-save')
  await textOf(page, '#shared-memory-hint').toContain('已保存')
  expect(await call('sharedMemoryStatus')).toMatchObject({ host: 'new.lan', user: 'ann' })

  // Nor does a save take what is typed while its server keeps it waiting.
  const asked = Promise.withResolvers<Socket>()
  // The server accepts a connection and never answers, which keeps the save waiting. The promise
  // hands over the socket, and unref lets the process end without closing the server.
  const port = await listen(createServer(asked.resolve).unref())
  const fill = async (fields: object) => {
    for (const [name, text] of Object.entries(fields)) await page.fill(`#shared-memory-${name}`, text)
  }
  await page.check('#shared-memory-enabled')
  await fill({ host: ' 127.0.0.1', port: String(port), password: 'wrong' })
  await page.click('#shared-memory-save')
  // Once the connection is there, the save is surely under way, and what is typed next comes after
  // it.
  const connection = await asked.promise
  await fill({ user: 'bob', password: 'right' })
  connection.destroy()
  await textOf(page, '#shared-memory-hint').toContain('已保存，但')
  const shown = ['host', 'user', 'password'].map((name) => page.inputValue(`#shared-memory-${name}`))
  // The host has lost its leading space through the save, while the user and the password typed
  // meanwhile are still in the form.
  expect(await Promise.all(shown)).toEqual(['127.0.0.1', 'bob', 'right'])
  await page.keyboard.press('Escape')

  const server = { id: 'crm', name: 'CRM', transportKind: 'remote', remoteUrl: 'http://127.0.0.1:9/old' }
  await call('addMcpServer', server)
  await page.keyboard.press('Alt+K')
  await page.click('.settings-nav-item[data-skills-tab=mcp]')
  await page.click('.grid-tile[data-id=crm]')
  await until(() => page.inputValue('#mcp-config-url')).toBe(server.remoteUrl)
  // Changes the address behind the open dialog, which still shows the old one. Saving after an
  // edit of the header alone must not write that old address back.
  await call('updateMcpConfig', { id: 'crm', remoteUrl: 'http://127.0.0.1:9/new', token: 'of the new one' })
  await page.fill('#mcp-config-header', 'X-Key')
  await page.click('#mcp-config-save')
  await page.waitForSelector('#mcp-config-overlay', { state: 'hidden' })
  expect(await call('getMcpConfig', { id: 'crm' })).toMatchObject({
    remoteUrl: 'http://127.0.0.1:9/new',
    authHeaderName: 'X-Key',
  })
})
