// Asks the main process for a turn's prompt, with what only the page knows of the turn.

import { shouldAutoCodebaseSearch, shouldInjectCodeContext } from '../../../agent/context/context-signals.ts'
import { joinPromptChunks } from '../../../agent/context/system-prompt-pack.ts'
import type { PreparedSystemPrompt } from '../../../agent/context/system-prompt-prep.ts'
import { type AgentTaskTierResult, skipAutoCodebaseForTaskTier } from '../../../agent/context/task-tier.ts'
import type { CoreToolSchema } from '../../../foundation/core-client/core-protocol.ts'
import { isRemoteWorkspacePath } from '../../../foundation/workspace/target.ts'
import type { IndexKind } from '../../../gateway/index/index-context.ts'
import { isMcpServerToolName } from '../../../services/mcp/tool-name.ts'
import { bridge } from '../../core/bridge.ts'
import { settings } from '../../models/settings-store.ts'
import { getSessionChangeRowsForAgent } from '../../panes/files/store/change-rows.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { sessionHandoff } from '../../sessions/handoff.ts'
import { unappliedPlansBlock } from '../../sessions/plan-work.ts'
import { agentLanguagePrompt } from '../../ui/i18n.ts'
import { throwIfAgentAborted } from '../abort.ts'
import { agentPrepStepDone, agentPrepStepSkip, agentPrepStepStart } from './checklist.ts'
import { ctxLimitsFor } from './context-limits.ts'
import { fetchWorkspaceDiagnosticsContext } from './diagnostics-context.ts'
import type { EditorFocus } from './editor-context.ts'
import { buildEditorContextBlock, editorSignalsOf, getMergedContextFilePaths, NO_FOCUS } from './editor-context.ts'
import { ensurePrepIndexReady } from './index-gate.ts'
import { waitRemoteCoreForPrep } from './remote-core-wait.ts'
import { buildZolvarMdSystemBlock } from './user-rules.ts'

/**
 * The whole object is also handed to the index gates, which take the session, workspace and signal
 * from it.
 */
export interface SystemMessageOptions {
  sessionId: string
  runId: string
  /** Never the one in view: turns of several sessions run side by side. */
  workspacePath: string | null
  signal: AbortSignal
  taskTier: AgentTaskTierResult | null
  /**
   * NO_FOCUS is recognised by identity, so it must arrive as that very object.
   */
  focus: EditorFocus
  /** Still being built. */
  tools: Promise<CoreToolSchema[]>
  /** The turn goes on from a checkpoint, so the prompt says how far the work had come. */
  resumes: boolean
}

/**
 * First settles from the query, focus and tier what this turn may use, then waits for a remote
 * host, then gathers the parts side by side, and last has the main process put them together. The
 * signal is checked after each of these waits, before the checklist is touched again.
 */
