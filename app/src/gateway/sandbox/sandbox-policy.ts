// What the agent may do without asking, what needs the user's consent once, and what is never allowed.
import path from 'node:path'
import { READ_ONLY_ACTIONS } from '../../services/computer/actions.ts'
import {
  commandMayWrite,
  type FileTarget,
  matchDangerousCommand,
  matchSystemInstall,
  NETWORK_COMMAND_RE,
  namedFileTargets,
  nestedCommandLines,
} from './shell-policy.ts'

/** From the strictest to the loosest; the settings show them in this order. */
export const SANDBOX_MODES = Object.freeze(['read-only', 'workspace-write', 'danger-full-access'] as const)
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
export const SANDBOX_CATEGORIES = Object.freeze({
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
  /** Files in them that say what the agent may do and where its data goes: changing these takes consent. */
  settingsFiles?: readonly string[]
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

export function decideShellCommand(command: unknown, context: SandboxContext = {}): SandboxDecision {
  const text = String(command ?? '')
  const mode = normalizeSandboxMode(context.mode)
  const meta = SANDBOX_MODE_META[mode]
  const where = context.remote === true ? '远端工作区' : '工作区'
  const brief = briefOf(text)

  // Before the mode is looked at: no mode lifts this refusal.
  const refused = matchDangerousCommand(text)
  if (refused)
    return {
      action: 'deny',
      category: 'dangerous',
      reason: '这条命令属于任何档位都不放行的高危操作（磁盘/系统/关机/提权类）。',
      mode,
      detail: String(refused),
    }

  const writes = commandMayWrite(text)
  const network = NETWORK_COMMAND_RE.test(text)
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

  const tokens = [text, ...nestedCommandLines(text)]
    .flatMap((line) => extractPathTokens(line, ignoresCase(context)))
    .filter((token) => !isHarmlessTarget(token))
  const entered = enteredFolders(text, context)
  const resolved = tokens.map((token) => {
    const step = entered.findIndex(({ target }) => target === token)
    return step < 0 ? resolveToken(token, context) : entered.splice(step, 1)[0]!.folder
  })
  const writeRoots = [...(context.workspaceRoots ?? []), ...(context.internalRoots ?? [])]
  const caseInsensitive = ignoresCase(context)
  // With the separator an approval is remembered for the folder itself, not for the one above it.
  const named = new Set([...resolved, ...entered.map(({ folder }) => `${folder}/`)])
  // Their folder as a whole too: it may be removed, or a file of such a name copied into it.
  const settings = context.settingsFiles?.flatMap((file) => [file, path.dirname(file)]) ?? []
  const guarded = new Set(settings.map((place) => comparablePath(place, caseInsensitive)))
  const outside = [...named].filter(
    (target) =>
      (!/^[a-z]:\\?$/i.test(target) && !isUnderAny(target, writeRoots, caseInsensitive)) ||
      guarded.has(comparablePath(target, caseInsensitive)),
  )
  if (!meta.allowsWorkspaceWrite)
    return {
      action: 'ask',
      category: 'write',
      reason: `当前档位「${meta.label}」不写文件；这条命令会落盘。`,
      mode,
      path: outside[0] ?? resolved[0] ?? '',
      paths: [...new Set([...outside, ...resolved])],
      detail: briefOf(outside[0] ?? tokens[0] ?? text),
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
  const install = matchSystemInstall(text)
  if (install) {
    const reason = `这条命令会装到${where}之外（${install}）；当前档位「${meta.label}」需要你同意一次。`
    return { action: 'ask', category: 'write', reason, mode, detail: brief }
  }
  return { action: 'allow', category: 'write', reason: `写操作落在${where}内，直接放行。`, mode }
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

const HOME_RE = /^(?:~|\$\{?HOME\}?|\$env:USERPROFILE|%USERPROFILE%)(?=[\\/]|$)/i
const ABSOLUTE_RE = /^(?:[a-z]:[\\/]|\\\\|\/)/i
const PATH_TOKEN_MAX_CHARS = 400

/**
 * The texts of a command that may be paths, unresolved, in order of appearance. Only on Windows may `/MIR` be a switch:
 * elsewhere `/opt` is a folder, also in a command that has a backslash.
 */
export function extractPathTokens(command: unknown, onWindows = true): string[] {
  const text = String(command ?? '')
  const tokens: string[] = []
  const seen = new Set<string>()
  const switchRe = onWindows && /[a-z]:[\\/]|\\/i.test(text) ? /^\/[a-z]{1,4}$/i : /^\/[a-z]{1,2}$/i

  let previous = ''
  function consider(word: string) {
    const token = word.replace(/^["']/, '').replace(/["']$/, '')
    const bare = trimRun(token, '>&|', '>&|;,)')
    // Where `cd` leads is followed step by step: `cd app && make && cd ..` stays inside.
    const namesFolder = bare === '..' ? !/^["']?(?:cd|chdir|pushd)$/i.test(previous) : HOME_RE.test(bare)
    previous = word
    if (!token || token.length > PATH_TOKEN_MAX_CHARS || switchRe.test(token)) return
    if (!namesFolder && !ABSOLUTE_RE.test(token) && (token.startsWith('-') || !/[\\/]/.test(token))) return
    if (!namesFolder && bare.length < 2 && bare !== '-' && bare !== '/') return
    seen.add(bare)
    tokens.push(bare)
  }
  for (const [word, quoted] of text.matchAll(/("[^"]*"|'[^']*')|\S+/g)) {
    // Separators and redirects need no blanks around them: `2>/var/x`, `echo hi>../x`, `ls;rm ../x;ls`.
    for (const part of quoted ? [word] : word.split(/[>;&|(]+/)) consider(part)
  }

  // Absolute paths inside quotes and behind `=`: `of=/path`, `--out=/path`, a path in inline code. Behind `=` also
  // those that lead up or home.
  const starts = /(?<![^\s='"`([{;,])(?:[a-z]:[\\/]|\\\\|\/)|(?<==)(?:\.\.|~|\$\{?HOME\}?)[\\/]/gi
  const ends = /[\s'"`)\]};&|,]|$/g
  let end = 0
  for (const { 0: start, index } of text.matchAll(starts)) {
    // Several starts may share one end (`/a=/b`), which is looked for only once.
    if (end <= index) {
      ends.lastIndex = index + start.length
      end = ends.exec(text)?.index ?? text.length
      while (text[end - 1] === '>') end--
    }
    const length = end - index
    if (length < 2 || length > PATH_TOKEN_MAX_CHARS) continue
    const token = text.slice(index, end)
    if (switchRe.test(token) || seen.has(token)) continue
    seen.add(token)
    tokens.push(token)
  }
  return tokens
}

function trimRun(text: string, leading: string, trailing: string): string {
  let start = 0
  let end = text.length
  while (start < end && leading.includes(text[start]!)) start++
  while (end > start && trailing.includes(text[end - 1]!)) end--
  return text.slice(start, end)
}

/** Writing there discards the output. */
const HARMLESS_TARGETS: ReadonlySet<string> = new Set([
  '/dev/null',
  '/dev/stdout',
  '/dev/stderr',
  '/dev/zero',
  '/dev/urandom',
  '/dev/random',
  'nul',
  '$null',
])

function isHarmlessTarget(token: string): boolean {
  return HARMLESS_TARGETS.has(token.trim().toLowerCase().replaceAll('\\', '/'))
}

function resolveToken(text: string, { cwd, workspaceRoots, remote, homeDir }: SandboxContext): string {
  const token = text.replace(HOME_RE, '~')
  const rules = remote === true ? path.posix : path
  const base = cwd || workspaceRoots?.[0] || ''
  try {
    // Without a home the token stays as it is, and so lies under no root.
    if (/^~\w+(?:[\\/]|$)/.test(token)) return token // another user's home
    if (/^~(?:[\\/]|$)/.test(token)) return homeDir ? rules.resolve(homeDir, token.slice(2)) : token
    if (remote === true) return path.posix.resolve('/', base, token)
    return /^(?:[a-z]:[\\/]|\\\\)/i.test(token) ? path.win32.resolve(token) : path.resolve(base, token)
  } catch {
    return token // the process's own folder is gone; the text as written lies under no root either
  }
}

const PATH_MAX_CHARS = 4096
const CHANGE_FOLDER_RE =
  /[()]|(?<![^\s;&|(`"'])(?:cd|chdir|pushd)(?:[^\S\n]+(?:\/d[^\S\n]+)?("[^"]*"|'[^']*'|[^\s;&|()`"']+)|(?=[^\S\n]*[;&\n]))/gi

/** Where `cd` leads, one step after the other. Words without a folder are written there. */
function enteredFolders(command: string, context: SandboxContext): { target: string; folder: string }[] {
  const steps: { target: string; folder: string }[] = []
  const outer: (string | null | undefined)[] = []
  let { cwd } = context
  for (const [found, word = '~'] of command.matchAll(CHANGE_FOLDER_RE)) {
    if (found === '(') outer.push(cwd)
    else if (found === ')') cwd = outer.length > 0 ? outer.pop() : cwd
    else {
      const target = word.replace(/^["']|["']$/g, '')
      cwd = resolveToken(target, { ...context, cwd })
      steps.push({ target, folder: cwd })
      if (cwd.length > PATH_MAX_CHARS) break // no such folder exists
    }
  }
  return steps
}

/** What a command names as its targets, absolute, for a caller that follows links. */
export function shellWriteTargets(command: string, context: SandboxContext): FileTarget[] {
  let { cwd } = context
  return [command, ...nestedCommandLines(command)].flatMap(namedFileTargets).flatMap((target) => {
    if (isHarmlessTarget(target.path)) return []
    const path = resolveToken(target.path, { ...context, cwd })
    if (target.isEntered) cwd = path
    return path.length > PATH_MAX_CHARS ? [] : [{ ...target, path }]
  })
}

/** An SSH host and every system but Windows tell `/srv/App` from `/srv/app`. */
function ignoresCase(context: SandboxContext): boolean {
  return context.remote !== true && process.platform === 'win32'
}

/** The one test for whether a path lies under a root. Purely textual: both are absolute and resolved. */
export function isUnder(target: string, root: string, caseInsensitive = false): boolean {
  const inner = comparablePath(target, caseInsensitive)
  const outer = comparablePath(root, caseInsensitive)
  if (!inner || !outer) return false
  return inner === outer || inner.startsWith(outer + '/')
}

function isUnderAny(target: string, roots: readonly string[] | undefined, caseInsensitive = false): boolean {
  return (roots ?? []).some((root) => isUnder(target, root, caseInsensitive))
}

function comparablePath(text: string, caseInsensitive: boolean): string {
  const trimmed = trimRun(String(text ?? '').replaceAll('\\', '/'), '', '/')
  return caseInsensitive ? trimmed.toLowerCase() : trimmed
}
