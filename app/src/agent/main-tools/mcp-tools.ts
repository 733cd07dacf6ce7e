// The model's own way into MCP: finding the tools that its turn was not offered, and managing the servers.

import { createHash } from 'node:crypto'
import { clampCount } from '../../foundation/base/clamp.ts'
import { clipped } from '../../foundation/base/clipped.ts'
import { fieldsOf, messageOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { changeReceipt, fingerprintJson } from '../../foundation/home/change-receipt.ts'
import { HIDDEN_ARGUMENT } from '../../foundation/messages/secret-arguments.ts'
import type { SandboxRefusal } from '../../gateway/sandbox/sandbox-policy.ts'
import type { McpListing } from '../../services/mcp/runtime.ts'
import { type McpToolEntry, mcpCandidate, slimMcpInputSchema } from '../../services/mcp/schema-slim.ts'
import { recallAgentTools } from '../../services/recall/tool-vector-index.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import type { MainToolDeps, MainToolHandlers } from './main-tool.ts'
import { refusal } from './refusal.ts'

const MATCHES_DEFAULT = 3
const MATCHES_MAX = 5
const DESCRIPTION_MAX = 240
const ACTIONS_WITHOUT_RECEIPT = new Set(['list', 'request_credential', 'check_update', 'repair_env'])

const NOTES = {
  noTools: '已启用的 MCP 服务当前没有任何缓存工具；请先在 MCP 设置页刷新工具目录',
  matched:
    'matched[].agentName 可直接当工具名调用（不必等它进入工具列表）。嵌套字段被折叠时，再用 agentName 模式查完整 schema。',
  noMatch: '没有命中；换个说法，或直接给 agentName',
}

const matchOf = ({ agentName, serverId, toolName, description, inputSchema }: McpToolEntry) => ({
  agentName,
  serverId,
  description: clipped(description || toolName, DESCRIPTION_MAX),
  inputSchema: slimMcpInputSchema(inputSchema),
})

export function createMcpHandlers(shared: MainToolDeps): MainToolHandlers {
  const { mcpRuntime, mcpManager, gateway, userDataPath, notifyCapabilityRequest } = shared

  /** A recall that fails or finds nothing leaves the plain search for the words. */
  async function findNames(tools: McpToolEntry[], query: string, limit: number): Promise<string[]> {
    const candidates = tools.map(mcpCandidate)
    const recalled = await recallAgentTools(userDataPath, { candidates, query, limit }).catch(() => null)
    const has = (text: string) => text.toLowerCase().includes(query.toLowerCase())
    const hits = recalled?.tools.length
      ? recalled.tools
      : candidates.filter((tool) => has(tool.id) || has(tool.description))
    return hits.slice(0, limit).map(({ id }) => id)
  }

  async function search({ tools, errors }: McpListing, query: string, wanted: unknown) {
    // Without them "there is no tool for mail" is said of a mail server that is out of reach.
    const unavailable = errors.length > 0 && { unavailable: errors }
    if (!tools.length) return { ok: true, matched: [], total: 0, ...(unavailable || { note: NOTES.noTools }) }
    const limit = clampCount(wanted, 1, MATCHES_MAX, MATCHES_DEFAULT)
    const names = await findNames(tools, query, limit)
    const matched = names.flatMap((name) => tools.find(({ agentName }) => agentName === name) ?? []).map(matchOf)
    return {
      ok: true,
      matched,
      total: tools.length,
      note: matched.length ? NOTES.matched : NOTES.noMatch,
      ...unavailable,
    }
  }

  /** A plan that is due when a laptop wakes begins seconds before the network is there. */
  async function listAllTools() {
    const listing = await mcpRuntime.listAgentTools({ catalogOnly: true, skipSlow: true })
    const serverIds = listing.errors.map(({ serverId }) => serverId)
    if (!serverIds.length) return listing
    const { tools, errors } = await mcpRuntime.listAgentTools({ force: true, skipSlow: true, serverIds })
    return { tools: [...listing.tools, ...tools.filter(({ serverId }) => serverIds.includes(serverId))], errors }
  }

  /** A server's launch is a command like any other: the model may not write one where it may not run any. */
  function writesForbiddenCommand({ command, args }: ToolArgs) {
    const { hostControl, shellExec } = gateway.getPermissions()
    return Boolean(command || args) && !(hostControl && shellExec)
  }

  /** Null when the change may go on. A server runs outside the sandbox, now and at every later start. */
  async function confirmLaunch(args: ToolArgs, sessionId: string | undefined): Promise<SandboxRefusal | null> {
    const mode = gateway.getSandboxMode()
    const launch = mode === 'danger-full-access' ? null : mcpManager.describeLaunch(args)
    if (!launch) return null
    const reason = 'Agent 想接入或启用一个 MCP 服务。它在沙箱之外运行，以后每次启动也会运行，需要你同意一次。'
    // Whoever has allowed one launch has not allowed another that differs in a letter's case.
    const fingerprint = createHash('sha256')
      .update(JSON.stringify([launch, args.env]))
      .digest('hex')
    const declined = await gateway.sandboxGuard(
      { action: 'ask', category: 'dangerous', reason, mode, detail: launch, scope: `mcp:${fingerprint}` },
      { tool: 'mcp_manage', sessionId },
    )
    // Another conversation may have changed the server while the user was asked.
    return declined || launch === mcpManager.describeLaunch(args) ? declined : confirmLaunch(args, sessionId)
  }

  return {
    async mcp_tool_schema({ agentName, query, limit }) {
      if (!trimmed(query)) return mcpRuntime.lookupToolSchema(textOf(agentName))
      return search(await listAllTools(), trimmed(query), limit)
    },

    async mcp_manage(args, { sessionId, signal }) {
      if (writesForbiddenCommand(args))
        return refusal('PERMISSION_DENIED', '用户关闭了执行命令的权限：本地 MCP 服务的启动命令只能由用户在设置页填写')
      if ([args.token, ...Object.values(fieldsOf(args.env))].includes(HIDDEN_ARGUMENT))
        return refusal(
          'INVALID_ARG',
          `${HIDDEN_ARGUMENT} 只是记录里的占位，不是凭据：给出真实的值，或改用 request_credential`,
        )
      const declined = await confirmLaunch(args, sessionId)
      signal?.throwIfAborted() // the user may have stopped the run instead of answering
      if (declined) return declined
      const action = trimmed(args.action)
      try {
        const before = fingerprintJson(mcpManager.summarizeServers())
        const answer = await mcpManager.applyToolRequest(
          args,
          notifyCapabilityRequest && ((request) => notifyCapabilityRequest({ kind: 'mcpCredential', ...request })),
        )
        if (ACTIONS_WITHOUT_RECEIPT.has(action)) return answer
        const change = changeReceipt(userDataPath, {
          target: ['mcp', action, trimmed(args.id)].filter(Boolean).join(':'),
          before,
          after: answer.servers && fingerprintJson(answer.servers),
          verifyWith: 'mcp_manage action=list',
        })
        return { ...answer, change }
      } catch (error) {
        return refusal('MCP_MANAGE_FAILED', messageOf(error) || 'MCP 变更失败')
      }
    },
  }
}
