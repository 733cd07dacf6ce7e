// The heartbeat itself: it keeps the vitals, ticks them, and runs one wake at a time when they call for it.
import type { ToolArgs } from '../../agent/catalog/tool-names.ts'
import { MINUTE_MS } from '../../foundation/base/durations.ts'
import { messageOf, oneLine } from '../../foundation/base/unknown-value.ts'
import { onLlmUsage } from '../../foundation/llm/llm-complete.ts'
import type { AliveEvent, AliveNotice, Happening } from './events.ts'
import { type AliveSettings, aliveLimits, readSettings } from './settings.ts'
import { createAliveStore, type HistoryRequest } from './store.ts'
import { type AliveConfig, aliveConfigOf } from './vitals/config.ts'
import { applyDecision, suspiciousObedience } from './vitals/decide.ts'
import { driftThreshold, pruneDecisions, pruneLoops, totalLoopTension } from './vitals/loops.ts'
import {
  type AliveState,
  createInitialState,
  forgetFutureTimes,
  hoursSince,
  rollDay,
  stepPhase,
  stepVitals,
} from './vitals/state.ts'
import { evaluate, isTokenBudgetSpent, markWoken } from './vitals/wake-decision.ts'

const LOAD_WINDOW_MS = 5 * MINUTE_MS
/** So many model calls within the window are a load of 1. */
const FULL_LOAD_CALLS = 8

/** What a wake turn is given, and its only ways to the vitals. */
export interface Wake {
  cfg: AliveConfig
  state: Readonly<AliveState>
  /** As they were at its start: a switch holds from the next wake on. */
  settings: AliveSettings
  load: number
  signal: AbortSignal
  recordEvent(happening: Happening): void
  applyDecision(args: ToolArgs): ReturnType<typeof applyDecision>
  burnTokens(count: number): void
  /** Aborted too when the user forbids it to speak and listen. */
  voiceSignal(): AbortSignal
  noteVoice(): void
}

export interface AliveRuntimeOptions {
  userData: string
  log(line: string): void
  onNotice(notice: AliveNotice): void
  /** Answers what the agent wrote; null when it was stopped. */
  turnRunner(wake: Wake): Promise<string | null>
}

type WakeResult = { ok: true } | { ok: false; error: string }

const tenths = (value: number) => Math.round(value * 10) / 10

/** What the events of a turn that ran to its end leave to be said. */
function remarksOn(events: readonly Happening[]): Happening[] {
  const decisions = events.filter((event) => event.kind === 'DECISION')
  if (!decisions.length) return [{ kind: 'WAKE_NO_DECISION' }]
  const done = decisions.reduce((sum, decision) => sum + decision.done, 0)
  const hasEvidence = events.some((event) => event.kind === 'ACTION' || (event.kind === 'EYE' && !event.auto))
  return done && !hasEvidence ? [{ kind: 'DONE_NO_EVIDENCE', done }] : []
}

/** How much others talk to a model on this machine, from 0 to 1. */
function watchLoad(isOwnCall: () => boolean) {
  let calls: number[] = []
  const stop = onLlmUsage(() => {
    if (!isOwnCall()) calls = [...calls, Date.now()].slice(-FULL_LOAD_CALLS)
  })
  const read = () => calls.filter((at) => Math.abs(Date.now() - at) < LOAD_WINDOW_MS).length / FULL_LOAD_CALLS
  return { read, stop }
}

