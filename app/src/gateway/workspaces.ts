// Where the agent works: the global workspace, that of each session, and the session that the window shows.

import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { atomicWriteFileSync } from '../foundation/base/atomic-file.ts'
import { codedError } from '../foundation/base/coded-error.ts'
import { readJsonFile } from '../foundation/base/json-file.ts'
import { messageOf, trimmed } from '../foundation/base/unknown-value.ts'
import { WORKSPACE_FILE } from '../foundation/home/user-data-dir.ts'
import {
  formatWorkspaceDisplay,
  isSameSshTarget,
  normalizeRemotePath,
  parseWorkspaceInput,
  projectWorkspacePath,
  type SshTarget,
  sshTargetKey,
  stripWorktreeSuffix,
  targetFromDisk,
  targetToDisk,
  type WorkspaceTarget,
  workspacePathForSession,
} from '../foundation/workspace/target.ts'
import type { PortForwardManager } from '../services/ssh/port-forwards.ts'
import type { SandboxApprovals } from './sandbox/sandbox-approvals.ts'
import type { WorkspaceSsh } from './ssh/workspace-ssh.ts'
import type { WorkspaceWatches } from './workspace-watches.ts'

export interface WorkspaceView {
  kind: 'local' | 'ssh'
  workspacePath: string | null
  /** The project that the workspace belongs to; routing keeps the worktree. */
  displayPath: string
  sshConnected: boolean
  activeSessionId: string | null
  ssh?: Omit<SshTarget, 'kind'>
}

export type WorkspaceInput = string | WorkspaceTarget | null | undefined

export interface WorkspacesDeps {
  userDataPath: string
  log: (line: string) => void
  ssh: WorkspaceSsh
  watches: Pick<WorkspaceWatches, 'sync' | 'notifyWorkspaceOpened'>
  approvals: Pick<SandboxApprovals, 'clearSession'>
  getPortForwards: () => PortForwardManager | null
  /** What a call may reach is another now. */
  onChange: () => void
}

export type Workspaces = ReturnType<typeof createWorkspaces>

