// The application's own folder, which holds `src`, `assets` and `build`.
import { resolve } from 'node:path'

export const APP_ROOT = resolve(import.meta.dirname, '../../..')

/** Null in a run from the sources. A packaged application is told by its folder of resources. */
export const installedExecutable = () => ('resourcesPath' in process ? process.execPath : null)
