// Both Debian packages, unpacked side by side into a scratch root and run there without Node.js on the path.
import { execFile } from 'node:child_process'
import * as fs from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { APP_VERSION } from '../../src/foundation/base/app-version.ts'
import { startModelService } from '../fixtures/agent/model-service.ts'
import { startDesktop } from '../fixtures/desktop/desktop.ts'
import { createDesktopUser } from '../fixtures/desktop/desktop-program.ts'
import { startXvfb } from '../fixtures/desktop/xvfb.ts'
import { tempDir } from '../fixtures/files/temp-dir.ts'
import { writeFiles } from '../fixtures/files/write-files.ts'
import { programsWithoutNode, startRemoteHost } from '../fixtures/ssh/remote-host.ts'
import { until } from '../fixtures/waiting.ts'
import { answered, send, textOfRequest } from '../renderer/sessions/session-steps.ts'
import { createDocumentWishes } from '../renderer/turn/document-wishes.ts'
import { assertLateLoads, assertNothingForeign, buildPackages } from './packaging.ts'

const run = promisify(execFile)
const CART = 'class Cart {\n  int addPrices() { return 1 + 2; }\n}\n'

// These go with the temporary folder of the whole run.
const folder = fs.mkdtempSync(join(tmpdir(), 'packages-'))
const PATH = programsWithoutNode()
/**
 * The space and the non-ASCII character make any launcher fail that does not quote its own path.
 */
const root = join(folder, '根 root')
const dpkgRecords = join(root, 'var/lib/dpkg')

const textIn = (file: string) => fs.readFileSync(join(root, file), 'utf8')
/**
 * For `Depends` the format becomes `${Depends}`, which dpkg-query fills in itself; the first `$`
 * is escaped to keep JavaScript from doing it.
 */
const fieldOf = async (name: string, field: string) =>
  (await run('dpkg-query', [`--admindir=${dpkgRecords}`, `--showformat=\${${field}}`, '--show', name])).stdout

beforeAll(async () => {
  // One build writes both packages into `folder`. Only the desktop's is announced by the feed and
  // returned, so the other is found by its file name.
  const packages = [await buildPackages('linux', folder), join(folder, `zolvar-headless_${APP_VERSION}_amd64.deb`)]
  // The root is empty at first, and dpkg needs its records folder there before it can unpack.
  fs.mkdirSync(dpkgRecords, { recursive: true })
  // dpkg refuses a file that both packages claim. Unpacking runs none of their scripts.
  const forced = '--force-not-root,bad-path,unsafe-io'
  // Both go into one call, so dpkg compares their files with each other.
  await run('dpkg', [`--root=${root}`, '--log=/dev/null', forced, '--unpack', ...packages])
})

test('they bring their menu entry, their service and all that loads late, and nothing foreign', async () => {
  const menuEntry = textIn('usr/share/applications/zolvar-agent.desktop')
  // Paths that the packages refer to, read from their own files, each of which must be in the list
  // of what they install. The whole value of `Exec` is taken, so an argument after the program
  // would fail here. In the service file a path counts only directly after `Key=` or `Key=file:`,
  // and it ends at the first space: `ExecStart=/opt/a /opt/b` gives `/opt/a`.
  const named = [
    menuEntry.match(/^Exec=(.*)/m)![1]!,
    `/usr/share/icons/hicolor/256x256/apps/${menuEntry.match(/^Icon=(.*)/m)![1]}.png`,
    ...textIn('lib/systemd/system/zolvar-headless.service').match(/(?<=^\w+=(file:)?)\/\S+/gm)!,
  ]
  const listed = (
    await run('dpkg-query', [`--admindir=${dpkgRecords}`, '--listfiles', 'zolvaragent', 'zolvar-headless'])
  ).stdout
  expect(listed.split('\n')).toEqual(expect.arrayContaining(named))
  expect(await fieldOf('zolvaragent', 'Depends')).toContain('chromium')
  expect(await fieldOf('zolvar-headless', 'Depends')).not.toContain('chromium')

  const resources = join(root, 'opt/zolvar-headless/resources')
  assertNothingForeign('linux', resources)
  using xvfb = await startXvfb() // the library that counts input ends its process with a failure where there is no display
  const env = { PATH, HOME: folder, DISPLAY: xvfb.display }
  // The bundled runtime gets paths relative to `resources`, and `installed.cjs` is loaded before
  // the script.
  await assertLateLoads('linux', resources, async (script, args) => {
    const words = ['--require', './installed.cjs', `app/${script}`, ...args]
    return (await run('remote-gateway-pack/bin/node', words, { cwd: resources, env })).stdout
  })
})

test('the command line plays a turn that searches and reads the index, and keeps its cache in the home folder', async () => {
  const user = createDesktopUser(tempDir())
  const toolCalls = [
    { name: 'grep', args: { pattern: 'addPrices' } },
    { name: 'read_symbol', args: { name: 'addPrices' } },
  ]
  // Asks for both tools until the last message is a tool result, then answers with text, so one
  // turn makes two requests.
  await using model = await startModelService(({ body }) =>
    body.messages.at(-1)?.role === 'tool' ? { text: '找到了' } : { toolCalls },
  )
  user.configureModel(model.baseUrl)
  writeFiles(user.project, { 'Cart.java': CART })

  const env = { PATH: `${PATH}:${root}/usr/bin`, HOME: user.home, ZOLVAR_USER_DATA: user.userData }
  // Runs a whole new turn at each poll. The last request ends with the results of the two calls in
  // the order they were made, grep first and the symbol second.
  async function turn() {
    const { stdout } = await run('zolvar-headless', ['run', '价格在哪里算？', '--workspace', user.project], { env })
    const results = model.requests.at(-1)!.body.messages.slice(-2)
    return [stdout, ...results.map(({ content }) => content)]
  }
  // On a busy machine the index takes longer than one turn waits for it.
  await until(turn).toEqual(['找到了\n', expect.stringContaining('Cart.java'), expect.stringContaining('return 1 + 2')])
  // The program itself lies in a folder that its user may be unable to write to, so the compile
  // cache belongs in the home folder.
  expect(fs.readdirSync(join(user.home, '.cache/zolvar/compile-cache'))).not.toEqual([])
})

