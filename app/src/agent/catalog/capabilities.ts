// The abilities that the user switches on: which are on now, where the others are switched on, and how the prompt says so.

import { isRecord, trimmedString } from '../../foundation/base/unknown-value.ts'
import type { HostPermissions } from '../../gateway/sandbox/host-permissions.ts'

/** A permission record; a flag that is missing counts as the tables below say. */
export type PermissionSnapshot = Partial<HostPermissions> | null | undefined

export interface Capability {
  readonly key: string
  readonly label: string
}

export interface CapabilityGuide {
  /** Settings page, and the control on it. */
  readonly page: string
  readonly anchor?: string
  readonly text: string
}

interface CapabilityRow extends Capability {
  isOn: (permissions: Partial<HostPermissions>) => boolean
  guide: CapabilityGuide
}

const guide = (anchor: string, text: string): CapabilityGuide => Object.freeze({ page: 'perms', anchor, text })
const HOST_GUIDE = guide('perm-host-control', '设置 → 本机权限 → 启用本机控制')
const onHost = (flag: keyof HostPermissions) => (p: Partial<HostPermissions>) =>
  p.hostControl === true && p[flag] === true

const ROWS: readonly CapabilityRow[] = [
  { key: 'fsRead', label: '读文件', isOn: onHost('fsRead'), guide: HOST_GUIDE },
  { key: 'fsWrite', label: '写文件', isOn: onHost('fsWrite'), guide: HOST_GUIDE },
  { key: 'shellExec', label: '执行 Shell', isOn: onHost('shellExec'), guide: HOST_GUIDE },
  {
    key: 'browser',
    label: '浏览器自动化',
    isOn: (p) => p.hostControl === true && p.browserAutomation !== false,
    guide: HOST_GUIDE,
  },
  {
    key: 'webFetch',
    label: '联网抓取',
    isOn: (p) => p.webFetch !== false, // touches no local file, so the master switch plays no part
    guide: guide('perm-host-control', '设置 → 本机权限（联网抓取）'),
  },
  {
    key: 'osControl',
    label: '电脑控制（截屏/键鼠）',
    isOn: onHost('osControl'),
    guide: guide('perm-os-control', '设置 → 本机权限 → 启用电脑控制'),
  },
  {
    key: 'camera',
    label: '手机摄像头',
    isOn: onHost('camera'),
    guide: guide('perm-camera', '设置 → 本机权限 → 启用手机摄像头'),
  },
  {
    key: 'desktopCamera',
    label: '本机摄像头',
    isOn: onHost('desktopCamera'),
    guide: guide('perm-desktop-camera', '设置 → 本机权限 → 启用本机摄像头'),
  },
]
const ROW_BY_KEY = new Map(ROWS.map((row) => [row.key, row]))

/** In the order of every on and off list. */
export const CAPABILITIES: readonly Capability[] = Object.freeze(
  ROWS.map(({ key, label }) => Object.freeze({ key, label })),
)
export const CAPABILITY_GUIDE: Readonly<Record<string, CapabilityGuide>> = Object.freeze(
  Object.fromEntries(ROWS.map((row) => [row.key, row.guide])),
)

export interface CapabilityRequest extends Capability {
  readonly guide: CapabilityGuide
}

/** What the agent can ask for besides permission switches. */
export const EXTRA_REQUEST_KINDS: Readonly<Record<string, CapabilityRequest>> = Object.freeze({
  mcpCredential: Object.freeze({
    key: 'mcpCredential',
    label: 'MCP 服务凭据',
    guide: Object.freeze({ page: 'skills', text: '设置 → 技能 → MCP：选中该服务，填 Token / 环境变量后保存' }),
  }),
})

export function capabilityEnabled(key: string, permissions: PermissionSnapshot): boolean {
  return Boolean(permissions && ROW_BY_KEY.get(key)?.isOn(permissions))
}

export function enabledCapabilities(permissions: PermissionSnapshot): { on: string[]; off: string[] } {
  const on: string[] = []
  const off: string[] = []
  for (const { key } of ROWS) (capabilityEnabled(key, permissions) ? on : off).push(key)
  return { on, off }
}

