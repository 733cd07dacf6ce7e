// The set-up and the start of a fresh checkout, with the real npm: only its packages, the runtime and the program are small.
import { spawnSync } from 'node:child_process'
import { chmodSync, cpSync, existsSync, readFileSync, statSync, symlinkSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test } from 'vitest'
import { APP_ROOT } from '../src/foundation/base/app-root.ts'
import { tempDir } from './fixtures/files/temp-dir.ts'
import { writeFiles } from './fixtures/files/write-files.ts'

const RUNTIME = `node-linux-${process.arch}`
/**
 * Requests to the registry end at this local address and are refused when nothing listens there,
 * so the outcome does not depend on a network.
 */
const CLOSED_PORT = 'http://127.0.0.1:9/'
const OWN_SYSTEM = { os: ['linux'], cpu: [process.arch] }

interface Checkout {
  /** The script that stands for the runtime. */
  runtime?: string
  /** Optional packages that the lock file names, and no registry has. */
  parts?: Record<string, object>
}

/**
 * Builds a small workspace around the real set-up script. By default the runtime is a shell script
 * that hands its arguments to the Node.js running the tests; a case can replace it with one that
 * fails.
 */
function createCheckout({ runtime = `exec '${process.execPath}' "$@"`, parts = {} }: Checkout) {
  const root = tempDir()
  // Packages given by `file:` are linked from the checkout and need no registry. The parts have
  // only a version, so npm must ask for them.
  const app = {
    name: 'zolvar-agent',
    version: '0.1.0',
    devDependencies: { builder: 'file:../builder' },
    optionalDependencies: {
      [RUNTIME]: 'file:../runtime',
      ...Object.fromEntries(Object.keys(parts).map((name) => [name, '1.0.0'])),
    },
  }
  // A local package appears twice in the lock file: as its folder and as the link in node_modules
  // that resolves to it. The two entries and the dependencies in `app` must keep the same names.
  const packages = Object.fromEntries([
    ['', { name: 'zolvar', workspaces: ['app'] }],
    ['app', app],
    ['runtime', { name: RUNTIME, version: '1.0.0', optional: true }],
    ['node_modules/zolvar-agent', { resolved: 'app', link: true }],
    [`node_modules/${RUNTIME}`, { resolved: 'runtime', link: true, optional: true }],
    ['builder', { name: 'builder', version: '1.0.0', dev: true }],
    ['node_modules/builder', { resolved: 'builder', link: true, dev: true }],
    ...Object.entries(parts).map(([name, made]) => [
      `node_modules/${name}`,
      { version: '1.0.0', optional: true, ...made },
    ]),
  ])
  // The program prints its environment as JSON, which the first test parses. The build script
  // imports `builder`, so it fails if the set-up lets npm leave out the development packages.
  writeFiles(root, {
    'package-lock.json': JSON.stringify({ name: 'zolvar', lockfileVersion: 3, requires: true, packages }),
    'app/package.json': JSON.stringify(app),
    'runtime/package.json': JSON.stringify(packages.runtime),
    'runtime/bin/node': `#!/bin/sh\n${runtime}\n`,
    'builder/package.json': JSON.stringify({ name: 'builder', version: '1.0.0', exports: './builder.js' }),
    'builder/builder.js': '',
    'app/scripts/build.ts': `import 'builder'`,
    'app/src/foundation/base/run-program.ts': 'console.log(JSON.stringify(process.env))',
  })
  // The runtime is started as a command, which the system refuses without the execute bit.
  chmodSync(join(root, 'runtime/bin/node'), 0o755)
  // These come from the real checkout, so the tests run the start command and the script that
  // users get.
  for (const file of [
    'package.json',
    '.npmrc',
    'app/scripts/bootstrap.mjs',
    'app/src/services/shell/browser/programs.json',
  ])
    cpSync(join(APP_ROOT, '..', file), join(root, file))
  return root
}

/** By an account that can install nothing: it finds no `apt-get`. */
function npmStart(checkout: Checkout) {
  const root = createCheckout(checkout)
  const bin = tempDir()
  // A test runner started through npm may have node_modules folders in PATH. Without them the
  // links below lead to the machine's own programs.
  const folders = process.env.PATH!.split(delimiter).filter((folder) => !folder.includes('node_modules'))
  for (const name of ['node', 'npm', 'sh'])
    symlinkSync(folders.map((folder) => join(folder, name)).find(existsSync)!, join(bin, name))
  const settings = { npm_config_registry: CLOSED_PORT, npm_config_fetch_retries: '0' }
  // By these npm leaves out what builds, and the runtime.
  const env = { HOME: root, PATH: bin, NODE_ENV: 'production', npm_config_omit: 'optional', ...settings }
  // The environment is passed whole, so nothing of the test process leaks in. `--silent` keeps
  // npm's own lines out of stdout, which would otherwise not parse as JSON.
  const { stdout, stderr, status } = spawnSync('npm', ['start', '--silent'], { cwd: root, env, encoding: 'utf8' })
  // As bin/zolvar-headless asks.
  const [stamp, lock] = ['node_modules/.zolvar-setup', 'package-lock.json'].map((name) =>
    statSync(join(root, name), { throwIfNoEntry: false }),
  )
  // A missing stamp counts as not set up, and so does one that is no newer than the lock file.
  return { stdout, stderr, status, bin, isSetUp: Boolean(stamp && stamp.mtimeMs > lock!.mtimeMs) }
}

test('nothing of npm reaches the program, whose environment is that of the agent’s commands', () => {
  const { stdout, bin, isSetUp } = npmStart({})
  expect(isSetUp).toBe(true)
  const { PATH, ...env } = JSON.parse(stdout)
  // npm puts its node_modules/.bin folders in front of PATH when it runs a script; the exact match
  // shows that they are gone again.
  expect(PATH).toBe(bin)
  // The registry stays because the caller had set it. The variables npm adds for a script must go,
  // and so must the caller's other npm settings.
  expect(Object.keys(env).filter((name) => name.startsWith('npm_'))).toEqual(['npm_config_registry'])
  expect(env.NODE_USE_SYSTEM_CA).toBe('1')
})

test('npm leaves out nothing for the machine’s own Node.js, on which none of it runs', () => {
  const { packages } = JSON.parse(readFileSync(join(APP_ROOT, '../package-lock.json'), 'utf8'))
  // It skips a package made for one system if its `engines` exclude that Node.js. A new version brings them: delete them.
  const limited = Object.keys(packages).filter((folder) => packages[folder].os && packages[folder].engines)
  expect(limited).toEqual([])
})

// The Windows part is in the lock file too but must not be reported, because npm skips it on Linux
// by its `os`. In the second case the loader's message about libatomic.so.1 has to become the
// command that installs the library.
for (const [missing, checkout, named] of [
  [
    'a package that npm could not fetch',
    { parts: { 'part-linux': OWN_SYSTEM, 'part-windows': { os: ['win32'], cpu: ['x64'] } } },
    'npm could not fetch part-linux from its registry.',
  ],
  [
    'a library of the system',
    { runtime: 'echo "node: error while loading shared libraries: libatomic.so.1: cannot open" >&2; exit 127' },
    'sudo apt install libatomic1',
  ],
] satisfies [string, Checkout, string][])
  test(`the set-up names what is missing, and is not done: ${missing}`, () => {
    const { stderr, status, isSetUp } = npmStart(checkout)
    expect(stderr).toContain(named)
    // A stamp left behind by a failed set-up would make the checkout count as ready.
    expect([status, isSetUp]).toEqual([1, false])
  })