export async function buildSystemMessage(
  userQuery: string,
  options: SystemMessageOptions,
): Promise<PreparedSystemPrompt> {
  const { sessionId, workspacePath, signal, taskTier, focus } = options
  const workspaceInfo = workspacePath ? workspaceInfoFromPath(workspacePath) : null
  const includeEditor = sessionId === currentSessionId
  const editor = editorSignalsOf(focus)
  // Without a workspace the editor's signals are withheld from this decision, though they still go
  // to the main process below.
  const injectCode = shouldInjectCodeContext(userQuery, { includeEditor, editor: workspacePath ? editor : null })
  // Injected code implies that the codebase is allowed; the search test matters only when the
  // first is false.
  const allowCodebase = injectCode || shouldAutoCodebaseSearch(userQuery, workspaceInfo)
  // Not enough by itself: diagnostics are fetched only if the codebase is also allowed and there
  // is a workspace. Over SSH this is true for any query, so those two alone decide.
  const wantsDiagnostics = injectCode || editor.hasActiveFile || workspaceInfo?.kind === 'ssh'
  // A tier that skips turns off both index gates and the wait for the remote engine.
  const skipFastIndex = skipAutoCodebaseForTaskTier(taskTier)

  if (workspaceInfo?.kind === 'ssh') {
    // Comes before the gates, not beside them, because they ask for the status of indexes that
    // this engine serves.
    await waitRemoteCoreForPrep({
      sessionId,
      workspacePath: workspaceInfo.workspacePath,
      signal,
      skipWait: skipFastIndex,
    })
    // The wait returns quietly when the turn was stopped, so the stop has to be turned into an
    // error here.
    throwIfAgentAborted(signal)
  }
  // Parts that aren't wanted are plain values, `false` or an empty string, which Promise.all
  // passes through. One rejection, such as a gate that sees the abort, rejects the whole.
  const [indexOk, graphIndexOk, tools, userRules, diagnostics, unappliedPlans] = await Promise.all([
    gateCodeIndex(options, allowCodebase && !skipFastIndex),
    gateStructureIndex(options, skipFastIndex),
    options.tools,
    buildZolvarMdSystemBlock(userQuery),
    allowCodebase && wantsDiagnostics && workspacePath
      ? fetchWorkspaceDiagnosticsContext(userQuery, sessionId, workspacePath)
      : '',
    unappliedPlansBlock(sessionId),
  ])
  throwIfAgentAborted(signal)

  // One call covers both steps, so they start and end together.
  agentPrepStepStart(sessionId, 'memory')
  agentPrepStepStart(sessionId, 'skills_mcp')
  // The chunks keep fixed places, and one that doesn't apply is an empty string. Tools are
  // inspected only for names of MCP servers.
  const pack = await bridge.agentPrepSystemPrompt({
    userQuery,
    sessionId,
    runId: options.runId,
    runWorkspaceRoot: workspacePath,
    workspaceInfo,
    languagePrompt: agentLanguagePrompt(),
    userSystem: settings.system,
    taskTier,
    injectCode,
    allowCodebase,
    includeEditor,
    editor,
    openFilePaths: focus === NO_FOCUS ? [] : getMergedContextFilePaths(sessionId),
    changeRows: injectCode ? changeRowsOf(sessionId) : [],
    indexOk,
    graphIndexOk,
    skipFastIndex,
    compactMcpTools: tools.some((tool) => isMcpServerToolName(tool.function.name)),
    hasContinueCheckpoint: options.resumes,
    hasActiveRun: true,
    turnDataChunks: [
      allowCodebase && workspacePath ? buildEditorContextBlock(focus) : '',
      diagnostics,
      userRules,
      unappliedPlans,
    ],
    continueFromSessionId: sessionHandoff(sessionId),
  })
  throwIfAgentAborted(signal)
  agentPrepStepDone(sessionId, 'memory')
  agentPrepStepDone(sessionId, 'skills_mcp')
  // The rules go in front of the pack's own guidance; the other fields stay as the main process
  // gave them.
  return { ...pack, guidance: joinPromptChunks([userRules, pack.guidance]) }
}

/**
 * Only the counts of added and removed lines are sent, not the diff's text. A row without a diff
 * keeps its empty value, and rows beyond the maximum are dropped from the end.
 */
const changeRowsOf = (sessionId: string) =>
  getSessionChangeRowsForAgent(sessionId)
    .slice(0, ctxLimitsFor({ sessionId }).RECENT_CHANGE_MAX)
    .map(({ path, diff }) => ({ path, diff: diff && { added: diff.added, removed: diff.removed } }))

function workspaceInfoFromPath(workspacePath: string) {
  return isRemoteWorkspacePath(workspacePath)
    ? { workspacePath, kind: 'ssh' as const, sshConnected: true }
    : { workspacePath, kind: 'local' as const }
}

/**
 * An index that isn't wanted gets its step ticked off without asking for its status, so no build
 * is started for it either.
 */
function gateCodeIndex(options: SystemMessageOptions, isWanted: boolean) {
  if (isWanted && options.workspacePath) return runIndexStep('codebase', options.workspacePath, options)
  agentPrepStepDone(options.sessionId, 'codebase')
  return false
}

/**
 * Unlike the code index, this doesn't depend on whether the codebase is allowed: a workspace and a
 * tier that doesn't skip are enough. Without a workspace the step is skipped with no reason shown.
 */
function gateStructureIndex(options: SystemMessageOptions, skipFastIndex: boolean) {
  if (!skipFastIndex && options.workspacePath) return runIndexStep('graph', options.workspacePath, options)
  agentPrepStepSkip(options.sessionId, 'graph', skipFastIndex ? '本轮不依赖结构索引' : '')
  return false
}

async function runIndexStep(kind: IndexKind, root: string, { sessionId, signal }: SystemMessageOptions) {
  agentPrepStepStart(sessionId, kind)
  // An unreadable status or a build that has only just begun comes back as not ok with a text, not
  // as an error, so the turn goes on without that index.
  const { ok, error } = await ensurePrepIndexReady(kind, sessionId, root)
  throwIfAgentAborted(signal) // by now the checklist may be that of a newer run
  if (ok) agentPrepStepDone(sessionId, kind)
  else agentPrepStepSkip(sessionId, kind, error)
  return ok
}
