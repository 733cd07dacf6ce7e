// Everything that a paired phone may ask for.
import type {
  AgentService,
  AgentServiceTaskInput,
  StopRequest,
  TraceQuery,
  TranscriptionInput,
} from '../agent-service.ts'

/**
 * Ties each method name that a phone sends to one call on the agent service. The bridge looks a
 * frame's method up among these keys before it tries the desktop's turn, so a key is part of what
 * phones speak and can't be renamed on one side alone.
 */
export type PhoneCalls = ReturnType<typeof createPhoneCalls>

export function createPhoneCalls(service: AgentService) {
  return {
    'sessions.list': (params: { limit?: number }) => service.listSessions(params.limit),
    'messages.list': (params: { sessionId: string; limit?: number }) =>
      service.getMessages(params.sessionId, params.limit),
    'trace.get': (params: TraceQuery) => service.getTrace(params),
    'task.submit': (params: AgentServiceTaskInput) => service.submitTask(params),
    'task.stop': (params: StopRequest) => service.stopTask(params),
    'settings.speech': (_params: object) => service.getSpeechSettings(),
    'speech.transcribe': (params: TranscriptionInput) => service.transcribeSpeech(params),
    'speech.synthesize': (params: { text: string }) => service.synthesizeSpeech(params),
    'service.info': (_params: object) => service.info(),
  }
}
