// The main process's side of a chat turn that a page drives: runs one segment of it, reports its phases, and stops it.

import { codedError } from '../../foundation/base/coded-error.ts'
import { randomSuffix } from '../../foundation/base/random-suffix.ts'
import { fieldsOf } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import type { CoreBridge } from '../../foundation/core-client/core-bridge.ts'
import {
  abortRun,
  abortSessionRuns,
  claimSessionRun,
  clearRunAbortController,
  ensureRunAbortController,
  getRunAbortSignal,
  type SessionRunClaim,
} from '../../foundation/core-client/run-cancel.ts'
import { isAbortError } from '../../foundation/llm/llm-reconnect-retry.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../foundation/settings/agent-limits-schema.ts'
import { resolveContextTierIdFromSettings } from '../../foundation/settings/context-tier.ts'
import type { ApiConfig, ModelSettings } from '../../foundation/settings/model-api-config.ts'
import { loadModelSettings } from '../../foundation/settings/model-settings.ts'
import type { LocalGateway } from '../../gateway/local-gateway.ts'
import { killActiveShellChildren } from '../../services/commands/process-handles.ts'
import type { CompactionAgent } from '../context/compaction-agent.ts'
import { abortSidecarRun, type LoopPhaseListener, runRustAgentLoop } from '../run/loop-runner.ts'
import { createProgressFlush } from '../run/progress-flush.ts'
import { maybeGenerateSessionTitle } from '../sessions/session-title.ts'
import type { MainToolBridge } from '../tool-calls/tool-bridge-main.ts'
import { clearToolHarnessSessionsForSession } from '../tool-calls/tool-harness.ts'
import type {
  ChatTurnCancel,
  ChatTurnReply,
  ChatTurnRequest,
  LoopPhaseMessage,
  RetryToolRequest,
  RunPlace,
  SessionTitleMessage,
} from './chat-turn.ts'
import { buildTurnLoopOptions } from './loop-options.ts'
import { attachTurnFacts, isAutoGoalTurnPayload, runUserText, type TurnGoals } from './turn-facts.ts'

/** A stop overtakes its run by moments at most, so only the newest tokens are remembered. */
const ABORTED_TOKENS_MAX = 1000

export interface ChatSegmentDeps {
  userData: string
  gateway: LocalGateway
  getCoreBridge(): CoreBridge | null
  ensureMainCompactionAgent(): CompactionAgent | null
  log: { warn(line: string): void }
  goals?: TurnGoals | null
}

/** The page that asked for a segment. */
export interface SegmentOwner {
  toolBridge: Pick<MainToolBridge, 'executeAgentTool'>
  onPhase(message: LoopPhaseMessage): void
  onTitle(message: SessionTitleMessage): void
  /** Only that page would store the answer, and only it has the stop button: when it goes away, the run stops. */
  gone: AbortSignal
}

interface RunRegistration {
  token: string
  sessionId?: string
  /** The core's id, known from the first phase on. */
  runId: string | null
  abortController: AbortController
}

const abortedReply = (): ChatTurnReply => ({
  aborted: true,
  phase: 'done',
  content: '',
  trace: [],
  hitRoundLimit: false,
  messages: [],
})

/** The stored key goes only to the stored address. */
function apiConfigOf({ apiConfig, model, startParams }: ChatTurnRequest, settings: ModelSettings): ApiConfig {
  return {
    ...apiConfig,
    baseUrl: apiConfig?.baseUrl || settings.baseUrl,
    apiKey: apiConfig?.apiKey || (apiConfig?.baseUrl ? '' : settings.apiKey),
    model: model || startParams?.model || settings.textModel,
  }
}

function withoutTranscript(data: object) {
  const { trace: _trace, messages: _messages, ...rest } = fieldsOf(data)
  return rest
}

export type ChatSegments = ReturnType<typeof createChatSegments>

