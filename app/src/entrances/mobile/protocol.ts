// What a phone and the bridge say to each other: one JSON object in each WebSocket message.
import type { Failure } from '../../foundation/base/coded-error.ts'
import type { AgentService, AgentServiceEvent } from '../agent-service.ts'

export type ServiceInfo = ReturnType<AgentService['info']>
export type PhoneSpeechSettings = ReturnType<AgentService['getSpeechSettings']>
export type PhoneEvent = AgentServiceEvent | ({ type: 'settings.speech'; at: number } & PhoneSpeechSettings)

export type PhoneFailure = Pick<Failure, 'code' | 'message'>
export type Outcome = { ok: true; data?: unknown } | { ok: false; error: PhoneFailure }

export type FrameToBridge =
  | { type: 'auth'; token: string; capabilities?: string[] }
  | { type: 'call'; id: string; method: string; params?: object }
  | ({ type: 'response'; id: string } & Outcome)

/** An answer's `id` is that of the frame it answers, whatever that was. */
export type FrameToPhone<Event = PhoneEvent> =
  | { type: 'auth_ok'; id: unknown; data: ServiceInfo; returned?: boolean }
  | ({ type: 'result'; id: unknown } & Outcome)
  | { type: 'event'; event: Event }
  | { type: 'request'; id: string; method: string; params: object }
  | { type: 'error'; id: unknown; error: 'BAD_JSON' | 'AUTH_FAILED' | 'NOT_AUTHED' | 'UNKNOWN_TYPE' }
