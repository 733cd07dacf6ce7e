// The life of the desktop program: how it starts, what it does without its core, and how it ends.
import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'
import { APP_ROOT } from '../../src/foundation/base/app-root.ts'
import { findCore } from '../../src/foundation/core-client/core-bridge-path.ts'
import { startModelService } from '../fixtures/agent/model-service.ts'
import { type Desktop, shownTexts, startDesktop, titleAside } from '../fixtures/desktop/desktop.ts'
import { createDesktopUser, pageReady, spawnDesktop } from '../fixtures/desktop/desktop-program.ts'
import { skipWithoutBrowser } from '../fixtures/desktop/needs-browser.ts'
import { tempDir } from '../fixtures/files/temp-dir.ts'
import { isRunning, pidIn } from '../fixtures/processes.ts'
import { until } from '../fixtures/waiting.ts'
import { answered, questions, send, textOfRequest, viewedSession } from '../renderer/sessions/session-steps.ts'

const rpc = (app: Desktop, method: string, params: object = {}) =>
  app.page.evaluate((request) => zolvia.gatewayRpc(request), { method, params })

// Ctrl-C in a terminal signals the whole process group, a plain SIGTERM just the main process;
// both must end in the same way.
test.for([
  { name: 'SIGTERM', signal: 'SIGTERM', toGroup: false },
  { name: 'Ctrl-C', signal: 'SIGINT', toGroup: true },
])(
  '$name in the middle of a turn and a plan ends everything, and saves the statistics',
  async ({ signal, toGroup }) => {
    const command = 'echo $$ > pid; sleep 1000'
    // A function in place of a list gives each request the same command, so the turn and the plan
    // both get one. Each writes its pid to its own working folder: the workspace for the turn, the
    // project for the plan.
    const app = await startDesktop(() => ({ toolCalls: [{ name: 'host_exec', args: { command } }] }))
    const plan = { name: 'p', prompt: 'p', rrule: 'FREQ=YEARLY', workspace: app.project }
    // `void` lets the evaluation return once the run has been asked for; the run itself lasts as
    // long as the command.
    await app.page.evaluate(
      `zolvia.plansSave(${JSON.stringify(plan)}).then(({ plan: { id } }) => void zolvia.plansRunNow(id))`,
    )
    await pidIn(join(app.project, 'pid'))
    await app.page.fill('#chat-input', 'wait')
    await app.page.keyboard.press('Enter')
    // Both commands must be running before the signal, or it would end less than the test is
    // about.
    await pidIn(join(app.workspace, 'pid'))

    // A negative pid addresses the process group.
    process.kill(toGroup ? -app.program.pid : app.program.pid, signal)
    expect(await app.program.ended).toBe(0)
    await until(app.processes).toEqual([])
    expect(existsSync(join(app.userData, 'gateway.sock'))).toBe(false)
    expect(JSON.parse(readFileSync(join(app.userData, 'activity-stats.json'), 'utf8'))).toMatchObject({
      tokensToday: 220,
    })
    // The `$` makes this the last line, so nothing may be logged after the farewell.
    expect(app.mainLog()).toMatch(/应用已退出\n$/)
    expect(app.mainLog()).not.toContain('[error]')
  },
)

