// What the tests of the Debian packages and of the Windows installer ask alike.
import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { generateKeyPairSync } from 'node:crypto'
import { copyFileSync, existsSync, globSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { System } from '../../scripts/package/dependencies.ts'
import { APP_ROOT } from '../../src/foundation/base/app-root.ts'
import { APP_VERSION } from '../../src/foundation/base/app-version.ts'
import { feedFileName, isSignedBy, parseFeedEntry, publicKeyLine, sha512Of } from '../../src/services/update/feed.ts'
import { writeFiles } from '../fixtures/files/write-files.ts'

const manifest: Record<string, object> = JSON.parse(readFileSync(join(APP_ROOT, 'package.json'), 'utf8'))

/** The others are the same files on both systems, and Wine is slow to load them. */
const NATIVE_PACKAGES = ['@napi-rs/keyring', 'koffi', 'onnxruntime-node', 'sharp', 'uiohook-napi']

/** Builds into `folder`, and answers the package that the feed announces there, after checking it as the updater would. */
export async function buildPackages(system: System, folder: string): Promise<string> {
  const { privateKey } = generateKeyPairSync('ed25519')
  writeFiles(folder, { 'key.pem': privateKey.export({ type: 'pkcs8', format: 'pem' }) })
  const args = ['--quick', '--only', system, '--out', '.']
  await promisify(execFile)(process.execPath, [join(APP_ROOT, 'scripts/package.ts'), ...args], {
    cwd: folder,
    env: { ...process.env, ZOLVAR_UPDATE_KEY: 'key.pem' },
  })

  const entry = parseFeedEntry(readFileSync(join(folder, feedFileName(`${system}-x64`)), 'utf8'), `${system}-x64`)
  const file = join(folder, entry.file)
  assert.deepEqual([entry.version, entry.size, entry.sha512], [APP_VERSION, statSync(file).size, await sha512Of(file)])
  assert.ok(isSignedBy(entry, publicKeyLine(privateKey)))
  return file
}

export function assertNothingForeign(system: System, resources: string) {
  const modules = join(resources, 'app/node_modules')
  const development = Object.keys(manifest.devDependencies!).filter((name) => existsSync(join(modules, name)))
  assert.deepEqual(development, [])
  const native = globSync('**/*.{node,dll,exe,dylib,so,so.*}', { cwd: modules })
  assert.ok(native.length > 0)
  assert.deepEqual(
    native.filter((file) => !file.includes(system) || !file.includes('x64') || file.includes('musl')),
    [],
  )
}

/** `run` starts the installed runtime with a script of the `app` folder, as the launchers do, and answers its output. */
export async function assertLateLoads(
  system: System,
  resources: string,
  run: (script: string, args: string[]) => Promise<string>,
) {
  const script = 'late-loads.mjs'
  copyFileSync(join(import.meta.dirname, script), join(resources, 'app', script))
  const output = await run(script, system === 'win32' ? NATIVE_PACKAGES : Object.keys(manifest.dependencies!))
  rmSync(join(resources, 'app', script))
  const found = JSON.parse(output.trim().split('\n').at(-1)!)
  assert.deepEqual(found, { shrunkTo: 7, hasCompiler: true, refusesWrites: true })
}
