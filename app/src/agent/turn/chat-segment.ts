// The main process's side of a chat turn that a page drives: runs one segment of it and reports its phases.

import { randomSuffix } from '../../foundation/base/random-suffix.ts'
import { fieldsOf } from '../../foundation/base/unknown-value.ts'
import type { CoreBridge } from '../../foundation/core-client/core-bridge.ts'
import { clearRunAbortController, getRunAbortSignal } from '../../foundation/core-client/run-cancel.ts'
import { trimToolForDisplay } from '../../foundation/messages/trace-display.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { resolveContextTierIdFromSettings } from '../../foundation/settings/context-tier.ts'
import { loadModelSettings } from '../../foundation/settings/model-settings.ts'
import type { CompactionAgent } from '../context/compaction-agent.ts'
import { settleToldJobs } from '../context/service-blocks.ts'
import { countGoalTurn } from '../goals/session-goal.ts'
import type { KnowledgeMaintainer } from '../knowledge/upkeep/maintainer.ts'
import { type LoopPhaseListener, runAgentLoop } from '../run/loop-runner.ts'
import { createProgressFlush } from '../run/progress-flush.ts'
import { maybeGenerateSessionTitle } from '../sessions/session-title.ts'
import { createSubagentNamer } from '../subagents/isolated-card.ts'
import { createSubagentRelay, type SubagentReport } from '../subagents/subagent-relay.ts'
import { createSubagentRunner } from '../subagents/subagent-runner.ts'
import type { MainToolBridge } from '../tool-calls/tool-bridge-main.ts'
import type {
  ChatTurnReply,
  ChatTurnRequest,
  LoopPhaseMessage,
  RetryToolRequest,
  SessionTitleMessage,
  SubagentTraceMessage,
} from './chat-turn.ts'
import { buildTurnLoopOptions } from './loop-options.ts'
import {
  apiConfigOf,
  noteCoreRunId,
  type RunRegistration,
  type SessionRunDeps,
  type SessionRuns,
} from './session-runs.ts'
import { attachTurnFacts, isAutoGoalTurnPayload, runUserText } from './turn-facts.ts'

/**
 * Held for the life of the segments made from it. Settings and limits are not in it: they are
 * loaded from `userData` for each segment, so a change applies from the next one.
 */
export interface ChatSegmentDeps extends SessionRunDeps {
  compactionAgent: CompactionAgent
  /** Only the desktop keeps up knowledge. */
  knowledge?: Pick<KnowledgeMaintainer, 'afterAgentRun'>
}

/** The page that asked for a segment. */
export interface SegmentOwner {
  /**
   * Serves the loop's own calls and is handed to the subagent relay too.
   */
  toolBridge: Pick<MainToolBridge, 'executeAgentTool'>
  onPhase(message: LoopPhaseMessage): void
  onTitle(message: SessionTitleMessage): void
  onSubagentTrace(message: SubagentTraceMessage): void
  /**
   * Goes into `runAlone` with the claim. `play` does not look at it and stops by the run's own
   * signal.
   */
  gone: AbortSignal
}

const abortedReply = (): ChatTurnReply => ({
  aborted: true,
  phase: 'done',
  content: '',
  trace: [],
  hitRoundLimit: false,
  messages: [],
})

/** The page has seen every call as it came and went, so what a row holds of files and outputs need not travel again. */
const withoutTexts = ({ trace = [], ...reply }: ChatTurnReply): ChatTurnReply => ({
  ...reply,
  trace: trace.map((row) => ({ ...row, tools: row.tools.map((tool) => trimToolForDisplay(tool).tool) })),
})

/**
 * Rest syntax makes a shallow copy, so the object that the loop passed in keeps its trace and
 * messages.
 */
function withoutTranscript(data: object) {
  const { trace: _trace, messages: _messages, ...rest } = fieldsOf(data)
  return rest
}

