// Everything between the user's message and the first model request: workspace, undo turn, tools, prompt and messages.

import type { ContextAudit } from '../../../agent/context/completion-fold.ts'
import { extractPathHintsFromText, textHasCodebaseMention } from '../../../agent/context/context-signals.ts'
import {
  HISTORY_MESSAGES_MAX,
  HISTORY_OPENING_MESSAGES,
  markHistoryGap,
  type PreparedTask,
} from '../../../agent/context/session-transcript.ts'
import { joinPromptChunks } from '../../../agent/context/system-prompt-pack.ts'
import {
  type AgentTaskTierResult,
  inferTaskTierFromStructure,
  isTaskTierFeatureEnabled,
} from '../../../agent/context/task-tier.ts'
import { estimateToolsTokens } from '../../../foundation/llm/token-estimate.ts'
import { unpackMessageMeta } from '../../../foundation/messages/message-meta.ts'
import { getAgentLimits } from '../../../foundation/settings/agent-limits.ts'
import { isRemoteWorkspacePath } from '../../../foundation/workspace/target.ts'
import type { PreparedUserContent } from '../../composer/attachments/outgoing-content.ts'
import { modelSupportsMultimodal, resolveComposerModelForSend } from '../../composer/model-pick/resolve-model.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { refreshContextProgress, setSessionContextEstimate } from '../../panes/context/context-estimate.ts'
import { setLastMemoryInjectionAudit } from '../../panes/context/memory-injection.ts'
import type { SessionActiveRun } from '../../sessions/chat-state.ts'
import { gatewayRowsToMessages, getSessionCacheHasMore } from '../../sessions/message-cache.ts'
import {
  bindCurrentSessionWorkspace,
  resolveSessionWorkspacePath,
  resolveSessionWorkspacePathSync,
} from '../../sessions/session-workspace.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { waitForAgentAbortable } from '../abort.ts'
import { emitAgentRunEvent } from '../emit-run-event.ts'
import { beginTurnUndo } from '../records/turn-undo.ts'
import { takeSessionRemoteLease } from '../remote-lease.ts'
import { type AgentRunFrame, answersLetter, type SendTurnState } from '../turn-state.ts'
import type { SentUserTurn } from '../user-turn.ts'
import { modelMeta, updateTurnMeta } from '../user-turn.ts'
import { buildAgentTools } from './agent-tools.ts'
import { agentPrepStepDone, agentPrepStepStart, initAgentPrepSteps } from './checklist.ts'
import { buildCompletionMessages, buildPlannerHistory } from './completion-messages.ts'
import type { EditorFocus } from './editor-context.ts'
import { editorFocusOf, NO_FOCUS } from './editor-context.ts'
import { buildSystemMessage } from './system-message.ts'

/**
 * With seven user messages the slice keeps the last five, and with three it keeps all three.
 */
const RECALLED_QUESTIONS = 5

export interface PreparedTurn {
  frame: AgentRunFrame
  taskTier: AgentTaskTierResult | null
  contextAudit: ContextAudit
}

/**
 * Each wait here goes through waitForAgentAbortable with the turn's signal, so a stopped turn
 * isn't held up by a slow host or index. What is learned on the way is written to `live` and to
 * the turn's meta at once, not at the end, so it is still there when a later step throws.
 */
