// What the agent may do without asking, what needs the user's consent once, and what is never allowed.
import { READ_ONLY_ACTIONS } from '../../services/computer/actions.ts'
import { SANDBOX_MODES } from './sandbox-modes.ts'
import { type CommandEffects, readCommandEffects } from './shell/command-effects.ts'
import { comparablePath, isUnder, isWindowsPath, pathRulesOf } from './shell/places.ts'
import type { Machine, WriteTarget } from './shell/write-targets.ts'
import { matchDangerousCommand } from './shell-policy.ts'

export type SandboxMode = (typeof SANDBOX_MODES)[number]
export const DEFAULT_SANDBOX_MODE: SandboxMode = 'workspace-write'

export interface SandboxModeMeta {
  id: SandboxMode
  label: string
  desc: string
  allowsWorkspaceWrite: boolean
  allowsNetwork: boolean
}

export const SANDBOX_MODE_META: Readonly<Record<SandboxMode, Readonly<SandboxModeMeta>>> = Object.freeze({
  'read-only': Object.freeze({
    id: 'read-only',
    label: '只读',
    desc: '只看不改：写文件和跑改文件的命令都会先问你一次。',
    allowsWorkspaceWrite: false,
    allowsNetwork: false,
  }),
  'workspace-write': Object.freeze({
    id: 'workspace-write',
    label: '工作区内可写（默认）',
    desc: '工作区里随便改；写工作区之外、装到系统目录这类动作会先问你一次。',
    allowsWorkspaceWrite: true,
    allowsNetwork: true,
  }),
  'danger-full-access': Object.freeze({
    id: 'danger-full-access',
    label: '完全放开',
    desc: '整盘可写可跑，适合装环境/改系统。只在你完全信任当前任务时用。',
    allowsWorkspaceWrite: true,
    allowsNetwork: true,
  }),
})

/** Approvals are remembered per category. */
const SANDBOX_CATEGORIES = Object.freeze({
  READ: 'read',
  WRITE: 'write',
  NETWORK: 'network',
  DANGEROUS: 'dangerous',
  OS_CONTROL: 'os-control',
} as const)
export type SandboxCategory = (typeof SANDBOX_CATEGORIES)[keyof typeof SANDBOX_CATEGORIES]

/** All paths are absolute and already resolved. */
export interface SandboxContext {
  mode?: SandboxMode
  /** The first one is also the base of relative paths when there is no `cwd`. */
  workspaceRoots?: readonly string[]
  /** The application's own data, log and agent-home folders. */
  internalRoots?: readonly string[]
  /** Files and folders in them that say what the agent may do and where its data goes: changing these takes consent. */
  settingsFiles?: readonly string[]
  /** Where the workspace's git looks for hooks, if it was told a place. */
  hookFolders?: readonly string[]
  cwd?: string | null
  /** The command or path is on the SSH host. */
  remote?: boolean
  /** What `~` stands for; empty when unknown. */
  homeDir?: string
}

export interface SandboxDecision {
  action: 'allow' | 'ask' | 'deny'
  category: SandboxCategory
  /** For the user's approval card and for the model. */
  reason: string
  mode: SandboxMode
  /** What an approval is remembered by; may be empty. */
  path?: string
  /** All that a command names, where an approval of the first says nothing of the others. */
  paths?: readonly string[]
  /** The target, for people. */
  detail?: string
  /** What an approval of a computer action is remembered by: the machine. */
  scope?: string
}

export interface SandboxRefusal {
  ok: false
  errorCode: string
  error: string
  retryable: false
  sandboxMode: SandboxMode
}

export function normalizeSandboxMode(value: unknown): SandboxMode {
  const text = typeof value === 'string' ? value.trim().toLowerCase() : ''
  return SANDBOX_MODES.find((mode) => mode === text) ?? DEFAULT_SANDBOX_MODE
}

const FULL_ACCESS_REASON = '当前为完全放开档，直接放行。'
const DETAIL_MAX_CHARS = 200

/** The cut is marked: nobody should allow a command believing that they have seen all of it. */
const briefOf = (text: string) =>
  text.length > DETAIL_MAX_CHARS
    ? `${text.slice(0, DETAIL_MAX_CHARS)}…（后面还有 ${text.length - DETAIL_MAX_CHARS} 个字符未显示）`
    : text

/** By the text alone; command-check.ts also asks the machine. */
export function decideShellCommand(command: unknown, context: SandboxContext = {}): SandboxDecision {
  const text = String(command ?? '')
  return decideCommandEffects(text, effectsIn(context, text), context)
}

export function effectsIn(context: SandboxContext, command: string, machine?: Machine): CommandEffects {
  const folder = baseFolderOf(context)
  const dialect = isWindowsPath(folder) ? 'cmd' : 'posix'
  return readCommandEffects(command, { dialect, folder, homeDir: context.homeDir ?? '', machine })
}

