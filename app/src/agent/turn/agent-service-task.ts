// A task that comes from outside the window, and what whoever runs it reports back.
import type { TraceEntry } from '../../foundation/messages/run-events.ts'

export interface AgentServiceTask {
  requestId: string
  sessionId: string
  text: string
  /** `mobile` or `peer`. */
  source: string
  createdAt: number
}

export interface AgentServiceTaskCancel {
  requestId: string
  sessionId: string
  reason: string
}

export interface AgentServiceTaskReport {
  /** Empty for a turn that was started in the window and is only mirrored. */
  requestId: string
  sessionId?: string | null
}

export interface AgentServiceTaskRejection extends AgentServiceTaskReport {
  error?: string
}

export interface AgentServiceTaskProgress extends AgentServiceTaskReport {
  trace?: TraceEntry[]
  streamContent?: string
  /** Until its turn is taken up again, it keeps nobody out of its session. */
  isPaused?: boolean
}

export interface AgentServiceTaskCompletion extends AgentServiceTaskRejection {
  status?: 'completed' | 'pending_apply' | 'blocked' | 'awaiting_user' | 'stopped' | 'failed'
  /** It was a round of a goal, and the next one begins by itself. */
  goesOn?: boolean
  runId?: string | null
  summary?: string
  trace?: TraceEntry[]
}