export async function prepareTurn(
  turn: SendTurnState,
  { prepared, historyMessages: shownMessages }: SentUserTurn,
  live: SessionActiveRun,
  signal: AbortSignal,
): Promise<PreparedTurn> {
  const { runSessionId: sessionId, recallQuery } = turn
  // Started without an await, so that the read runs beside the workspace, undo and prompt work. It
  // is awaited only once the prompt is ready, and a failed gateway call falls back to the shown
  // messages.
  const readingHistory = withEarlierMessages(sessionId, shownMessages)
  const boundPath = await waitForAgentAbortable(resolveSendWorkspace(sessionId), signal)
  // The steps are set up before the first of them starts. Whether the workspace is remote has to
  // come from the bound path, since the lease that yields the final path is itself one of the
  // steps.
  initAgentPrepSteps(sessionId, turn.agentServiceRequestId, isRemoteWorkspacePath(boundPath))
  agentPrepStepStart(sessionId, 'remote_core') // the lease connects its host, which may take a while
  // From here on the path that the lease gives counts, not the bound one: undo, tools' facts and
  // prompt all take this value.
  const workspacePath = await waitForAgentAbortable(takeSessionRemoteLease(sessionId, boundPath), signal)
  live.workspacePath = workspacePath

  agentPrepStepStart(sessionId, 'undo')
  const undoTurnId = await waitForAgentAbortable(beginTurnUndo({ sessionId, workspacePath }), signal)
  live.undoTurnId = undoTurnId
  // Without an undo turn the meta gets no id at all, while `live` is still given the empty result.
  if (undoTurnId) updateTurnMeta(turn, { undoTurnId })
  agentPrepStepDone(sessionId, 'undo')
  emitAgentRunEvent(sessionId, 'run_start', { requestId: turn.agentServiceRequestId || null })

  const pick = resolveComposerModelForSend(prepared.textForStorage, { hasImages: prepared.hasImages, sessionId })
  const { model, route, apiConfig, thinkingEffort } = pick
  // Recorded before the check for pictures, so a turn that is refused for them still shows which
  // model it had picked.
  updateTurnMeta(turn, modelMeta(pick))
  if (prepared.hasImages && !modelSupportsMultimodal(model, route)) throw noVisionError(model)

  // The constant itself must be passed on, not a copy of it: buildSystemMessage compares by
  // identity with NO_FOCUS to leave out the open files, and an equal object with the same nulls
  // would bring them back.
  const focus = answersLetter(turn) ? NO_FOCUS : editorFocusOf(sessionId)
  const taskTier = inferTaskTier(recallQuery, focus)
  const staysInLoop = prepared.hasImages || Boolean(turn.agentServiceRequestId)
  // Left as a promise on purpose. buildSystemMessage needs the list only after its own first
  // steps, and the Promise.all below also waits on it directly, so a failure to build the tools
  // ends the wait at once, even while the prompt is still waiting for a host.
  const tools = buildAgentTools(recallQuery, { model, prepSessionId: sessionId, signal, staysInLoop })
  const resumes = turn.resumeFromRunId !== undefined
  const turnFacts = { sessionId, runId: turn.agentRunId, workspacePath, taskTier, focus, resumes }
  // Only the prompt's query changes for a resumed turn; the tier and the tools above still go by
  // recallQuery.
  const asked = resumes ? newestQuestions(shownMessages) : recallQuery
  const prompt = buildSystemMessage(asked, { ...turnFacts, signal, tools })
  const [pack, agentTools] = await waitForAgentAbortable(Promise.all([prompt, tools]), signal)
  setLastMemoryInjectionAudit(pack.memoryAudit ?? null)
  setSessionContextEstimate(sessionId, { system: pack.content, toolsTokenEst: estimateToolsTokens(agentTools) })
  refreshContextProgress()

  const contextAudit: ContextAudit = { taskTier, memory: pack.memoryAudit ?? null, index: pack.indexAudit }
  // One result serves both the request messages and the planner's history below, so the two are
  // built from the same conversation.
  const historyMessages = await waitForAgentAbortable(readingHistory, signal)
  const task = withAttachmentsNamed(prepared)
  const requestMessages = buildCompletionMessages(sessionId, pack, task, historyMessages, contextAudit)
  agentPrepStepStart(sessionId, 'llm')
  // When no text is stored, the recall query stands in. The same string is measured for the
  // warning and kept in the frame.
  const userText = prepared.textForStorage || recallQuery
  warnOfCutText(userText, getAgentLimits({ sessionId }).completionLastUserMaxChars)
  // The prefix is a copy of the array, so messages pushed to the payload later don't show up in
  // it, though the message objects are shared. The guidance in chatHistoryBlock already starts
  // with the user's rules, because buildSystemMessage puts them there.
  const frame: AgentRunFrame = {
    payload: { model, messages: requestMessages, thinkingEffort },
    agentTools,
    apiConfig,
    modelRoute: route,
    hasImages: prepared.hasImages,
    turnRide: pack.turnRide,
    bookPrefixMessages: [...requestMessages],
    userText,
    sysContent: pack.stable,
    chatHistoryBlock: joinPromptChunks([pack.guidance, buildPlannerHistory(sessionId, historyMessages)]),
  }
  return { frame, taskTier, contextAudit }
}

