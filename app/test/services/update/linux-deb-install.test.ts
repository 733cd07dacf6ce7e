// The elevated command with the real dpkg in a scratch root. Scripts stand for the password question, apt and systemd.
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { makeFeedEntry } from '../../../src/services/update/feed.ts'
import {
  buildDebInstallCommand,
  type DebPackage,
  EXIT_FILE_CHANGED,
  EXIT_OLDER,
  installDebInCleanTree,
  readNoNewPrivs,
  relaunchInCleanTree,
} from '../../../src/services/update/linux-deb-install.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { until } from '../../fixtures/waiting.ts'

const MODULE = join(import.meta.dirname, '../../../src/services/update/linux-deb-install.ts')

/**
 * Puts the scratch folder first on PATH, so that dpkg, apt-get and systemctl resolve to the
 * scripts written here. The rest of PATH stays behind it for the real tools, such as bash and
 * dpkg-deb.
 */
function createMachine() {
  const dir = tempDir()
  const [root, calls] = [join(dir, 'root'), join(dir, 'calls')]
  mkdirSync(join(root, 'var/lib/dpkg'), { recursive: true })
  vi.stubEnv('PATH', `${dir}:${process.env.PATH}`)
  vi.stubEnv('DPKG_ADMINDIR', join(root, 'var/lib/dpkg'))

  function program(name: string, body: string) {
    writeFileSync(join(dir, name), `#!/bin/sh\n${body}\n`, { mode: 0o755 })
    return join(dir, name)
  }
  // Hands over to the real dpkg with the scratch folder as root; the force options let it work
  // there without root rights.
  program('dpkg', `exec /usr/bin/dpkg --root=${root} --log=/dev/null --force-not-root,bad-path "$@"`)
  for (const name of ['apt-get', 'systemctl']) program(name, `echo ${name} "$@" >> ${calls}`)

  async function pack(version: string, control = ''): Promise<DebPackage> {
    const tree = join(dir, version)
    mkdirSync(join(tree, 'DEBIAN'), { recursive: true, mode: 0o755 })
    const fields = `Package: demo\nVersion: ${version}\nArchitecture: all\nMaintainer: a\nDescription: a\n${control}`
    // The package carries a file with its own version, which lands in the scratch root. That is
    // how installed() tells what is there.
    writeFileSync(join(tree, 'DEBIAN/control'), fields)
    writeFileSync(join(tree, 'version'), version)
    // A quote, a space, a Chinese character and a dollar sign: the path survives only if the
    // command quotes it correctly for the shell.
    const path = join(dir, `it's 新 $HOME ${version}.deb`)
    execFileSync('dpkg-deb', ['--build', '-Znone', tree, path], { stdio: 'pipe' })
    return { ...(await makeFeedEntry('linux-x64', version, path)), path }
  }

  function install(deb: DebPackage, whileAsking = '') {
    writeFileSync(calls, '')
    // whileAsking runs after the question has been noted and before the command proper. It stands
    // for whatever happens while the password dialog is open, an 'exit 126' being the user who
    // cancels. The shift drops pkexec's first argument.
    const pkexec = program('pkexec', `echo asked >> ${calls}\n${whileAsking}\nshift\nexec "$@"`)
    return spawnSync('bash', ['-c', buildDebInstallCommand(deb, pkexec)]).status
  }

  const linesOf = (file: string) => (existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [])
  return { program, pack, install, calls: () => linesOf(calls), installed: () => linesOf(join(root, 'version'))[0] }
}

test('one password question installs the very package that was checked, and never an older one', async () => {
  const { pack, install, calls, installed } = createMachine()
  const [older, newer, planted] = [await pack('1.9'), await pack('1.10'), await pack('6.66')]

  expect([install(newer, 'exit 126'), calls(), installed()], 'cancelled').toEqual([126, ['asked'], undefined])
  expect([install(newer), calls(), installed()]).toEqual([0, ['asked'], '1.10'])
  // The comparison is by version, not by text: 1.9 is older than 1.10, and what is installed
  // remains.
  expect([install(older), installed()]).toEqual([EXIT_OLDER, '1.10'])

  vi.stubEnv('PLANTED', planted.path).stubEnv('CHECKED', newer.path)
  // The file is exchanged after the command was built with its size and digest. The check has to
  // be repeated on the elevated side, or 6.66 would be installed.
  expect([install(newer, 'cp "$PLANTED" "$CHECKED"'), installed()]).toEqual([EXIT_FILE_CHANGED, '1.10'])

  // The dependency does not exist, so dpkg fails and apt-get is called to repair it. The script in
  // its place just notes the call, so the failure stands and the status is 1.
  expect(install(await pack('2.0', 'Depends: absent\n'))).toBe(1)
  expect(calls()).toEqual(['asked', 'apt-get install -f -y --no-remove'])
})