export function createAliveRuntime({ userData, log, onNotice, turnRunner }: AliveRuntimeOptions) {
  const cfg = aliveConfigOf(aliveLimits(userData))
  const store = createAliveStore(userData)
  const newborn = () => createInitialState(cfg, Date.now())

  let state = store.read(newborn())
  let clock: { timer: NodeJS.Timeout; load: ReturnType<typeof watchLoad> } | undefined
  let waking: { controller: AbortController; ended: Promise<WakeResult> } | undefined
  /** Why the last due wake did not happen: it is told once, not at every tick. */
  let lastObstacle = ''
  let voice = new AbortController()

  const currentLoad = () => clock?.load.read() ?? 0

  // A wake may outlast a reset. It goes on with the vitals that it began with, and nothing of it is written any more.

  function save(life: AliveState) {
    try {
      if (life === state) store.write(life)
    } catch (error) {
      log(`[alive] 体征未能保存：${messageOf(error)}`)
    }
  }

  function recordEvent(life: AliveState, happening: Happening, trigger?: AliveEvent['trigger']) {
    if (life !== state) return
    store.appendEvent({ ...happening, trigger, ts: Date.now() })
    const name = happening.kind === 'DECISION' ? happening.decision : happening.kind
    onNotice({ kind: 'event', name, phase: life.phase, fatigue: life.fatigue, load: currentLoad() })
  }

  function beat(life: AliveState, { tokens = 0, closedLoops = 0 } = {}) {
    if (life !== state) return
    const nowMs = Date.now()
    const moment = { cfg, nowMs }
    forgetFutureTimes(life, nowMs)
    pruneLoops(life, moment)
    pruneDecisions(life, moment)
    driftThreshold(life, { ...moment, dtH: hoursSince(life.lastTickAt, nowMs) })
    stepVitals(life, { ...moment, tokens, closedLoops, loopTension: totalLoopTension(life.loops, nowMs, cfg) })
    const step = stepPhase(life, { ...moment, load: currentLoad() })
    if (step.changed) recordEvent(life, { kind: 'PHASE', from: step.from, to: step.to })
    const { phase, tension, fatigue, tokenToday } = life
    store.appendSample({ ts: nowMs, phase, tension: tenths(tension), fatigue: tenths(fatigue), tokenToday })
    save(life)
  }

  function ensureBorn() {
    if (state) return state
    state = newborn()
    recordEvent(state, { kind: 'BIRTH' })
    return state
  }

  async function runWake(life: AliveState, controller: AbortController, trigger?: 'manual'): Promise<WakeResult> {
    const { signal } = controller
    const startedAt = Date.now()
    const spent = { tokens: 0, closedLoops: 0 }
    const events: Happening[] = []

    function record(happening: Happening) {
      events.push(happening)
      recordEvent(life, happening, trigger)
    }

    function decide(args: ToolArgs) {
      const result = applyDecision(life === state ? life : null, args, { cfg, nowMs: Date.now() })
      if (!result.ok) return result
      const { decision, closedLoop, doneIds } = result
      spent.closedLoops += doneIds.length + (closedLoop ? 1 : 0)
      save(life)
      record({ kind: 'DECISION', decision, loopId: closedLoop?.id, closed: !!closedLoop, done: doneIds.length })
      return result
    }

    /** Booked call by call, so that neither a crash nor one endless turn gets past the budget. */
    function burnTokens(count: number) {
      spent.tokens += count
      life.tokenToday += count
      save(life)
      if (!trigger && isTokenBudgetSpent(life, cfg)) controller.abort('今日 token 额度已用完')
    }

    function noteVoice() {
      life.voiceCountToday++
      life.lastVoiceAt = Date.now()
      save(life)
    }

    rollDay(life, startedAt)
    markWoken(life, startedAt)
    save(life)
    const load = currentLoad()
    record({ kind: 'WAKE', tension: tenths(life.tension), threshold: tenths(life.wakeThreshold), load })
    const timer = setTimeout(() => controller.abort('这一轮超时了'), cfg.wakeTimeoutMs).unref()
    try {
      const voiceSignal = () => AbortSignal.any([signal, voice.signal])
      const ways = { recordEvent: record, applyDecision: decide, burnTokens, noteVoice, voiceSignal }
      const reply = await turnRunner({ cfg, state: life, settings: readSettings(userData), load, signal, ...ways })
      if (reply === null) throw new Error(`已中止：${signal.reason ?? '任务被停止'}`)
      life.lastWakeText = oneLine(reply).slice(0, cfg.wakeTextMaxChars)
      life.lastWakeTextAt = Date.now()
      record({ kind: 'WAKE_END', tokens: spent.tokens, durationMs: Math.max(0, Date.now() - startedAt) })
      for (const remark of remarksOn(events)) record(remark)
      return { ok: true }
    } catch (error) {
      record({ kind: 'WAKE_ERROR', message: messageOf(error) })
      return { ok: false, error: messageOf(error) }
    } finally {
      clearTimeout(timer)
      life.lastWakeTokens = spent.tokens
      life.lastWakeDurationMs = Math.max(0, Date.now() - startedAt)
      beat(life, spent) // its fatigue shows at once, and survives a quit
    }
  }

  function wake(life: AliveState, trigger?: 'manual') {
    const controller = new AbortController()
    const ended = runWake(life, controller, trigger).finally(() => {
      waking = undefined
    })
    waking = { controller, ended }
    return ended
  }

  function tick() {
    const life = ensureBorn()
    beat(life)
    if (waking) return
    const { wake: isDue, reason } = evaluate({ state: life, cfg, nowMs: Date.now() })
    const isHeldBack = !isDue && reason !== 'below-threshold' && reason !== 'cooldown'
    if (isHeldBack && reason !== lastObstacle) recordEvent(life, { kind: 'WAKE_SKIPPED', reason })
    if (isDue || isHeldBack) lastObstacle = reason
    if (isDue) void wake(life)
  }

  function status() {
    const { intents: _private, decisions: _window, loops, ...vitals } = state ?? newborn()
    const { wakeMaxPerDay, dailyTokenBudget, fatigueSettlePerHour, voiceMaxPerDay, voiceMinIntervalMs } = cfg
    return {
      ...vitals,
      ...{ wakeMaxPerDay, dailyTokenBudget, fatigueSettlePerHour, voiceMaxPerDay, voiceMinIntervalMs },
      loops: loops.length,
      exists: !!state,
      running: !!clock,
      fatigueHigh: cfg.phaseFatigueHigh,
      suspiciousObedience: !!state && suspiciousObedience(state, cfg),
    }
  }

  return {
    cfg,
    status,
    isRunning: () => !!clock,
    decisions: store.readEvents,
    history: (request: HistoryRequest) => store.readSamples({ ...request, nowMs: Date.now() }),

    /** The first beat is at once, but never wakes: the program may just be starting. */
    start() {
      if (clock) return
      clock = { timer: setInterval(tick, cfg.tickIntervalMs).unref(), load: watchLoad(() => !!waking) }
      beat(ensureBorn())
    },

    /** Ends when a wake that was under way has been booked. The vitals stay. */
    async stop() {
      clearInterval(clock?.timer)
      clock?.load.stop()
      clock = undefined
      waking?.controller.abort('心跳已停表')
      await waking?.ended
    },

    /** Ends what it is saying or hearing. Whether it may again is read at each use. */
    hush() {
      voice.abort(new Error('用户刚刚关掉了它的声音'))
      voice = new AbortController()
    },

    /** The next start or tick is a birth. */
    reset() {
      waking?.controller.abort('体征已清空')
      state = null
      lastObstacle = ''
      store.clear()
    },

    /** The user's own wish: no threshold, pause or allowance holds it back. It counts against the allowances. */
    async wakeNow(): Promise<WakeResult> {
      if (!clock) return { ok: false, error: '生命模式未启用' }
      return waking ? { ok: false, error: '上一轮还没结束' } : wake(ensureBorn(), 'manual')
    },
  }
}
