// What the gateway derives from its workspaces and permissions: the folders that may be read and written, and the
// sandbox that every write, command and computer action passes.

import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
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
  LSP_SERVERS_FILE,
  LSP_STUBS_DIR,
  MCP_PACKAGES_DIR,
  MCP_SERVERS_FILE,
  PEER_DIR,
  PERMISSIONS_FILE,
  PLANS_FILE,
  UPDATES_DIR,
  WORKPLACE_MONITOR_FILE,
} from '../../foundation/home/user-data-dir.ts'
import { zolvarMdPath } from '../../foundation/home/zolvar-md.ts'
import { REMOTE_SHARED_TMP_ROOT } from '../../foundation/workspace/path-policy.ts'
import type { WorkspaceTarget } from '../../foundation/workspace/target.ts'
import { KNOWN_HOSTS_FILE } from '../../services/ssh/host-keys.ts'
import { CREDENTIAL_FILES } from './credential-files.ts'
import {
  type HostPermissions,
  loadPermissions,
  normalizePermissions,
  savePermissions,
  stripDerivedPermissions,
  withSandboxMode,
} from './host-permissions.ts'
import { createSandboxApprovals, type SandboxApprovalChannel, type SandboxApprovals } from './sandbox-approvals.ts'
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
}

export interface SandboxGuardOptions {
  tool?: string
  sessionId?: string | null
  /** Its directory becomes writable for the session when the user approves. */
  path?: string | null
  remote?: boolean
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
  /** For this process only; never stored by the construction. */
  sandboxModeOverride?: string | null
  requestSandboxApproval?: SandboxApprovalChannel | null
}

