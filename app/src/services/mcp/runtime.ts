// A session for each server that is switched on, their tools under the agent's names, and the calls of those tools.
import { rmSync } from 'node:fs'
import { readJsonFile, writeJsonFile } from '../../foundation/base/json-file.ts'
import { fieldsOf, isRecord, listOf, messageOf, textOf } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { readTextArgs } from '../../foundation/llm/typed-args.ts'
import { McpSession, type McpSessionOptions, namesWorkspace, serverSignature } from './client/session.ts'
import type { McpSecrets } from './config/credentials-store.ts'
import type { McpServerConfig } from './config/server-config.ts'
import type { McpToolEntry } from './schema-slim.ts'
import { couldBeToolOf, encodeMcpToolNames } from './tool-name.ts'

const TOOLS_CACHE_MS = 60_000
/** From the start of a server, however many turns begin meanwhile. A slower one joins a later turn. */
const TURN_PATIENCE_MS = 5000
/** Beside those that list the tools. The one that was used longest ago ends first. */
const FOLDER_SESSIONS_MAX = 8

export interface McpRuntimeDeps extends Omit<McpSessionOptions, 'onToolsChanged'> {
  /** Those that are switched on and configured. */
  getEnabledServers(): readonly McpServerConfig[]
  getServerSecrets(serverId: string): McpSecrets
  validateArgs(agentName: string, args: unknown, schema: unknown): { ok: boolean }
  catalogPath: string
}

export interface McpListOptions {
  /** Also servers that have just failed are tried. */
  force?: boolean
  /** The catalog file will do while it is fresh. */
  catalogOnly?: boolean
  refreshCatalog?: boolean
  /** Only these are asked; what is known of the others stays. */
  serverIds?: readonly string[]
  /** For the start of a turn: a server that is slow to connect is left out. */
  skipSlow?: boolean
}

export interface McpListing {
  tools: McpToolEntry[]
  errors: { serverId: string; error: string }[]
  catalogOnly?: true
}

type DatedListing = McpListing & { updatedAt: number }

const isFresh = ({ updatedAt }: DatedListing) => Math.abs(Date.now() - updatedAt) < TOOLS_CACHE_MS

function sessionToolsToAgentTools({ server, tools }: McpSession): McpToolEntry[] {
  const toolNames = tools.map(({ name }) => name)
  const agentNames = encodeMcpToolNames(server.id, toolNames)
  return tools.map(({ name, description, inputSchema }) => ({
    agentName: agentNames.get(name)!,
    serverId: server.id,
    toolName: name,
    description: description || `MCP 工具 ${name}`,
    inputSchema: isRecord(inputSchema) ? inputSchema : { type: 'object', properties: {} },
  }))
}

/** Model services refuse a request that names a tool twice. The later one counts. */
const byAgentName = (tools: McpToolEntry[]) => new Map(tools.map((tool) => [tool.agentName, tool]))

function readCatalog(path: string): DatedListing | undefined {
  const { tools, errors, updatedAt } = fieldsOf(readJsonFile(path))
  if (!Array.isArray(tools)) return undefined
  return {
    updatedAt: Number(updatedAt),
    tools: tools.filter((tool) => typeof tool?.agentName === 'string'),
    errors: listOf(errors)
      .map(fieldsOf)
      .map(({ serverId, error }) => ({ serverId: textOf(serverId), error: textOf(error) })),
  }
}

/** Null for a server that is still connecting when the patience is over. */
async function listSession(session: McpSession, { force, skipSlow }: McpListOptions): Promise<McpListing | null> {
  const listing = session.connect({ force }).then(
    () => ({ tools: sessionToolsToAgentTools(session), errors: [] }),
    (error) => ({ tools: [], errors: [{ serverId: session.server.id, error: messageOf(error) }] }),
  )
  if (!skipSlow) return listing
  return withTimeout(listing, Math.max(1, TURN_PATIENCE_MS - session.waitedMs), { mode: 'null' })
}

export type McpRuntime = ReturnType<typeof createMcpRuntimeManager>

