// The application's own folder, which holds `src`, `assets` and `build`, and what lies around it once it is installed.
import { join, resolve } from 'node:path'

export const APP_ROOT = resolve(import.meta.dirname, '../../..')

/** Of the installed desktop's launcher, without the ending that it has on Windows. */
export const EXECUTABLE_NAME = 'zolvaragent'

/** Null in a run from the sources: only what a package starts has it. */
export const resourcesDir = () => ('resourcesPath' in process ? String(process.resourcesPath) : null)

/** What starts the installed desktop, with no argument needed. */
export function installedExecutable(): string | null {
  const resources = resourcesDir()
  return resources && join(resources, '..', EXECUTABLE_NAME + (process.platform === 'win32' ? '.exe' : ''))
}
