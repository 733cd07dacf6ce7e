// The record of a run that its last answer carries: one row for each round.
import type {
  ChatToolCall,
  ContentChannel,
  CoreTraceRow,
  CoreTraceTool,
} from '../../foundation/core-client/core-protocol.ts'
import type { ModelAnswer } from '../llm/stream.ts'

const THOUGHT_CHARS = 2000

export interface PendingCall {
  call: ChatToolCall
  /** With their secrets, unlike those of `call` and `traceTool`. */
  args: Record<string, unknown>
  traceTool: CoreTraceTool
  /** Why the call was not handed out; the text is for the model. */
  refusal?: string
}

/** Null for a round that leaves nothing to show: an answer without thought and tools. */
export function traceRound(
  round: number,
  answer: ModelAnswer,
  channel: ContentChannel,
  calls: PendingCall[],
): CoreTraceRow | null {
  const ownThinking = answer.reasoning ?? ''
  // A model with a single text field writes its thinking there.
  const thinking = channel === 'reasoning' ? answer.content || ownThinking : ownThinking
  if (!thinking && !calls.length) return null
  const row: CoreTraceRow = {
    round,
    thought: thinking.slice(0, THOUGHT_CHARS),
    fullThought: thinking,
    tools: calls.map(({ traceTool }) => traceTool),
  }
  if (calls.length && channel !== 'reasoning' && answer.content) row.visibleContent = answer.content
  return row
}
