// The runs that pages have started, chat segments and planner runs alike: each is the only one of its session, and is
// stopped by its token.

import { withTimeout } from '../../foundation/base/with-timeout.ts'
import type { CoreBridge } from '../../foundation/core-client/core-bridge.ts'
import { requireReady } from '../../foundation/core-client/ready-core.ts'
import {
  abortRun,
  abortSessionRuns,
  claimSessionRun,
  clearRunAbortController,
  ensureRunAbortController,
  type SessionRunClaim,
} from '../../foundation/core-client/run-cancel.ts'
import { isAbortError } from '../../foundation/llm/llm-reconnect-retry.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../foundation/settings/agent-limits-schema.ts'
import type { ApiConfig, ModelSettings } from '../../foundation/settings/model-api-config.ts'
import { requireWorkspaceFolder } from '../../foundation/workspace/workspace-folder.ts'
import type { LocalGateway } from '../../gateway/local-gateway.ts'
import { killActiveShellChildren } from '../../services/commands/process-handles.ts'
import { abortSidecarRun } from '../run/loop-runner.ts'
import { clearToolHarnessSessionsForSession } from '../tool-calls/tool-harness.ts'
import type { ChatTurnCancel, ChatTurnRequest, RunPlace } from './chat-turn.ts'

/** A stop overtakes its run by moments at most, so only the newest tokens are remembered. */
const ABORTED_TOKENS_MAX = 1000

export interface SessionRunDeps {
  userData: string
  gateway: LocalGateway
  coreBridge: CoreBridge | null
  log: { warn(line: string): void }
}

export interface RunRegistration {
  token: string
  sessionId?: string
  /** The core's id, known from the first phase on. */
  runId: string | null
  abortController: AbortController
}

interface RunRequest {
  token: string
  sessionId?: string | null
  /** Only the page that asked would store the answer, and only it has the stop button: when it goes away, the run stops. */
  gone: AbortSignal
}

/** The stored key goes only to the stored address. */
export function apiConfigOf({ apiConfig, model, startParams }: ChatTurnRequest, settings: ModelSettings): ApiConfig {
  return {
    ...apiConfig,
    baseUrl: apiConfig?.baseUrl || settings.baseUrl,
    apiKey: apiConfig?.apiKey || (apiConfig?.baseUrl ? '' : settings.apiKey),
    model: model || startParams?.model || settings.textModel,
  }
}

/** From here on the process counts as busy with the run, and a stop reaches its tools. */
export function noteCoreRunId(run: RunRegistration, runId: string) {
  run.runId = runId
  ensureRunAbortController(runId, run.sessionId)
  if (run.abortController.signal.aborted) abortRun(runId)
}

export type SessionRuns = ReturnType<typeof createSessionRuns>

export function createSessionRuns({ userData, gateway, coreBridge, log }: SessionRunDeps) {
  const registrations = new Map<string, RunRegistration>()
  const abortedAgentCancelTokens = new Set<string>()

  function rememberAborted(token: string) {
    abortedAgentCancelTokens.add(token)
    const [oldest] = abortedAgentCancelTokens
    if (abortedAgentCancelTokens.size > ABORTED_TOKENS_MAX) abortedAgentCancelTokens.delete(oldest!)
  }

  /** A session never falls back to the folder that the window happens to show: another session may be working there. */
  async function findRunWorkspacePath(place: RunPlace): Promise<string> {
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

  async function resolveRunWorkspacePath(place: RunPlace): Promise<string> {
    const path = await findRunWorkspacePath(place)
    await requireWorkspaceFolder(path)
    return path
  }

  /** Listens on the run's own signal, which the stop button and a newer run of the session both reach. */
  const protocolAbortFor = (run: RunRegistration) => () => {
    killActiveShellChildren({ sessionId: run.sessionId }).catch(() => {}) // they have ended by themselves
    if (run.runId) abortRun(run.runId)
    else abortSessionRuns(run.sessionId)
  }

  async function cancelInCore(runId: string | null | undefined) {
    if (!runId) return
    abortRun(runId)
    if (coreBridge?.isReady()) await abortSidecarRun(coreBridge, runId)
  }

  async function cancel({ cancelToken, runId }: ChatTurnCancel): Promise<{ ok: true }> {
    const run = cancelToken ? registrations.get(cancelToken) : undefined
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

  /** Null when the run was stopped, or a newer one of its session took over. */
  async function runAlone<T>(request: RunRequest, play: (run: RunRegistration) => Promise<T>): Promise<T | null> {
    const { token, gone } = request
    if (abortedAgentCancelTokens.has(token) || gone.aborted) return null

    // All before the first wait: a stop that comes at any later moment finds the run.
    const abortController = new AbortController()
    const stop = () => abortController.abort()
    const sessionId = request.sessionId || undefined
    const registration: RunRegistration = { token, sessionId, runId: null, abortController }
    registrations.set(token, registration)
    abortController.signal.addEventListener('abort', protocolAbortFor(registration), { once: true })
    gone.addEventListener('abort', stop)
    const claim = claimSessionRun(sessionId, { label: token, abort: (reason) => abortController.abort(reason) })

    try {
      await waitForSupersededSessionRun(claim, registration)
      return await play(registration)
    } catch (error) {
      rememberAborted(token)
      await cancelInCore(registration.runId)
      if (abortController.signal.aborted || isAbortError(error)) return null
      throw error
    } finally {
      gone.removeEventListener('abort', stop)
      registrations.delete(token)
      clearRunAbortController(registration.runId)
      if (sessionId) clearToolHarnessSessionsForSession(sessionId)
      claim.release() // last, or the session's next run would overlap this clean-up
    }
  }

  const isRunning = (token = '') => registrations.has(token)

  return { requireCore: () => requireReady(coreBridge), resolveRunWorkspacePath, runAlone, isRunning, cancel }
}
