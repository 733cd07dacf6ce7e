// Makes the two Debian packages, the Windows installer and the feed files that announce them.
//
//   --out DIR   where they go; app/build/packages without it
//   --only SYS  for linux or for win32 alone
//   --quick     hardly compresses, and takes seconds in place of minutes
//
// The feed files are signed when ZOLVAR_UPDATE_KEY names a file that holds a private Ed25519 key as PEM.
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempDisposableSync, readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { APP_ROOT } from '../src/foundation/base/app-root.ts'
import { APP_VERSION } from '../src/foundation/base/app-version.ts'
import { feedFileName, makeFeedEntry, publicKeyLine, signFeedEntry } from '../src/services/update/feed.ts'
import type { Contents } from './package/contents.ts'
import { buildDesktopDeb, buildHeadlessDeb } from './package/debian.ts'
import { SYSTEMS, type System } from './package/dependencies.ts'
import { collectResources } from './package/resources.ts'
import { buildInstaller } from './package/windows.ts'

const { values: options } = parseArgs({
  options: {
    out: { type: 'string', default: join(APP_ROOT, 'build', 'packages') },
    only: { type: 'string' },
    quick: { type: 'boolean', default: false },
  },
})
const systems = SYSTEMS.filter((system) => system === (options.only ?? system))
if (!systems.length) throw new Error(`--only takes one of: ${SYSTEMS.join(', ')}`)
const out = resolve(options.out)
const { ZOLVAR_UPDATE_KEY: keyFile } = process.env
const key = keyFile && readFileSync(keyFile, 'utf8')
console.log(key ? `Signing for updates.publicKey ${publicKeyLine(key)}` : 'No ZOLVAR_UPDATE_KEY: the feed is unsigned.')

async function announce(system: System, file: string): Promise<string[]> {
  const entry = await makeFeedEntry(`${system}-x64`, APP_VERSION, file)
  const feedFile = join(out, feedFileName(`${system}-x64`))
  writeFileSync(feedFile, `${JSON.stringify(key ? signFeedEntry(entry, key) : entry, null, 2)}\n`)
  return [file, feedFile]
}

process.umask(0o022) // the modes of the folders become those of the installed ones
execFileSync(process.execPath, [join(APP_ROOT, 'scripts/build-pack.ts')], { stdio: 'inherit' })
mkdirSync(out, { recursive: true })
using scratch = mkdtempDisposableSync(join(APP_ROOT, 'build', 'packaging-'))
const order = { out, scratch: scratch.path, quick: options.quick }

const BUILDERS: Record<System, (resources: Contents) => Promise<string[]>[]> = {
  linux: (resources) => [
    buildDesktopDeb(resources, order).then((file) => announce('linux', file)),
    buildHeadlessDeb(resources, order).then((file) => [file]), // apt updates it
  ],
  win32: (resources) => [buildInstaller(resources, order).then((file) => announce('win32', file))],
}

const collected = await Promise.all(systems.map(collectResources))
const builds = systems.flatMap((system, at) => BUILDERS[system](collected[at]!))
await Promise.allSettled(builds) // none may still run when the scratch folder is removed
console.log((await Promise.all(builds)).flat().join('\n'))
