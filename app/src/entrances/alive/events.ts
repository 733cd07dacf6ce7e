// What the heartbeat tells of itself: the lines of its two streams, and its notices to the pet.
import type { Decision, Phase } from './vitals/state.ts'

export interface Outcome {
  ok: boolean
  errorCode?: string
}

export type Happening =
  | { kind: 'BIRTH' | 'WAKE_NO_DECISION' }
  | { kind: 'WAKE'; tension: number; threshold: number; load: number }
  | { kind: 'WAKE_END'; tokens: number; durationMs: number }
  | { kind: 'WAKE_SKIPPED'; reason: string }
  | { kind: 'WAKE_ERROR'; message: string }
  | { kind: 'DECISION'; decision: Decision; loopId?: string; closed: boolean; done: number }
  | { kind: 'DONE_NO_EVIDENCE'; done: number }
  | { kind: 'PHASE'; from: Phase; to: Phase }
  | (Outcome & { kind: 'SPEAK' | 'LISTEN'; reason?: string; chars?: number; seconds?: number; text?: string })
  /** `auto`: the frame was taken for the agent, before its turn. */
  | (Outcome & { kind: 'EYE'; tool: string; auto?: true; device?: string; width?: number; height?: number })
  | (Outcome & { kind: 'ACTION'; tool: string; target?: string })

export type AliveEvent = Happening & { ts: number; trigger?: 'manual' }

export interface AliveSample {
  ts: number
  phase: Phase
  tension: number
  fatigue: number
  tokenToday: number
}

/** `name` is the kind of an event; a decision goes under its own. */
export type AliveNotice =
  { kind: 'event'; name: string; phase: string; fatigue: number; load: number } | { kind: 'think'; on: boolean }