test('a unit is stopped only when its run was cut short, and a failure is told by the end of its output', async () => {
  const { program, calls } = createMachine()
  const deb = { path: '/a.deb', size: 1, sha512: '' }
  const failing = await installDebInCleanTree(program('run', 'seq 10000; exit 3'), deb)
  // Of a long output the last 2000 characters are kept, with spaces for line breaks: 1994
  // characters plus the 6 of ' 10000'.
  expect(failing).toEqual({ exitCode: 3, reason: expect.stringMatching(/^[\d ]{1994} 10000$/) })
  expect((await installDebInCleanTree(program('run', 'exit 126'), deb)).reason).toBe('退出码 126')
  expect(calls()).toEqual([])

  // With exec the sleep takes the place of the shell, so ending the process leaves no child
  // behind. After 50 ms the unit may still be running, so here, unlike in the cases above,
  // systemctl has to stop it.
  const unanswered = await installDebInCleanTree(program('run', 'exec sleep 600'), deb, 50)
  expect(unanswered).toEqual({ exitCode: null, reason: '命令超时（50ms）' })
  expect(calls()).toEqual([expect.stringMatching(/^systemctl --user stop zolvaragent-deb-install-\d+-\d+$/)])

  // systemd expands dollar signs in a command line, so one in the path is doubled to arrive as
  // itself.
  expect(await relaunchInCleanTree(program('run', 'exit 1'), '/opt/$a/app')).toEqual({
    ok: false,
    command: expect.stringMatching(
      /run --user --property=KillMode=process --collect --unit=zolvaragent-relaunch-.* .*sleep 3; .*\/opt\/\$\$a\/app/,
    ),
  })
})

test('the program that is started again has the environment of the one before', async () => {
  const { program } = createMachine()
  // Acts as systemd-run would: the loop leaves the last argument in 'script', sed turns doubled
  // dollars back into single ones, and env -i starts it without the caller's environment.
  // Variables can therefore arrive only if the script itself sets them.
  const unit = program(
    'run',
    `for script; do :; done
    env -i PATH=/usr/bin:/bin bash -c "$(printf %s "$script" | sed 's/[$][$]/$/g')" >/dev/null 2>&1 &`,
  )
  const result = join(tempDir(), 'result')
  // Written under another name and then moved, so the waiting test cannot see a half-written
  // result.
  const app = program(
    'app',
    `printf '%s|' "$DISPLAY" "$ODD" "$ZOLVAR_NOHUP" > ${result}.new; mv ${result}.new ${result}`,
  )
  const script = `require(${JSON.stringify(MODULE)}).relaunchInCleanTree(${JSON.stringify(unit)}, ${JSON.stringify(app)})`
  // ODD must come through with its spaces, quotes, dollar and line break untouched. 'no name%%'
  // cannot be a shell variable and must not break the script, and ZOLVAR_NOHUP is not passed on,
  // hence the empty last field.
  const env = { PATH: process.env.PATH, DISPLAY: ':7', ODD: ` a'b"$HOME\n `, 'no name%%': 'x', ZOLVAR_NOHUP: '1' }
  execFileSync(process.execPath, ['-e', script], { env })
  await until(() => existsSync(result)).toBe(true)
  expect(readFileSync(result, 'utf8')).toBe(`:7| a'b"$HOME\n ||`)
})

test('NoNewPrivs is read from its own line', () => {
  // In the third text the words are the name of the process, not a field, so there is no answer.
  expect(['Name:\tx\nNoNewPrivs:\t1\n', 'NoNewPrivs: 0', 'Name:\tNoNewPrivs: 1'].map(readNoNewPrivs)).toEqual([
    1,
    0,
    null,
  ])
})
