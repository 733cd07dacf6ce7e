// The user's MCP servers, their packages and catalogs, and the choice of their tools for a turn.
import type { SecretStoreHealth } from '../../foundation/home/secret-store.ts'
import type { McpCatalogPage } from '../../services/mcp/catalog/catalog.ts'
import type { McpServerView } from '../../services/mcp/config/server-config.ts'
import type { McpServerInput, McpServerUpdate, McpUpsertResult } from '../../services/mcp/config/store.ts'
import type {
  McpPackageFailure,
  McpServerConfigView,
  McpUpdateInfo,
} from '../../services/mcp/packages/package-upkeep.ts'
import type { McpListing, McpListOptions } from '../../services/mcp/runtime.ts'
import type { ToolRecall, ToolRecallRequest } from '../../services/recall/tool-vector-index.ts'
import { request } from '../channel.ts'

export type McpPackageOutcome = { ok: true } | McpPackageFailure

export interface CatalogListRequest {
  refresh?: boolean
  loadMore?: boolean
  search?: string
}

export const MCP_CHANNELS = {
  listMcpServers: request<void, McpServerView[]>()('mcp:list'),
  addMcpServer: request<McpServerInput, McpServerView[]>()('mcp:add'),
  deleteMcpServer: request<{ id: string }, McpServerView[]>()('mcp:delete'),
  setMcpEnabled: request<{ id: string; enabled?: boolean }, McpServerView[]>()('mcp:set-enabled'),
  getMcpConfig: request<{ id: string }, McpServerConfigView>()('mcp:get-config'),
  updateMcpConfig: request<McpServerUpdate, McpServerView[]>()('mcp:update-config'),
  mcpCredentialsHealth: request<void, SecretStoreHealth>()('mcp:credentials-health'),
  mcpCredentialsReset: request<void, { moved: boolean; backupPath: string }>()('mcp:credentials-reset'),

  checkMcpUpdate: request<{ id: string }, McpUpdateInfo>()('mcp:check-update'),
  installMcpPackage: request<{ id: string }, McpPackageOutcome>()('mcp:install-package'),
  upgradeMcpPackage: request<{ id: string; version?: string }, McpPackageOutcome>()('mcp:upgrade-package'),
  repairMcpEnv: request<{ repairKind: string }, { ok: boolean; message: string }>()('mcp:repair-env'),

  mcpCatalogList: request<CatalogListRequest, McpCatalogPage>()('mcp:catalog-list'),
  mcpCatalogInstall: request<{ id: string }, McpUpsertResult>()('mcp:catalog-install'),
  mcpCatalogSourcesGet: request<void, { urls: string[]; defaultUrl: string }>()('mcp:catalog-sources-get'),
  mcpCatalogSourcesSet: request<{ urls: string[] }, { urls: string[] }>()('mcp:catalog-sources-set'),

  getMcpRuntimeTools: request<McpListOptions, McpListing>()('mcp:runtime-tools'),
  recallAgentTools: request<ToolRecallRequest, ToolRecall>()('tools:recall'),
}
