// What the page knows of the tasks that run on the computer, and of the one in view what it has said so far.
import type { TraceEntry } from '../../../foundation/messages/run-events.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { t } from '../language.ts'
import { renderLiveTrace } from '../trace/trace-sheet.ts'
import { cleanAssistantContent } from './message-text.ts'
import { renderLiveAnswer, waitingText } from './messages.ts'

export interface Progress {
  trace?: readonly TraceEntry[]
  streamContent?: string
}

export interface LiveRun {
  trace: readonly TraceEntry[]
  answer: string
  /** It was read in one piece and not heard as it came, so its last round is typed out. */
  typing: boolean
}

const NOTHING_YET: LiveRun = { trace: [], answer: '', typing: false }

/** Their request ids by session. A turn that was begun in the window has an empty one. */
const tasks = new Map<string, string>()
/** Off from the end of any task until another one is heard of or opened: what has ended can be followed up at once. */
let isFollowing = false
let stopping = false
/** Of the newest event, by the computer's clock. */
let heardAt = 0
let live = NOTHING_YET

export const isTaskRunning = () => isFollowing && tasks.size > 0
export const doOthersGoOn = () => tasks.size > 0
export const isRunningIn = (sessionId: string) => tasks.has(sessionId)
/** Another task of the session has it, and this one only waits. */
export const isBehindOther = (sessionId: string, requestId: string) =>
  requestId !== '' && isRunningIn(sessionId) && tasks.get(sessionId) !== requestId
export const liveRun = () => live

export const noteHeard = (at: number) => {
  heardAt = Math.max(heardAt, at)
}

/**
 * Of the session in view first the message of this page that still waits there: whoever takes that back does not mean the
 * turn before it. Elsewhere the only one, unless it was begun at the desk: whoever wants to write here does not mean that.
 * Null when the user has to open the session first.
 */
export function taskToStop(shownSessionId: string) {
  const waiting = waitingText()
  if (waiting?.sessionId === shownSessionId) return { sessionId: shownSessionId, requestId: waiting.requestId, heardAt }
  const sessionId = tasks.has(shownSessionId) ? shownSessionId : ([...tasks.keys()][0] ?? '')
  const requestId = tasks.get(sessionId)
  if (sessionId !== shownSessionId && (tasks.size > 1 || requestId === '')) return null
  return { sessionId, requestId, heardAt }
}

export function renderRunState() {
  $('composer').classList.toggle('is-running', isTaskRunning())
  $('composer').classList.toggle('is-stopping', stopping)
  $<HTMLButtonElement>('stop').disabled = stopping
  setTextIfChanged($('stop-label'), t(stopping ? 'stopping' : 'stop'))
  renderLiveTrace(isTaskRunning() ? live : null)
}

export function setStopping(value: boolean) {
  stopping = value && isTaskRunning()
  renderRunState()
}

export function noteTask(sessionId: string, requestId: string, isStopping = false) {
  tasks.set(sessionId, requestId)
  isFollowing = true
  setStopping(isStopping)
}

/** What a report leaves out stays as it was. */
export function showProgress({ trace, streamContent = '' }: Progress, typing = false) {
  const answer = cleanAssistantContent(streamContent) || live.answer
  live = { trace: trace?.length ? trace : live.trace, answer, typing }
  isFollowing = true
  renderRunState()
  renderLiveAnswer(answer)
}

export function forgetProgress() {
  live = NOTHING_YET
  renderRunState()
}

export function forgetTask(sessionId: string, requestId = tasks.get(sessionId)) {
  if (tasks.get(sessionId) === requestId) tasks.delete(sessionId)
}

/** Others may go on. A message of this page that still waits keeps it from sending the next one. */
export function noteEnd(requestId: string) {
  const waiting = waitingText()
  isFollowing = waiting !== null && waiting.requestId !== requestId
  stopping = false
  forgetProgress()
}

/** Those that go on are heard of again. */
export function forgetTasks() {
  tasks.clear()
  stopping = false
  forgetProgress()
}