test('reports, tables, slides and photos need nothing but the package', async () => {
  const { script, play } = createDocumentWishes()
  // `PATH` holds no Node.js, so the documents have to be made with what the package brings.
  await play(await startDesktop(script, { installed: join(root, 'usr/bin/zolvaragent'), env: { PATH } }))
  expect(textIn('opt/zolvaragent/resources/licenses/@embedpdf/pdfium/LICENSE.pdfium')).toContain('PDFium Authors')
})

test('the desktop plays a turn in its window, on an SSH host that gets its pack', async () => {
  const host = await startRemoteHost()
  onTestFinished(() => host[Symbol.asyncDispose]())
  writeFiles(host.home, { 'shop/Cart.java': CART })
  const script = [
    { toolCalls: [{ name: 'grep', args: { pattern: 'addPrices' } }] },
    { text: '找到了\n\n```mermaid\ngraph LR\n  Cart --> Prices\n```' },
  ]
  const app = await startDesktop(script, {
    installed: join(root, 'usr/bin/zolvaragent'),
    env: { PATH, SHELL: '/bin/bash' },
    // The `.bashrc` changes PATH only if `$-` contains `i`, that is, in an interactive shell.
    prepare({ home }) {
      host.writeSshConfig(home)
      writeFiles(home, { '.profile': '. ~/.bashrc', '.bashrc': `case $- in *i*) PATH=/from/nvm:${PATH} ;; esac` })
    },
  })
  const { page } = app
  // Finding `/from/nvm` in the answer proves that the desktop took over the PATH of an interactive
  // shell, as users of version managers need.
  const echo = { method: 'host.exec', params: { command: 'echo $PATH' } }
  await until(() => page.evaluate((request) => zolvia.gatewayRpc(request), echo)).toMatchObject({
    data: { stdout: expect.stringContaining('/from/nvm:') },
  })
  await page.click('#composer-workspace-trigger')
  await page.click('[data-workspace-action=ssh]')
  await page.fill('#ssh-host', 'box')
  await page.click('#ssh-connect-submit')
  await page.getByRole('button', { name: '信任并连接' }).click()
  await page.dblclick('.remote-dir-row:text("shop")')
  await page.waitForSelector('.remote-dir-row:text("Cart.java")')
  await page.click('#remote-dir-confirm')
  await page.waitForSelector('#remote-dir-overlay', { state: 'hidden' })
  // Exactly one daemon runs on the host, so connecting has not started a second.
  await until(host.daemons).toHaveLength(1)

  await send(page, '价格在哪里算？')
  await answered(page, '找到了')
  // The second request carries the result of grep. `Cart.java` was written only to the host's
  // home, so the line must come from there.
  expect(textOfRequest(app.model.requests[1]!)).toContain('return 1 + 2')
  await page.locator('#chat-list svg', { hasText: 'Prices' }).waitFor()
  const loadedLate = ['editor/editor.js', 'editor/ts.worker.js', 'mammoth.min.js', 'xlsx.min.js']
  for (const file of loadedLate)
    expect(await page.evaluate(async (url) => (await fetch(url)).ok, `/vendor/${file}`)).toBe(true)

  const programs = app.processes().filter(({ command }) => /main-entry|serve-stdio/.test(command))
  // The main program and the process behind `serve-stdio` both have to start from the unpacked
  // folder, not from the source tree.
  expect(programs.map(({ command }) => command.startsWith(`${root}/opt/zolvaragent/`))).toEqual([true, true])
  const autostart = fs.readFileSync(join(app.home, '.config/autostart/zolvar-agent.desktop'), 'utf8')
  // Quoted, since the path contains a space.
  expect(autostart).toContain(`Exec="${root}/opt/zolvaragent/zolvaragent"`)

  // An upgrade brings a folder of its own, and then removes that of the version which still runs.
  const bundles = join(root, 'opt/zolvaragent/resources/app/build/programs/main/main-entry')
  // The folder of the running build has a name made of digits only; `newer` does not match and so
  // plays the upgrade.
  const running = join(bundles, fs.readdirSync(bundles).find((name) => /^\d+$/.test(name))!)
  fs.mkdirSync(join(bundles, 'newer'))
  // The old folder may go only after the program has noticed the new one.
  await until(app.mainLog).toContain('程序正在升级')
  fs.rmSync(running, { recursive: true })
  // A loopback address is refused by rule, so this exact error shows that the handler still works
  // with its files gone; code that failed to load would give another one.
  const call = { method: 'web.fetch', params: { url: 'http://127.0.0.1/' } }
  const outcome = await page.evaluate((request) => zolvia.gatewayRpc(request), call)
  expect(outcome).toMatchObject({ data: { errorCode: 'URL_NOT_ALLOWED' } })
})
