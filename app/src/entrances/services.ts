// The services that the desktop and the headless program both run. Each is one step of `createServices` and, where
// something must be ended, one line of its `stop`.

import { mkdirSync } from 'node:fs'
import { createMainCompactionAgent } from '../agent/context/compaction-agent.ts'
import type { ToolServices } from '../agent/main-tools/main-tool.ts'
import { readLastPlanRuns } from '../agent/plans/plans-file.ts'
import { setLoopRunnerLog } from '../agent/run/loop-runner.ts'
import { setMutateQueueLog } from '../agent/tool-calls/mutate-queue.ts'
import type { MainToolBridge } from '../agent/tool-calls/tool-bridge-main.ts'
import type { MainTurnContext } from '../agent/turn/main-turn.ts'
import { shareSessionsOf, strangersTurnIn } from '../agent/turn/session-turns.ts'
import { restrictAccess } from '../foundation/base/restrict-access.ts'
import { messageOf } from '../foundation/base/unknown-value.ts'
import type { CoreBridge } from '../foundation/core-client/core-bridge.ts'
import { ensureAgentHomeDirs } from '../foundation/home/agent-home.ts'
import { scheduleDefaultWorkspaceGc } from '../foundation/home/default-workspace-gc.ts'
import type { SecretEncryptor } from '../foundation/home/secret-store.ts'
import { gatewayReadableDir } from '../foundation/home/user-data-dir.ts'
import { ensureZolvarMdInHome } from '../foundation/home/zolvar-md.ts'
import { setLlmCompleteBridge } from '../foundation/llm/llm-complete.ts'
import type { RequestingPage } from '../foundation/llm/llm-ipc.ts'
import type { Log } from '../foundation/logs/log.ts'
import { readLimitsForDeletion } from '../foundation/settings/agent-limits.ts'
import { setModelSettingsEncryptor } from '../foundation/settings/model-settings.ts'
import { createLocalGateway, type GatewayOptions } from '../gateway/local-gateway.ts'
import type { WorkspaceServices } from '../gateway/workspace-watches.ts'
import { killActiveShellChildren } from '../services/commands/process-handles.ts'
import { createEmbeddingClient, setEmbeddingCoreBridge } from '../services/index/embedding-client.ts'
import { createLspDiagnosticsService } from '../services/lsp/diagnostics/diagnostics-service.ts'
import { createSharedMemoryService } from '../services/memory-shared/shared-memory-service.ts'
import { migrateAgentsSkillsToZolvar } from '../services/skills/migrations.ts'
import { placePreinstalledSkills } from '../services/skills/preinstalled.ts'
import { bootMcp } from './mcp-boot.ts'

export interface ServiceOptions {
  userData: string
  log: Log
  secretStorage: SecretEncryptor
  /** Running already. Without one no turn can run, and everything else works. */
  coreBridge: CoreBridge | null
  gatewayOptions: Pick<GatewayOptions, 'extraReadRoots' | 'sandboxModeOverride' | 'log'> & WorkspaceServices
}

type TurnServices = Pick<
  MainTurnContext,
  'mcpRuntime' | 'listMcpServers' | 'sharedMemory' | 'afterAgentRun' | 'holdHostsForTurn' | 'onTurnEvent'
>

export type Services = ReturnType<typeof createServices>