export function createChatSegments(deps: ChatSegmentDeps, runs: SessionRuns) {
  const { userData, gateway } = deps
  const { resolveRunWorkspacePath } = runs

  /** Each piece of text holds the whole round so far, so only the newest is sent; no other phase overtakes it. */
  function createPhaseRelay(run: RunRegistration, owner: SegmentOwner) {
    // The interval is read once per relay, so it stays the same for the whole segment.
    const deltas = createProgressFlush<LoopPhaseMessage>({
      flush: owner.onPhase,
      minIntervalMs: getAgentLimits(userData).agentProgressFlushMs,
    })
    const onPhase: LoopPhaseListener = (phase, data) => {
      // `getCallContext` reads `run.runId` with a `!`, so the id has to be noted before the first
      // tool call.
      if (phase === 'start') noteCoreRunId(run, data.runId)
      // Tied to the response and not to the request: a request that gets no answer settles
      // nothing.
      if (phase === 'llm_response') settleToldJobs(run.sessionId)
      // The cast is needed because the compiler cannot tie `phase` to the type of `data` once
      // fields were taken off.
      const message = { cancelToken: run.token, phase, data: withoutTranscript(data) } as LoopPhaseMessage
      // If "He" and then "Hello" arrive within one interval, only "Hello" goes out. A tool phase
      // right after it first flushes "Hello" and then follows itself.
      if (phase === 'llm_delta' || phase === 'synthesis_delta') return deltas.push(message)
      deltas.flushNow()
      owner.onPhase(message)
    }
    return { onPhase, flush: deltas.flushNow }
  }

  // Runs inside the claim that `runAlone` grants. The loop gets its options first; facts, upkeep
  // and title build on its finished result. A throw from the loop skips all of these and reaches
  // the caller of `run`.
  async function play(request: ChatTurnRequest, run: RunRegistration, owner: SegmentOwner, coreBridge: CoreBridge) {
    const { sessionId, abortController } = run
    const { signal } = abortController
    const settings = loadModelSettings(userData)
    const apiConfig = apiConfigOf(request, settings)
    const workspacePath = await resolveRunWorkspacePath(request)
    if (sessionId && isAutoGoalTurnPayload(request)) await countGoalTurn(gateway, sessionId).catch(() => {}) // it runs uncounted
    gateway.invokeRpc('browser.reset_logs', { sessionId }).catch(() => {}) // the browser may be switched off

    const { loopOptions, toolContext } = buildTurnLoopOptions({
      userData,
      gateway,
      coreBridge,
      compactionAgent: deps.compactionAgent,
      settings,
      apiConfig,
      modelRoute: request.modelRoute,
      contextTierId: request.contextTierId || resolveContextTierIdFromSettings(settings, apiConfig.model),
      browserVision: request.browserVision === true,
      sessionId,
      workspacePath,
      startParams: request.startParams,
      signal,
    })
    // Null and the empty string both become undefined, which also switches off `beginToolBatch`
    // below.
    const undoTurnId = request.undoTurnId || undefined
    const callContext = {
      ...toolContext,
      workspacePath: workspacePath || undefined,
      worktreePath: request.worktreePath,
      taskTier: request.taskTier || request.startParams?.taskTier,
      undoTurnId,
    }
    const { toolBridge } = owner
    // A function and not an object, since the run has no core id until the `start` phase. Each
    // call builds its context at the moment it is made.
    const getCallContext = () => ({ ...callContext, runId: run.runId! })
    const onReport = (report: SubagentReport) => owner.onSubagentTrace({ cancelToken: run.token, ...report })
    // The children get `loopOptions` as they stand here, without the `onPhase` added below, so
    // their phases do not mix with the parent's. They reach the page as reports under the parent's
    // token.
    const subagents = createSubagentRunner({
      runChildLoop: createSubagentRelay({ loopOptions, getCallContext, toolBridge, onReport }),
      allTools: request.startParams?.tools ?? [],
      limits: getAgentLimits(userData, loopOptions.contextTierId),
      signal,
      namer: createSubagentNamer(request.startParams?.messages),
    })
    const phases = createPhaseRelay(run, owner)
    const turnStartedAt = Date.now()
    // The `finally` sends a delta still held back, also when the loop throws, so no piece of text
    // trails behind the reply.
    const result = await runAgentLoop({
      ...loopOptions,
      runSource: 'chat',
      contextAudit: request.contextAudit,
      turnEndSynthesis: request.turnEndSynthesis === true,
      useStream: request.useStream,
      onPhase: phases.onPhase,
      beginToolBatch: undoTurnId && sessionId ? (hasChanges) => announceTools(hasChanges, sessionId, undoTurnId) : null,
      delegateTool: subagents.coordinate((name, args) => toolBridge.executeAgentTool(name, args, getCallContext())),
    }).finally(phases.flush)

    const facts = { gateway, userData, payload: request, workspacePath, turnStartedAt, signal }
    const reply = await attachTurnFacts(result, facts)
    if (sessionId) {
      const userText = runUserText(request)
      const opts = { sessionId, workspacePath, model: apiConfig.model ?? '', apiConfig, userText }
      deps.knowledge?.afterAgentRun({ result: reply, opts })
      const turn = { userText, messages: request.startParams?.messages, done: reply }
      // Not awaited: the reply may reach the page before the title does. An empty title sends no
      // message.
      void maybeGenerateSessionTitle({ gateway, userData, llm: loopOptions.llm, sessionId, signal, ...turn }).then(
        (title) => title && owner.onTitle({ sessionId, title }),
      )
    }
    // Trimmed last and on a copy, because upkeep and title above work with the full trace.
    return withoutTexts(reply)
  }

  // The two notices are independent: with the shell allowed and `hasChanges` false, only the
  // command is announced.
  function announceTools(hasChanges: boolean, sessionId: string, turnId: string) {
    if (gateway.getPermissions().shellExec) void gateway.expectCommand(sessionId)
    // The page asks for its checkpoint without waiting, so the tools may be quicker.
    if (hasChanges) gateway.turnUndo.beginToolBatch({ sessionId, turnId })
  }

  // The core is asked for before the session is claimed, so a failure there leaves a running turn
  // of the session undisturbed.
  async function run(request: ChatTurnRequest, owner: SegmentOwner): Promise<ChatTurnReply> {
    const coreBridge = runs.requireCore()
    // A request without a token gets one such as `rl-loyw3v28-` plus a random suffix, and the page
    // can read it from the phase messages.
    const token = request.cancelToken || `rl-${Date.now().toString(36)}-${randomSuffix()}`
    const asked = { token, sessionId: request.sessionId, gone: owner.gone }
    // `runAlone` yields nothing when the run was stopped or superseded, and the empty reply stands
    // in. Errors are passed on.
    return (await runs.runAlone(asked, (run) => play(request, run, owner, coreBridge))) ?? abortedReply()
  }

  /** Beside any running loop: it has no signal and makes no claim. */
  async function retryTool(request: RetryToolRequest, toolBridge: SegmentOwner['toolBridge']): Promise<unknown> {
    const settings = loadModelSettings(userData)
    // With no model in the request or the settings this is undefined, and the tier below falls
    // back to `default`.
    const model = request.model || settings.textModel || undefined
    const runId = request.runId || `retry-${Date.now()}`
    const context = {
      workspacePath: (await resolveRunWorkspacePath(request)) || undefined,
      sessionId: request.sessionId || undefined,
      undoTurnId: request.undoTurnId || undefined,
      contextTierId: request.contextTierId || (model ? resolveContextTierIdFromSettings(settings, model) : 'default'),
      model,
      runId,
    }
    // Must be asked before the call, which registers the id itself. Given the id of a live loop
    // this is false, and that loop keeps its controller, so a stop still reaches it.
    const isOwnRun = !getRunAbortSignal(runId)
    try {
      // The `await` matters: without it, `finally` would clear the controller while the tool is
      // still running.
      return await toolBridge.executeAgentTool(request.name, request.args ?? {}, context)
    } finally {
      if (isOwnRun) clearRunAbortController(runId) // the call has registered it, and the process would count as busy for good
    }
  }

  return { run, retryTool }
}
