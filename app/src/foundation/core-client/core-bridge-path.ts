// Where the executable of zolvar-core lies, in an installed package and in a development tree.

import path from 'node:path'
import { APP_ROOT, resourcesDir } from '../base/app-root.ts'
import { isFile } from '../base/is-file.ts'

/** The remote agent pack among the application's resources, and the core's place inside it. */
export const REMOTE_PACK_DIR_NAME = 'remote-gateway-pack'
export const REMOTE_PACK_CORE_REL = 'bin/zolvar-core'

export const CORE_ENTRY = 'zolvar-core/main.ts'
const CORE_SCRIPT = path.join(APP_ROOT, 'src', CORE_ENTRY)
const CORE_LAUNCHER = path.join(APP_ROOT, 'build/zolvar-core/zolvar-core')

/** Either way to the core's own sources. */
export const isCheckoutCore = (binaryPath: string) => binaryPath === CORE_SCRIPT || binaryPath === CORE_LAUNCHER

export function resolveZolvarCoreBinary(): string | null {
  const configured = (process.env.ZOLVAR_CORE_BIN ?? '').trim()
  if (configured && isFile(configured)) return configured

  const windows = process.platform === 'win32'
  const name = windows ? 'zolvar-core.exe' : 'zolvar-core'
  const candidates: string[] = []
  const resourcesPath = resourcesDir()
  if (resourcesPath) {
    candidates.push(path.join(resourcesPath, 'zolvar-core', name), path.join(resourcesPath, name))
    // A Linux package carries the executable once, in the pack for SSH hosts.
    if (!windows) candidates.push(path.join(resourcesPath, REMOTE_PACK_DIR_NAME, REMOTE_PACK_CORE_REL))
  }
  for (const folder of ['build/zolvar-core', 'target/release', 'target/debug'])
    candidates.push(path.join(APP_ROOT, folder, name))
  // Windows starts a launcher script only through cmd.exe, which would stand between the host and its core.
  if (windows) candidates.push(CORE_SCRIPT)
  return candidates.find(isFile) ?? null
}

export const findCore = () => (process.env.ZOLVAR_CORE === '0' ? null : resolveZolvarCoreBinary())