export function createWorkspaces(deps: WorkspacesDeps) {
  const { log, ssh, watches, onChange } = deps
  const file = join(deps.userDataPath, WORKSPACE_FILE)
  const bindings = new Map<string, WorkspaceTarget>()
  let shownSession: string | null = null
  let global: WorkspaceTarget | null = null

  const localPathOf = (target: WorkspaceTarget | null) => (target?.kind === 'local' ? target.path : null)

  // ---- Reading -------------------------------------------------------------------------------------------------

  const getSessionTarget = (sessionId: string | null | undefined) => bindings.get(trimmed(sessionId)) ?? null

  /** What the window shows. The global workspace never stands in for a session that has none. */
  const getEffectiveTarget = () => (shownSession ? getSessionTarget(shownSession) : global)

  /** One that has none must not act on the project of another that happens to be shown. */
  function getTarget(sessionId?: string | null) {
    const id = trimmed(sessionId)
    const isAnotherShown = id && shownSession && id !== shownSession
    return getSessionTarget(id) ?? (isAnotherShown ? null : getEffectiveTarget())
  }

  function getView(sessionId?: string | null): WorkspaceView {
    const target = getSessionTarget(sessionId) ?? getEffectiveTarget()
    const activeSessionId = shownSession
    if (!target) return { kind: 'local', workspacePath: null, displayPath: '', sshConnected: false, activeSessionId }
    const workspacePath = workspacePathForSession(target)
    if (target.kind === 'local') {
      const displayPath = projectWorkspacePath(target.path) || target.path
      return { kind: 'local', workspacePath, displayPath, sshConnected: false, activeSessionId }
    }
    const { host, port, username, remotePath } = target
    const sshConnected = ssh.isConnected(target)
    const project = { ...target, remotePath: projectWorkspacePath(normalizeRemotePath(remotePath)) }
    return {
      kind: 'ssh',
      workspacePath,
      displayPath: formatWorkspaceDisplay(project, { connected: sshConnected }),
      sshConnected,
      activeSessionId,
      ssh: { host, port, username, remotePath },
    }
  }

  // ---- Sessions ------------------------------------------------------------------------------------------------

  /** The only writer of the bindings. */
  function store(sessionId: string, target: WorkspaceTarget | null) {
    const before = getSessionTarget(sessionId)
    // What the user has allowed on one host says nothing of the next.
    if (before?.kind === 'ssh' && sshTargetKey(before) !== sshTargetKey(target)) deps.approvals.clearSession(sessionId)
    if (!target) bindings.delete(sessionId)
    else if (!isRepositoryOfWorktree(target, before)) bindings.set(sessionId, { ...target })
  }

  /** Binds a session to a workspace, or to none. */
  function bind(sessionId: string | null | undefined, workspace?: WorkspaceInput) {
    const id = trimmed(sessionId)
    if (!id) return
    store(id, workspace ? parseWorkspaceInput(workspace) : null)
    onChange()
    if (id === shownSession) watches.sync()
  }

  /** The caller has loaded the session's binding. */
  function show(sessionId: string | null | undefined): WorkspaceView {
    const previous = shownSession
    shownSession = trimmed(sessionId) || null
    if (previous && previous !== shownSession) deps.approvals.clearSession(previous) // another task
    onChange()
    watches.sync()
    announce(getEffectiveTarget())
    return getView()
  }

  // ---- The global workspace --------------------------------------------------------------------------------------

  function announce(target: WorkspaceTarget | null) {
    if (target?.kind === 'local') watches.notifyWorkspaceOpened(target.path)
  }

  /** Its terminals, its forwards and what its turns do there end with the connection. */
  const isHostOfOtherSession = (host: SshTarget) =>
    [...bindings].some(([id, target]) => id !== shownSession && sshTargetKey(target) === sshTargetKey(host))

  function leaveHost() {
    const left = getEffectiveTarget()
    if (left?.kind === 'ssh' && !isHostOfOtherSession(left)) ssh.leaveHost()
  }

  /** With it that of the session that the window shows. */
  function set(input?: WorkspaceInput): WorkspaceView {
    const target = input ? parseWorkspaceInput(input) : null
    if (target?.kind === 'local') leaveHost()
    setGlobal(target?.kind === 'ssh' ? ssh.asConnected(target) : target, {
      mirror: !!input, // without an input the session keeps its workspace
    })
    announce(target)
    return getView()
  }

  function setLocal(path?: string | null): WorkspaceView {
    if (!path) leaveHost()
    return set(path)
  }

  /** Moves to another folder of the SSH host that is connected. */
  function setRemote(remotePath = '/'): WorkspaceView {
    const endpoint = ssh.findEndpoint(global)
    if (!endpoint?.host || !endpoint.username) throw codedError('SSH_NOT_CONNECTED', 'SSH 未连接')
    const { host, port, username } = endpoint
    const target = { kind: 'ssh' as const, host, port: Number(port) || 22, username }
    setGlobal({ ...target, remotePath: normalizeRemotePath(remotePath) }, { mirror: true })
    return getView()
  }

  function setGlobal(target: WorkspaceTarget | null, { mirror }: { mirror: boolean }) {
    // First: a choice that a full disk refuses leaves the former one in force, here and after a restart.
    if (target) writeFile(JSON.stringify(targetToDisk(target), null, 2))
    else deleteFile()
    dropPortForwards(target)
    global = target
    if (mirror && shownSession) store(shownSession, target)
    onChange()
    watches.sync()
  }

  /** Forwards serve previews of a workspace on their host; another folder there keeps them. */
  function dropPortForwards(next: WorkspaceTarget | null) {
    const forwards = deps.getPortForwards()
    const left = global
    if (!forwards || left?.kind !== 'ssh') return
    if (sshTargetKey(next) === sshTargetKey(left) || isHostOfOtherSession(left)) return
    queueMicrotask(async () => {
      try {
        await forwards.removeOfHost(sshTargetKey(left))
      } catch (error) {
        log(`port forward cleanup: ${messageOf(error)}`)
      }
    })
  }

  /** Each run of the command line sets its workspace, mostly to the same one: that needs no flush of the disk. */
  function writeFile(text: string) {
    if (JSON.stringify(readJsonFile(file), null, 2) !== text) atomicWriteFileSync(file, text)
  }

  function deleteFile() {
    try {
      rmSync(file, { force: true })
    } catch {
      // a file that stays is read again at the next start
    }
  }

  function load() {
    let target: WorkspaceTarget | null
    try {
      target = targetFromDisk(JSON.parse(readFileSync(file, 'utf8')))
    } catch {
      return // no global workspace yet, or an unreadable file
    }
    if (target?.kind === 'local' && !existsSync(target.path)) {
      log(`全局工作空间目录已不存在，重置为默认: ${target.path}`)
      deleteFile()
      target = null
    }
    global = target
  }

  return {
    getShownSession: () => shownSession,
    isBound: (sessionId: string) => bindings.has(sessionId),
    getSessionTarget,
    getEffectiveTarget,
    getTarget,
    getView,
    /** Of this machine, where there is one. */
    getGlobalFolder: () => localPathOf(global),
    getShownFolder: () => localPathOf(getEffectiveTarget()),
    getBoundFolders: () => [...bindings.values()].flatMap((target) => localPathOf(target) ?? []),
    bind,
    show,
    set,
    setLocal,
    setRemote,
    load,
  }
}

/** A session that works in its own worktree on a host keeps it when the repository of that worktree is written back. */
function isRepositoryOfWorktree(next: WorkspaceTarget, current: WorkspaceTarget | null): boolean {
  if (next.kind !== 'ssh' || current?.kind !== 'ssh' || !isSameSshTarget(next, current)) return false
  const repositoryOf = (path: string) => normalizeRemotePath(stripWorktreeSuffix(normalizeRemotePath(path)))
  const here = normalizeRemotePath(current.remotePath)
  const there = normalizeRemotePath(next.remotePath)
  return here !== there && repositoryOf(here) === there && repositoryOf(there) === there
}
