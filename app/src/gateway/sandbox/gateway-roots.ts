// What the gateway derives from its workspaces and permissions: the folders that may be read and written, and the
// sandbox that every write, command and computer action passes.

import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { getStopOfCall } from '../../foundation/core-client/run-cancel.ts'
import {
  systemTempDir,
  zolvarDefaultWorkspaceDir,
  zolvarHome,
  zolvarMemoryDir,
  zolvarSkillsDir,
  zolvarUserHome,
} from '../../foundation/home/agent-home.ts'
import { deployFiles } from '../../foundation/home/deploy-config.ts'
import {
  ALIVE_SETTINGS_FILE,
  ALIVE_STATE_FILE,
  BROWSER_PROFILE_DIR,
  LEDGER_FILE,
  LSP_SERVERS_FILE,
  LSP_STUBS_DIR,
  MCP_PACKAGES_DIR,
  MCP_SERVERS_FILE,
  PEER_DIR,
  PERMISSIONS_FILE,
  PLANS_FILE,
  UNDO_DIR,
  UPDATES_DIR,
  WORKPLACE_MONITOR_FILE,
  WORKSPACE_FILE,
} from '../../foundation/home/user-data-dir.ts'
import { zolvarMdPath } from '../../foundation/home/zolvar-md.ts'
import { raceAbortable } from '../../foundation/llm/llm-reconnect-retry.ts'
import { REMOTE_SHARED_TMP_ROOT } from '../../foundation/workspace/path-policy.ts'
import { fileState } from '../../services/files/file-replace.ts'
import { KNOWN_HOSTS_FILE } from '../../services/ssh/host-keys.ts'
import type { Workspaces } from '../workspaces.ts'
import { CREDENTIAL_FILES } from './credential-files.ts'
import {
  type HostPermissions,
  loadPermissions,
  normalizePermissions,
  readPermissions,
  savePermissions,
  stripDerivedPermissions,
  withSandboxMode,
} from './host-permissions.ts'
import type { SandboxApprovals } from './sandbox-approvals.ts'
import { SANDBOX_MODES } from './sandbox-modes.ts'
import {
  normalizeSandboxMode,
  SANDBOX_MODE_META,
  type SandboxContext,
  type SandboxDecision,
  type SandboxMode,
  type SandboxRefusal,
  sandboxErrorFor,
} from './sandbox-policy.ts'

export interface SandboxContextOptions {
  cwd?: string | null
  /** The call works on an SSH host. */
  remote?: { workspaceRoot: string; homeDir: string } | null
  /** Another than the one that is set. */
  mode?: SandboxMode
}

export interface SandboxGuardOptions {
  tool?: string
  sessionId?: string | null
  /** Its directory becomes writable for the session when the user approves. */
  path?: string | null
  remote?: boolean
  /** The command, or what would be written: the user sees it. */
  act?: string
}

/** The sandbox as the handlers see it. */
export interface GatewaySandbox {
  context(options?: SandboxContextOptions): SandboxContext
  /** Null when the action may go ahead. It may wait for the user. */
  guard(decision: SandboxDecision | null | undefined, options?: SandboxGuardOptions): Promise<SandboxRefusal | null>
  approvals: SandboxApprovals
  /** The folders of this machine that the user approved for the session. */
  grantedWriteRoots(sessionId: string | null): string[]
  /** Makes the folder of a path one of them. */
  addWriteRoot(sessionId: string | null, absPath: string): void
  writableRoots(): string[]
}

export interface GatewayRootsOptions {
  userDataPath: string
  /** Always readable and writable. */
  readableDir: string
  extraReadRoots?: string[]
  log?: (line: string) => void
  /** Instead of the stored record. */
  permissions?: Partial<HostPermissions> | null
  /** For this process only; never stored. */
  sandboxModeOverride?: string | null
}

export interface GatewayRootsDeps {
  workspaces: Pick<Workspaces, 'getShownSession' | 'getShownFolder' | 'getBoundFolders'>
  approvals: SandboxApprovals
  onChange: () => void
}

/**
 * Files and folders that say what the agent may do and where, who may call it, which programs start outside the sandbox,
 * what a rollback writes, and to whom its data and the user's passwords go.
 */
const SETTINGS_FILES = [
  ...CREDENTIAL_FILES,
  PERMISSIONS_FILE,
  KNOWN_HOSTS_FILE,
  LSP_SERVERS_FILE,
  LSP_STUBS_DIR,
  MCP_SERVERS_FILE,
  MCP_PACKAGES_DIR,
  PLANS_FILE,
  ALIVE_SETTINGS_FILE,
  ALIVE_STATE_FILE,
  PEER_DIR,
  WORKPLACE_MONITOR_FILE,
  BROWSER_PROFILE_DIR,
  UPDATES_DIR,
  WORKSPACE_FILE,
  ...['', '-wal', '-shm', '-journal', '-pair'].map((ending) => LEDGER_FILE + ending),
  UNDO_DIR,
]