/** The caller starts the gateway, once it has given it what only its own program has. */
export function createServices({ userData, log, secretStorage, coreBridge, gatewayOptions }: ServiceOptions) {
  restrictAccess(userData, 0o700) // it holds every conversation, and the gateway's socket
  setLoopRunnerLog(log.warn)
  setMutateQueueLog(log.warn)
  shareSessionsOf(userData)
  setModelSettingsEncryptor(secretStorage) // before anything that reads the model settings

  // Before the gateway, which leaves out roots that don't exist.
  const readableDir = gatewayReadableDir(userData)
  mkdirSync(readableDir, { recursive: true })
  prepareAgentHome(userData, log)

  const gateway = createLocalGateway({
    userDataPath: userData,
    readableDir,
    coreBridge,
    log: log.info,
    logDebug: log.debug,
    createLspDiagnosticsService,
    getSessionAsker: strangersTurnIn,
    ...gatewayOptions,
  })
  setLlmCompleteBridge(coreBridge)
  setEmbeddingCoreBridge(coreBridge)
  scheduleDefaultWorkspaceGc({
    getLimits: () => readLimitsForDeletion(userData),
    async getChosenFolders() {
      const sessions = await gateway.invokeRpc('memory.sessions_with_messages', {})
      return [gateway.getWorkspace(), ...sessions].flatMap(({ workspacePath }) => workspacePath ?? [])
    },
    async getHistoryStart() {
      const sessions = await gateway.invokeRpc('memory.sessions_with_messages', {})
      return Math.min(...sessions.map(({ createdAt }) => createdAt)) // endless after the loss of the ledger
    },
    getPlanRuns: () => readLastPlanRuns(userData),
    log,
  })

  const mcp = bootMcp({
    userData,
    log,
    secretStorage,
    getWorkspacePath: () => gateway.getWorkspace().workspacePath ?? '',
  })
  const toolServices: ToolServices = {
    mcpRuntime: mcp.runtime,
    mcpManager: mcp.manager,
  }
  const sharedMemory = createSharedMemoryService({ userData, secretStorage, log, embedding: createEmbeddingClient })
  void sharedMemory.probe()

  const compactionAgent = createMainCompactionAgent(userData, coreBridge)
  const turnServices: TurnServices = {
    mcpRuntime: mcp.runtime,
    listMcpServers: mcp.listServers,
    sharedMemory,
  }

  /**
   * A new one for each turn. Without a page, the tools of pages fail at once. It is made at the first call: the tools are a
   * large part of the program, and no request waits for them.
   */
  function createToolBridge(windowPage?: RequestingPage | null): Pick<MainToolBridge, 'executeAgentTool'> {
    let bridge: Promise<MainToolBridge> | undefined
    async function load() {
      const { createMainToolBridge } = await import('../agent/tool-calls/tool-bridge-main.ts')
      return createMainToolBridge({ ...toolServices, gateway, windowPage, userDataPath: userData })
    }
    return { executeAgentTool: async (...call) => (await (bridge ??= load())).executeAgentTool(...call) }
  }

  let stopping: Promise<void> | undefined

  async function stopInOrder() {
    // Commands lead process groups of their own: the end of this process would not be theirs.
    await settle(() => killActiveShellChildren())
    await settle(() => sharedMemory.dispose())
    await settle(() => gateway.stop())
    await settle(mcp.stop)
    await settle(() => coreBridge?.stop())
  }

  return {
    userData,
    log,
    secretStorage,
    gateway,
    coreBridge,
    mcp,
    sharedMemory,
    compactionAgent,
    /** What only one of the programs runs, it adds to these two. */
    toolServices,
    turnServices,
    createToolBridge,
    /** What `runMainTurn` needs of the program, whoever starts the turn. A new one for each turn. */
    turnContext: () => ({
      ...turnServices,
      userData,
      gateway,
      coreBridge,
      compactionAgent,
      toolBridge: createToolBridge(),
    }),
    /** Never fails: each service is stopped even when another would not. */
    stop: () => (stopping ??= stopInOrder()),
  }
}

function prepareAgentHome(userData: string, log: Log) {
  try {
    const { zolvarHome } = ensureAgentHomeDirs(userData)
    const rules = ensureZolvarMdInHome()
    if (rules.created) log.info(`已创建 zolvar.md：${rules.path}`)
    log.info(`Agent 目录已就绪: ${zolvarHome}`)
    placePreinstalledSkills()
    const skills = migrateAgentsSkillsToZolvar()
    if (skills) log.info(`已从 ~/.agents/skills 合并 ${skills} 个技能到 ~/.zolvar/skills`)
  } catch (error) {
    log.warn(`初始化 Agent 目录失败: ${messageOf(error)}`)
  }
}

async function settle(end: () => unknown) {
  try {
    await end()
  } catch {
    // the process is about to end, and with it whatever would not stop
  }
}
