// Where the application keeps its data: one rule for the desktop and the headless program, and its one-time migration.

import { cpSync, existsSync, lstatSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { homedir as osHomedir } from 'node:os'
import { join, resolve } from 'node:path'

export const USER_DATA_DIR = 'zolvaragent'
/** In the data directory: the pages' browser keeps its cookies and storage there. */
export const BROWSER_PROFILE_DIR = 'browser'
export const PERMISSIONS_FILE = 'host-permissions.json'
export const CHANNELS_FILE = 'channels.json'
export const GATEWAY_TOKEN_FILE = 'gateway-token.txt'
export const MOBILE_TOKEN_FILE = 'mobile-bridge-token.txt'
export const MOBILE_KEY_FILE = 'mobile-bridge.key'
export const LSP_SERVERS_FILE = 'lsp.json'
export const LSP_STUBS_DIR = 'lsp-stubs'
export const MCP_SERVERS_FILE = 'mcp.json'
export const MCP_PACKAGES_DIR = 'mcp-packages'
export const PLANS_FILE = 'plans.json'
export const ALIVE_DIR_NAME = 'alive'
export const ALIVE_SETTINGS_FILE = `${ALIVE_DIR_NAME}/settings.json`
export const ALIVE_STATE_FILE = `${ALIVE_DIR_NAME}/state.json`
export const PEER_DIR = 'peer'
export const PEER_KEY_FILE = 'peer-identity.key'
export const UPDATES_DIR = 'updates'
export const WORKPLACE_MONITOR_FILE = 'workplace-monitor.json'
/** The folder that sessions without one of their own work in. */
export const WORKSPACE_FILE = 'workspace.json'
/** Every conversation, with its workspace. */
export const LEDGER_FILE = 'ledger.sqlite'
/** What to do about a damaged one. */
export const LEDGER_ADVICE = `请退出程序，用备份换下 ${LEDGER_FILE}；没有备份就把它移走，重新启动后从空的历史开始`
export const UNDO_DIR = 'undo-sessions'
const LEGACY_USER_DATA_DIR = 'tess-moor-agent'
export const MIGRATION_MARKER = '.migrated-from-tess-moor-agent'

export interface PlatformOptions {
  platform?: NodeJS.Platform
  env?: NodeJS.ProcessEnv
  homedir?: string
}

/** The same directory that the desktop shell reports for the platform. */
export function defaultAppDataDir({
  platform = process.platform,
  env = process.env,
  homedir = osHomedir(),
}: PlatformOptions = {}): string {
  if (platform === 'win32') return env.APPDATA || join(homedir, 'AppData', 'Roaming')
  if (platform === 'darwin') return join(homedir, 'Library', 'Application Support')
  return env.XDG_CONFIG_HOME || join(homedir, '.config')
}

/** ZOLVAR_USER_DATA wins over the command line, so that a hand-started program meets the service's data. */
export function resolveUserDataDir(
  options: PlatformOptions & { appDataDir?: string; overrideDir?: string } = {},
): string {
  const { env = process.env, overrideDir, appDataDir } = options
  const chosen = env.ZOLVAR_USER_DATA?.trim() || overrideDir?.trim()
  return resolve(chosen || join(appDataDir || defaultAppDataDir(options), USER_DATA_DIR))
}

/** Copies the former product directory once. It is never changed, and an existing target is never merged into. */
export function migrateLegacyUserData(targetDir: string, legacyDir: string) {
  const marker = join(targetDir, MIGRATION_MARKER)
  if (targetDir === legacyDir || existsSync(marker)) return
  const time = new Date().toISOString()
  if (!existsSync(legacyDir)) {
    mkdirSync(targetDir, { recursive: true, mode: 0o700 }) // it holds every conversation
    writeFileSync(marker, `fresh:${time}`)
    return
  }
  if (!existsSync(targetDir)) copyWhole(legacyDir, targetDir)
  writeFileSync(marker, `from:${legacyDir}:${time}`)
}

/** The target appears only when it is complete: an interrupted copy is made again at the next start. */
function copyWhole(from: string, to: string) {
  const partial = `${to}.partial-${process.pid}`
  try {
    cpSync(from, partial, { recursive: true, verbatimSymlinks: true, filter: isStored })
    renameSync(partial, to)
  } catch (error) {
    rmSync(partial, { recursive: true, force: true })
    throw error
  }
}

/** A socket or pipe left behind by a former run is no data and cannot be copied. */
function isStored(path: string) {
  const status = lstatSync(path)
  return status.isFile() || status.isDirectory() || status.isSymbolicLink()
}

/** Fixes the desktop program's data directory and answers it. Runs before any module reads the directory. */
export function configure(appDataDir = defaultAppDataDir()): string {
  const target = resolveUserDataDir({ appDataDir })
  try {
    migrateLegacyUserData(target, join(appDataDir, LEGACY_USER_DATA_DIR))
  } catch (error) {
    console.warn('[app-paths] userData 迁移失败:', error instanceof Error ? error.message : error)
  }
  if (process.platform === 'win32') process.title = USER_DATA_DIR
  return target
}

/** The folder that the gateway may always read and write: its log and the attachment library lie there. */
export const gatewayReadableDir = (userData: string) => join(userData, 'gateway-readable')