test('without a tray the close button quits: at once, or after a question when work would be lost', async () => {
  // The first command outlasts its `waitMs` of 1000, so the turn can finish with the second reply
  // while the command runs on. The third reply stays unfinished.
  const app = await startDesktop([
    { toolCalls: [{ name: 'host_exec', args: { command: 'sleep 1000', waitMs: 1000 } }] },
    { text: 'It goes on without me.' },
    { text: 'begun', holdEnd: new Promise(() => {}) },
  ])
  const closeWindow = () => app.page.evaluate(`document.getElementById('win-close').click()`)
  await app.page.hover('#win-close')
  await app.page.waitForSelector('#win-close[title="关闭并退出"]')
  await closeWindow().catch(() => {}) // the page may go before it answers
  expect(await app.program.ended).toBe(0)

  await app.restart()
  await send(app.page, 'train the model')
  await answered(app.page, 'It goes on without me.')
  // The turn is over by now, so the running command alone brings up the question. Enter takes the
  // answer that keeps the window open.
  await closeWindow()
  await until(() => shownTexts(app)).toContain('有任务或程序正在运行')
  await app.page.keyboard.press('Enter')
  await until(() => shownTexts(app)).not.toContain('有任务或程序正在运行')

  // Adds a program in the terminal, known to run once its pid file is there; the unfinished turn
  // comes after it.
  await app.page.evaluate(async () => {
    const { sessionId } = (await zolvia.terminalStart?.())!
    await zolvia.terminalWrite?.({ sessionId, data: `sh -c 'echo $$ > ~/server.pid; exec sleep 1000'\n` })
  })
  await pidIn(join(app.home, 'server.pid'))
  await send(app.page, 'work')
  await app.page.locator('.msg.assistant', { hasText: 'begun' }).waitFor()
  await closeWindow()
  await until(() => shownTexts(app)).toContain('有任务或程序正在运行')
  await app.page.keyboard.press('Enter')
  await until(() => shownTexts(app)).not.toContain('有任务或程序正在运行')

  await app.page.evaluate(`zolvarI18n.setLanguage('en'), zolvia.windowSetUnsavedEdits(true)`)
  await closeWindow()
  await until(() => shownTexts(app)).toMatch(/A task or a program is running.*unsaved changes/s)
  // Tab goes from the answer that stays to the one that quits, and the page may vanish before the
  // key press is confirmed.
  await app.page.keyboard.press('Tab')
  await app.page.keyboard.press('Enter').catch(() => {})
  expect(await app.program.ended).toBe(0)
})

test('a key that the window has saved serves a turn from the command line, and the window goes on from there', async () => {
  const app = await startDesktop([{ text: 'in the window' }, { text: 'from the terminal' }, { text: 'both known' }])
  await send(app.page, 'first')
  await answered(app.page, 'in the window')
  const sessionId = await viewedSession(app.page)
  await app.page.evaluate(async () => {
    const settings = await zolvia.getModelSettingsFromMain()
    const customModels = settings.customModels?.map((model) => ({ ...model, apiKey: 'sk-window' }))
    await zolvia.syncModelSettings({ ...settings, apiKey: 'sk-window', customModels })
  })
  expect(readFileSync(join(app.userData, 'model-settings.json'), 'utf8')).not.toContain('sk-window')

  // A fresh environment instead of a copy of this one, so that the key has to come from the saved
  // settings and not from a variable.
  const env = { PATH: process.env.PATH, HOME: app.home, ZOLVAR_USER_DATA: app.userData }
  const command = [join(APP_ROOT, 'src/headless/main.ts'), 'run', '--session', sessionId, 'second']
  expect((await promisify(execFile)(process.execPath, command, { env })).stdout).toContain('from the terminal')
  // Index 1 is the request from the command line: the requests stand in order of arrival, one for
  // each turn.
  expect(app.model.requests[1]?.headers.authorization).toBe('Bearer sk-window')

  await send(app.page, 'third')
  await answered(app.page, 'both known')
  expect(await questions(app.page)).toMatchObject(
    ['first', 'second', 'third'].map((text) => expect.stringContaining(text)),
  )
  expect(textOfRequest(app.model.requests[2]!)).toContain('from the terminal')
})

