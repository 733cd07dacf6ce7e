// The numbers that the heartbeat lives by. Left alone and without open loops, it wakes about every five hours.
import { DAY_MS, MINUTE_MS } from '../../../foundation/base/durations.ts'
import type { AgentLimits } from '../../../foundation/settings/agent-limits-schema.ts'

export type AliveConfig = ReturnType<typeof aliveConfigOf>

export function aliveConfigOf(limits: AgentLimits) {
  return {
    tickIntervalMs: 5 * MINUTE_MS,

    tensionMean: 30,
    tensionIdleGraceHours: 0.5,
    tensionIdleRampPerHour: 10,
    /** With the mean it passes the highest threshold: waiting alone always ends in a wake. */
    tensionIdleMax: 60,
    tensionGainPerHour: 0.5,
    tensionRestorePerHour: 0.6,
    tensionEps: 2,
    tensionMax: 100,

    fatiguePerKToken: 0.25,
    fatigueSettlePerHour: 6,
    fatigueEps: 0.5,

    phaseFatigueHigh: 80,
    phaseFatigueLow: 30,
    phaseLoadHigh: 0.35,
    phaseLoadLow: 0.05,
    phaseInertiaAlert: 2,
    phaseInertiaLow: 2,
    phaseInertiaSettle: 4,
    phaseInertiaCompress: 2,

    loopTensionUnit: 10,
    loopStaleHours: 48,
    loopMax: 8,

    wakeThreshold: 60,
    wakeThresholdMin: 50,
    wakeThresholdMax: 85,
    wakeThresholdMuPerHour: 4,
    wakeThresholdNuPerHour: 1,
    wakeRefusalBaseline: 0.2,
    refusalWindowMs: DAY_MS,

    wakeMinIntervalMs: 30 * MINUTE_MS,
    wakeMaxPerDay: 12,
    /** Nobody would notice a turn that hangs, and no other could start. */
    wakeTimeoutMs: 15 * MINUTE_MS,
    dailyTokenBudget: limits.aliveDailyTokenBudget,
    suspiciousWakeMin: 5,
    decisionsKeep: limits.aliveDecisionsKeep,
    intentsKeep: limits.aliveIntentsKeep,

    wakeWriteMaxPerWake: limits.aliveWakeWriteMaxPerWake,
    wakeExecMaxPerWake: limits.aliveWakeExecMaxPerWake,
    wakeTextMaxChars: limits.aliveWakeTextMaxChars,

    recapMaxChars: 2400,
    recallBySituation: 4,
    recallQueryMaxChars: limits.aliveRecallQueryMaxChars,
    recallTimeoutMs: 8000,

    voiceMaxPerDay: limits.aliveVoiceMaxPerDay,
    voiceMinIntervalMs: limits.aliveVoiceMinIntervalMs,
    voiceTextMaxChars: 200,
  }
}
