// Runs one whole agent turn without a window: stores the message, builds the prompt, has the turn played, stores the answer.

import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { ChatContentPart } from '../../foundation/core-client/core-protocol.ts'
import { type AttachmentReference, packMessageMeta } from '../../foundation/messages/message-meta.ts'
import { type AgentRunEvent, createTraceRunId, type TraceEntry } from '../../foundation/messages/run-events.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'
import type { LocalGateway } from '../../gateway/local-gateway.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import { INDEX_STATUS_TIMEOUT_MS, isIndexPrepReady } from '../context/index-readiness.ts'
import type { SharedMemoryRecall } from '../context/memory-blocks.ts'
import type { SystemPromptPrepSnapshot } from '../context/prep-snapshot.ts'
import type { McpServerEntry } from '../context/service-blocks.ts'
import {
  buildCompletionMessagesFromHistory,
  completionHistoryHelpers,
  loadRecentTurnMessages,
} from '../context/session-transcript.ts'
import { buildCurrentTaskText } from '../context/system-prompt-pack.ts'
import { buildPrepSystemPromptDeps } from '../context/system-prompt-prep-main.ts'
import type { LoopPhaseListener } from '../run/loop-runner.ts'
import { playTurn, type TurnContext, type TurnStopReason } from './play-turn.ts'
import { hasPausedTurn, type TurnAsker, takeSessionTurn } from './session-turns.ts'
import { closeCutOffTurn, keepTurnProgress, storeAnswer } from './stored-answer.ts'
import { countTraceTools, withFailureBefore, withNoteAfter } from './turn-delivery.ts'
import { assertCoreReady, resolveTurnModel, userError } from './turn-model.ts'
import { createTurnReport } from './turn-report.ts'

const ABORTED_NOTE = '（任务已中止）'
const FAILED_START = '调用失败：'
const PHASE_LABEL = '执行任务'

export interface MainTurnContext extends TurnContext {
  listMcpServers(): readonly McpServerEntry[]
  sharedMemory: SharedMemoryRecall

  /** As the user typed it. */
  userText?: string
  /** What is stored of it, with notes about attachments for instance. */
  ledgerText?: string
  ledgerAttachments?: readonly AttachmentReference[]
  imageParts?: readonly ChatContentPart[]
  /** Who started the turn, when it was no person at this machine. */
  triggerMeta?: { kind: string; [field: string]: unknown } | null
  /** Stays as it is when empty. */
  sessionTitle?: string
  model?: string
  abortedNote?: string

  /** The user at this machine when absent. */
  asker?: TurnAsker
  /** The task that the turn carries out, which holds the session already. */
  turnGroup?: string
  /** In a program with a window. */
  onTurnEvent?(event: AgentRunEvent): void
}

export interface MainTurnResult {
  sessionId: string
  content: string
  trace: TraceEntry[]
  runId: string | null
  aborted: boolean
  stopReason?: TurnStopReason | null
  /** The answer was cut off, or a call in it was not carried out: its last words say so. */
  isShort?: boolean
}

// ---- The prompt ----------------------------------------------------------------------------------------------------

/** False also when the answer takes too long: the turn then goes on without the index. */
async function codebaseIndexReady(gateway: GatewayCaller, workspacePath?: string | null): Promise<boolean> {
  if (!workspacePath) return false
  try {
    const scope = { runWorkspaceRoot: workspacePath } // a window may show another one
    const status = await gateway.invokeRpc('codebase.status', scope, { timeoutMs: INDEX_STATUS_TIMEOUT_MS })
    return isIndexPrepReady(status)
  } catch {
    return false
  }
}

export interface TurnSnapshotRequest {
  gateway: Pick<LocalGateway, 'invokeRpc' | 'getWorkspace'>
  sessionId: string
  workspacePath?: string | null
  userQuery: string
}

/** As a chat turn with no file open and nothing selected. */
export async function buildTurnSnapshot(request: TurnSnapshotRequest): Promise<SystemPromptPrepSnapshot> {
  const { gateway, sessionId, userQuery } = request
  const workspacePath = request.workspacePath || null
  const kind = isRemoteWorkspacePath(workspacePath) ? 'ssh' : 'local'
  const { sshConnected } = gateway.getWorkspace(sessionId)
  return {
    userQuery,
    sessionId,
    workspaceInfo: workspacePath ? { workspacePath, kind, sshConnected } : null,
    runWorkspaceRoot: workspacePath,
    indexOk: await codebaseIndexReady(gateway, workspacePath),
    graphIndexOk: false,
    skipAuto: false,
    injectCode: false,
    allowCodebase: workspacePath !== null,
    openFilePaths: [],
    changeRows: [],
    editor: { hasActiveFile: false, hasSelection: false, hasArtifact: false },
    includeEditor: false,
    lacksPlanTools: true,
    stableDataChunks: [],
    turnDataChunks: [],
    now: new Date().toISOString(),
  }
}

