// The main process's side of a planner run that a page asks for: the twin of a chat segment, in the same place of its session.
import { codedError } from '../../foundation/base/coded-error.ts'
import { randomSuffix } from '../../foundation/base/random-suffix.ts'
import type { CoreBridge } from '../../foundation/core-client/core-bridge.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { resolveContextTierIdFromSettings } from '../../foundation/settings/context-tier.ts'
import { loadModelSettings } from '../../foundation/settings/model-settings.ts'
import { createProgressFlush } from '../run/progress-flush.ts'
import type { ChatSegmentDeps, SegmentOwner } from '../turn/chat-segment.ts'
import { apiConfigOf, noteCoreRunId, type RunRegistration, type SessionRuns } from '../turn/session-runs.ts'
import { attachTurnFacts } from '../turn/turn-facts.ts'
import type { AgentRunCoordinator } from './coordinator.ts'
import { createPlannerMainBridge, type PlannerMainBridgeDeps } from './main-bridge.ts'
import { runPlannerPipeline } from './pipeline.ts'
import type { PlannerPhase, PlannerPhaseMessage, PlannerRunReply, PlannerRunRequest } from './planner-turn.ts'

/**
 * Starts a planner run for a page and carries its phases and its reply back. run checks the core,
 * the context tier and the switch before it asks for the session through runAlone; play then sets
 * up the phase relay and the copies, runs the pipeline and adds the turn facts to a finished
 * answer. Two outcomes skip that ending: a fallback is returned as it is, and a run for which
 * runAlone yields nothing is answered as aborted. Phases go out with the token of the run.
 */
export interface PlannerSegmentDeps extends ChatSegmentDeps, PlannerMainBridgeDeps {
  coordinator: AgentRunCoordinator
}

interface PlannerOwner extends Pick<SegmentOwner, 'toolBridge' | 'gone'> {
  onPhase(message: PlannerPhaseMessage): void
}

/**
 * run fills in the tier before play sees the request, so the pipeline can rely on it.
 */
type TieredRequest = PlannerRunRequest & { contextTierId: string }

export function createPlannerSegments(deps: PlannerSegmentDeps, runs: SessionRuns) {
  const { userData, gateway } = deps

  /** Here and not only in the page, for the planner makes copies and opens several streams. The default tier's switch counts for all. */
  function requireSwitch(tierId: string) {
    // One enabled tier is enough: with the request's own tier off and the default on, the run
    // starts.
    if ([tierId, 'default'].some((tier) => getAgentLimits(userData, tier).plannerMultiAgentEnabled)) return
    throw codedError('PLANNER_DISABLED', '「多 Agent 并行执行」未开启（帮助 → 编码参数），已拒绝启动 planner')
  }

  /** Each progress holds the whole trace, so only the newest is sent; no other phase overtakes it. */
  function createPhaseRelay(run: RunRegistration, owner: PlannerOwner) {
    const send = (phase: PlannerPhase) => owner.onPhase({ cancelToken: run.token, ...phase })
    const progress = createProgressFlush({ flush: send, minIntervalMs: getAgentLimits(userData).agentProgressFlushMs })
    function emit(event: PlannerPhase) {
      // Progress is held back by the interval; any other phase first pushes out what is held and
      // then goes itself. After two quick progress events and a change of phase, the page gets the
      // newer progress and then the phase.
      if (event.phase === 'progress') return progress.push(event)
      // Noted before the phase is sent, so the registration already knows the core's id when the
      // page hears of the start.
      if (event.phase === 'started') noteCoreRunId(run, event.data.runId)
      progress.flushNow()
      send(event)
    }
    return { emit, flush: progress.flushNow }
  }

  async function play(request: TieredRequest, run: RunRegistration, owner: PlannerOwner, coreBridge: CoreBridge) {
    const { signal } = run.abortController
    // Taken before the workspace is resolved, so that time counts as part of the turn.
    const turnStartedAt = Date.now()
    const workspacePath = await runs.resolveRunWorkspacePath(request)
    const { emit, flush } = createPhaseRelay(run, owner)
    const own = {
      coreBridge,
      signal,
      emit,
      toolBridge: owner.toolBridge,
      compactionAgent: deps.compactionAgent,
    }
    const copies = createPlannerMainBridge(deps, workspacePath, request.sessionId)
    // The spread order matters: own comes after deps, so the signal, emit and bridges of this run
    // win over fields of the same name. The flush runs on success and on failure alike, otherwise
    // the last progress could stay unsent.
    const result = await runPlannerPipeline({ ...deps, ...own, copies }, { ...request, workspacePath }).finally(flush)
    if ('plannerFallback' in result) return result // the facts belong to the loop that takes over

    const payload = {
      sessionId: request.sessionId,
      startParams: { messages: [{ role: 'user' as const, content: request.userText }] },
    }
    const reply = await attachTurnFacts(result, {
      gateway,
      userData,
      payload,
      workspacePath,
      turnStartedAt,
      signal,
    })
    const apiConfig = apiConfigOf(request, loadModelSettings(userData))
    const opts = {
      sessionId: run.sessionId ?? '',
      workspacePath,
      model: apiConfig.model,
      apiConfig,
      userText: request.userText,
    }
    // Reached only by a finished planner answer; a fallback has returned above and an error has
    // left the method.
    deps.knowledge?.afterAgentRun({ result: reply, opts })
    return reply
  }

  async function run(request: PlannerRunRequest, owner: PlannerOwner): Promise<PlannerRunReply> {
    const coreBridge = runs.requireCore()
    const contextTierId =
      request.contextTierId || resolveContextTierIdFromSettings(loadModelSettings(userData), request.model)
    // Refuses before runAlone is called, so a request with the switch off never takes the
    // session's place.
    requireSwitch(contextTierId)
    // A request without a token gets one from the time and a random suffix, since the phases and
    // the registration need it.
    const token = request.cancelToken || `pl-${Date.now().toString(36)}-${randomSuffix()}`
    const asked = { token, sessionId: request.sessionId, gone: owner.gone }
    const reply = await runs.runAlone(asked, (run) => play({ ...request, contextTierId }, run, owner, coreBridge))
    return reply ?? { aborted: true }
  }

  return { run }
}
