// How the turn driver tells the chat view of a run's progress.

import {
  type AgentRunEventInput,
  type AgentRunEventType,
  createAgentRunEvent,
} from '../../foundation/messages/run-events.ts'
import { dispatchAgentRunEvent } from '../chat/run-dispatch.ts'

export function emitAgentRunEvent(sessionId: string, type: AgentRunEventType, fields: AgentRunEventInput): void {
  dispatchAgentRunEvent(sessionId, createAgentRunEvent(type, { sessionId, ...fields }))
}