export function decideCommandEffects(text: string, effects: CommandEffects, context: SandboxContext): SandboxDecision {
  const { mayWrite: writes, usesNetwork: network, install, targets } = effects
  const mode = normalizeSandboxMode(context.mode)
  const meta = SANDBOX_MODE_META[mode]
  const where = context.remote === true ? '远端工作区' : '工作区'
  const brief = briefOf(text)

  // Before the mode is looked at: no mode lifts this refusal.
  const refused = matchDangerousCommand(text, effects.commands)
  if (refused)
    return {
      action: 'deny',
      category: 'dangerous',
      reason: '这条命令属于任何档位都不放行的高危操作（磁盘/系统/关机/提权类）。',
      mode,
      detail: String(refused),
    }

  if (mode === 'danger-full-access')
    return {
      action: 'allow',
      category: writes ? 'write' : network ? 'network' : 'read',
      reason: FULL_ACCESS_REASON,
      mode,
    }
  if (!writes) {
    if (!network || meta.allowsNetwork)
      return { action: 'allow', category: 'read', reason: '只读命令，直接放行。', mode }
    const reason = `当前档位「${meta.label}」默认不出网；这条命令会联网。`
    return { action: 'ask', category: 'network', reason, mode, detail: brief }
  }

  const outside = placesOf(targets.filter(createIsOutside(context)))
  if (!meta.allowsWorkspaceWrite) {
    // A bare name says nothing of a folder that an approval could be remembered for.
    const named = targets.filter(({ token }) => /[\\/]/.test(token))
    const paths = [...new Set([...outside, ...placesOf(named)])]
    return {
      action: 'ask',
      category: 'write',
      reason: `当前档位「${meta.label}」不写文件；这条命令会落盘。`,
      mode,
      path: paths[0] ?? '',
      paths,
      detail: briefOf(outside[0] ?? named[0]?.token ?? text),
    }
  }
  if (outside.length > 0)
    return {
      action: 'ask',
      category: 'write',
      reason: `这条命令会写${where}之外的路径；当前档位「${meta.label}」需要你同意一次。`,
      mode,
      path: outside[0],
      paths: outside,
      detail: outside.slice(0, 5).join(', '),
    }
  if (install) {
    const reason = `这条命令会装到${where}之外（${install}）；当前档位「${meta.label}」需要你同意一次。`
    return { action: 'ask', category: 'write', reason, mode, detail: brief }
  }
  return { action: 'allow', category: 'write', reason: `写操作落在${where}内，直接放行。`, mode }
}

/** Whatever stands there, git runs it at a later command, the user's own too. */
const RUN_BY_GIT =
  /[\\/]([^\\/]*\.git[\\/](.+[\\/])?(hooks([\\/].*)?|config(\.worktree)?|commondir)|\.(husky|githooks)([\\/].*)?)$/i
/** It makes its folder a repository, whose configuration git then follows. */
const MAKES_REPOSITORY = /[\\/](\.git|HEAD)$/

