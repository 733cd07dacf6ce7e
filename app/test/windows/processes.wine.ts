// How programs are started and ended on Windows. Run by `npm run test:windows`.
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { closeSync, existsSync, mkdirSync, openSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { test } from 'node:test'
import { APP_ROOT } from '../../src/foundation/base/app-root.ts'
import { atomicWriteFileSync } from '../../src/foundation/base/atomic-file.ts'
import { retryWhileInUse } from '../../src/foundation/base/file-in-use.ts'
import { createCoreBridge } from '../../src/foundation/core-client/core-bridge.ts'
import { createLocalGateway } from '../../src/gateway/local-gateway.ts'
import { invokeByName } from '../../src/gateway/methods.ts'
import { claimSingleInstance } from '../../src/main/single-instance.ts'
import { startChild } from '../../src/services/commands/child-process.ts'
import { terminateTree } from '../../src/services/commands/process-handles.ts'
import { spawnDetachedProcess } from '../../src/services/commands/shell-detached.ts'
import { startTool } from '../../src/services/lsp/tool-process.ts'
import { findBrowser } from '../../src/services/shell/browser/find-browser.ts'
import { createTerminalSession } from '../../src/services/terminal/shell-session.ts'
import { scratchFolder, until } from './steps.ts'

const folder = scratchFolder()
const bin = join(folder, 'bin')
mkdirSync(bin)
// The unusual exit code 3 shows that a program's own code comes through. Setting exitCode instead
// of calling exit lets the output be written out first.
writeFileSync(join(bin, 'print.cjs'), 'console.log(JSON.stringify(process.argv.slice(2))); process.exitCode = 3')
// As npm installs a program: a script for other systems, and a batch file that finds its neighbours.
writeFileSync(join(bin, 'tool'), '#!/bin/sh\n')
// %~dp0 is the batch file's own folder and ends with a backslash, so the script's name follows
// directly. The code of this last command becomes that of the batch file.
writeFileSync(join(bin, 'tool.cmd'), `@"${process.execPath}" "%~dp0print.cjs" %*\r\n`)
// Changed for the whole process, so the tests below can start tool by its bare name.
process.env.PATH += delimiter + bin

let jobs = 0
async function startJob(command: string) {
  // Only the first use counts up, so both logs of a job share a number: 1.out and 1.err, then
  // 2.out and 2.err.
  const [logPath, errLogPath] = [join(folder, `${++jobs}.out`), join(folder, `${jobs}.err`)]
  const { child } = await spawnDetachedProcess(command, { cwd: folder, logPath, errLogPath })
  // Waits for the exit code before it reads the logs, and gives the code, the output and the error
  // output in the order of the cases below.
  async function ended() {
    await until(() => child.exitCode !== null)
    return [child.exitCode, ...[logPath, errLogPath].map((log) => readFileSync(log, 'utf8').trim())]
  }
  return { child, ended }
}

test('a background job may be a batch file, a program or a line for cmd.exe, and tells its output and its end', async () => {
  // In the second case single quotes keep the double ones inside as text, and the backslash before
  // the last quote stays a backslash instead of escaping it. In the third, echo prints its quotes,
  // so they belong in the expected output.
  const cases = [
    ['tool run "a (b)" 你好', [3, '["run","a (b)","你好"]', '']],
    [`"${process.execPath}" bin/print.cjs 'say "x"' "c d\\"`, [3, '["say \\"x\\"","c d\\\\"]', '']],
    ['echo one&& echo "two">&2&& exit 5', [5, 'one', '"two"']],
  ] as const
  for (const [command, outcome] of cases) assert.deepEqual(await (await startJob(command)).ended(), outcome)
  // A missing program has to fail at the start, not turn up as a job with a bad exit code.
  await assert.rejects(startJob('no-such-program x'), { code: 'ENOENT' })

  // The timer would keep this program running for good, so it can end only by being terminated.
  const { child } = await startJob(`"${process.execPath}" -e "setInterval(Date, 1000)"`)
  assert.equal((await terminateTree(child.pid, { child })).killed, true)
  await until(() => child.exitCode !== null)
})

test('a command of several lines is refused, since cmd.exe would run the first and call that a success', async () => {
  const userDataPath = join(folder, 'user')
  const gateway = createLocalGateway({ userDataPath, readableDir: join(userDataPath, 'readable'), permissions: {} })
  // Commands of this session run in the scratch folder, which is why the folder built is looked
  // for there.
  gateway.setSessionWorkspaceContext('here', folder)
  const exec = (command: string) => invokeByName(gateway, 'host.exec', { sessionId: 'here', command })
  await assert.rejects(exec('mkdir built\nexit 5'), { code: 'SHELL_MULTILINE' })
  assert.equal(existsSync(join(folder, 'built')), false)
  // A line break at the end does not make a second line. Code 5 also shows that mkdir succeeded,
  // since && goes on only then; had the refused command made the folder, it would fail here.
  assert.equal(Object(await exec('mkdir built&& exit 5\n')).code, 5)
})

test('the terminal reaches a folder whose name is not ASCII', async () => {
  mkdirSync(join(folder, 'Möbel'))
  const terminal = createTerminalSession({ cwd: folder, onData() {}, onExit() {} })
  // The \r is the Enter key. The file is written only if cd succeeded, and its relative name puts
  // it in the folder reached.
  terminal.write('cd Möbel&& echo here>seen\r')
  await until(() => existsSync(join(folder, 'Möbel/seen')))
  await terminal.kill()
})

test('an MCP server and a language server may be batch files', async () => {
  // In a plain object, unlike in process.env on Windows, PATH and Path are different names. PATH
  // is taken out and given back as Path, so that the program has to be found under that spelling
  // too.
  const { PATH, ...others } = process.env
  const started = [
    startChild('tool', ['a b'], { ...others, Path: PATH }),
    startTool({ command: 'tool', args: ['a b'] }, folder),
  ]
  // Both at once: what nobody reads is gone when a program ends.
  const outputs = await Promise.all(started.map((child) => text(child.stdout)))
  for (const output of outputs) assert.equal(output.trim(), '["a b"]')
})

test('the core ends in order', async () => {
  const lines: string[] = []
  const args = [join(APP_ROOT, 'src/zolvar-core/main.ts')]
  const core = createCoreBridge({
    binaryPath: process.execPath,
    args,
    pingTimeoutMs: 120_000,
    log: (line) => lines.push(line),
  })
  await core.start()
  await core.stop()
  // The line is awaited, as it may be logged after stop has returned. Code 0 means that the core
  // ended by itself and without an error.
  assert.match(await until(() => lines.find((line) => line.includes('退出'))), /code=0 /)
})

test('a second launch brings the first forward, and another account opens its own', async () => {
  const told = new EventTarget()
  // Both claims use the same folder, which makes the second a duplicate. Any warning on the way
  // fails the test.
  const deps = {
    userData: folder,
    log: { info() {}, warn: assert.fail },
    onSecondLaunch: () => told.dispatchEvent(new Event('show')),
    isEnding: () => false,
  }
  assert.equal(await claimSingleInstance(deps), 'primary')
  // The listener is set up along with the claim. If it came only after the claim was done, the
  // event might have passed already and the test would wait for ever.
  const [role] = await Promise.all([claimSingleInstance(deps), once(told, 'show')])
  assert.equal(role, 'duplicate')
  // Any other folder counts as another account, even one inside the first.
  assert.equal(await claimSingleInstance({ ...deps, userData: bin }), 'primary')
})

test('Edge is found where Windows installs it', () => {
  const edge = join(folder, 'Microsoft\\Edge\\Application\\msedge.exe')
  // Points the search at the scratch folder, where there is no Edge until the file is written
  // below; the first call therefore has to fail.
  process.env['ProgramFiles(x86)'] = folder
  assert.throws(findBrowser, { code: 'BROWSER_NOT_FOUND' })
  // The folders above the file do not exist yet, so this write has to create them. An empty file
  // is enough, as it is only found and not started.
  atomicWriteFileSync(edge, '')
  assert.equal(findBrowser(), edge)
})

test('a file is replaced once another program has let go of it', () => {
  const [file, next] = [join(folder, 'settings.json'), join(folder, 'next.json')]
  writeFileSync(file, 'old')
  writeFileSync(next, 'new')
  const reader = openSync(file, 'r')
  let tries = 0
  // Windows refuses to replace the file while the reader has it open, so the first two tries fail.
  // The third closes it before renaming. That has to happen inside the callback, since the retries
  // block and no timer could run meanwhile.
  retryWhileInUse(() => {
    if (++tries === 3) closeSync(reader)
    renameSync(next, file)
  })
  assert.deepEqual([tries, readFileSync(file, 'utf8')], [3, 'new'])
})