/** The history ends with the message that was just stored: it is the current task. */
async function buildTurnMessages(ctx: MainTurnContext, storedText: string, messageId: number | undefined) {
  const { userData, gateway, sessionId, workspacePath, imageParts = [] } = ctx
  const userQuery = ctx.userText?.trim() || storedText
  const snapshot = await buildTurnSnapshot({ gateway, sessionId, workspacePath, userQuery })
  const { prepSystemPrompt, deps } = buildPrepSystemPromptDeps({
    gateway,
    userData,
    snapshot,
    sharedMemory: ctx.sharedMemory,
    listMcpServers: ctx.listMcpServers,
  })
  const [{ stable, turnRide }, history] = await Promise.all([
    prepSystemPrompt(snapshot, deps),
    loadRecentTurnMessages(gateway, sessionId, undefined, messageId),
  ])
  // Said outright, for its words may look like a notice of our own, and an older task would take its place.
  const task = history.at(-1)
  if (task?.role === 'user') task.content = buildCurrentTaskText(storedText)
  const hasImages = imageParts.length > 0
  const prepared = hasImages
    ? {
        content: [{ type: 'text', text: storedText }, ...imageParts],
        multimodalPlainText: storedText,
        textForStorage: storedText,
      }
    : null
  const helpers = completionHistoryHelpers()
  return buildCompletionMessagesFromHistory(history, stable, prepared, hasImages, helpers, turnRide)
}

// ---- The turn ------------------------------------------------------------------------------------------------------

export async function runMainTurn(ctx: MainTurnContext): Promise<MainTurnResult> {
  const { userData, gateway, sessionId, route, model } = ctx
  if (!sessionId) throw new Error('会话未就绪：调用方须先建会话再跑一轮')
  assertCoreReady(ctx.coreBridge)
  const userText = ctx.ledgerText?.trim() || ctx.userText?.trim()
  if (!userText) throw userError('消息内容为空', 'EMPTY_TEXT')
  const turnModel = resolveTurnModel({ userData, route, model })

  const stop = new AbortController()
  const signal = AbortSignal.any([stop.signal, ...(ctx.signal ? [ctx.signal] : [])])
  const { asker = { kind: 'user' }, turnGroup: group } = ctx
  using place = await takeSessionTurn(sessionId, { asker, group, signal, stop: () => stop.abort() }).catch(() => null)
  const abortedText = ctx.abortedNote || ABORTED_NOTE
  const aborted = { sessionId, content: abortedText, trace: [], runId: null, aborted: true }
  if (!place) return aborted // nothing of it has begun

  if (!hasPausedTurn(sessionId)) await closeCutOffTurn(gateway, sessionId)
  const asked = { trigger: ctx.triggerMeta, attachments: ctx.ledgerAttachments }
  const content = packMessageMeta(userText, asked, { role: 'user' })
  const stored = await gateway.invokeRpc('memory.message_append', { sessionId, role: 'user', content })
  const userMessageId = stored?.localMsgId

  const traceRunId = createTraceRunId()
  const report = createTurnReport({
    runId: traceRunId,
    getSessionId: () => sessionId,
    phaseLabel: PHASE_LABEL,
    minIntervalMs: getAgentLimits(userData).agentProgressFlushMs,
    onEvent: (event) => ctx.onTurnEvent?.(event),
  })
  const keepProgress = keepTurnProgress(gateway, { runId: traceRunId, sessionId, userMessageId }, report.traceSoFar)
  let textSoFar = ''
  const onPhase: LoopPhaseListener = (...event) => {
    const [phase, data] = event
    if (phase === 'llm_request') textSoFar = ''
    if (phase === 'llm_delta' && data.contentChannel === 'answer') textSoFar = data.content
    report.onPhase(...event)
    keepProgress(...event)
    ctx.onPhase?.(...event)
  }
  /** The next turn of the session would else do again what this one has done. */
  const storeCutShort = (status: 'stopped' | 'failed', text: string) =>
    storeAnswer(gateway, { sessionId, userMessageId, text, trace: report.traceSoFar(), traceRunId, status }).catch(
      // When the whole program ends, the core is gone before its turns are.
      (error) => console.warn(`[turn] 中止留痕落库失败（这一轮仍按中止收尾）：${messageOf(error)}`),
    )
  report.begin()
  try {
    const buildMessages = () => buildTurnMessages(ctx, userText, userMessageId)
    const played = await playTurn({ ...ctx, signal, onPhase }, { turnModel, userText, buildMessages }).catch(
      async (error) => {
        if (textSoFar || countTraceTools(report.traceSoFar()))
          await storeCutShort('failed', withFailureBefore(textSoFar, FAILED_START + messageOf(error)))
        throw error
      },
    )
    if (!played) {
      await storeCutShort('stopped', withNoteAfter(textSoFar, abortedText))
      report.end('stopped', { streamContent: abortedText, stopped: true })
      return aborted
    }
    const { reply, ...facts } = played
    const status = facts.stopReason ? 'stopped' : undefined
    await storeAnswer(gateway, { sessionId, userMessageId, text: reply, trace: played.trace, traceRunId, status })
    const title = ctx.sessionTitle?.trim()
    await gateway.invokeRpc('memory.touch_session', { sessionId, ...(title && { title }) })
    report.end('done', { streamContent: reply })
    return { sessionId, content: reply, aborted: false, ...facts }
  } catch (error) {
    report.end('error', { error: messageOf(error) })
    throw error
  }
}
