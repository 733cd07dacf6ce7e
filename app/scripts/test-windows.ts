// Runs test/windows under Wine, a file at a time: `*.wine.ts` on the Windows runtime, `*.linux.ts` here, beside it.
// Wine finds wrong calls and layouts; it does not show that Windows agrees.
// Everything lies in ~/.cache/zolvar-windows-tests (about 1.2 GB a checkout), which may be deleted at any time.
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import * as fs from 'node:fs'
import { join } from 'node:path'
import { APP_ROOT } from '../src/foundation/base/app-root.ts'
import { startXvfb } from '../test/fixtures/desktop/xvfb.ts'
import { DRIVE_C, fitForWine, runUnderWine, WINDOWS_RUNTIME, WINE_WORK, wineEnvironment } from '../test/windows/wine.ts'
import { installDependencies } from './package/dependencies.ts'

const ROOT = join(APP_ROOT, '..')
const TESTS = join(APP_ROOT, 'test/windows')
const REPORTER = '--test-reporter=spec'

async function run(program: string, args: string[]) {
  const env = wineEnvironment()
  // What Wine leaves running would keep an inherited pipe open.
  const errors = program.startsWith('wine') ? 'ignore' : 'inherit'
  const [code] = await once(spawn(program, args, { cwd: WINE_WORK, env, stdio: ['ignore', 'ignore', errors] }), 'exit')
  if (code !== 0) throw new Error(`${program} ${args.join(' ')} ended with ${code}`)
}

function copy(...paths: string[]) {
  for (const path of paths) {
    fs.rmSync(join(WINE_WORK, path), { recursive: true, force: true })
    fs.cpSync(join(ROOT, path), join(WINE_WORK, path), { recursive: true })
  }
}

async function installPackages() {
  const stamp = join(WINE_WORK, 'node_modules/.lock')
  const lock = fs.readFileSync(join(ROOT, 'package-lock.json'))
  if (fs.existsSync(stamp) && lock.equals(fs.readFileSync(stamp))) return
  const modules = join(WINE_WORK, 'node_modules')
  fs.rmSync(modules, { recursive: true, force: true })
  fs.cpSync(join(await installDependencies('win32'), 'node_modules'), modules, {
    recursive: true,
    verbatimSymlinks: true,
  })
  fitForWine(WINDOWS_RUNTIME)
  fs.writeFileSync(stamp, lock)
}

async function makePrefix() {
  const library = join(DRIVE_C, 'windows/system32/bcryptprimitives.dll')
  if (fs.existsSync(library)) return
  await run('wine', ['wineboot', '-i'])
  await run('wine', ['winecfg', '-v', 'win10'])
  await run('wineserver', ['-w'])
  // sharp imports this library, which Wine 8 lacks.
  const exports = 'LIBRARY bcryptprimitives.dll\nEXPORTS\nProcessPrng = advapi32.SystemFunction036\n'
  fs.writeFileSync(join(WINE_WORK, 'prng.def'), exports)
  await run('x86_64-w64-mingw32-ld', ['--shared', '-e', '0', 'prng.def', '-o', library])
}

/** It stays up between the files, for a while: each start costs seconds. */
async function startWine() {
  await makePrefix()
  await run('wineserver', ['--persistent=60'])
  await run('wine', ['wineboot'])
}

/** The programs of this checkout's prefix only. */
function endWine() {
  for (const option of ['--kill', '--wait'])
    spawnSync('wineserver', [option], { env: wineEnvironment(), stdio: 'ignore' })
}

async function passes(file: string): Promise<boolean> {
  console.log(file)
  if (file.endsWith('.linux.ts')) {
    const [code] = await once(spawn(process.execPath, [REPORTER, join(TESTS, file)], { stdio: 'inherit' }), 'exit')
    return code === 0
  }
  const env = { NODE_COMPILE_CACHE: 'C:\\compile-cache' }
  const { code, stdout, stderr } = await runUnderWine([WINDOWS_RUNTIME, REPORTER, `app/test/windows/${file}`], { env })
  console.log(stdout + stderr)
  return code === 0
}

fs.mkdirSync(WINE_WORK, { recursive: true })
const xvfb = await startXvfb()
process.env.DISPLAY = xvfb.display
process.once('exit', () => {
  endWine()
  xvfb[Symbol.dispose]()
})
for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => process.exit(1))
endWine() // of a run that was killed
await Promise.all([installPackages(), startWine()])
copy('app/src', 'app/assets', 'app/package.json', 'app/test/windows')

const files = fs.globSync('*.{wine,linux}.ts', { cwd: TESTS }).filter((file) => file.includes(process.argv[2] ?? ''))
const failed: string[] = []
for (const file of files.sort()) if (!(await passes(file))) failed.push(file)
if (failed.length) console.error(`Failed: ${failed.join(', ')}`)
process.exit(files.length && !failed.length ? 0 : 1)
