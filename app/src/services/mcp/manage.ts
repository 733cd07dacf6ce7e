// Changes the configuration as the agent asks, and puts every change into effect, also those of the settings page.
import {
  fieldsOf,
  isGiven,
  listOf,
  messageOf,
  textIfGiven,
  textOf,
  trimmed,
} from '../../foundation/base/unknown-value.ts'
import { type McpServerView, movesToOtherHost } from './config/server-config.ts'
import type { McpServerUpdate, McpStore } from './config/store.ts'
import type { McpPackageUpkeep } from './packages/package-upkeep.ts'
import type { McpRuntime } from './runtime.ts'
import { isRemoteTransport, MCP_MANAGE_ACTIONS, normalizeRemoteTransport } from './vocabulary.ts'

const NOTES = {
  list: 'enabled=true 且 configured=true 的服务，其工具会以 mcp_<serverId>__<tool> 出现在工具表里（可用 mcp_tool_schema 检索具体名字）。',
  changed: '已写盘并重建 MCP 会话：下一轮工具表里就会出现（或消失）该服务的 mcp_<serverId>__* 工具。',
  checked: '只是查了版本（没改任何文件）。要升级用 upgrade_package，版本号从这里的 latestVersion 取。',
  packaged: '包运维已完成并重挂了 MCP 会话：下一轮工具表按新包装载。',
}

/** The model's arguments. */
type McpToolRequest = Record<string, unknown>

/** Asks the window to open a server's dialog. The model never sees what is typed there. */
export interface McpCredentialRequest {
  serverId: string
  name: string
  fields: string[]
  reason: string
}

/** Null in a turn without a window. */
type CredentialRequestSender = ((request: McpCredentialRequest) => void) | null

export interface McpServerSummary {
  id: string
  name: string
  builtin: boolean
  enabled: boolean
  configured: boolean
  transport: 'remote' | 'stdio'
  url?: string
  /** Why its tools are missing, if somebody has tried. */
  problem?: string
}

export interface McpManageAnswer {
  ok: boolean
  servers?: McpServerSummary[]
  [field: string]: unknown
}

export interface McpManagerDeps {
  mcpStore: McpStore
  loadUpkeep(): Promise<McpPackageUpkeep>
  runtime: Pick<McpRuntime, 'invalidateToolsCache' | 'syncSessions' | 'listAgentTools' | 'problemOf'>
}

interface PackageAnswer {
  ok: boolean
  message?: string
  error?: string
  /** The whole servers, which are not for the model. */
  list?: unknown
}

function summaryOf({ id, name, builtin, enabled, configured, transportKind, remoteUrl }: McpServerView) {
  const url = transportKind === 'remote' && { url: remoteUrl ?? '' }
  return { id, name, builtin, enabled, configured, transport: transportKind, ...url } satisfies McpServerSummary
}

/** What the model leaves out is left out, so that an update keeps it. */
function toStoreRequest(request: McpToolRequest): McpServerUpdate {
  const { transport, url, token, args } = request
  const remote = isRemoteTransport(transport, url) && {
    transportKind: 'remote' as const,
    remoteUrl: textIfGiven(url),
    remoteTransport: transport ? normalizeRemoteTransport(transport) : undefined,
    authRequired: isGiven(token) ? token !== '' : undefined,
  }
  return {
    id: trimmed(request.id),
    name: textIfGiven(request.name),
    description: textIfGiven(request.description),
    authHeaderName: textIfGiven(request.authHeaderName),
    token: textIfGiven(token),
    ...(remote || { command: textIfGiven(request.command), args: Array.isArray(args) ? args.map(textOf) : undefined }),
  }
}

const quoted = (word: string) => (/^[\w@%+=:,./\\*-]+$/.test(word) ? word : JSON.stringify(word))

const refusal = (errorCode: string, error: string) => ({ ok: false, error, errorCode })

export type McpManager = ReturnType<typeof createMcpManager>

