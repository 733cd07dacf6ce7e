// The terminal pane with real shells.
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { killIfThere, startDesktop } from '../../fixtures/desktop/desktop.ts'
import { startSshServer, testSsh } from '../../fixtures/ssh/ssh-server.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, newChat, reload, rowOf, send, view, viewedSession } from '../sessions/session-steps.ts'
import { showPane, workIn } from './pane-steps.ts'

const output = async (page: Page) => (await page.textContent('#terminal-output')) ?? ''
const shows = (page: Page, text: string) => until(() => output(page)).toContain(text)
const metaIs = (page: Page, text: string) => until(() => page.textContent('#terminal-meta')).toBe(text)

/**
 * The click gives the terminal focus, without which the keys would go elsewhere.
 */
async function run(page: Page, command: string) {
  await page.click('#terminal-pane')
  await page.keyboard.type(command)
  await page.keyboard.press('Enter')
}

test('a shell for each session: typing, Chinese input, switching, ending, quitting', async () => {
  const app = await startDesktop(() => ({ text: 'hello' }))
  const { page } = app
  await workIn(page, app.project)
  await send(page, 'first')
  await answered(page, 'hello')
  const first = await viewedSession(page)
  await showPane(page, 'terminal')
  await metaIs(page, '本机 · 已连接')
  await shows(page, `# ${app.project}\n`)
  // The prompt ends in a space, and the no-break space after it is the cursor's place at the end
  // of the line.
  await until(() => output(page)).toMatch(/[$#%] \u00a0$/)

  await page.click('#terminal-pane')
  await page.keyboard.press('Backspace') // there is only the prompt, and it stays
  await page.keyboard.type('echo "<x')
  await page.keyboard.press('Backspace')
  // A composition needs the browser's own protocol, as plain key presses cannot produce one. The
  // provisional `nihao` must never reach the shell; only the inserted text does.
  const inputMethod = await page.context().newCDPSession(page)
  await inputMethod.send('Input.imeSetComposition', { text: 'nihao', selectionStart: 5, selectionEnd: 5 })
  await inputMethod.send('Input.insertText', { text: '你好' })
  await inputMethod.send('Input.insertText', { text: '！' })
  await run(page, '>"')
  await until(() => output(page)).toMatch(/[$#%] echo "<你好！>"\n<你好！>\n[^\n]*[$#%] \u00a0$/)
  // Three parts mean two occurrences: the echoed command and its result. A third would show that
  // the input was sent twice.
  expect((await output(page)).split('你好')).toHaveLength(3)

  // The shell waits for a file, so its output comes while another session is in view. The
  // arithmetic makes it print `mean2while`, which the echoed command does not contain, so finding
  // that text proves that the command ran. The split quotes in later commands serve the same end.
  await run(page, 'until [ -e go ]; do sleep 0.1; done; echo mean$((1+1))while; sleep 600 &')
  await newChat(page)
  await page.click('#composer-workspace-trigger')
  await page.getByRole('menuitem', { name: '默认' }).click()
  await showPane(page, 'terminal')
  await run(page, 'echo sec""ond')
  await shows(page, 'second')
  expect(await output(page)).not.toContain('你好')
  // The first session's shell is hidden now, and the sleeping process shows that it runs on
  // regardless.
  writeFileSync(join(app.project, 'go'), '')
  await until(() => app.processes().some(({ command }) => command.startsWith('sleep 600'))).toBe(true)

  await run(page, 'exit 3')
  await shows(page, '[进程已退出 code=3]')
  await metaIs(page, '已断开')
  // Typing after an exit starts a new shell below the old output, whereas the restart button
  // clears the screen.
  await run(page, 'echo ag""ain')
  await shows(page, 'again')
  await page.click('#terminal-restart')
  await until(() => output(page)).not.toContain('again')
  await metaIs(page, '本机 · 已连接')
  expect(await output(page)).not.toContain('进程已退出')

  // On return the screen has both the earlier text and what was printed while it was hidden.
  await view(page, first)
  await showPane(page, 'terminal')
  await shows(page, 'mean2while')
  expect(await output(page)).toContain('\n<你好！>\n')

  // Floods the terminal with 2 MB of words and then 20,000 lines. The newest lines must survive,
  // the total must stay bounded, and the view must keep to the end.
  await run(page, 'yes word | head -c 2M | xargs; seq 20000')
  await shows(page, '\n20000\n')
  expect((await output(page)).split('\n').length).toBeLessThan(4200)
  // Distance from the bottom in pixels; a value below 2 allows for rounding.
  const fromEnd = () => page.$eval('#terminal-output', (box) => box.scrollHeight - box.scrollTop - box.clientHeight)
  await until(fromEnd).toBeLessThan(2)

  // Pastes two commands with different line endings. `[?? go]` is git's status for the untracked
  // file made above, so it appears only if the first line ran before the second.
  await page.evaluate(() => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', 'git init -q\r\necho "[$(git status -s)]"; sleep 1; echo la""ter\n')
    document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  })
  await shows(page, '[?? go]')
  // The selection is made during the one-second sleep, so that `later` arrives afterwards. Its
  // three characters must stay selected while new output is added.
  await page.evaluate(() => {
    const block = document.querySelector('#terminal-lines > :nth-last-child(2)')!
    getSelection()!.setBaseAndExtent(block.firstChild!, 0, block.firstChild!, 3)
  })
  await shows(page, 'later')
  expect(await page.evaluate(() => String(getSelection()))).toHaveLength(3)

  // Quitting must also end the shells and the background sleep, and the log file keeps the output.
  await app.program.quit()
  expect(app.processes().filter(({ command }) => /bash|sleep/.test(command))).toEqual([])
  expect(readFileSync(join(app.project, '.zolvar/terminals/integrated.log'), 'utf8')).toContain('<你好！>')
})

test('the end of a shell is told on return, and that of a session ends also what it has started', async () => {
  const app = await startDesktop(() => ({ text: 'hello' }))
  const { page } = app
  await send(page, 'first')
  await answered(page, 'hello')
  const session = await viewedSession(page)
  await showPane(page, 'terminal')
  // The file is looked for in the home folder, and the shell ends by itself while another session
  // is shown.
  await run(page, 'until [ -e ~/go ]; do sleep 0.1; done; echo bu""ilt; exit 4')
  await newChat(page)
  writeFileSync(join(app.home, 'go'), '')
  // Waiting until no bash is left ensures that the exit happened before the session is viewed
  // again.
  await until(() => app.processes().filter(({ command }) => command.includes('bash'))).toEqual([])
  await view(page, session)
  await showPane(page, 'terminal')
  await until(() => output(page)).toMatch(/until .*\nbuilt\n.*\[进程已退出 code=4\]/s)

  // What is typed on after a shell was lost is only the rest of a command.
  await page.evaluate(() => {
    const now = Date.now()
    Date.now = () => now // no pause in the typing, however slow the machine
  })
  // This starts a new shell and leaves `echo ` as an unfinished line, which is lost when the loop
  // below kills the shell.
  await page.click('#terminal-pane')
  await page.keyboard.type('echo ')
  await metaIs(page, '本机 · 已连接')
  await until(async () => {
    // A key that comes late begins another one.
    for (const { pid, command } of app.processes()) if (command.includes('bash')) killIfThere(pid)
    return page.textContent('#terminal-meta')
  }).toBe('已断开')
  // With the clock stopped this counts as the rest of the lost line. Run alone, it would delete
  // the file, so it is held back; `ls` then runs normally and still finds `go`.
  await run(page, 'rm ~/go')
  await shows(page, '整行没有执行')
  await run(page, 'ls ~')
  await until(() => output(page)).toMatch(/^go$/m)

  await run(page, 'sleep 600')
  const isSleeping = () => app.processes().some(({ command }) => command.startsWith('sleep 600'))
  await until(isSleeping).toBe(true)
  // Deleting the session must also end the program that its shell started, not just the shell.
  const row = rowOf(page, await viewedSession(page))
  await row.hover()
  await row.getByText('×').click()
  await page.click('[data-answer="ok"]')
  await until(isSleeping).toBe(false)
})

test('a new page shows what the terminal has shown, and a running program outlasts the move to another folder', async () => {
  const app = await startDesktop()
  const { page } = app
  await workIn(page, app.project)
  await showPane(page, 'terminal')
  await run(page, 'echo bu""ilt')
  await shows(page, '\nbuilt\n')
  // Left unfinished on purpose. After the reload, Backspace and `0` turn it into `sleep 600`,
  // which works only if the same shell still holds the line.
  await page.keyboard.type('sleep 60x')
  await shows(page, 'sleep 60x')
  await reload(page)
  await showPane(page, 'terminal')
  await until(() => output(page)).toMatch(/[$#%] echo bu""ilt\nbuilt\n[^\n]*[$#%] sleep 60x\u00a0$/)
  await page.click('#terminal-pane')
  await page.keyboard.press('Backspace')
  await run(page, '0')
  const isSleeping = () => app.processes().some(({ command }) => command.startsWith('sleep 600'))
  await until(isSleeping).toBe(true)

  await page.click('#composer-workspace-trigger')
  await page.getByRole('menuitem', { name: '默认' }).click()
  // The terminal stays in its old folder and says so, because moving it would end the running
  // program. Restarting is what moves it and ends the program.
  await shows(page, `终端留在 ${app.project}`)
  expect(isSleeping()).toBe(true)
  await page.click('#terminal-restart')
  await shows(page, `# ${app.home}\n`)
  await until(isSleeping).toBe(false)
})

test('a shell that does not exist is named', async () => {
  const { page } = await startDesktop([], { env: { SHELL: '/no/shell' } })
  await showPane(page, 'terminal')
  await metaIs(page, '启动失败')
  await shows(page, '启动失败: Shell 不存在: /no/shell')
})

testSsh('a shell on an SSH host edits its own line, and ends with the connection', async ({ skip }) => {
  const server = await startSshServer()
  onTestFinished(() => server[Symbol.asyncDispose]())
  const { page, project } = await startDesktop()
  const { hostname: host, port, username, privateKeyPath } = server.login
  // The project path is used on the host as well, so the shell there must report it as its working
  // directory.
  await workIn(page, `ssh://${username}@${host}:${port}${project}`)
  await showPane(page, 'terminal')
  await shows(page, 'SSH 未连接，无法启动远程终端')

  await page.evaluate(
    async (login) => {
      // The first call does not accept a new host key; the second repeats the login and does.
      await zolvia.sshConnect?.(login)
      await zolvia.sshConnect?.({ ...login, acceptNewHostKey: true })
    },
    { host, port, username, privateKeyPath, authType: 'key' as const, remember: true },
  )
  await page.click('#terminal-restart')
  // Either the remote shell greets or the host reports that it has no pseudo-terminal. The test is
  // skipped only for the latter, and not for root.
  await until(() => output(page)).toMatch(/# 远程|pseudo-terminal/)
  if (process.getuid?.() !== 0 && (await output(page)).includes('pseudo-terminal'))
    skip('the sshd of this user has no pseudo-terminals')
  await metaIs(page, `SSH · ${username}@${host}`)
  await run(page, 'echo "<$PWD>"')
  await shows(page, `<${project}>`)
  // Recalling the command is left to the remote shell's own history. The echoed line has `$PWD`
  // unexpanded, so three parts mean exactly two results.
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Enter')
  await until(async () => (await output(page)).split(`<${project}>`).length).toBe(3)
  server.dropConnections()
  await metaIs(page, '已断开')
  await run(page, 'echo "ba""ck"') // the shell for it waits for the host
  await shows(page, '\nback\n')
  // The old output stays, followed by an exit line with `?` for the unknown code and then the new
  // shell's heading.
  expect(await output(page), 'the last words of the lost shell').toMatch(/<\/.*\[进程已退出 code=\?\]\n+# 远程 /s)
  await page.evaluate(() => zolvia.sshDisconnect?.({ force: true }))
  await metaIs(page, '已断开')
})
