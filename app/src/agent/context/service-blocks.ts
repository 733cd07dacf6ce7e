// The blocks about what the agent can use and what happened around it: MCP servers, skills, ended jobs, the goal.

import { withTimeout } from '../../foundation/base/with-timeout.ts'
import type { AgentLimits } from '../../foundation/settings/agent-limits-schema.ts'
import { localNameIn } from '../../foundation/workspace/host-local.ts'
import type { InvokeRpc } from '../../gateway/methods.ts'
import type { SettledJobReport } from '../../services/commands/process-handles.ts'
import { addressWithoutKey } from '../../services/mcp/config/server-config.ts'
import type { SkillEnabledMap } from '../../services/skills/taxonomy.ts'
import { isSkillEnabled, USER_CATEGORY } from '../../services/skills/taxonomy.ts'
import { renderSessionGoalBlock } from '../goals/goal-blocks.ts'
import { loadGoal } from '../goals/session-goal.ts'
import { askerOf, strangerIn } from '../turn/session-turns.ts'
import type { PrepLimits, SystemPromptPrepSnapshot } from './prep-snapshot.ts'
import { blockOrNothing, compactPlainText, workspaceRootOf } from './recall.ts'

const SETTLED_JOBS_MAX = 3
const SETTLED_JOBS_TAIL = 900
const SETTLED_JOBS_TAIL_BYTES = 1200
const SETTLED_JOBS_TIMEOUT_MS = 4000
const COMMAND_MAX_CHARS = 120
const SKILL_DESCRIPTION_MAX_CHARS = 320
/** However many the user has: among them are those that make documents. */
const PREINSTALLED_MIN = 3

// ---- Background jobs that ended ----------------------------------------------------------------------------------

function formatStartedAgo(startedAt: unknown): string {
  const start = Number(startedAt)
  if (!(start > 0)) return ''
  const minutes = Math.floor((Date.now() - start) / 60_000)
  if (minutes < 1) return '刚刚'
  return minutes < 60 ? `${minutes} 分钟前` : `${Math.floor(minutes / 60)} 小时前`
}

function outputTail({ stdout, stderr }: Partial<SettledJobReport>): string {
  const output = [stdout, stderr]
    .map((text) => (text ?? '').trim())
    .filter(Boolean)
    .join('\n')
  return output
    .slice(-SETTLED_JOBS_TAIL)
    .replace(/^[\udc00-\udfff]/, '') // the second half of a character that the cut went through
    .trim()
}

function formatSettledJobsBlock(ended: readonly Partial<SettledJobReport>[]): string {
  if (!ended.length) return ''
  const lines = ['【后台任务已结束】（下面这些后台/长任务已经跑完；用户很可能还不知道结果，必要时在正文里说清）']
  for (const job of ended) {
    const command = compactPlainText(job.command, COMMAND_MAX_CHARS) || '命令未记录'
    const age = formatStartedAgo(job.startedAt)
    const status = typeof job.exitCode === 'number' ? `已结束，exit ${job.exitCode}` : '已结束（退出码未知）'
    lines.push(`- ${job.id}（${command}${age && `，${age}启动`}）${status}`)
    const tail = outputTail(job)
    // Indented, not fenced: output may hold fences itself.
    if (tail) lines.push('  尾部输出：', ...tail.split('\n').map((line) => `    ${line}`))
    lines.push(`  读完整输出用 host_proc action=output id=${job.id}。`)
  }
  lines.push('  它们都已经结束，不要再等或轮询；要复核全部句柄用 host_proc action=list includeFinished=true。')
  return lines.join('\n')
}

/**
 * By session. The gateway hands each report out once, so it stays here until a model has answered a prompt with it. It is
 * for the user: a turn for somebody else would send him the output, and the user would never hear of it.
 */
const owedReports = new Map<string, { job: Partial<SettledJobReport>; isTold?: boolean }[]>()

export function fetchSettledJobsBlock({ sessionId }: SystemPromptPrepSnapshot, invokeRpc: InvokeRpc): Promise<string> {
  return blockOrNothing(async () => {
    if (!sessionId || strangerIn(sessionId)) return ''
    const request = { sessionId, tailBytes: SETTLED_JOBS_TAIL_BYTES, limit: SETTLED_JOBS_MAX }
    const taking = invokeRpc('host.proc_settled', request).then((answer) => {
      const jobs = (answer?.jobs ?? []).filter((job) => job?.id)
      if (jobs.length)
        owedReports.set(sessionId, [...(owedReports.get(sessionId) ?? []), ...jobs.map((job) => ({ job }))])
    })
    await withTimeout(taking, SETTLED_JOBS_TIMEOUT_MS, { mode: 'null' }) // what comes later is told in the next prompt
    const told = (owedReports.get(sessionId) ?? []).slice(0, SETTLED_JOBS_MAX)
    for (const report of told) report.isTold = true
    return formatSettledJobsBlock(told.map(({ job }) => job))
  })
}

/** A model has answered the session's newest prompt. */
export function settleToldJobs(sessionId = '') {
  if (strangerIn(sessionId)) return
  const owed = owedReports.get(sessionId)?.filter(({ isTold }) => !isTold)
  if (owed?.length) owedReports.set(sessionId, owed)
  else owedReports.delete(sessionId)
}

