// Runs on the machine's own Node.js: installs and builds what is missing or out of date, then runs one command
// of this repository on the runtime that the project brings.
import { spawn, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { accessSync, constants, copyFileSync, existsSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

// Else npm trusts nobody behind an office's own certificate, and the program that follows doesn't either.
process.env.NODE_USE_SYSTEM_CA ??= '1'

const root = fileURLToPath(new URL('../..', import.meta.url))
const lockFile = path.join(root, 'package-lock.json')
const modules = path.join(root, 'node_modules')
const stamp = path.join(modules, '.zolvar-setup')
const runtimePackage = `node-${process.platform === 'win32' ? 'win' : process.platform}-${process.arch}`
const runtime = path.join(modules, runtimePackage, 'bin', process.platform === 'win32' ? 'node.exe' : 'node')

// The programs that the tests call, with the Debian package that brings each.
const TEST_PROGRAMS = [
  ['git', 'git'],
  ['rg', 'ripgrep'],
  ['sshd', 'openssh-server'],
  ['ssh-agent', 'openssh-client'],
  ['zsh', 'zsh'],
  ['fish', 'fish'],
  ['tcsh', 'tcsh'],
  ['busybox', 'busybox'],
  ['diff', 'diffutils'],
  ['openssl', 'openssl'],
  ['script', 'bsdutils'],
  ['Xvfb', 'xvfb'],
  ['xdotool', 'xdotool'],
  ['xprop', 'x11-utils'],
  ['xev', 'x11-utils'],
  ['xlogo', 'x11-apps'],
  ['import', 'imagemagick'],
  ['xfwm4', 'xfwm4'],
  ['xfce4-panel', 'xfce4-panel'],
  ['dbus-daemon', 'dbus'],
  ['dbus-send', 'dbus'],
  ['dunst', 'dunst'],
  ['ffmpeg', 'ffmpeg'],
  ['ip', 'iproute2'],
  ['espeak-ng', 'espeak-ng'],
  ['pg_createcluster', 'postgresql'],
  ['gnome-keyring-daemon', 'gnome-keyring'],
]

const MAKENSIS = ['makensis', 'nsis']
const DPKG_DEB = ['dpkg-deb', 'dpkg']

const WINDOWS_TEST_PROGRAMS = [
  MAKENSIS,
  ['wine', 'wine', 'wine64'],
  ['Xvfb', 'xvfb'],
  ['x86_64-w64-mingw32-ld', 'binutils-mingw-w64-x86-64'],
]

const BROWSERS = JSON.parse(readFileSync(path.join(root, 'app/src/services/shell/browser/programs.json'), 'utf8'))

const RUNTIME_LIBRARY = {
  name: "libatomic.so.1, for the project's runtime",
  packages: ['libatomic1'],
  isMet: () => !String(spawnSync(runtime, ['--version']).stderr).includes('libatomic'),
}

// What the window needs. Windows always has both.
const BROWSER = {
  name: 'a browser for the window: Chromium, Chrome or Edge',
  packages: ['chromium'],
  onUbuntu: 'sudo snap install chromium',
  isMet: () => process.platform === 'win32' || Boolean(process.env.ZOLVAR_BROWSER) || BROWSERS.some(onPath),
}
/** Also for rare characters in names: many a Chinese font lacks 𬀩. */
const CHINESE_FONT = {
  name: 'a font with all Chinese characters',
  packages: ['fonts-noto-cjk', 'fontconfig'],
  isMet: () => process.platform !== 'linux' || spawnSync('fc-list', ['--quiet', ':charset=2c029']).status === 0,
}

function run(command, args, options = {}) {
  const result = spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options })
  if (result.error) {
    console.error(`${command}: ${result.error.message}`)
    process.exit(1)
  }
  return result.status ?? 1
}

function must(command, args, options) {
  const status = run(command, args, options)
  if (status !== 0) process.exit(status)
}

function onPath(program) {
  const folders = [...(process.env.PATH ?? '').split(path.delimiter), '/usr/sbin', '/usr/local/sbin']
  return folders.some((folder) => {
    try {
      accessSync(path.resolve(folder || '.', program), constants.X_OK)
      return true
    } catch {
      return false // not in this folder
    }
  })
}

