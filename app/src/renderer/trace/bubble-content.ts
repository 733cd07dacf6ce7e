// What an assistant bubble holds: its thinking area, its answer and what follows the answer.
// Every render patches what is there, so folds, selections and drawn diagrams outlast it.

import { isPrepOnlyTrace, type TraceEntry } from '../../foundation/messages/run-events.ts'
import { renderAssistantAnswerContent, SLICE_CHARS } from '../chat/answer/answer-content.ts'
import { attachAnswerFigures, revokeAnswerFigureBlobs } from '../chat/answer/answer-figures.ts'
import { keepReadingPlace } from '../chat/answer/answer-selection.ts'
import { replaceShownAnswer } from '../chat/answer/staged-answer.ts'
import { setStreamingAnswerText } from '../chat/answer/streaming-answer.ts'
import { appendAgentContinueRow } from '../chat/bubbles/continue-row.ts'
import { buildTraceFileChangeSummary } from '../chat/bubbles/tool-summary-reply.ts'
import { scheduleStreamingChatFollow } from '../chat/scroll/follow.ts'
import { shownReply } from '../ui/i18n.ts'
import { newElement, placeChildren, setLabel } from './elements.ts'
import { renderThinkingTrace } from './thinking-area.ts'
import type { TraceView } from './trace-view.ts'

export interface AssistantBubbleRequest {
  /** The answer so far, or the final one. */
  content?: string
  trace?: readonly TraceEntry[] | null
  /** The run has paused at its budget or on a lost network, and offers to go on. */
  hitRoundLimit?: boolean
  /** The run is still streaming. */
  loading?: boolean
  stopped?: boolean
  /** A stored turn that was stopped: it is folded like a finished one, but does not call itself done. */
  cutShort?: boolean
  undoTurnId?: string | null
  checkpointRestore?: boolean
}

const childOf = (bubble: HTMLElement, selector: string) => bubble.querySelector<HTMLElement>(`:scope > ${selector}`)

function replaceParts(bubble: HTMLElement, parts: (HTMLElement | false | null)[]) {
  // A removed player goes on sounding, and its blob stays in memory.
  for (const child of bubble.children) if (!parts.some((part) => part === child)) revokeAnswerFigureBlobs(child)
  placeChildren(bubble, parts)
}

function renderStreaming({ bubble, streamContent }: TraceView, area: HTMLElement | null) {
  const waiting =
    !area && (childOf(bubble, '.msg-answer-waiting') ?? newElement('div', 'msg-answer msg-answer-waiting'))
  const pending =
    !!area &&
    streamContent !== '' &&
    (childOf(bubble, '.msg-answer-pending') ?? newElement('div', 'msg-answer msg-answer-pending'))
  replaceParts(bubble, [
    area,
    ...bubble.querySelectorAll<HTMLElement>(':scope > .agent-clarify-card'),
    waiting,
    pending,
  ])
  if (waiting) setLabel(waiting, 'bubble_thinking')
  if (pending) setStreamingAnswerText(pending, streamContent)
  scheduleStreamingChatFollow()
}

function redrawAnswer(bubble: HTMLElement, area: HTMLElement | null, content: string) {
  const answer = newElement('div', 'msg-answer')
  const shown = childOf(bubble, '.msg-answer:not(.msg-answer-waiting, .msg-answer-staged)')
  if (shown && content.length > SLICE_CHARS) {
    replaceParts(bubble, [area, shown, answer])
    return void replaceShownAnswer(shown, answer, content)
  }
  keepReadingPlace(bubble, () => {
    replaceParts(bubble, [area, content !== '' && answer])
    renderAssistantAnswerContent(answer, content)
  })
}

function renderFinished({ bubble, trace, streamContent: content }: TraceView, area: HTMLElement | null) {
  // Two, while a long answer is being drawn behind the one on screen.
  const drawn = [...bubble.querySelectorAll<HTMLElement>(':scope > .msg-answer')]
  if (drawn.at(-1)?.dataset.rawContent === content) replaceParts(bubble, [area, ...drawn])
  else redrawAnswer(bubble, area, content)
  attachAnswerFigures(bubble, trace)
}

export function renderAssistantBubbleContent(bubble: HTMLElement, request: AssistantBubbleRequest) {
  const { content = '', loading, stopped } = request
  const run = loading ? 'streaming' : stopped ? 'stopped' : 'finished'
  const given = request.trace ?? []
  const view: TraceView = {
    bubble,
    run,
    trace: run === 'stopped' && isPrepOnlyTrace(given) ? [] : given,
    cutShort: Boolean(request.hitRoundLimit || request.cutShort) || bubble.classList.contains('error'),
    streamContent: loading ? content : shownReply(content),
    restorableTurnId: (request.checkpointRestore && request.undoTurnId) || null,
  }
  const area = renderThinkingTrace(view)
  if (loading) return renderStreaming(view, area)

  renderFinished(view, area)
  if (request.hitRoundLimit) appendAgentContinueRow(bubble)
  const changes = buildTraceFileChangeSummary(given)
  if (changes) bubble.append(newElement('div', 'msg-file-change-summary', changes))
}