/**
 * Files and folders that say what the agent may do, who may call it, which programs start outside the sandbox, and to
 * whom its data and the user's passwords go.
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
]

export const settingsFilesIn = (userData: string) =>
  [...SETTINGS_FILES, ...deployFiles()].map((name) => resolve(userData, name))

const missingRootsLogged = new Set<string>()

export abstract class GatewayRoots {
  readonly userDataPath: string
  readonly readableDir: string
  readonly extraReadRoots: string[]
  readonly log: (line: string) => void
  readonly permissionsPath: string
  permissions: HostPermissions
  readonly sandboxApprovals: SandboxApprovals
  readonly sandbox: GatewaySandbox

  /** The session that the window shows. */
  activeSessionId: string | null = null
  readonly sessionWorkspaceTargets = new Map<string, WorkspaceTarget>()
  /** The global workspace when it is a folder of this machine. */
  workspaceRoot: string | null = null

  constructor(options: GatewayRootsOptions) {
    this.userDataPath = options.userDataPath
    this.readableDir = options.readableDir
    this.extraReadRoots = options.extraReadRoots ?? []
    this.log = options.log ?? (() => {})
    this.permissionsPath = resolve(options.userDataPath, PERMISSIONS_FILE)
    const stored = options.permissions ?? loadPermissions(this.permissionsPath)
    this.permissions = options.sandboxModeOverride
      ? withSandboxMode(stored, options.sandboxModeOverride)
      : normalizePermissions(stored)
    this.sandboxApprovals = createSandboxApprovals({ request: options.requestSandboxApproval, log: this.log })
    this.sandbox = {
      context: (context) => this.sandboxContext(context),
      guard: (decision, action) => this.sandboxGuard(decision, action),
      approvals: this.sandboxApprovals,
      // A call without a session is asked about in the name of the one that the window shows.
      grantedWriteRoots: (sessionId) => this.sandboxApprovals.grantedPathsFor(sessionId || this.activeSessionId),
      addWriteRoot: (sessionId, path) => this.sandboxApprovals.rememberPath(sessionId || this.activeSessionId, path),
      writableRoots: () => this._collectWritableRoots(),
    }
  }

  abstract getEffectiveWorkspaceTarget(): WorkspaceTarget | null
  abstract _refreshHandlers(): void

  /** The folder in effect; the global one counts only while no session is shown. */
  _currentLocalRoot(): string | null {
    const target = this.getEffectiveWorkspaceTarget()
    if (target?.kind === 'local') return target.path
    return this.activeSessionId ? null : this.workspaceRoot
  }

  _boundLocalRoots(): string[] {
    return [...this.sessionWorkspaceTargets.values()].flatMap((target) => (target.kind === 'local' ? target.path : []))
  }

  _collectReadRoots(): string[] {
    if (this.permissions.unrestrictedPaths === true) return uniqueResolvedRoots(localVolumeRoots())
    return uniqueResolvedRoots([
      this.readableDir,
      this.userDataPath,
      zolvarHome(),
      zolvarSkillsDir(),
      zolvarDefaultWorkspaceDir(),
      zolvarUserHome(),
      systemTempDir(),
      ...this.extraReadRoots,
      this._currentLocalRoot(),
      ...this._boundLocalRoots(), // tasks of sessions in the background read there
    ]).filter((root) => this._keepExistingReadRoot(root))
  }

  /** The core refuses a whole list for one missing root. */
  _keepExistingReadRoot(root: string): boolean {
    if (existsSync(root)) return true
    const key = process.platform === 'win32' ? root.toLowerCase() : root
    if (!missingRootsLogged.has(key)) {
      missingRootsLogged.add(key)
      this.log(`工作区目录不存在，已跳过: ${root}（可在界面重新选择工作区）`)
    }
    return false
  }

  /** The one place that says what each mode may write. */
  writableRootsForMode(): { internal: string[]; workspace: string[] } {
    switch (this.getSandboxMode()) {
      case 'danger-full-access':
        return { internal: localVolumeRoots(), workspace: [] }
      case 'read-only':
        return { internal: this._internalWriteRoots(), workspace: [] }
      default:
        return { internal: [...this._internalWriteRoots(), systemTempDir()], workspace: this._workspaceWriteRoots() }
    }
  }

  _collectWritableRoots(): string[] {
    const { internal, workspace } = this.writableRootsForMode()
    return uniqueResolvedRoots([...internal, ...workspace])
  }

  /** Not the whole agent home: it contains the default workspace, which the mode governs. */
  _internalWriteRoots(): string[] {
    return [this.userDataPath, this.readableDir, zolvarSkillsDir(), zolvarMemoryDir(), zolvarMdPath()]
  }

  _workspaceWriteRoots(): string[] {
    const current = this._currentLocalRoot()
    return [...(current ? [current] : []), zolvarDefaultWorkspaceDir(), ...this._boundLocalRoots()]
  }

  getSandboxMode(): SandboxMode {
    return normalizeSandboxMode(this.permissions.sandboxMode)
  }

  sandboxContext({ cwd, remote }: SandboxContextOptions = {}): SandboxContext {
    const mode = this.getSandboxMode()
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
      workspaceRoots: this._workspaceWriteRoots(),
      internalRoots: this.writableRootsForMode().internal,
      settingsFiles: settingsFilesIn(this.userDataPath),
      ...(cwd && { cwd }),
      homeDir: zolvarUserHome(),
    }
  }

  /** The one entry through which a decision is enforced. Null: go ahead. */
  async sandboxGuard(
    decision: SandboxDecision | null | undefined,
    { tool = '', sessionId, path, remote }: SandboxGuardOptions = {},
  ): Promise<SandboxRefusal | null> {
    if (!decision || decision.action === 'allow') return null
    const { mode, category } = decision
    if (decision.action === 'deny') {
      this.log(`SANDBOX_DENY tool=${tool} mode=${mode} detail=${(decision.detail ?? '').slice(0, 160)}`)
      return sandboxErrorFor(decision)
    }
    const { granted, reason, noChannel, expired } = await this.sandboxApprovals.ask(decision, {
      sessionId: sessionId || this.activeSessionId,
      tool,
      path,
      remote: remote === true,
    })
    if (granted) {
      this.log(`SANDBOX_APPROVED tool=${tool} mode=${mode} category=${category}`)
      return null
    }
    const marks = (noChannel ? ' noChannel=1' : '') + (expired ? ' expired=1' : '')
    this.log(`SANDBOX_DECLINED tool=${tool} mode=${mode} category=${category} reason=${reason}${marks}`)
    return sandboxErrorFor(decision, { declined: !noChannel && !expired, noChannel, expired })
  }

  getPermissions(): HostPermissions {
    return { ...this.permissions }
  }

  setPermissions(next: Partial<HostPermissions> | null | undefined): HostPermissions {
    const incoming = next && typeof next === 'object' ? next : {}
    // A stored `unrestrictedPaths` would read as a new wish to open everything.
    const merged = { ...stripDerivedPermissions(this.permissions), ...incoming }
    const before = this.getSandboxMode()
    const record = incoming.unrestrictedPaths === true ? merged : withSandboxMode(merged, merged.sandboxMode)
    this.permissions = savePermissions(this.permissionsPath, record)
    const after = this.getSandboxMode()
    if (SANDBOX_MODES.indexOf(after) < SANDBOX_MODES.indexOf(before)) {
      this.sandboxApprovals.clearAll()
      this.log(`SANDBOX_GRANTS_CLEARED ${before} -> ${after}`)
    }
    this._refreshHandlers()
    return this.getPermissions()
  }

  getSandboxState() {
    const mode = this.getSandboxMode()
    return {
      mode,
      meta: SANDBOX_MODE_META[mode],
      writableRoots: this._collectWritableRoots(),
      grants: this.sandboxApprovals.snapshot(),
    }
  }

  /** Without a channel every question is refused. */
  setSandboxApprovalChannel(channel: SandboxApprovalChannel | null | undefined) {
    this.sandboxApprovals.setRequest(channel)
  }

  /** For an answer that comes after the question has run out: it counts for the agent's next attempt. */
  applyLateSandboxApproval(requestId: string, decision: { granted?: unknown } | null | undefined) {
    return this.sandboxApprovals.resolveLater(requestId, decision?.granted === true)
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
