// An upgrade removes the files of the version that still runs, which may go on for days. What that would have loaded at
// first use is loaded as soon as the new version's files begin to come.
import { readdirSync, unwatchFile, watchFile } from 'node:fs'
import { registerHooks } from 'node:module'
import { dirname } from 'node:path'
import { pathToFileURL } from 'node:url'
import { resourcesDir } from './app-root.ts'
import { currentBundleOf } from './run-program.ts'

/** An upgrade takes several seconds from the new folder to the removal of the old one. */
const LOOK_EVERY_MS = 1000

async function loadAllPieces(folder: string) {
  const place = `${pathToFileURL(folder).href}/`
  await Promise.allSettled(readdirSync(folder).map((piece) => import(place + piece))) // some are for another system
  // The runtime looks for the file of each import, also when its module is loaded already.
  registerHooks({
    resolve: (name, context, next) =>
      name.startsWith('./') && context.parentURL?.startsWith(place)
        ? { url: place + name.slice(2), format: 'module', shortCircuit: true }
        : next(name, context),
  })
}

/** `entry` is the running program's. */
export function outliveUpgrades(entry: string, log: (line: string) => void) {
  const bundle = resourcesDir() && currentBundleOf(entry)
  if (!bundle) return
  const folder = dirname(bundle)
  const versions = dirname(folder) // the new one's folder is made beside this one
  // By looking: an editor may have used up the watches that the system gives a user.
  watchFile(versions, { persistent: false, interval: LOOK_EVERY_MS }, () => {
    unwatchFile(versions)
    loadAllPieces(folder).then(() => log('程序正在升级：已载入其余模块，当前版本可继续运行'), log)
  })
}
