// How the agent and its heartbeat reach the pet.
import type { ShapeId } from './pet-looks.ts'
import type { PetPatch, PetSettings } from './pet-settings.ts'

export interface PetVitals {
  phase: string
  /** 0 to 100. */
  fatigue: number
  /** 0 to 1. */
  load?: number
}

export type PetAlivePayload =
  | ({ kind: 'event'; name: string } & PetVitals)
  | { kind: 'think'; on: boolean }
  | { kind: 'act'; effect: string; strength: number }
  | { kind: 'shape'; shape: ShapeId }

export type PetSaveReply = { ok: true; settings: PetSettings } | { ok: false; error: string }

export interface PetBridge {
  /** It is shown. */
  available(): boolean
  /** It is shown, and bound to the heartbeat. */
  enabled(): boolean
  setParams(patch: PetPatch): PetSaveReply
  /** Lost while it has no window. */
  act(payload: PetAlivePayload): void
  /** For the state block of a wake turn. */
  bodyLine(): string
}
