// What is fixed about a run before its first request: its id, its budgets, and how it reaches the model.
import { randomSuffix } from '../../foundation/base/random-suffix.ts'
import { isFilled, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import type { ContentChannel, RunTransport } from '../../foundation/core-client/core-protocol.ts'
import { getChannelPolicy } from '../../foundation/llm/llm-channel.ts'
import { buildLlmHeadersFromConfig, resolveLlmEndpoint } from '../../foundation/llm/llm-request.ts'
import { type AgentLoopSpec, getAgentLimits, resolveAgentLoopSpec } from '../../foundation/settings/agent-limits.ts'
import { type FoldSpec, resolveFoldSpec } from '../../foundation/settings/input-budget.ts'
import {
  isUsableApiConfig,
  parseModelRoute,
  resolveApiConfigForRoute,
} from '../../foundation/settings/model-api-config.ts'
import { loadModelSettings } from '../../foundation/settings/model-settings.ts'
import {
  isThinkingSupported,
  normalizeThinkingLevel,
  thinkingEffortValue,
  thinkingSupportFromSettings,
} from '../../foundation/settings/thinking-effort.ts'
import type { AgentLoopOptions, LoopPhaseListener, StartParams } from './loop-runner.ts'
import { createRunStallWatchdog } from './run-stall-watchdog.ts'
import { createRunTrace } from './run-trace.ts'

/**
 * Throws instead of returning an empty address, so callers can use the result without a check.
 */
export function resolveChatUrl(baseUrl: string | null | undefined): string {
  const url = resolveLlmEndpoint(baseUrl, 'chat')
  if (!url) throw new Error('LLM baseUrl 未配置')
  return url
}

/** Two models may share a name, each with a window of its own. */
const modelKey = ({ modelRoute }: AgentLoopOptions, model: string) =>
  ['custom', 'builtin'].includes(parseModelRoute(modelRoute).kind) ? modelRoute : model

/** An address or key that the user mends while the run waits for the service holds from its next request on. */
export function currentEndpoint(
  { llm, modelRoute, userData }: Pick<AgentLoopOptions, 'llm' | 'modelRoute' | 'userData'>,
  model: string,
): AgentLoopOptions['llm'] {
  // Without a user data folder there are no settings to read again, and a default route stays with
  // the configuration the run was given.
  if (!userData || parseModelRoute(modelRoute).kind === 'default') return llm
  const now = resolveApiConfigForRoute(loadModelSettings(userData), modelRoute, { strict: true })
  // The model is fixed for the whole run. If the route now points to another model, or its
  // configuration is incomplete, the run keeps the endpoint it began with.
  if (!isUsableApiConfig(now) || now.model !== model) return llm
  // These three belong to the old endpoint. Were they left in, any that the new configuration
  // doesn't set would survive the spread and go out with the new address and key.
  const { headers: _headers, authMode: _authMode, userAgent: _userAgent, ...rest } = llm
  return { ...rest, ...now }
}

/**
 * Works on a shallow copy, so the caller's start parameters stay untouched.
 */
function applyResolvedLoopSpec(
  startParams: StartParams | null | undefined,
  spec: Partial<AgentLoopSpec> | null | undefined,
  foldSpec: Partial<FoldSpec> | null | undefined,
): StartParams {
  const params = { ...startParams }
  // The limits only fill gaps: if the caller gives maxRounds 20 and the spec says 50, 20 stays.
  for (const budget of ['maxToolCalls', 'maxRounds'] as const)
    if (!isFilled(params[budget]) && isFilled(spec?.[budget])) params[budget] = spec![budget]
  // A missing budget becomes NaN and fails the test below, just as zero does, and the parameters
  // then keep what they had. A positive budget replaces the caller's value, together with its
  // ratio, which falls back to 0 when it isn't a usable number.
  const tokenBudget = Number(foldSpec?.tokenBudget)
  if (tokenBudget > 0) {
    params.tokenBudget = tokenBudget
    params.triggerRatio = Number(foldSpec?.triggerRatio) || 0
  }
  return params
}

export type RunSetup = ReturnType<typeof setUpRun>

/** Fails when there is no endpoint. */
export function setUpRun(options: AgentLoopOptions, log: (line: string) => void) {
  const { llm, settings, userData, contextTierId } = options
  const limits = getAgentLimits(userData, contextTierId)
  const watchdog = createRunStallWatchdog({ warnMs: limits.runStallWarnMs, abortMs: limits.runStallAbortMs })
  const trace = createRunTrace()
  // The trace hears each event before the outside listener does, so it is already up to date when
  // that listener runs, and misses nothing if the listener throws.
  const emit: LoopPhaseListener = (...event) => {
    trace.follow(...event)
    options.onPhase?.(...event)
  }

  // The random part keeps apart runs that start within the same millisecond.
  const runId = `run-${Date.now()}-${randomSuffix(8)}`
  const sessionId = trimmed(options.sessionId || llm.sessionId)
  const source = options.runSource || 'chat'
  const label = `run=${runId} session=${sessionId || '-'} source=${source}`

  // What the caller passes overrides the resolved limits key by key. The result feeds both the
  // start parameters and the reconnect settings of the first request.
  const loopSpec = { ...resolveAgentLoopSpec(settings, userData, contextTierId), ...options.loopSpec }
  const tools = options.startParams?.tools ?? []
  // Tool definitions take up room in a request too, so their length goes into the fold budget here
  // and is taken off the character limit when a round is prepared. An empty list still counts 2,
  // for its brackets.
  const toolsChars = JSON.stringify(tools).length
  const model = textOf(options.startParams?.model)
  // A spec from the caller is taken whole, not merged. Otherwise it is resolved from the model and
  // the tool length, which is why both must be known by now.
  const foldSpec =
    options.foldSpec ?? resolveFoldSpec({ userData, model: modelKey(options, model), contextTierId, toolsChars })
  const startParams = applyResolvedLoopSpec(options.startParams, loopSpec, foldSpec)
  // Anything but an array counts as an empty history, so later code can rely on a list.
  const messages = Array.isArray(startParams.messages) ? startParams.messages : []

  const policy = getChannelPolicy(model)
  const contentChannel: ContentChannel = policy.singleChannel ? 'reasoning' : 'answer'
  const thinks = isThinkingSupported(thinkingSupportFromSettings(settings, model, options.modelRoute))
  // Stays empty for a model that doesn't support thinking, whatever effort the caller asked for.
  const reasoningEffort = thinks ? thinkingEffortValue(normalizeThinkingLevel(startParams.reasoningEffort)) : ''
  // The result is dropped: the call is here for its exception, so that a missing address stops the
  // run during setup and not only when the first transport is built.
  resolveChatUrl(options.llm.baseUrl)

  /** Of one request. */
  function transport(): RunTransport {
    // Hides the outer llm on purpose of freshness: address, key and headers are looked up at each
    // call, while model, content channel and reasoning effort remain those worked out once above.
    const llm = currentEndpoint(options, model)
    const { baseUrl, apiKey = '', authMode = '' } = llm
    return {
      runId,
      url: resolveChatUrl(baseUrl),
      stream: options.useStream !== false,
      llm: { baseUrl, apiKey, headers: buildLlmHeadersFromConfig(llm, { runId }), authMode },
      contentChannel,
      echoReasoning: policy.echoReasoning,
      reasoningEffort,
    }
  }

  return {
    runId,
    sessionId,
    source,
    label,
    model,
    tools,
    toolsChars,
    messages,
    startParams,
    loopSpec,
    transport,
    contentChannel,
    watchdog,
    trace,
    emit,
    log,
  }
}
