// Gives every channel of the page its handler: one line for each area.
import { registerRendererToolDelegateIpc } from '../agent/tool-calls/renderer-tool-delegate.ts'
import { registerLlmIpc } from '../foundation/llm/llm-ipc.ts'
import type { ChannelHandler, ChannelRegistry, Page } from '../services/shell/shell.ts'
import { createAgentHandlers } from './ipc/agent.ts'
import { createAppHandlers } from './ipc/app.ts'
import { createAttachmentHandlers } from './ipc/attachments.ts'
import { createCompactionHandlers } from './ipc/compaction.ts'
import { createDialogHandlers } from './ipc/dialog.ts'
import { createGatewayHandlers } from './ipc/gateway.ts'
import { createRulesHandlers } from './ipc/rules.ts'
import { createSettingsHandlers } from './ipc/settings.ts'
import { createSshHandlers } from './ipc/ssh.ts'
import { createWorkspaceHandlers } from './ipc/workspace.ts'
import type { MainServices } from './main-services.ts'

type AreaHandlers = Record<string, (page: Page, payload: never) => unknown>

export function registerMainIpc(channels: ChannelRegistry, services: MainServices) {
  const areas: AreaHandlers[] = [
    createRulesHandlers(),
    createSettingsHandlers(services),
    createGatewayHandlers(services),
    createDialogHandlers(services),
    createAppHandlers(services),
    createWorkspaceHandlers(services),
    createSshHandlers(services),
    services.rendererFreeze.handlers,
    createCompactionHandlers(services),
    createAgentHandlers({
      ...services,
      getCoreBridge: () => services.coreBridge,
      ensureMainCompactionAgent: () => services.compactionAgent,
      createRustLoopToolBridge: services.createToolBridge,
    }),
    createAttachmentHandlers(services),
  ]
  // The payloads come from our own page, which the same table types.
  for (const [channel, handler] of areas.flatMap(Object.entries)) channels.handle(channel, handler as ChannelHandler)
  registerLlmIpc(channels)
  registerRendererToolDelegateIpc(channels)
}