export const settingsFilesIn = (userData: string) =>
  [...SETTINGS_FILES, ...deployFiles()].map((name) => resolve(userData, name))

const missingRootsLogged = new Set<string>()

export type GatewayRoots = ReturnType<typeof createGatewayRoots>

export function createGatewayRoots(
  { userDataPath, readableDir, extraReadRoots = [], log = () => {}, ...options }: GatewayRootsOptions,
  { workspaces, approvals, onChange }: GatewayRootsDeps,
) {
  const permissionsPath = resolve(userDataPath, PERMISSIONS_FILE)
  let stored = normalizePermissions(options.permissions ?? loadPermissions(permissionsPath))
  let storedState = fileState(permissionsPath)
  /** Until the user chooses a mode. */
  let modeOverride = options.sandboxModeOverride
  let permissions = permissionsInForce()
  /** Kept between changes, because some calls ask once for each of many files. */
  let roots: { readable: string[]; writable: string[] } | null = null

  function permissionsInForce() {
    return modeOverride ? withSandboxMode(stored, modeOverride) : stored
  }

  function adopt(record: HostPermissions) {
    const before = normalizeSandboxMode(permissions.sandboxMode)
    stored = record
    storedState = fileState(permissionsPath)
    permissions = permissionsInForce()
    const after = normalizeSandboxMode(permissions.sandboxMode)
    if (SANDBOX_MODES.indexOf(after) < SANDBOX_MODES.indexOf(before)) {
      approvals.clearAll()
      log(`SANDBOX_GRANTS_CLEARED ${before} -> ${after}`)
    }
    onChange()
  }

  /** What the user has changed in another program on the same data holds here too. A file that is gone allows nothing new. */
  function currentPermissions() {
    const state = fileState(permissionsPath)
    const changed = state === storedState ? null : readPermissions(permissionsPath)
    storedState = state
    if (changed) adopt(changed)
    return permissions
  }

  function currentRoots() {
    roots ??= { readable: collectReadRoots(), writable: collectWritableRoots() }
    return roots
  }

  function collectReadRoots(): string[] {
    if (permissions.unrestrictedPaths === true) return uniqueResolvedRoots(localVolumeRoots())
    return uniqueResolvedRoots([
      readableDir,
      userDataPath,
      zolvarHome(),
      zolvarSkillsDir(),
      zolvarDefaultWorkspaceDir(),
      zolvarUserHome(),
      systemTempDir(),
      ...extraReadRoots,
      workspaces.getShownFolder(),
      ...workspaces.getBoundFolders(), // tasks of sessions in the background read there
    ]).filter(keepExistingReadRoot)
  }

  /** The core refuses a whole list for one missing root. */
  function keepExistingReadRoot(root: string): boolean {
    if (existsSync(root)) return true
    const key = process.platform === 'win32' ? root.toLowerCase() : root
    if (!missingRootsLogged.has(key)) {
      missingRootsLogged.add(key)
      log(`工作区目录不存在，已跳过: ${root}（可在界面重新选择工作区）`)
    }
    return false
  }

  /** The one place that says what each mode may write. */
  function writableRootsForMode(mode = getSandboxMode()): { internal: string[]; workspace: string[] } {
    switch (mode) {
      case 'danger-full-access':
        return { internal: localVolumeRoots(), workspace: [] }
      case 'read-only':
        return { internal: internalWriteRoots(), workspace: [] }
      default:
        return { internal: [...internalWriteRoots(), systemTempDir()], workspace: workspaceWriteRoots() }
    }
  }

  function collectWritableRoots(): string[] {
    const { internal, workspace } = writableRootsForMode()
    return uniqueResolvedRoots([...internal, ...workspace])
  }

  /** Not the whole agent home: it contains the default workspace, which the mode governs. */
  const internalWriteRoots = () => [userDataPath, readableDir, zolvarSkillsDir(), zolvarMemoryDir(), zolvarMdPath()]

  function workspaceWriteRoots(): string[] {
    const shown = workspaces.getShownFolder()
    return [...(shown ? [shown] : []), zolvarDefaultWorkspaceDir(), ...workspaces.getBoundFolders()]
  }

  const getSandboxMode = (): SandboxMode => normalizeSandboxMode(currentPermissions().sandboxMode)

  function sandboxContext({ cwd, remote, mode = getSandboxMode() }: SandboxContextOptions = {}): SandboxContext {
    if (remote) {
      const workspaceRoot = remote.workspaceRoot || '/'
      return {
        mode,
        remote: true,
        workspaceRoots: [workspaceRoot, REMOTE_SHARED_TMP_ROOT],
        internalRoots: [],
        cwd: cwd || workspaceRoot,
        homeDir: remote.homeDir || '',
      }
    }
    return {
      mode,
      workspaceRoots: workspaceWriteRoots(),
      internalRoots: writableRootsForMode(mode).internal,
      settingsFiles: settingsFilesIn(userDataPath),
      ...(cwd && { cwd }),
      homeDir: zolvarUserHome(),
    }
  }

  /** A call without a session is asked about in the name of the one that the window shows. */
  const askedFor = (sessionId: string | null | undefined) => sessionId || workspaces.getShownSession()

  /** The one entry through which a decision is enforced. Null: go ahead. */
  async function sandboxGuard(
    decision: SandboxDecision | null | undefined,
    { tool = '', sessionId, path, remote, act }: SandboxGuardOptions = {},
  ): Promise<SandboxRefusal | null> {
    if (!decision || decision.action === 'allow') return null
    const { mode, category } = decision
    if (decision.action === 'deny') {
      log(`SANDBOX_DENY tool=${tool} mode=${mode} detail=${(decision.detail ?? '').slice(0, 160)}`)
      return sandboxErrorFor(decision)
    }
    const asked = approvals.ask(decision, {
      sessionId: askedFor(sessionId),
      tool,
      path,
      remote: remote === true,
      act,
    })
    // A stop does not wait for the calls that went first meanwhile.
    const { granted, reason, noChannel, expired } = await raceAbortable(asked, getStopOfCall())
    if (granted) {
      log(`SANDBOX_APPROVED tool=${tool} mode=${mode} category=${category}`)
      return null
    }
    const marks = (noChannel ? ' noChannel=1' : '') + (expired ? ' expired=1' : '')
    log(`SANDBOX_DECLINED tool=${tool} mode=${mode} category=${category} reason=${reason}${marks}`)
    return sandboxErrorFor(decision, { declined: !noChannel && !expired, noChannel, expired })
  }

  const getPermissions = (): HostPermissions => ({ ...currentPermissions() })

  function setPermissions(next: Partial<HostPermissions> | null | undefined): HostPermissions {
    const incoming = next && typeof next === 'object' ? next : {}
    // A stored `unrestrictedPaths` would read as a new wish to open everything.
    currentPermissions()
    const merged = { ...stripDerivedPermissions(stored), ...incoming }
    const record = incoming.unrestrictedPaths === true ? merged : withSandboxMode(merged, merged.sandboxMode)
    const saved = savePermissions(permissionsPath, record)
    if (incoming.sandboxMode || incoming.unrestrictedPaths === true) modeOverride = null
    adopt(saved)
    return getPermissions()
  }

  function getSandboxState() {
    const mode = getSandboxMode()
    return {
      mode,
      meta: SANDBOX_MODE_META[mode],
      writableRoots: collectWritableRoots(),
      grants: approvals.snapshot(),
    }
  }

  const sandbox: GatewaySandbox = {
    context: sandboxContext,
    guard: sandboxGuard,
    approvals,
    grantedWriteRoots: (sessionId) => approvals.grantedPathsFor(askedFor(sessionId)),
    addWriteRoot: (sessionId, path) => approvals.rememberPath(askedFor(sessionId), path),
    writableRoots: collectWritableRoots,
  }

  return {
    sandbox,
    getReadRoots: () => currentRoots().readable,
    getWritableRoots: () => currentRoots().writable,
    /** After each change of a workspace or a permission. */
    forgetRoots() {
      roots = null
    },
    writableRootsForMode,
    getSandboxMode,
    sandboxGuard,
    getPermissions,
    setPermissions,
    getSandboxState,
  }
}

/** The root of every local volume, looked up afresh. */
function localVolumeRoots(): string[] {
  if (process.platform !== 'win32') return [resolve('/')]
  const drives: string[] = []
  for (let letter = 65; letter <= 90; letter++) {
    const root = `${String.fromCharCode(letter)}:\\`
    if (existsSync(root)) drives.push(root)
  }
  return drives.length ? drives : [resolve('/')]
}

/** Absolute paths without empty ones and repetitions; the first form of each stays. */
function uniqueResolvedRoots(paths: readonly (string | null | undefined)[]): string[] {
  const roots = new Map<string, string>()
  for (const path of paths) {
    if (!path) continue
    const root = resolve(path)
    const key = process.platform === 'win32' ? root.toLowerCase() : root
    if (!roots.has(key)) roots.set(key, root)
  }
  return [...roots.values()]
}
