// Runs one wake turn in the heartbeat's own session, within the power and the senses that the user has granted.
import type { LoopPhaseListener } from '../../../agent/run/loop-runner.ts'
import { runMainTurn } from '../../../agent/turn/main-turn.ts'
import type { WakeToolScope } from '../../../agent/turn/play-turn.ts'
import { runForCall } from '../../../foundation/core-client/run-cancel.ts'
import { extractUsageStats } from '../../../foundation/llm/llm-usage-stats.ts'
import { estimateTextTokens } from '../../../foundation/llm/token-estimate.ts'
import { isReusableSessionRow } from '../../../gateway/session-workspace-bind.ts'
import type { Wake } from '../runtime.ts'
import { aliveLimits, readSettings, writeSettings } from '../settings.ts'
import { deedOf } from './deeds.ts'
import { collectFacts } from './facts.ts'
import { type AliveHost, wakeRootOf } from './host.ts'
import { ownToolsOf } from './own-tools.ts'
import { renderStateBlock } from './state-block.ts'

const ALIVE_SESSION_TITLE = '生命体征（后台心跳）'

/** An archived session is left alone: what was written there would be out of the user's sight. */
async function ensureSession({ gateway, userData }: AliveHost, held: string) {
  if (held && isReusableSessionRow(await gateway.invokeRpc('memory.session_get', { sessionId: held }))) return held
  const { id } = await gateway.invokeRpc('memory.session_create', { title: ALIVE_SESSION_TITLE, workspacePath: null })
  if (!id) throw new Error('创建心跳会话失败')
  writeSettings(userData, { sessionId: id })
  return id
}

function toolScopeOf({ userData, gateway }: AliveHost, { settings }: Wake): WakeToolScope {
  const limits = aliveLimits(userData)
  const { browserAutomation, osControl } = gateway.getPermissions()
  return {
    readOnly: settings.wakePower === 'read',
    wakePower: settings.wakePower,
    wakeRoot: wakeRootOf(userData, settings),
    wakeBudget: {
      writes: 0,
      execs: 0,
      maxWrites: limits.aliveWakeWriteMaxPerWake,
      maxExecs: limits.aliveWakeExecMaxPerWake,
      timeoutMs: limits.aliveWakeExecTimeoutSec * 1000,
    },
    senses: {
      ...settings.senses,
      cameraDevice: settings.cameraDevice,
      /** It does not go on looking through what the user closes meanwhile. */
      get eyes() {
        return settings.senses.eyes && readSettings(userData).senses.eyes
      },
    },
    caps: { browserAutomation: browserAutomation !== false, osControl: osControl === true },
  }
}

/** What no service reports is estimated, or the daily budget would never run out. */
function createTokenCounter({ burnTokens }: Wake, stateBlock: string): LoopPhaseListener {
  let lastCall = 0
  return (...[phase, data]) => {
    if (phase === 'llm_response')
      lastCall =
        extractUsageStats(data.usage).totalTokens || estimateTextTokens(stateBlock + data.reasoning + data.content)
    // The call that sums up a turn without an answer sends its transcript once more.
    if (phase === 'llm_response' || phase === 'synthesis_start') burnTokens(lastCall)
  }
}

/** Answers what the agent wrote, which may be nothing; null when it was stopped. */
export async function runWakeTurn(host: AliveHost, wake: Wake): Promise<string | null> {
  const { settings, state, cfg, load, signal } = wake
  const { imageParts, ...facts } = await runForCall({ stop: signal }, () => collectFacts(host, wake))
  const wakeRoot = wakeRootOf(host.userData, settings)
  const stateBlock = renderStateBlock(state, cfg, { ...settings, ...facts, wakeRoot, load, nowMs: Date.now() })
  const sessionId = await ensureSession(host, settings.sessionId)
  if (signal.aborted) return null

  const ownTools = ownToolsOf(host, wake)
  host.onNotice({ kind: 'think', on: true })
  const { content, aborted } = await runMainTurn({
    ...host.turnContext(),
    sessionId,
    sessionTitle: ALIVE_SESSION_TITLE,
    userText: stateBlock,
    imageParts,
    route: settings.modelRoute,
    runSource: 'alive',
    triggerMeta: { kind: 'alive', trigger: 'internal' },
    internal: true,
    asker: { kind: 'alive' },
    signal,
    toolScope: toolScopeOf(host, wake),
    extraTools: ownTools.filter(({ isOffered }) => isOffered).map(({ schema }) => schema),
    onPhase: createTokenCounter(wake, stateBlock),
    preTool: async (name, args) => ownTools.find(({ schema }) => schema.function.name === name)?.run(args),
    async postTool(name, args, result) {
      const deed = deedOf(name, args, result)
      if (deed) wake.recordEvent(deed)
    },
  }).finally(() => host.onNotice({ kind: 'think', on: false }))
  host.onRan(sessionId)
  return aborted ? null : content
}
