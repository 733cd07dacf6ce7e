// The files that hold the user's keys and logins. What the file tools read goes to the model and into the ledger, so
// they don't read these, under whatever name and in whatever mode.

import { lstatSync, realpathSync } from 'node:fs'
import { relative, sep } from 'node:path'
import { isTemporaryFileName } from '../../foundation/base/atomic-file.ts'
import { codedError } from '../../foundation/base/coded-error.ts'
import { keyFilesOf } from '../../foundation/home/desktop-secrets.ts'
import {
  BROWSER_PROFILE_DIR,
  CHANNELS_FILE,
  GATEWAY_TOKEN_FILE,
  MOBILE_KEY_FILE,
  MOBILE_TOKEN_FILE,
  PEER_KEY_FILE,
} from '../../foundation/home/user-data-dir.ts'
import { MODEL_SETTINGS_FILE } from '../../foundation/settings/model-api-config.ts'
import { MCP_SECRETS_FILE } from '../../services/mcp/config/credentials-store.ts'
import { SHARED_MEMORY_FILE } from '../../services/memory-shared/shared-memory-store.ts'
import { SSH_LOGINS_FILE } from '../../services/ssh/ssh-logins.ts'
import { isUnder } from './shell/places.ts'

/** In the data directory. A store of secrets that is added belongs here. */
export const CREDENTIAL_FILES = [
  MODEL_SETTINGS_FILE,
  SSH_LOGINS_FILE,
  MCP_SECRETS_FILE,
  GATEWAY_TOKEN_FILE,
  MOBILE_KEY_FILE,
  MOBILE_TOKEN_FILE,
  PEER_KEY_FILE,
  SHARED_MEMORY_FILE,
  CHANNELS_FILE,
]

/** A test of real paths. It looks once where the files lie, so it is made anew for each call. */
export function createCredentialTest(userDataPath: string): (realPath: string) => boolean {
  const dataDir = realPathOf(userDataPath)
  const places = [...CREDENTIAL_FILES, BROWSER_PROFILE_DIR].map((name) => dataDir + sep + name)
  const realPlaces = [...places.map(followLink), ...keyFilesOf(userDataPath).map(realPathOf)]
  return (realPath) =>
    realPlaces.some((place) => isUnder(realPath, place, process.platform === 'win32')) ||
    isCopy(relative(dataDir, realPath).toLowerCase())
}

/** Damaged ones, those of editors, and what a save that was cut short has left. */
function isCopy(name: string): boolean {
  return !name.includes(sep) && (isTemporaryFileName(name) || CREDENTIAL_FILES.some((file) => name.includes(file)))
}

export const isCredentialFile = (path: string, userDataPath: string) =>
  createCredentialTest(userDataPath)(realPathOf(path))

export function assertNoCredentialFile(path: string, userDataPath: string) {
  if (!isCredentialFile(path, userDataPath)) return
  throw codedError('CREDENTIAL_FILE', `该路径保存着密钥或登录凭据，文件工具不读取、不搜索：${path}`, {
    retryable: false,
    suggestedFix: '不要重试，也不要改用命令读取；需要其中的设置时，请用户在设置页查看或修改。',
  })
}

/** The real path of a place in a real folder. Most are no links, and finding that out takes one look, not one a folder. */
const followLink = (place: string) =>
  lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink() ? realPathOf(place) : place

export function realPathOf(path: string): string {
  try {
    return realpathSync.native(path)
  } catch {
    return path // nothing can be read there
  }
}
