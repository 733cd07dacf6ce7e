// Gives every channel of the page its handler: one line for each area.

import { registerRendererToolDelegateIpc } from '../agent/tool-calls/renderer-tool-delegate.ts'
import { createSessionRuns } from '../agent/turn/session-runs.ts'
import type { Handlers } from '../bridge/channel.ts'
import type { DELEGATE_CHANNELS } from '../bridge/channels/delegate.ts'
import type { LLM_CHANNELS } from '../bridge/channels/llm.ts'
import type { CHANNELS } from '../bridge/channels.ts'
import { registerLlmIpc } from '../foundation/llm/llm-ipc.ts'
import type { ChannelHandler, ChannelRegistry, Page } from '../services/shell/shell.ts'
import { createAgentHandlers } from './ipc/agent.ts'
import { createAliveHandlers } from './ipc/alive.ts'
import { createAppHandlers } from './ipc/app.ts'
import { createAttachmentHandlers } from './ipc/attachments.ts'
import { createBrowserPaneHandlers } from './ipc/browser.ts'
import { createChatChannelHandlers } from './ipc/chat-channels.ts'
import { createCompactionHandlers } from './ipc/compaction.ts'
import { createDialogHandlers } from './ipc/dialog.ts'
import { createGatewayHandlers } from './ipc/gateway.ts'
import { createKnowledgeHandlers } from './ipc/knowledge.ts'
import { createMcpChannelHandlers } from './ipc/mcp.ts'
import { createMobileHandlers } from './ipc/mobile.ts'
import { createPeerChannelHandlers } from './ipc/peer.ts'
import { createPetChannelHandlers } from './ipc/pet.ts'
import { createPlannerHandlers } from './ipc/planner.ts'
import { createPlanHandlers } from './ipc/plans.ts'
import { createRulesHandlers } from './ipc/rules.ts'
import { createSettingsHandlers } from './ipc/settings.ts'
import { createSkillChannelHandlers } from './ipc/skills.ts'
import { createSshHandlers } from './ipc/ssh.ts'
import { createTerminalHandlers } from './ipc/terminal.ts'
import { createUpdateHandlers } from './ipc/updates.ts'
import { createWorkspaceHandlers } from './ipc/workspace.ts'
import { createWorktreeHandlers } from './ipc/worktree.ts'
import type { MainServices } from './main-services.ts'

/** These two register their handlers themselves. */
type OwnRegistration = keyof typeof LLM_CHANNELS | keyof typeof DELEGATE_CHANNELS

export function registerMainIpc(channels: ChannelRegistry, services: MainServices) {
  const agentDeps = {
    ...services,
    sessionRuns: createSessionRuns(services),
    listMcpServers: services.mcp.listServers,
  }
  const handlers = {
    ...createRulesHandlers(),
    ...createSettingsHandlers(services),
    ...createGatewayHandlers(services),
    ...createDialogHandlers(services),
    ...createAppHandlers(services),
    ...createUpdateHandlers(services),
    ...createWorkspaceHandlers(services),
    ...createWorktreeHandlers(services),
    ...createMcpChannelHandlers(services),
    ...createMobileHandlers(services),
    ...createSshHandlers(services),
    ...createPeerChannelHandlers(services),
    ...createTerminalHandlers(services),
    ...createBrowserPaneHandlers(services),
    ...services.rendererFreeze.handlers,
    ...createCompactionHandlers(services),
    ...createAgentHandlers(agentDeps),
    ...createKnowledgeHandlers(services),
    ...createSkillChannelHandlers(services),
    ...createChatChannelHandlers(services),
    ...createPlannerHandlers(agentDeps),
    ...createPetChannelHandlers(services),
    ...createPlanHandlers(services),
    ...createAliveHandlers(services),
    ...createAttachmentHandlers(services),
  } satisfies Handlers<Omit<typeof CHANNELS, OwnRegistration>, Page>
  // The payloads come from our own page, which the same table types.
  for (const [channel, handler] of Object.entries(handlers)) channels.handle(channel, handler as ChannelHandler)
  registerLlmIpc(channels)
  registerRendererToolDelegateIpc(channels)
}