export function createMcpManager({ mcpStore, loadUpkeep, runtime }: McpManagerDeps) {
  const summarizeServers = (): McpServerSummary[] =>
    mcpStore.listMcpServersForUi().map((server) => {
      const problem = runtime.problemOf(server.id)
      return { ...summaryOf(server), ...(problem && { problem }) }
    })
  const findServer = (serverId: string) => mcpStore.listMcpServersForUi().find(({ id }) => id === serverId)

  /** Makes a change, and has the sessions follow before it answers. */
  async function apply<T>(change: () => T | Promise<T>): Promise<T> {
    const answer = await change()
    runtime.invalidateToolsCache()
    await runtime.syncSessions().catch(() => {}) // the next listing tries again
    return answer
  }

  /**
   * What a request would have started or talked to, written like a command line for the user to judge. Null when it
   * would bring nothing of the kind.
   */
  function describeLaunch(request: McpToolRequest): string | null {
    const { command, args, url, env, version, enabled } = request
    const [action, id] = [trimmed(request.action), trimmed(request.id)]
    const isUpgrade = action === 'upgrade_package'
    const server = findServer(id)
    const isNew = action === 'add' && !server
    const isChange = isNew || (action === 'update' && [command, args, url, env].some(isGiven))
    const isStart = isUpgrade || action === 'install_package' || (action === 'enable' && enabled !== false)
    if (!isChange && !(isStart && server)) return null
    const given = isChange ? request : {}
    const words = [
      ...Object.keys(fieldsOf(given.env)).map((name) => `${name}=***`),
      given.url ?? server?.remoteUrl,
      given.command ?? server?.command,
      ...listOf(given.args ?? server?.args),
      isUpgrade ? `@${textOf(version) || 'latest'}` : '',
    ]
    const line = words.map(textOf).filter(Boolean).map(quoted).join(' ')
    return [id, line].filter(Boolean).join(': ')
  }

  /** Never in the place of another: its key would be lost, and what works with it would go on in the wrong account. */
  function add(request: McpToolRequest) {
    const { token, ...server } = toStoreRequest(request)
    mcpStore.addMcpServer(server)
    if (token !== undefined) mcpStore.updateMcpServerConfig({ id: server.id, token })
  }

  /**
   * What a server's maker gives to be pasted sets some. No other way is open for them than the user's own file, which is
   * changed with his consent.
   */
  const undeclaredNote = (names: readonly string[]) =>
    `该服务没有声明环境变量，无处填写：先在 ${mcpStore.configPath} 里给它加上 "envHints": ${JSON.stringify(names)}`

  function update(request: McpToolRequest) {
    const values = Object.entries(fieldsOf(request.env)).map(([name, value]) => [name, textOf(value)])
    const changes = toStoreRequest(request)
    const server = findServer(changes.id)
    if (server?.hasToken && movesToOtherHost(server, changes.remoteUrl)) changes.token ??= ''
    mcpStore.updateMcpServerConfig({ ...changes, envValues: Object.fromEntries(values) })
  }

  function requestCredential(id: string, reason: string, send?: CredentialRequestSender) {
    if (!id) return refusal('MCP_BAD_REQUEST', 'request_credential 需要 id')
    const server = findServer(id)
    if (!server)
      return refusal(
        'MCP_SERVER_NOT_FOUND',
        `没有这个服务：${id}（先用 action=list 看现有 id；新服务要 add 之后才谈凭据）`,
      )
    if (!send)
      return refusal('MCP_CREDENTIAL_UI_UNAVAILABLE', '界面未就绪，无法弹出输入框（可在设置 → 技能 → MCP 里手动填写）')
    const name = server.name || id
    const fields = server.transportKind === 'remote' && !server.envHintNames.length ? ['token'] : server.envHintNames
    if (!fields.length) return refusal('MCP_BAD_REQUEST', undeclaredNote(['变量名']))
    try {
      send({ serverId: id, name, fields, reason })
    } catch (error) {
      return refusal('MCP_CREDENTIAL_UI_UNAVAILABLE', messageOf(error) || '无法弹出输入框')
    }
    const note = `已在界面上为「${name}」打开凭据输入框，等用户填写并保存。**别让用户把 Key 贴进对话**；保存后用 action=list 复查该服务 configured 是否变 true。`
    return { ok: true, action: 'request_credential', id, requested: true, fields, note }
  }

  /** What the store refuses is thrown. */
  async function applyToolRequest(
    request: McpToolRequest,
    notifyCredentialRequest?: CredentialRequestSender,
  ): Promise<McpManageAnswer> {
    const [action, id] = [trimmed(request.action), trimmed(request.id)]
    const done = (note: string, fields?: object) => ({
      ok: true,
      action,
      id,
      ...fields,
      servers: summarizeServers(),
      note,
    })

    async function configure(change: () => string | undefined) {
      const applied = await apply(change)
      return done(NOTES.changed, applied ? { applied } : {})
    }

    async function report(work: Promise<PackageAnswer>, note: string) {
      const { list: _servers, ...result } = await work
      if (result.ok) return done(note, { result })
      const error = result.message || result.error || '包运维未成功'
      // Of a failure the model is shown only the diagnostics.
      return { action, id, ...refusal('MCP_PACKAGE_FAILED', error), retryable: false, result, diagnostics: result }
    }
    const maintain = (work: (upkeep: McpPackageUpkeep) => Promise<PackageAnswer>) =>
      report(
        apply(() => loadUpkeep().then(work)),
        NOTES.packaged,
      )

    switch (action) {
      case 'list':
        return done(NOTES.list)
      case 'add': {
        await apply(() => add(request))
        const names = isRemoteTransport(request.transport, request.url) ? [] : Object.keys(fieldsOf(request.env))
        return done(NOTES.changed + (names.length ? undeclaredNote(names) : ''), { applied: 'install' })
      }
      case 'update': {
        const { args = [] } = findServer(id) ?? {}
        const answer = await configure(() => void update(request))
        const removedArgs = isGiven(request.args) ? args.filter((arg) => !listOf(request.args).includes(arg)) : []
        // Nothing shows the model what stands there: "this folder too" must not cost the others, nor a "--read-only".
        return removedArgs.length ? { ...answer, removedArgs } : answer
      }
      case 'enable': {
        await apply(() => mcpStore.setMcpServerEnabled({ id, enabled: request.enabled !== false }))
        // Whether it starts, the model learns at once.
        if (request.enabled !== false) await runtime.listAgentTools({ force: true, serverIds: [id], skipSlow: true })
        return done(NOTES.changed)
      }
      case 'remove':
        return configure(() => void mcpStore.deleteMcpServer(id))
      case 'restore':
        return configure(() => mcpStore.upsertMcpFromCatalog({ restoreBuiltinId: id }).action)
      case 'request_credential':
        return requestCredential(id, trimmed(request.reason), notifyCredentialRequest)
      case 'check_update':
        return report((await loadUpkeep()).checkMcpServerUpdate(id), NOTES.checked)
      case 'install_package':
        return maintain((upkeep) => upkeep.installMcpServerPackage(id))
      case 'upgrade_package':
        return maintain((upkeep) => upkeep.upgradeMcpServerPackage({ id, version: textOf(request.version) }))
      case 'repair_env':
        return maintain((upkeep) => upkeep.repairMcpEnvironment(trimmed(request.repairKind)))
      default:
        throw new Error(`未知操作「${action}」，可用：${MCP_MANAGE_ACTIONS.join(' / ')}`)
    }
  }

  return { apply, applyToolRequest, describeLaunch, summarizeServers }
}