export function createChatSegments(deps: ChatSegmentDeps) {
  const { userData, gateway, getCoreBridge, log, goals } = deps
  const rustLoopCancels = new Map<string, RunRegistration>()
  const abortedAgentCancelTokens = new Set<string>()

  function rememberAborted(token: string) {
    abortedAgentCancelTokens.add(token)
    const [oldest] = abortedAgentCancelTokens
    if (abortedAgentCancelTokens.size > ABORTED_TOKENS_MAX) abortedAgentCancelTokens.delete(oldest!)
  }

  /** A session never falls back to the folder that the window happens to show: another session may be working there. */
  async function resolveRunWorkspacePath(place: RunPlace): Promise<string> {
    const { sessionId, runWorkspaceRoot, workspaceRoot, workspacePath, startParams } = place
    const named = runWorkspaceRoot || workspaceRoot || workspacePath || startParams?.workspaceRoot
    if (named) return named
    if (!sessionId) {
      const shown = gateway.getWorkspace()
      return (shown.kind === 'local' && shown.workspacePath) || ''
    }
    await gateway.hydrateSessionWorkspaceContext(sessionId)
    return gateway.getSessionWorkspacePath(sessionId) ?? ''
  }

  // ---- Stopping ----

  /** Listens on the run's own signal, which the stop button and a newer run of the session both reach. */
  const protocolAbortFor = (run: RunRegistration) => () => {
    killActiveShellChildren({ sessionId: run.sessionId }).catch(() => {}) // they have ended by themselves
    if (run.runId) abortRun(run.runId)
    else abortSessionRuns(run.sessionId)
  }

  async function cancelInCore(runId: string | null | undefined) {
    if (!runId) return
    abortRun(runId)
    const core = getCoreBridge()
    if (core?.isReady()) await abortSidecarRun(core, runId)
  }

  async function cancel({ cancelToken, runId }: ChatTurnCancel): Promise<{ ok: true }> {
    const run = cancelToken ? rustLoopCancels.get(cancelToken) : undefined
    if (cancelToken) rememberAborted(cancelToken)
    run?.abortController.abort()
    await cancelInCore(runId || run?.runId)
    return { ok: true }
  }

  async function waitForSupersededSessionRun(claim: SessionRunClaim, { sessionId, token }: RunRegistration) {
    if (!claim.superseded.length) return
    const waitMs = getAgentLimits(userData).sessionSupersedeWaitMs || AGENT_LIMITS_DEFAULTS.sessionSupersedeWaitMs
    const fields = `session=${sessionId} old=${claim.superseded.join(',')} new=${token} waitMs=${waitMs}`
    log.warn(`[zolvar:agent] run.superseded ${fields}`)
    await withTimeout(claim.settled, waitMs, { unref: true }).catch(() =>
      log.warn(`[zolvar:agent] run.supersede_timeout ${fields}`),
    )
  }

  // ---- Running ----

  /** Each piece of text holds the whole round so far, so only the newest is sent; no other phase overtakes it. */
  function createPhaseRelay(run: RunRegistration, owner: SegmentOwner) {
    const deltas = createProgressFlush<LoopPhaseMessage>({
      flush: owner.onPhase,
      minIntervalMs: getAgentLimits(userData).agentProgressFlushMs,
    })
    const onPhase: LoopPhaseListener = (phase, data) => {
      if (phase === 'start') {
        run.runId = data.runId
        ensureRunAbortController(run.runId, run.sessionId)
        if (run.abortController.signal.aborted) abortRun(run.runId)
      }
      const message = { cancelToken: run.token, phase, data: withoutTranscript(data) } as LoopPhaseMessage
      if (phase === 'llm_delta' || phase === 'synthesis_delta') return deltas.push(message)
      deltas.flushNow()
      owner.onPhase(message)
    }
    return { onPhase, flush: deltas.flushNow }
  }

  async function play(request: ChatTurnRequest, run: RunRegistration, owner: SegmentOwner, coreBridge: CoreBridge) {
    const { sessionId, abortController } = run
    const { signal } = abortController
    const settings = loadModelSettings(userData)
    const apiConfig = apiConfigOf(request, settings)
    const workspacePath = await resolveRunWorkspacePath(request)
    if (sessionId && isAutoGoalTurnPayload(request)) await goals?.countTurn(sessionId).catch(() => {}) // it runs uncounted
    gateway.invokeRpc('browser.reset_logs', { sessionId }).catch(() => {}) // the browser may be switched off

    const { loopOptions, toolContext } = buildTurnLoopOptions({
      userData,
      gateway,
      coreBridge,
      compactionAgent: deps.ensureMainCompactionAgent(),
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
    const undoTurnId = request.undoTurnId || undefined
    const callContext = {
      ...toolContext,
      workspacePath: workspacePath || undefined,
      worktreePath: request.worktreePath,
      taskTier: request.taskTier || request.startParams?.taskTier,
      undoTurnId,
    }
    const phases = createPhaseRelay(run, owner)
    const turnStartedAt = Date.now()
    const result = await runRustAgentLoop({
      ...loopOptions,
      runSource: 'chat',
      contextAudit: request.contextAudit,
      turnEndSynthesis: request.turnEndSynthesis === true,
      useStream: request.useStream,
      onPhase: phases.onPhase,
      // The page asks for its checkpoint without waiting, so the tools may be quicker.
      beginToolBatch: undoTurnId ? () => gateway.turnUndo.beginToolBatch({ sessionId, turnId: undoTurnId }) : null,
      delegateTool: (name, args) =>
        owner.toolBridge.executeAgentTool(name, args, { ...callContext, runId: run.runId! }),
    }).finally(phases.flush)

    const facts = { gateway, userData, goals, payload: request, workspacePath, turnStartedAt, signal }
    const reply = await attachTurnFacts(result, facts)
    if (sessionId) {
      const turn = { userText: runUserText(request), messages: request.startParams?.messages, done: reply }
      void maybeGenerateSessionTitle({ gateway, userData, llm: loopOptions.llm, sessionId, signal, ...turn }).then(
        (title) => title && owner.onTitle({ sessionId, title }),
      )
    }
    return reply
  }

  async function run(request: ChatTurnRequest, owner: SegmentOwner): Promise<ChatTurnReply> {
    const coreBridge = getCoreBridge()
    if (!coreBridge?.isReady()) throw codedError('RUST_CORE_UNAVAILABLE', 'zolvar-core 未就绪')
    const token = request.cancelToken || `rl-${Date.now().toString(36)}-${randomSuffix()}`
    if (abortedAgentCancelTokens.has(token) || owner.gone.aborted) return abortedReply()

    // All before the first wait: a stop that comes at any later moment finds the run.
    const abortController = new AbortController()
    const stop = () => abortController.abort()
    const sessionId = request.sessionId || undefined
    const registration: RunRegistration = { token, sessionId, runId: null, abortController }
    rustLoopCancels.set(token, registration)
    abortController.signal.addEventListener('abort', protocolAbortFor(registration), { once: true })
    owner.gone.addEventListener('abort', stop)
    const claim = claimSessionRun(sessionId, { label: token, abort: (reason) => abortController.abort(reason) })

    try {
      await waitForSupersededSessionRun(claim, registration)
      return await play(request, registration, owner, coreBridge)
    } catch (error) {
      rememberAborted(token)
      await cancelInCore(registration.runId)
      if (abortController.signal.aborted || isAbortError(error)) return abortedReply()
      throw error
    } finally {
      owner.gone.removeEventListener('abort', stop)
      rustLoopCancels.delete(token)
      clearRunAbortController(registration.runId)
      if (sessionId) clearToolHarnessSessionsForSession(sessionId)
      claim.release() // last, or the session's next run would overlap this clean-up
    }
  }

  /** Beside any running loop: it has no signal and makes no claim. */
  async function retryTool(request: RetryToolRequest, toolBridge: SegmentOwner['toolBridge']): Promise<unknown> {
    const settings = loadModelSettings(userData)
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
    const isOwnRun = !getRunAbortSignal(runId)
    try {
      return await toolBridge.executeAgentTool(request.name, request.args ?? {}, context)
    } finally {
      if (isOwnRun) clearRunAbortController(runId) // the call has registered it, and the process would count as busy for good
    }
  }

  return { run, cancel, retryTool }
}