test('what is typed while the core does not come up is kept until it has been started again', async () => {
  skipWithoutBrowser()
  const user = createDesktopUser(tempDir())
  const model = await startModelService([{ text: 'at last' }], { aside: titleAside })
  onTestFinished(model.close)
  user.configureModel(model.baseUrl)
  const slowCore = join(user.home, 'slow-core')
  // At its first start the script notes its pid and hangs; once the file exists, it hands over to
  // the real core. `exec` keeps the pid, so the noted one is that of the sleeping process.
  const script = `#!/bin/sh
    if [ -e "$HOME/core.pid" ]; then exec '${findCore()}' "$@"; fi
    echo $$ > "$HOME/core.pid"
    exec sleep 100
  `
  writeFileSync(slowCore, script, { mode: 0o755 })
  const start = () => spawnDesktop(user, { env: { ZOLVAR_CORE_BIN: slowCore } })
  // Reassigned below, so the cleanup quits whichever program was started last.
  let program = start()
  onTestFinished(async () => void (await program.quit()))

  await (await program.connect()).locator('#chat-input').waitFor()
  const corePid = await pidIn(join(user.home, 'core.pid'))
  expect(isRunning(corePid)).toBe(true)
  expect(await program.quit()).toBe(0)
  expect(isRunning(corePid)).toBe(false)

  // Without the file the next start hangs again, as the first did.
  rmSync(join(user.home, 'core.pid'))
  program = start()
  const page = await program.connect()
  await page.fill('#chat-input', 'are you there?')
  await page.click('#composer-send-btn')
  // Killing the hanging core makes the start fail, and the file stays, so the next attempt gets
  // the real core.
  process.kill(await pidIn(join(user.home, 'core.pid')))
  await until(() => shownTexts({ page })).toContain('zolvar-core 启动失败')
  // Waited for from before the keys are pressed, so a quick reload cannot slip by.
  const isLoadedAnew = page.waitForEvent('load')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await isLoadedAnew
  await pageReady(page)
  // The text is back in the field but not sent, which is why the button is pressed once more.
  expect(await page.inputValue('#chat-input')).toBe('are you there?')
  await page.click('#composer-send-btn')
  await answered(page, 'at last')
})

test('a core that dies is named, the rest keeps working, and it can be started again', async () => {
  const app = await startDesktop([{ text: 'back again' }])
  const sessionId = (await app.page.evaluate(() => zolvia.getWorkspace()))?.activeSessionId
  const readSession = () => rpc(app, 'memory.session_get', { sessionId })

  // The core is found by its `serve-stdio` argument. SIGKILL leaves it no chance to tidy up, as in
  // a crash.
  process.kill(app.processes().find(({ command }) => command.includes('serve-stdio'))!.pid, 'SIGKILL')
  await until(() => shownTexts(app)).toContain('zolvar-core 已退出')
  // Reading a session needs the core, writing a file does not.
  expect(await readSession()).toMatchObject({ ok: false })
  expect(await rpc(app, 'fs.write_file', { filePath: 'a.txt', data: 'x' })).toMatchObject({ ok: true })

  await app.page.reload() // as after a crash of the page, which takes the question with it
  await until(() => shownTexts(app)).toContain('zolvar-core 已退出')
  await app.page.keyboard.press('Tab')
  await app.page.keyboard.press('Enter')
  await until(readSession).toMatchObject({ data: { id: sessionId } })
  await send(app.page, 'go on')
  await answered(app.page, 'back again')
})

test.for([
  ['is switched off', { ZOLVAR_CORE: '0' }, '未找到 zolvar-core'],
  ['ends as it starts', { ZOLVAR_CORE_BIN: '/bin/false' }, 'zolvar-core 启动失败'],
] as const)('a core that %s is named, and the rest works', async ([, env, named]) => {
  const app = await startDesktop([], { env })
  await until(() => shownTexts(app)).toContain(named)
  expect(await app.page.evaluate(() => zolvia.getGatewayInfo())).toMatchObject({ rustCore: { enabled: false } })
  expect(await rpc(app, 'host.exec', { command: 'echo works' })).toMatchObject({ data: { stdout: 'works' } })
})

test('a start removes old log lines; a second start leaves the first running', async () => {
  const app = await startDesktop([], {
    // Puts the old line in place before the program starts, so that the clean-up at the start
    // finds it.
    prepare({ userData }) {
      mkdirSync(join(userData, 'logs'))
      writeFileSync(join(userData, 'logs', 'main.log'), '[2001-01-01 00:00:00.000] [info] long ago\n')
    },
  })
  await until(app.mainLog).toContain('日志清理: 删除 1 行旧记录, 归档 0 个')
  expect(app.mainLog()).not.toContain('long ago')

  // The second start shares the data folder of the first. It ends with 0 by itself, and the first
  // notes the attempt in its own log and goes on answering.
  expect(await spawnDesktop(app, { args: ['--again'] }).ended).toBe(0)
  await until(app.mainLog).toContain('second-instance')
  expect(await rpc(app, 'memory.sessions_list')).toMatchObject({ ok: true })
})