// ---- The session's goal ------------------------------------------------------------------------------------------

/** Only the user's own turns pursue it. */
export function fetchSessionGoalBlock(
  { sessionId }: SystemPromptPrepSnapshot,
  invokeRpc: InvokeRpc,
  limits: AgentLimits,
): Promise<string> {
  return blockOrNothing(async () => {
    const goal = sessionId && !strangerIn(sessionId) && (await loadGoal({ invokeRpc }, sessionId))
    return goal ? renderSessionGoalBlock(goal, limits) : ''
  })
}

// ---- Chats -------------------------------------------------------------------------------------------------------

/** Who reads the answer, and that no more than its words reach him: the model would promise files and notices. */
export function fetchChatBlock({ sessionId }: SystemPromptPrepSnapshot, invokeRpc: InvokeRpc): Promise<string> {
  return blockOrNothing(async () => {
    const { kind, name, sender } = askerOf(sessionId ?? '') ?? {}
    if (kind === 'phone') return '【手机】用户在手机上，只看到你答复的文字，看不到图片、文件和这台电脑的屏幕。'
    if (kind === 'channel')
      return `【聊天频道】本轮回复的是「${name}」里的 ${sender || '一位成员'}，不一定是这台电脑的用户本人；对方只看到你答复的文字，收不到文件和图片。`
    const isFromChat = sessionId && (await invokeRpc('memory.session_get', { sessionId }))?.triggerKind === 'channel'
    return isFromChat ? '【聊天频道】这个对话来自聊天频道，但本轮的答复只留在这台电脑上，聊天里的人看不到。' : ''
  })
}

// ---- Skills ------------------------------------------------------------------------------------------------------

export interface SkillEntry {
  id: string
  name?: string
  description?: string
  /** Of its `SKILL.md`. */
  skillPath?: string
  dir?: string
  defaultEnabled?: boolean
  /** It came with the program. */
  builtin?: boolean
  /** `changed`: differs from what was installed. */
  integrity?: string
  installSource?: string | null
}

export interface RecalledSkill extends SkillEntry {
  score?: number
  semanticScore?: number
}

export interface SkillRecall {
  mode?: string
  embeddingModel?: string
  skills?: RecalledSkill[]
}

export interface SkillSource {
  /** Sorted by name. */
  scan(): { skills: SkillEntry[] } | Promise<{ skills: SkillEntry[] }>
  enabledMap?(): SkillEnabledMap | Promise<SkillEnabledMap>
  recall?(request: { query: string; enabledIds: string[]; limit: number }): Promise<SkillRecall>
}

interface SkillSelection {
  label: string
  skills: RecalledSkill[]
}

/** The user's own are always among them, unless they fill the list: a request such as "go on" has none of their words. */
async function selectSkills(
  enabled: SkillEntry[],
  { recall }: SkillSource,
  query: string,
  limit: number,
): Promise<SkillSelection> {
  if (enabled.length <= limit) return { label: `全部已启用 · ${enabled.length} 项`, skills: enabled }
  const { own = [], others = [] } = Object.groupBy(enabled, ({ builtin }) => (builtin ? 'others' : 'own'))
  const [listed, rest, room] =
    own.length <= limit ? [own, others, Math.max(limit - own.length, PREINSTALLED_MIN)] : [[], enabled, limit]
  if (!recall || !query) return { label: `${USER_CATEGORY} · ${listed.length} 项`, skills: listed }
  try {
    const { mode, embeddingModel, skills } = await recall({ query, enabledIds: rest.map(({ id }) => id), limit: room })
    const label = mode === 'semantic' ? `语义召回 · ${embeddingModel || '向量模型'}` : '关键词召回'
    return { label, skills: [...listed, ...(skills ?? [])] }
  } catch {
    // Labelled: not a turn that needed no skill.
    return { label: '召回失败 · 已启用降级', skills: [...listed, ...rest.slice(0, room)] }
  }
}

function skillPathOf({ id, skillPath }: SkillEntry): string {
  if (skillPath) return skillPath
  return id.endsWith('SKILL.md') ? id : `${id.replace(/[\\/]$/, '')}/SKILL.md`
}

export const skillPlaceLines = (skill: SkillEntry, workspacePath: string) => [
  `> SKILL.md：${localNameIn(workspacePath, skillPathOf(skill))}`,
  ...(skill.dir ? [`> 技能目录：${localNameIn(workspacePath, skill.dir)}`, '> host_exec 时 cwd 设为该目录。'] : []),
]

function formatSkill(skill: RecalledSkill, workspacePath: string): string {
  const { score, semanticScore, installSource } = skill
  const semantic = typeof semanticScore === 'number' ? `，语义 ${semanticScore.toFixed(3)}` : ''
  return [
    `### 技能：${skill.name || skill.id}`,
    typeof score === 'number' && `> 召回分数：${score.toFixed(3)}${semantic}`,
    ...skillPlaceLines(skill, workspacePath),
    skill.integrity === 'changed' &&
      `> ⚠ 该技能安装后本地内容已变更${installSource ? `（来源 ${installSource}）` : ''}：可能与市场版本不一致。`,
    (skill.description ?? '').trim().slice(0, SKILL_DESCRIPTION_MAX_CHARS),
    '（索引；全文用 fs_read_file 读 SKILL.md）',
  ]
    .filter(Boolean)
    .join('\n')
}