export function createMcpRuntimeManager(deps: McpRuntimeDeps) {
  const { catalogPath } = deps
  let sessions = new Map<string, McpSession>()
  /** Of servers that serve one folder alone, for the conversations that work in another one than is on screen. */
  const ofFolders = new Map<string, McpSession>()
  const leaving = new Set<Promise<unknown>>()
  let known: (DatedListing & { routes: Map<string, McpToolEntry> }) | undefined
  /** A listing that a change of the configuration has overtaken is not kept. */
  let changeCount = 0
  let isShutDown = false

  /** The table changes at once; the wait is for the processes of replaced sessions to end. */
  async function syncSessions() {
    const before = sessions
    const servers = isShutDown ? [] : deps.getEnabledServers()
    sessions = new Map(servers.map((server) => [server.id, sessionFor(server, before.get(server.id))]))
    for (const [id, session] of before) if (sessions.get(id) !== session) end(session)
    for (const [key, session] of ofFolders)
      if (sessions.get(session.server.id)?.signature !== session.signature) {
        ofFolders.delete(key)
        end(session)
      }
    await Promise.all(leaving)
  }

  function end(session: McpSession) {
    const gone: Promise<unknown> = session.disconnect().then(() => leaving.delete(gone))
    leaving.add(gone)
  }

  /** What a conversation does to its own project must not happen to the one that the server was first started in. */
  function sessionIn(workspacePath: string, serverId: string) {
    const listed = sessions.get(serverId)
    if (!listed || !namesWorkspace(listed.server)) return listed
    if (listed.tools.length && listed.workspacePath === workspacePath) return listed
    const key = `${serverId}\n${workspacePath}`
    const options = { ...deps, getWorkspacePath: () => workspacePath, onToolsChanged: invalidateToolsCache }
    const session = ofFolders.get(key) ?? new McpSession(listed.server, deps.getServerSecrets(serverId), options)
    ofFolders.delete(key)
    ofFolders.set(key, session)
    const [[oldest, unused] = []] = ofFolders
    if (oldest && unused && ofFolders.size > FOLDER_SESSIONS_MAX) {
      ofFolders.delete(oldest)
      end(unused)
    }
    return session
  }

  function sessionFor(server: McpServerConfig, present: McpSession | undefined) {
    const secrets = deps.getServerSecrets(server.id)
    if (present?.signature === serverSignature(server, secrets)) return present
    return new McpSession(server, secrets, { ...deps, onToolsChanged: invalidateToolsCache })
  }

  async function listAgentTools(options: McpListOptions = {}): Promise<McpListing> {
    const { force, catalogOnly, refreshCatalog, serverIds } = options
    const stored = catalogOnly ? readCatalog(catalogPath) : undefined
    if (stored?.tools.length && isFresh(stored))
      return { tools: stored.tools, errors: stored.errors, catalogOnly: true }
    if (!force && !catalogOnly && !refreshCatalog && !serverIds && known && isFresh(known))
      return { tools: known.tools, errors: known.errors }
    return refresh(options, refreshCatalog || !serverIds?.length ? undefined : serverIds)
  }

  async function refresh(options: McpListOptions, only?: readonly string[]): Promise<McpListing> {
    const changesBefore = changeCount
    await syncSessions()
    const isAsked = (serverId: string) => !only || only.includes(serverId)
    const asked = [...sessions.values()].filter(({ server }) => isAsked(server.id))
    const answers = await Promise.all(asked.map((session) => listSession(session, options)))
    const slow = asked.filter((_, at) => !answers[at])
    for (const { server } of slow) deps.log(`MCP「${server.id}」还在启动，这一轮先不列出它的工具`)

    const previous = only && (known ?? readCatalog(catalogPath))
    const ofOthers = <Entry extends { serverId: string }>(entries: Entry[] = []) =>
      entries.filter(({ serverId }) => !isAsked(serverId))
    const routes = byAgentName([...ofOthers(previous?.tools), ...answers.flatMap((answer) => answer?.tools ?? [])])
    const errors = [
      ...ofOthers(previous?.errors),
      ...answers.flatMap((answer) => answer?.errors ?? []),
      ...slow.map(({ server, problem }) => ({ serverId: server.id, error: problem })),
    ]
    const listing = { tools: [...routes.values()], errors }
    if (changeCount !== changesBefore) return listing

    const isWhole = answers.every(Boolean) && (!only || Boolean(previous?.updatedAt))
    known = { ...listing, routes, updatedAt: isWhole ? Date.now() : 0 }
    if (!only && asked.length) writeJsonFile(catalogPath, { version: 1, updatedAt: known.updatedAt, ...listing })
    return listing
  }

  async function lookupToolSchema(agentName: string) {
    const name = agentName.trim()
    if (!name) return { error: 'agentName 必填', errorCode: 'MISSING_ARG', retryable: false }
    const tool = await findTool(name)
    if (tool) return { ok: true, ...tool }
    return {
      error: `未找到 MCP 工具「${name}」；当前只查询缓存目录，请先在 MCP 设置页刷新工具目录，或确认工具名正确`,
      errorCode: 'NOT_FOUND',
      retryable: false,
      suggestedFix: '检查 MCP 设置页中缓存的 agentName；真正调用已缓存 MCP 时会按需连接',
    }
  }

  /** The catalog file may be that of another process, which has connected nothing for this one. */
  async function findStoredTool(agentName: string) {
    const tool = readCatalog(catalogPath)?.tools.findLast((entry) => entry.agentName === agentName)
    if (tool) await syncSessions()
    return tool
  }

  /**
   * A turn keeps its tools when the configuration changes meanwhile, which drops what was listed. A server that was too
   * slow for the turn's own list is waited for once a tool of it is called.
   */
  async function findTool(agentName: string) {
    const tool = known?.routes.get(agentName) ?? (await findStoredTool(agentName))
    if (tool || (known && isFresh(known))) return tool
    const owner = deps.getEnabledServers().find(({ id }) => couldBeToolOf(id, agentName))
    const listing = await listAgentTools(owner ? { force: true, serverIds: [owner.id] } : { skipSlow: true })
    return byAgentName(listing.tools).get(agentName)
  }

  /** `workspacePath` is where the caller works. Without one it is the folder on screen. */
  async function callAgentTool(
    agentName: string,
    args: Record<string, unknown>,
    signal?: AbortSignal | null,
    workspacePath = '',
  ) {
    const tool = await findTool(agentName)
    if (!tool) throw new Error(`未知 MCP 工具：${agentName}`)
    const typedArgs = readTextArgs(args, tool.inputSchema)
    const verdict = deps.validateArgs(agentName, typedArgs, tool.inputSchema)
    if (!verdict.ok) return verdict
    const session = sessionIn(workspacePath || deps.getWorkspacePath(), tool.serverId)
    if (!session) throw new Error(`MCP 服务未连接：${tool.serverId}`)
    return session.callTool(tool.toolName, typedArgs, signal)
  }

  const problemOf = (serverId: string) => sessions.get(serverId)?.problem ?? ''

  function invalidateToolsCache() {
    changeCount++
    known = undefined
    try {
      rmSync(catalogPath, { force: true })
    } catch {
      // it is stale within a minute
    }
  }

  async function shutdown() {
    isShutDown = true
    invalidateToolsCache()
    await syncSessions()
  }

  return { listAgentTools, lookupToolSchema, callAgentTool, problemOf, syncSessions, invalidateToolsCache, shutdown }
}
