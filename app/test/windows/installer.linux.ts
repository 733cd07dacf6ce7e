// The Windows installer under Wine: installs, runs what it has installed, updates and uninstalls.
import assert from 'node:assert/strict'
import * as fs from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { NtExecutable } from 'resedit'
import { APP_VERSION } from '../../src/foundation/base/app-version.ts'
import { startModelService } from '../fixtures/agent/model-service.ts'
import { createDesktopUser } from '../fixtures/desktop/desktop-program.ts'
import { writeFiles } from '../fixtures/files/write-files.ts'
import { WAIT_LIMIT_MS } from '../fixtures/time-limits.ts'
import { assertLateLoads, assertNothingForeign, buildPackages } from '../packages/packaging.ts'
import { DRIVE_C, fitForWine, runUnderWine } from './wine.ts'

const PROGRAM_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall\\zolvaragent'
const GUI_SUBSYSTEM = 2

const folder = fs.mkdtempSync(join(DRIVE_C, 'installer-'))
after(() => fs.rmSync(folder, { recursive: true }))
/**
 * The drive's folder is replaced first, while the path still has the forward slashes that DRIVE_C
 * is matched with. A file a/b in that folder becomes C:\a\b.
 */
const onWindows = (path: string) => path.replace(DRIVE_C, 'C:').replaceAll('/', '\\')

/**
 * The blank and the Chinese characters are carried through every path that the tests below use.
 */
const target = join(folder, '我的 Apps')
const resources = join(target, 'resources')
const runtime = join(resources, 'runtime/zolvaragent.exe')
/**
 * Files of the user's that are there before the installation. One lies in resources/app, among the
 * program's own files, so the uninstaller cannot simply delete whole folders.
 */
const THEIRS = { 'notes.txt': 'mine', 'resources/app/notes.txt': 'mine' }

const user = createDesktopUser(join(folder, 'home'))
const env = { ZOLVAR_USER_DATA: onWindows(user.userData), ZOLVAR_MOBILE_HOST: user.phoneHost }
/**
 * Built once for all tests. They run in order and build on each other: install, update, use,
 * uninstall.
 */
const installer = await buildPackages('win32', folder)

async function run(program: string, ...args: string[]): Promise<string> {
  const { code, stdout, stderr } = await runUnderWine([program, ...args], { env })
  assert.equal(code, 0, `${program} ended with ${code}\n${stdout}${stderr}`)
  return stdout
}

async function until(what: string, isSo: () => boolean) {
  // The condition is checked before the first wait, so what is already true costs no time. Past
  // the deadline the assertion fails with the text of what was awaited.
  for (const deadline = Date.now() + WAIT_LIMIT_MS; !isSo(); await sleep(50)) assert.ok(Date.now() < deadline, what)
}

/**
 * The star stands for the user's folder, whose name is not fixed here.
 */
const inProfile = (pattern: string) => fs.globSync(join(DRIVE_C, 'users/*', pattern))
const shortcuts = () => inProfile('AppData/Roaming/Microsoft/Windows/Start Menu/Programs/Zolvar Agent.lnk')

test('it installs into the folder that it is given, among the files that are there', async () => {
  writeFiles(target, THEIRS)
  // Wine would quote an argument with a blank, and in quotes it counts for nothing.
  await run(installer, '/S', ...`/D=${onWindows(target)}`.split(' '))
  assert.equal(shortcuts().length, 1)
  assert.ok((await run('reg', 'query', PROGRAM_KEY, '/v', 'DisplayVersion')).includes(APP_VERSION))
  assertNothingForeign('win32', resources)
  // Has to come before the test that passes this same file to fitForWine.
  assert.ok(fs.readFileSync(runtime).includes('VirtualAlloc2\0'), 'the runtime that users get is not the one for Wine')
})

test('an update finds that folder, and reports its progress', async () => {
  // The update is given no folder. That the deleted file comes back in the old place shows that it
  // found the folder by itself.
  fs.rmSync(join(target, 'zolvar-headless.cmd'))
  await run(installer, '/S', '--updated')
  assert.ok(fs.existsSync(join(target, 'zolvar-headless.cmd')))
  const [progress] = inProfile('{Temp,AppData/Local/Temp}/zolvar-update-progress.json')
  // The file is UTF-16. TextDecoder also drops a byte order mark, which JSON.parse would reject.
  const { percent, message } = JSON.parse(new TextDecoder('utf-16le').decode(fs.readFileSync(progress!)))
  fs.rmSync(progress!)
  assert.ok(percent > 50 && percent < 100)
  assert.equal(message, '正在释放程序文件...')
})

