// Runs the agent's tool calls that the main process hands to the page, because they act on what only the page holds.

import { isMutatingAgentTool, normalizeAgentToolName } from '../../../agent/catalog/tool-names.ts'
import { runExclusive, setMutateQueueLog } from '../../../agent/tool-calls/mutate-queue.ts'
import type { ToolDelegateRequest } from '../../../agent/tool-calls/renderer-tool-delegate.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { showClarifyInBubble } from '../../chat/cards/clarify-card.ts'
import { bridge } from '../../core/bridge.ts'
import { sessionActiveRuns } from '../../sessions/chat-state.ts'
import { resolveSessionWorkspacePathSync } from '../../sessions/session-workspace.ts'
import type { ToolArgs } from '../../trace/tools/tool-args.ts'
import { noteBrowserToolUse } from '../prepare/browser-task.ts'
import { getUndoTurnIdForSession } from '../records/turn-undo.ts'
import { createSessionFromTool } from './new-session-tool.ts'
import { applySessionWorkspaceFromTool } from './set-workspace-tool.ts'

export function initPageTools() {
  setMutateQueueLog(console.warn)
  bridge.onAgentMainToolDelegate?.(answerToolRequest)
}

async function answerToolRequest({ requestId, name, args, sessionId }: ToolDelegateRequest) {
  const answer = await executeAgentTool(name, args, sessionId).then(
    (result) => ({ result }),
    (error: unknown) => ({ error: messageOf(error) }),
  )
  await bridge.agentMainToolDelegateResult?.({ requestId, ...answer })
}

/** What the page knows of the session's turn is its live run. Calls that change something wait for each other. */
export async function executeAgentTool(toolName: string, toolArgs: unknown, sessionId = ''): Promise<unknown> {
  const { name, args } = normalizeAgentToolName(toolName, toolArgs)
  noteBrowserToolUse(name, sessionId)
  const run = () => executeAgentToolInner(name, args, sessionId)
  if (!isMutatingAgentTool(name)) return run()
  return runExclusive(run, resolveSessionWorkspacePathSync(sessionId) ?? sessionId, { tool: name, sessionId })
}

const PAGE_TOOLS = new Map<string, (args: ToolArgs, sessionId: string) => Promise<unknown>>([
  ['agent_clarify', askInReplyBubble],
  ['session_new', (args) => createSessionFromTool(args)],
  ['session_set_workspace', (args, sessionId) => applySessionWorkspaceFromTool(args, sessionId)],
])

async function executeAgentToolInner(name: string, args: ToolArgs, sessionId: string) {
  const pageTool = PAGE_TOOLS.get(name)
  if (!pageTool) return runInMainProcess(name, args, sessionId)
  // A failure is a result like any other for the model, a stopped turn included.
  return pageTool(args, sessionId).catch((error: unknown) => ({ error: messageOf(error) }))
}

async function askInReplyBubble(args: ToolArgs, sessionId: string) {
  const bubble = sessionActiveRuns.get(sessionId)?.placeholderEl
  return bubble ? showClarifyInBubble(bubble, args, sessionId) : { error: '无法展示确认界面' }
}

function runInMainProcess(name: string, args: ToolArgs, sessionId: string) {
  if (!bridge.agentRetryTool) return { error: 'Main 工具桥不可用' }
  const live = sessionActiveRuns.get(sessionId)
  return bridge.agentRetryTool({
    name,
    args,
    sessionId,
    runId: live?.runId,
    undoTurnId: live?.undoTurnId ?? getUndoTurnIdForSession(sessionId),
    workspacePath: resolveSessionWorkspacePathSync(sessionId),
  })
}