/** npm passes over an optional package that it could not fetch, and the parts made for each system are such. */
function unfetchedPackages() {
  const libc = process.report.getReport().header.glibcVersionRuntime ? 'glibc' : 'musl'
  const isFor = (systems, own) => [systems].flat().includes(own)
  return Object.entries(JSON.parse(readFileSync(lockFile, 'utf8')).packages)
    .filter(([, made]) => isFor(made.os, process.platform) && isFor(made.cpu, process.arch))
    .filter(([folder, made]) => isFor(made.libc ?? libc, libc) && !existsSync(path.join(root, folder)))
    .map(([folder]) => folder.replace(/.*node_modules\//, ''))
}

function setUpPackages() {
  const lock = readFileSync(lockFile)
  const wanted = createHash('sha256').update(lock).digest('hex')
  // Without them, the app would be built with other versions of the same packages.
  const hasOwnPackages = existsSync(path.join(root, 'app/node_modules')) || !lock.includes('"app/node_modules/')
  const current = existsSync(stamp) && existsSync(runtime) && hasOwnPackages ? readFileSync(stamp, 'utf8') : ''
  if (current !== wanted) {
    // Standard output belongs to the program that follows, so npm's own goes to standard error.
    const options = { stdio: ['ignore', 2, 2], shell: process.platform === 'win32' }
    must('npm', ['ci', '--include=dev', '--include=optional', '--no-fund', '--no-audit'], options)
    const unfetched = unfetchedPackages()
    if (unfetched.length) {
      console.error(
        `npm could not fetch ${unfetched.join(', ')} from its registry. Check the connection, and try again.`,
      )
      process.exit(1)
    }
    if (!existsSync(runtime)) {
      console.error(`No runtime for this system: ${runtimePackage} is not among the project's packages.`)
      process.exit(1)
    }
    // Should the rest fail, they need not be installed again. This time tells bin/zolvar-headless that it is still to do.
    writeFileSync(stamp, wanted)
    utimesSync(stamp, 0, 0)
  }
  if (provide([RUNTIME_LIBRARY]).length) process.exit(1)
  must(runtime, ['app/scripts/build.ts'], { stdio: ['ignore', 2, 2] })
  // Written again even when nothing changed: its time tells bin/zolvar-headless that set-up is newer than the lock file.
  writeFileSync(stamp, wanted)
  if (process.platform === 'win32') copyFileSync(lockFile, path.join(modules, '.zolvar-lock'))
}

const canInstall = () => process.getuid?.() === 0 && onPath('apt-get')

/** In CI two set-ups run side by side, and apt waits for no other. */
function installDebianPackages(packages) {
  const options = { stdio: ['ignore', 'ignore', 2], env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } }
  run('flock', [root, 'apt-get', 'update', '-q'], options)
  run('flock', [root, 'apt-get', 'install', '-qy', '--no-install-recommends', ...packages], options)
}

/** Installs what it may of the needs, names the rest in a line each, and answers those. */
function provide(needs) {
  const missing = needs.filter(({ isMet }) => !isMet())
  if (missing.length && canInstall()) {
    console.error(`Installing ${missing.map(({ name }) => name).join(', ')} …`)
    installDebianPackages(missing.flatMap(({ packages }) => packages))
  }
  const unmet = missing.filter(({ isMet }) => !isMet())
  for (const { name, packages, onUbuntu } of unmet) {
    const ubuntu = onUbuntu ? `; on Ubuntu: ${onUbuntu}` : ''
    console.error(`Missing: ${name} (sudo apt install ${packages.join(' ')}${ubuntu})`)
  }
  return unmet
}

/**
 * The agent's commands inherit the program's environment: npm's settings for this project, and its runtime, are not for
 * the user's projects. npm stores a registry that the user has named in his shell nowhere else.
 */
function leaveNpm() {
  for (const name of Object.keys(process.env)) if (/^npm_(?!config_registry$)/i.test(name)) delete process.env[name]
  process.env.PATH = (process.env.PATH ?? '').replace(/^.*[\\/]node-gyp-bin./, '')
}

/** Stays until the program has ended, and passes on the wish to end it. Ctrl-C reaches it from the terminal. */
function runProgram(entry, args) {
  leaveNpm()
  const env = { ...process.env, NODE_COMPILE_CACHE: path.join(root, 'app/build/compile-cache') }
  const program = spawn(runtime, ['app/src/foundation/base/run-program.ts', entry, ...args], {
    cwd: root,
    stdio: 'inherit',
    env,
  })
  // On Windows the console tells the program itself, and a signal would end it on the spot.
  const passOn = (signal) => process.platform === 'win32' || program.kill(signal)
  process.on('SIGINT', () => process.stdin.isTTY || passOn('SIGINT'))
  for (const signal of ['SIGTERM', 'SIGHUP']) process.on(signal, () => passOn(signal))
  return new Promise((resolve) => program.once('exit', (status) => resolve(status ?? 1)))
}

const needOf = ([name, ...packages]) => ({ name, packages, isMet: () => onPath(name) })

function setUpTestPrograms(alsoWanted = []) {
  if (!provide([BROWSER, CHINESE_FONT, ...[...TEST_PROGRAMS, ...alsoWanted].map(needOf)]).length) return
  console.error(process.env.CI ? 'In CI no test may be skipped.' : 'The tests that need what is missing are skipped.')
  if (process.env.CI) process.exit(1)
}

const tool = (name, entry) => path.join(modules, name, entry)
const checks = [
  ['format and lint', () => run(runtime, [tool('@biomejs/biome', 'bin/biome'), 'check', '--error-on-warnings', '.'])],
  ['types', () => run(runtime, [tool('typescript', 'bin/tsc'), '-b', 'app'])],
  ['imports', () => run(runtime, ['app/scripts/check-imports.ts'])],
]

const commands = {
  setup() {},
  'setup-tests': () => setUpTestPrograms(WINDOWS_TEST_PROGRAMS),
  start(args) {
    if (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
      console.error(
        'There is no display to show the window on: serving its pages to a browser. Open the address below.',
      )
      return runProgram('headless/start-web.ts', args)
    }
    if (provide([BROWSER, CHINESE_FONT]).includes(BROWSER)) return 1
    return runProgram('main/main-entry.ts', args)
  },
  check() {
    for (const [name, check] of checks) {
      console.log(`— ${name}`)
      const status = check()
      if (status !== 0) return status
    }
    return 0
  },
  test(args) {
    setUpTestPrograms()
    const status = args.length ? 0 : commands.check()
    if (status !== 0) return status
    return run(runtime, [tool('vitest', 'vitest.mjs'), 'run', '--root', 'app', ...args])
  },
  'test-windows'(args) {
    if (provide(WINDOWS_TEST_PROGRAMS.map(needOf)).length) return 1
    // Debian's Wine does not reserve the addresses that Windows fixes, and a start dies if its heap is put there by chance.
    const fixedLayout = spawnSync('setarch', ['-R', 'true']).status === 0 ? ['setarch', '-R'] : []
    const [program, ...words] = [...fixedLayout, runtime, 'app/scripts/test-windows.ts', ...args]
    return run(program, words)
  },
  'test-packages'(args) {
    setUpTestPrograms()
    const config = ['--root', 'app', '--config', 'test/packages/vitest.config.ts']
    return run(runtime, [tool('vitest', 'vitest.mjs'), 'run', ...config, ...args])
  },
  package(args) {
    const programs = [!args.includes('win32') && DPKG_DEB, !args.includes('linux') && MAKENSIS].filter(Boolean)
    if (provide(programs.map(needOf)).length) return 1
    return run(runtime, ['app/scripts/package.ts', ...args])
  },
  pack: () => run(runtime, ['app/scripts/build-pack.ts']),
  'pack-mcp': () => run(runtime, ['app/scripts/pack-mcp-bundled.ts']),
  bench: (args) => run(runtime, ['app/scripts/bench.ts', ...args]),
}

const [name = 'setup', ...args] = process.argv.slice(2)
const command = Object.hasOwn(commands, name) ? commands[name] : null
if (!command) {
  console.error(`Unknown command: ${name}. One of: ${Object.keys(commands).join(', ')}`)
  process.exit(2)
}
// Installs programs of the system only, so that it can run beside `setup`.
if (name !== 'setup-tests') setUpPackages()
process.exitCode = (await command(args)) ?? 0
