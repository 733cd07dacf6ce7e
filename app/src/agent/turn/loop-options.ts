// What the loop of a turn runs with, whether a window shows the turn or not.
import { messageContentText } from '../../foundation/messages/message-text.ts'
import type { ApiConfig, ModelSettings } from '../../foundation/settings/model-api-config.ts'
import { applyTierRuntime } from '../../foundation/settings/model-runtime-by-tier.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import { SESSION_RECALL_TOOL } from '../catalog/tool-catalog.ts'
import type { CompactionAgent } from '../context/compaction-agent.ts'
import { buildLoopCompactionHandler } from '../context/compaction-loop.ts'
import type { AgentLoopOptions, CoreBridgeLike, StartParams } from '../run/loop-runner.ts'
import type { ToolCallContext } from '../tool-calls/tool-call.ts'

export interface TurnLoopRequest {
  userData: string
  gateway: GatewayCaller
  coreBridge: CoreBridgeLike
  compactionAgent: CompactionAgent
  /** As they are stored, without the values of a tier. */
  settings: ModelSettings
  apiConfig: ApiConfig
  modelRoute?: string
  contextTierId: string
  /** The model takes images. */
  browserVision?: boolean
  sessionId?: string
  workspacePath: string
  startParams?: StartParams
  signal?: AbortSignal | null
}

/** The notes in a history that was cut name the tool that brings the rest back. */
export function toolsFor({ messages = [], tools = [] }: StartParams = {}) {
  const { name } = SESSION_RECALL_TOOL.function
  const isNamed = messages.some(({ content }) => messageContentText(content).includes(name))
  return isNamed && !tools.some((tool) => tool.function.name === name) ? [...tools, SESSION_RECALL_TOOL] : tools
}

/** The caller adds who listens and who runs the tools; every tool call gets `toolContext`. */
export function buildTurnLoopOptions(request: TurnLoopRequest) {
  const { userData, gateway, coreBridge, compactionAgent, apiConfig, modelRoute, contextTierId } = request
  const { browserVision, sessionId, workspacePath, startParams, signal } = request
  const { model } = apiConfig
  const workspaceRoot = startParams?.workspaceRoot || workspacePath
  const loopOptions = {
    coreBridge,
    userData,
    sessionId,
    signal,
    modelRoute,
    contextTierId,
    browserVision,
    llm: { ...apiConfig, sessionId }, // a configured header may name the session
    settings: applyTierRuntime(request.settings, userData, { tierId: contextTierId, model }),
    startParams: {
      ...startParams,
      tools: toolsFor(startParams),
      model: startParams?.model || model,
      ...(workspaceRoot && { workspaceRoot }),
    },
    compactMessages: buildLoopCompactionHandler({
      compactionAgent,
      gateway,
      sessionId,
      workspacePath,
      contextTierId,
      model,
    }),
  } satisfies AgentLoopOptions
  const toolContext: ToolCallContext = { sessionId, model, modelRoute, contextTierId, browserVision, signal }
  return { loopOptions, toolContext }
}
