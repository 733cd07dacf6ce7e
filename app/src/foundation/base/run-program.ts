// `node run-program.ts <entry> …` runs a program from its bundle while that is current, else from its sources as they are
// written. Loading hundreds of modules one by one takes longer than all the rest of a start.
//
// It imports nothing, not even from the runtime: an import of a built-in module loads all that the module can offer.
const { readFileSync, statSync } = process.getBuiltinModule('node:fs')
const { resolve } = process.getBuiltinModule('node:path')
const { pathToFileURL } = process.getBuiltinModule('node:url')

const app = resolve(import.meta.dirname, '../../..')

/** Paths are below the application's folder. */
export interface BundleRecord {
  bundle: string
  /** Each file that went into it, with the time of its last change. */
  sources: [file: string, changedAt: number][]
}

/** `entry` is a path below `src`. */
export const bundleFolderOf = (entry: string) => resolve(app, 'build/programs', entry.replace(/\.ts$/, ''))
export const bundleRecordOf = (entry: string) => resolve(bundleFolderOf(entry), 'current.json')

/** Unlike the time of modification, this one can't be set back. */
export const changedAt = (file: string) => statSync(`${app}/${file}`).ctimeMs

export function currentBundleOf(entry: string): string | null {
  try {
    const { bundle, sources }: BundleRecord = JSON.parse(readFileSync(bundleRecordOf(entry), 'utf8'))
    const isInstalled = 'resourcesPath' in process // installing gives each file a new time, and nobody edits them there
    return isInstalled || sources.every(([file, time]) => changedAt(file) === time) ? resolve(app, bundle) : null
  } catch {
    return null // never built, or a source is gone
  }
}

/** The file that runs as this program now. */
export const programOf = (entry: string) => currentBundleOf(entry) ?? resolve(app, 'src', entry)

export const importProgram = <Program>(entry: string): Promise<Program> => import(pathToFileURL(programOf(entry)).href)

if (import.meta.main) {
  // An office's own certificate, or that of its proxy, stands only in the system's store, where browsers find it. The
  // launchers have this process trust it: so do the core, npm and MCP servers.
  process.env['NODE_USE_SYSTEM_CA'] ??= '1'
  // Nothing is loaded for this: the runtime looks for packages around the working folder, which may be closed to the user.
  const resources = resolve(app, '..')
  if (statSync(`${resources}/installed.cjs`, { throwIfNoEntry: false }))
    Object.assign(process, { resourcesPath: resources })
  process.argv.splice(1, 2, programOf(process.argv[2]!))
  process.getBuiltinModule('node:module').runMain()
}