test('the command line plays a turn with an edit and a command of cmd.exe', async () => {
  fitForWine(runtime)
  const exec = (command: string) => ({ toolCalls: [{ name: 'host_exec', args: { command } }] })
  // Each request to the model takes the next answer; when none is left, the plain text ends the
  // turn. They are functions so that the third reads the skill's file only when its turn comes.
  const answers = [
    () => ({
      toolCalls: [{ name: 'fs_edit', args: { filePath: 'price.txt', oldString: 'seven', newString: 'nine' } }],
    }),
    () => exec('type "price.txt" && echo on %OS%'),
    () => {
      const [skill] = inProfile('.zolvar/skills/ravoror/ravoror-docx/SKILL.md')
      // Takes the two quoted paths, of the program and of office.mjs, exactly as the installed
      // skill tells them to the model, so a wrong path there fails the test.
      const [office] = /"[^"]+" "[^"]+office\.mjs"/.exec(fs.readFileSync(skill!, 'utf8'))!
      // The first command writes the document and the second reads it back, which && allows only
      // if the writing succeeded.
      return exec(`${office} "新 价.docx" --input 价.md && ${office} --input "新 价.docx"`)
    },
  ]
  await using model = await startModelService(() => answers.shift()?.() ?? { text: '改好了' })
  user.configureModel(model.baseUrl)
  writeFiles(user.project, { 'price.txt': 'price\r\nseven\r\n', '价.md': '九元' })

  const command = [onWindows(join(target, 'zolvar-headless.cmd')), 'run', 'raise it']
  // The comparison is exact: standard output may hold the final answer and one line break, and
  // nothing else.
  assert.equal(await run('cmd', '/c', 'call', ...command, '--workspace', onWindows(user.project)), '改好了\n')
  // The edit names only the word, and the \r\n line ends have to survive it.
  assert.equal(fs.readFileSync(join(user.project, 'price.txt'), 'utf8'), 'price\r\nnine\r\n')
  // Request 2 carries the result of the second answer: the edited file, then %OS% as cmd.exe
  // expands it. Request 3 below carries the document's text. The s flag lets the dot pass line
  // breaks.
  assert.match(String(model.requests[2]?.body.messages.at(-1)?.content), /nine.*on Windows_NT/s)
  assert.match(String(model.requests[3]?.body.messages.at(-1)?.content), /已写入.*九元/s)
})

test('what loads late is there', () =>
  assertLateLoads('win32', resources, (script, args) => {
    // The order matters: --require takes the first path, so installed.cjs is loaded before the
    // script, which is the second.
    const files = [join(resources, 'installed.cjs'), join(resources, 'app', script)]
    return run(runtime, '--require', ...files.map(onWindows), ...args)
  }))

test('the launcher has no console, and starts the desktop', async () => {
  const launcher = join(target, 'zolvaragent.exe')
  assert.equal(NtExecutable.from(fs.readFileSync(launcher)).newHeader.optionalHeader.subsystem, GUI_SUBSYSTEM)
  await run(launcher)
  // Wine has no browser for the window, so the desktop gets this far and then ends.
  const log = join(user.userData, 'logs/main.log')
  await until(
    'the desktop has started',
    () => fs.existsSync(log) && fs.readFileSync(log, 'utf8').includes('应用启动失败'),
  )
})

test('the uninstaller takes its own files, and leaves all others', async () => {
  // It goes on from a copy of itself, so that it can be deleted too.
  await run(join(target, 'uninstall-zolvaragent.exe'), '/S')
  // The process that was started may end before its copy has finished, so the exit code alone does
  // not show that the files are gone.
  await until('it has removed itself', () => !fs.existsSync(join(target, 'uninstall-zolvaragent.exe')))
  const left = fs.readdirSync(target, { recursive: true }).sort()
  // What remains is the user's two files and the folders that hold them. Both lists are sorted,
  // since the order of reading is not the point.
  assert.deepEqual(left, [...Object.keys(THEIRS), 'resources', 'resources/app'].sort())
  assert.deepEqual(shortcuts(), [])
  // Called without run, which would take the expected failure of the query for an error.
  assert.notEqual((await runUnderWine(['reg', 'query', PROGRAM_KEY])).code, 0)
  assert.ok(fs.existsSync(join(user.userData, 'model-settings.json')))
})
