// The settings page's way to the MCP servers and their catalogs, and a turn's way to their tools.
import type { Handlers } from '../../bridge/channel.ts'
import type { MCP_CHANNELS } from '../../bridge/channels/mcp.ts'
import type { Services } from '../../entrances/services.ts'
import { McpCatalog } from '../../services/mcp/catalog/catalog.ts'
import { recallAgentTools } from '../../services/recall/tool-vector-index.ts'

export function createMcpChannelHandlers({ mcp, userData, log }: Pick<Services, 'mcp' | 'userData' | 'log'>) {
  const { store, loadUpkeep, runtime } = mcp
  const { apply } = mcp.manager
  const catalog = new McpCatalog({
    userDataPath: userData,
    log: log.warn,
    listInstalled: store.listMcpServersForUi,
    upsertInstalled: store.upsertMcpFromCatalog,
  })

  return {
    'mcp:list': mcp.listServers,
    'mcp:add': (_page, server) => apply(() => store.addMcpServer(server)),
    'mcp:delete': (_page, { id }) => apply(() => store.deleteMcpServer(id)),
    'mcp:set-enabled': (_page, choice) => apply(() => store.setMcpServerEnabled(choice)),
    'mcp:get-config': async (_page, { id }) => (await loadUpkeep()).getMcpServerConfigForUi(id),
    'mcp:update-config': (_page, update) => apply(() => store.updateMcpServerConfig(update)),
    'mcp:credentials-health': store.credentials.readStoreHealth,
    'mcp:credentials-reset': () => apply(store.credentials.resetStore),

    'mcp:check-update': async (_page, { id }) => (await loadUpkeep()).checkMcpServerUpdate(id),
    'mcp:install-package': (_page, { id }) => apply(async () => (await loadUpkeep()).installMcpServerPackage(id)),
    'mcp:upgrade-package': (_page, target) => apply(async () => (await loadUpkeep()).upgradeMcpServerPackage(target)),
    'mcp:repair-env': async (_page, { repairKind }) => (await loadUpkeep()).repairMcpEnvironment(repairKind),

    'mcp:catalog-list': (_page, { refresh, ...options }) => catalog.listEntries({ ...options, forceRemote: refresh }),
    'mcp:catalog-install': (_page, { id }) => apply(() => catalog.install(id)),
    'mcp:catalog-sources-get': () => catalog.getSources(),
    'mcp:catalog-sources-set': (_page, { urls }) => catalog.setSources(urls),

    'mcp:runtime-tools': (_page, options) => runtime.listAgentTools(options),
    'tools:recall': async (_page, request) => {
      const recalled = await recallAgentTools(userData, request)
      const { serverFloor, total } = recalled
      if (serverFloor) log.info(`[tools] recall 每服务保底补入 ${serverFloor} 个服务（候选 ${total}）`)
      return recalled
    },
  } satisfies Handlers<typeof MCP_CHANNELS>
}
