// Runs the agent's tool calls that the main process hands to the page, because they act on what only the page holds.

import type { ToolArgs } from '../../../agent/catalog/tool-names.ts'
import type { ToolDelegateRequest } from '../../../agent/tool-calls/renderer-tool-delegate.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { showClarifyInBubble } from '../../chat/cards/clarify-card.ts'
import { bridge } from '../../core/bridge.ts'
import { sessionActiveRuns } from '../../sessions/chat-state.ts'
import { createSessionFromTool } from './new-session-tool.ts'
import { applySessionWorkspaceFromTool } from './set-workspace-tool.ts'

const PAGE_TOOLS = new Map<string, (args: ToolArgs, sessionId: string) => Promise<unknown>>([
  ['agent_clarify', askInReplyBubble],
  ['session_new', createSessionFromTool],
  ['session_set_workspace', applySessionWorkspaceFromTool],
])

export function initPageTools() {
  bridge.onAgentMainToolDelegate?.(async ({ requestId, name, args, sessionId }: ToolDelegateRequest) => {
    await bridge.agentMainToolDelegateResult?.({ requestId, result: await executeAgentTool(name, args, sessionId) })
  })
}

/** A failure is a result like any other for the model, a stopped turn included. */
export async function executeAgentTool(name: string, args: ToolArgs, sessionId = ''): Promise<unknown> {
  const run = PAGE_TOOLS.get(name)
  if (!run) return { error: `窗口里没有工具 ${name}` }
  return run(args, sessionId).catch((error: unknown) => ({ error: messageOf(error) }))
}

async function askInReplyBubble(args: ToolArgs, sessionId: string) {
  const bubble = sessionActiveRuns.get(sessionId)?.placeholderEl
  return bubble ? showClarifyInBubble(bubble, args, sessionId) : { error: '无法展示确认界面' }
}