export function fetchSkillsBlock(
  snapshot: SystemPromptPrepSnapshot,
  { skills: source }: { skills?: SkillSource | null },
  lim: PrepLimits,
): Promise<string> {
  return blockOrNothing(async () => {
    if (!source) return ''
    const readEnabledMap = async () => (await source.enabledMap?.()) ?? {}
    const [{ skills }, map] = await Promise.all([source.scan(), readEnabledMap().catch(() => ({}))])
    const enabled = skills.filter((skill) => isSkillEnabled(map, skill))
    if (!enabled.length) return ''
    const selection = await selectSkills(enabled, source, (snapshot.userQuery ?? '').trim(), lim.SKILL_TOTAL_COUNT)
    if (!selection.skills.length) return ''
    const catalog = new Map(enabled.map((skill) => [skill.id, skill]))
    const workspacePath = workspaceRootOf(snapshot)
    const entries = selection.skills.map((skill) => formatSkill({ ...catalog.get(skill.id), ...skill }, workspacePath))
    return [
      `【相关技能 · 索引 · ${selection.label}】`,
      '执行前请 fs_read_file 读取 SKILL.md。',
      '',
      entries.join('\n\n---\n\n'),
    ].join('\n')
  })
}

// ---- MCP servers -------------------------------------------------------------------------------------------------

export interface McpServerEntry {
  id: string
  name?: string
  enabled?: boolean
  description?: string
  command?: string
  args?: readonly string[]
  remoteUrl?: string
  bundledServer?: string
  /** Names of the environment variables that the server declares. */
  envHintNames?: readonly string[]
  /** Why its tools are missing. */
  problem?: string
}

const nameWithProblem = ({ id, name, problem }: McpServerEntry) =>
  (name || id) + (problem ? `（目前没有工具：${problem}）` : '')

function formatMcpServer(server: McpServerEntry): string {
  const { id, description, command, args, remoteUrl, bundledServer, envHintNames } = server
  const commandLine = command && [command, ...(args ?? [])].join(' ')
  return [
    `- ${nameWithProblem(server)} (${id})：${description ?? ''}`,
    `  启动命令：${commandLine || addressWithoutKey(remoteUrl) || (bundledServer ? '随程序预装' : '未配置')}`,
    ...(envHintNames?.length ? [`  环境变量：${envHintNames.join(' / ')}`] : []),
  ].join('\n')
}

/** They serve all projects at once, and some remember a folder: the next call without one then means that. */
const startFolderLine = () =>
  `本机的 MCP 服务在 ${process.cwd()} 启动，不随工作区变；它们由所有对话共用，会记住别的对话设过的目录等。要它们读写的文件、文件夹和项目，每次都写完整路径，可省略的路径参数也要写。`

/** Short when the turn's tool list has MCP tools, whose schemas say the rest. */
function formatMcpPromptBlock(servers: readonly McpServerEntry[], compactToolsPresent?: boolean): string {
  const enabled = servers.filter((server) => server?.enabled)
  if (!enabled.length) return ''
  if (compactToolsPresent)
    return `【MCP · ${enabled.length} 个服务已启用】${enabled.map(nameWithProblem).join('、')}
工具以 \`mcp_*\` 注册，参数见各工具的 schema；本轮只附上与当前问题相关的部分。缺少工具时，用 \`mcp_tool_schema\` 带 \`query\` 在全部已启用服务里查找，返回的 \`agentName\` 可以直接调用；被折叠的嵌套字段用 \`mcp_tool_schema\` 带 \`agentName\` 看全。新增、改配置、启停服务（包括带自定义认证头的远程 HTTP）用 \`mcp_manage\`，不必让用户去设置页。
${startFolderLine()}`
  return [
    '【已启用 MCP 服务】',
    ...enabled.map(formatMcpServer),
    '说明：启用后，Zolvar 会把 MCP 服务作为子进程启动，并把它的工具以 `mcp_` 开头的名字注册给 Agent；首次连接可能要下载该服务的包。',
    '工具列表里没有 mcp_* 时，用 `mcp_tool_schema` 带 `query` 在已启用服务的工具里查找：它们可能只是没被本轮召回，不代表没有注册。',
    '要接一个新服务（stdio 命令或远程 HTTP）、改配置、启停服务，直接用 `mcp_manage`，先 `action=list` 看现状，不必去设置页。',
    startFolderLine(),
  ].join('\n')
}

export function fetchMcpBlock(
  snapshot: SystemPromptPrepSnapshot,
  deps: { listMcpServers?(): readonly McpServerEntry[] | Promise<readonly McpServerEntry[]> },
): Promise<string> {
  return blockOrNothing(async () =>
    formatMcpPromptBlock((await deps.listMcpServers?.()) ?? [], snapshot.compactMcpTools),
  )
}