export function resolveRequestKind(kind: unknown): CapabilityRequest | null {
  const key = trimmedString(kind)
  const row = ROW_BY_KEY.get(key)
  if (row) return { key, label: row.label, guide: row.guide }
  return Object.hasOwn(EXTRA_REQUEST_KINDS, key) ? EXTRA_REQUEST_KINDS[key]! : null
}

/** What the prompt and `agent_inspect` tell of the sandbox. */
export interface SandboxFacts {
  mode: string
  label: string
  desc: string
  /** Writable workspace roots on this machine; none in a remote session. */
  workspaceRoots: string[]
  /** Places that the user approved for writing in this session; none in a remote session. */
  grantedPaths: string[]
  /** The application's own directories, writable in every mode. */
  internalCount: number
  /** The workspace is on an SSH host, whose rules hold there. */
  remoteGoverned: boolean
}

export type SandboxModeTable = Readonly<Record<string, { readonly label: string; readonly desc: string }>>

export function projectSandboxState(raw: unknown, modes?: SandboxModeTable | null): SandboxFacts | null {
  if (!isRecord(raw) || raw.unavailable) return null
  const mode = typeof raw.mode === 'string' ? raw.mode : ''
  const meta = modes && Object.hasOwn(modes, mode) ? modes[mode] : undefined
  const remoteGoverned = raw.remoteGoverned === true
  // In a remote session the reported roots are this machine's: listing them would promise writes that cannot happen.
  const list = (value: unknown) => (Array.isArray(value) && !remoteGoverned ? value.map(String) : [])
  return {
    mode,
    label: meta?.label ?? '',
    desc: meta?.desc ?? '',
    workspaceRoots: list(raw.workspaceRoots),
    grantedPaths: list(raw.grantedPaths),
    internalCount: Array.isArray(raw.internalRoots) ? raw.internalRoots.length : 0,
    remoteGoverned,
  }
}

const ROOTS_SHOWN = 4

function rootsLine({ workspaceRoots, grantedPaths, internalCount }: SandboxFacts): string {
  const roots = [...new Set([...workspaceRoots, ...grantedPaths].map((root) => root.trim()).filter(Boolean))]
  if (!roots.length) return ''
  const more = roots.length > ROOTS_SHOWN ? `（另 ${roots.length - ROOTS_SHOWN} 处）` : ''
  const internal = internalCount > 0 ? '，另含应用内部目录（账本/日志/技能，任何档位都可写）' : ''
  return `可写根：${roots.slice(0, ROOTS_SHOWN).join('、')}${more}${internal}`
}

/** The capability facts of the system prompt; '' without a permission snapshot, never a block made up from defaults. */
export function formatCapabilityBlock({
  permissions,
  sandbox,
}: {
  permissions?: PermissionSnapshot
  sandbox?: SandboxFacts | null
}): string {
  if (!permissions) return ''
  const { on, off } = enabledCapabilities(permissions)
  const labels = (keys: string[]) => keys.map((key) => ROW_BY_KEY.get(key)!.label).join('、')
  const mode = sandbox?.label || sandbox?.mode || permissions.sandboxMode
  const lines = [
    '【本轮能力事实】',
    mode && `沙箱：${mode}${sandbox?.desc ? `（${sandbox.desc}）` : ''}`,
    sandbox && !sandbox.remoteGoverned && rootsLine(sandbox),
    sandbox?.remoteGoverned && '当前工作空间在远端主机：文件/命令按远端规则判，本机档位不参与。',
    `已开：${labels(on) || '（无）'}`,
    off.length > 0 && `关着（这些能力现在用不了，需要用户去设置里打开）：${labels(off)}`,
    permissions.unrestrictedPaths === true &&
      '路径限制：本机已完全放开（所有磁盘任意路径可读写，含系统目录）；远程工作空间不受此开关影响，仍是工作空间 + $HOME + /tmp。',
    permissions.hostControl === true &&
      '工具名与参数见 schema。Windows 的 host_exec 是 cmd，不是 PowerShell；`;` 在 cmd 里不是命令分隔符（只有 & && || 是），分号可以照写；临时设环境变量写成 set "K=V" & cmd。失败看 errorCode/suggestedFix；大输出看 outputFile。',
  ]
  return lines.filter(Boolean).join('\n')
}