/** "Go on" finds none of the rules that count for the plan, and the user may have asked something else since it began. */
function newestQuestions(shown: SentUserTurn['historyMessages']): string {
  // Stored user messages can carry packed meta, which must not reach the recall query, so only the
  // unpacked content is kept. For other roles the empty array makes flatMap drop the message.
  const questions = shown.flatMap(({ role, content }) => (role === 'user' ? unpackMessageMeta(content).content : []))
  return questions.slice(-RECALLED_QUESTIONS).join('\n')
}

/** The view may hold only the end of the conversation, and what the user has paged to must not matter to the model. */
async function withEarlierMessages(sessionId: string, shown: SentUserTurn['historyMessages']) {
  const [first] = shown
  // The id of the oldest shown message is the cursor for the read. With an empty list, no id or
  // nothing earlier to fetch, the shown messages are returned as they are.
  if (!first?.id || !getSessionCacheHasMore(sessionId)) return shown
  // Shown and earlier messages share one budget. If the maximum were 200, 30 shown messages would
  // leave 170 to ask for, and 250 shown would give -50, which is raised to 1.
  const limit = Math.max(1, HISTORY_MESSAGES_MAX - shown.length)
  try {
    const earlier = await gatewayCall('memory.messages_older', {
      sessionId,
      beforeId: first.id,
      limit,
      opening: HISTORY_OPENING_MESSAGES,
    })
    // The earlier rows go in front to keep the conversation in order. markHistoryGap gets the same
    // limit that was asked for, so the two must change together.
    return [...gatewayRowsToMessages(markHistoryGap(earlier, limit)), ...shown]
  } catch (error) {
    console.warn('earlier messages not read', error) // the turn goes on with what is shown
    return shown
  }
}

/**
 * Only tells the user; nothing is cut here. Length is in UTF-16 units, and a text of exactly
 * maxChars passes: with a limit of 1000, 1001 is the first length that warns.
 */
function warnOfCutText({ length }: string, maxChars: number) {
  if (length <= maxChars) return
  const numbers = [length, maxChars].map((count) => count.toLocaleString())
  showAgentToast(t('turn_text_cut'), t('turn_text_cut_how', ...numbers), { variant: 'warn' })
}

/**
 * Null means that no workspace was found, and the turn goes on without one. The binding of a local
 * path is awaited, so if it fails, the preparation fails with it.
 */
async function resolveSendWorkspace(sessionId: string): Promise<string | null> {
  // The asynchronous lookup runs only when the synchronous one gives null or undefined.
  const path = resolveSessionWorkspacePathSync(sessionId) ?? (await resolveSessionWorkspacePath(sessionId))
  // The binding of a remote workspace is the main process's to write.
  if (path && !isRemoteWorkspacePath(path)) await bindCurrentSessionWorkspace(sessionId, path, { bindOnly: true })
  return path
}

/**
 * Null when the feature is off, which callers must accept. For a turn with NO_FOCUS both paths are
 * null, so the words of the query alone decide.
 */
function inferTaskTier(query: string, focus: EditorFocus): AgentTaskTierResult | null {
  if (!isTaskTierFeatureEnabled()) return null
  return inferTaskTierFromStructure({
    pathHints: extractPathHintsFromText(query),
    editorPath: focus.activeFilePath,
    artifactPath: focus.artifactPath,
    codebaseMention: textHasCodebaseMention(query),
  })
}

/** Pictures are never dropped in silence, and no other model is chosen for them. */
function noVisionError(model: string) {
  // Returned, not thrown, so that the caller's own `throw` shows where the preparation ends.
  return new Error(
    `当前模型「${model || '未设置'}」不支持识图，无法处理图片附件。` +
      '请在「模型设置」中把它设为全模态，或切换到支持识图的模型后重发。',
  )
}

/** With the lines that name each attachment by its path: 'put this logo on my page' needs the file, not only its sight. */
const withAttachmentsNamed = (prepared: PreparedUserContent): PreparedTask => ({
  ...prepared,
  multimodalPlainText: prepared.textForStorage,
})