function createIsOutside(context: SandboxContext) {
  const caseInsensitive = ignoresCase(context)
  const roots = [...(context.workspaceRoots ?? []), ...(context.internalRoots ?? [])]
  // Their folder as a whole too: it may be removed, or a file of such a name copied into it.
  const folders = context.settingsFiles?.map((file) => comparablePath(pathRulesOf(file).dirname(file), caseInsensitive))
  const isGuarded = (place: string) =>
    isUnderAny(place, context.settingsFiles, caseInsensitive) ||
    RUN_BY_GIT.test(place) ||
    !!folders?.includes(comparablePath(place, caseInsensitive))
  return ({ path }: WriteTarget) => {
    const { dir, base } = pathRulesOf(path).parse(path)
    const place = /[*?[…]/.test(base) ? dir : path
    return !isUnderAny(path, roots, caseInsensitive) || isGuarded(place)
  }
}

/**
 * An approval for `a/` is for what lies in it, and one for `a/.` for the folder alone: never for the one above. One for
 * `a/./` also lets it go, before it is made anew.
 */
function placesOf(targets: readonly WriteTarget[]): string[] {
  const inside = (path: string) => (/[\\/]$/.test(path) ? path : path + pathRulesOf(path).sep)
  const folders = targets.map(({ path, kind }) => (kind === 'bare' ? `\n${inside(path)}` : '')).join('')
  const removed = new Set(targets.map(({ path, kind }) => kind === 'entry' && path))
  function placeOf({ path, kind }: WriteTarget) {
    if (kind === 'folder') return inside(path)
    if (!folders.includes(`\n${inside(path)}`)) return path
    return removed.has(path) ? inside(`${inside(path)}.`) : `${inside(path)}.`
  }
  return [...new Set(targets.map(placeOf))]
}

/** Compares the path as it is given: a caller that follows links passes the real path and the roots' real paths. */
export function decideFsWrite(absPath: string, context: SandboxContext = {}): SandboxDecision {
  const target = String(absPath ?? '')
  const mode = normalizeSandboxMode(context.mode)
  const { label, allowsWorkspaceWrite } = SANDBOX_MODE_META[mode]
  const where = context.remote === true ? '远端工作区' : '工作区'
  const caseInsensitive = ignoresCase(context)
  const allow = (reason: string): SandboxDecision => ({ action: 'allow', category: 'write', reason, mode })
  const ask = (reason: string): SandboxDecision => ({ action: 'ask', category: 'write', reason, mode, detail: target })

  if (mode === 'danger-full-access') return allow(FULL_ACCESS_REASON)
  const isRunByGit =
    RUN_BY_GIT.test(target) || MAKES_REPOSITORY.test(target) || isUnderAny(target, context.hookFolders, caseInsensitive)
  if (isRunByGit) return ask('git 以后会运行写在这里的命令，你自己用 git 时也会；需要你同意一次。')
  const isFree = !isUnderAny(target, context.settingsFiles, caseInsensitive)
  if (isFree && isUnderAny(target, context.internalRoots, caseInsensitive))
    return allow('本机内部目录（账本/日志/技能），直接放行。')
  if (!allowsWorkspaceWrite) return ask(`当前档位「${label}」不写文件。`)
  if (isFree && isUnderAny(target, context.workspaceRoots, caseInsensitive))
    return allow(`写入落在${where}内，直接放行。`)
  return ask(`目标不在${where}内；当前档位「${label}」需要你同意一次。`)
}

export function decideOsControlAction(
  action: unknown,
  options: { mode?: SandboxMode; remote?: boolean; hostKey?: string } = {},
): SandboxDecision {
  const name = String(action ?? '')
  const mode = normalizeSandboxMode(options.mode)
  const category = 'os-control'
  if (READ_ONLY_ACTIONS.has(name))
    return { action: 'allow', category, reason: '截屏/等待/列窗口属只读，电脑控制开关已同意。', mode }
  if (mode === 'danger-full-access') return { action: 'allow', category, reason: FULL_ACCESS_REASON, mode }
  const machine = options.remote ? '远端主机' : '本机'
  const remoteScope = options.hostKey ? `remote-host:${options.hostKey}` : 'remote-host'
  return {
    action: 'ask',
    category,
    reason: `当前档位「${SANDBOX_MODE_META[mode].label}」下，操作${machine}鼠标/键盘需要你同意一次（本会话有效）。`,
    mode,
    detail: `动作：${name}`,
    scope: options.remote ? remoteScope : 'local-host',
  }
}

/** What the model is told when an action does not happen. Each cause has its code, and none is worth a retry. */
export function sandboxErrorFor(
  decision: SandboxDecision,
  flags: { declined?: boolean; noChannel?: boolean; expired?: boolean } = {},
): SandboxRefusal {
  const mode = normalizeSandboxMode(decision?.mode)
  const { label, allowsWorkspaceWrite } = SANDBOX_MODE_META[mode]
  const [errorCode, opening] =
    flags.noChannel === true
      ? ['SANDBOX_NO_CHANNEL', '这个操作需要用户确认，但当前没有可用的确认通道（界面未连接/已关闭）。']
      : flags.expired === true
        ? ['SANDBOX_APPROVAL_TIMEOUT', '等待用户确认超时，按拒绝处理。']
        : flags.declined === true
          ? ['SANDBOX_DECLINED', '用户拒绝了一次越界操作。']
          : ['SANDBOX_DENIED', `当前沙箱档位「${label}」拒绝了这个操作。`]
  const advice =
    errorCode !== 'SANDBOX_DENIED'
      ? '不要重试同一操作；把你要做什么、为什么需要它说清楚，让用户手动执行，或请用户调整档位。'
      : allowsWorkspaceWrite
        ? '不要重试；把操作限制在工作区内，或者请用户同意/调整档位。'
        : '不要重试；改成只读做法，或者请用户切到「工作区内可写」/「完全放开」档。'
  const reason = decision?.reason ? `（${decision.reason}）` : ''
  const detail = decision?.detail ? ` 目标：${decision.detail.slice(0, DETAIL_MAX_CHARS)}` : ''
  return { ok: false, errorCode, error: `${opening}${reason}${detail} ${advice}`, retryable: false, sandboxMode: mode }
}

function baseFolderOf({ cwd, workspaceRoots, remote }: SandboxContext): string {
  return cwd || workspaceRoots?.[0] || (remote === true ? '/' : process.cwd())
}

/** An SSH host and every system but Windows tell `/srv/App` from `/srv/app`. */
const ignoresCase = (context: SandboxContext) => isWindowsPath(baseFolderOf(context))

function isUnderAny(target: string, roots: readonly string[] | undefined, caseInsensitive = false): boolean {
  return (roots ?? []).some((root) => isUnder(target, root, caseInsensitive))
}
