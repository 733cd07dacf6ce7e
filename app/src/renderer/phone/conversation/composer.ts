// Sends a task to the computer, and stops it.
import type { ServiceInfo } from '../../../entrances/mobile/protocol.ts'
import { randomSuffix } from '../../../foundation/base/random-suffix.ts'
import { codeOf, fieldsOf, parseJsonOrUndefined, textOf } from '../../../foundation/base/unknown-value.ts'
import { $ } from '../../ui/dom.ts'
import { showFailure, showToast } from '../frame/toast.ts'
import { t } from '../language.ts'
import { call } from '../link/connection.ts'
import { DRAFT_KEY } from '../stored.ts'
import { expectAnswer } from '../voice/read-aloud.ts'
import {
  appendOptimisticUserMessage,
  isStoredIn,
  newestMessageAt,
  noteWaiting,
  renderWaiting,
  type SentText,
  waitingText,
} from './messages.ts'
import { forgetTask, isRunningIn, isTaskRunning, setStopping, taskToStop } from './run-state.ts'
import {
  abandonLoad,
  leaveSession,
  refreshSessionList,
  refreshSessions,
  shownSessionId,
  showSession,
} from './sessions.ts'

const MESSAGES_READ = 200

const field = () => $<HTMLTextAreaElement>('input')

/** No answer has come. It may have arrived all the same: sent again unchanged, it is the same task. */
let unanswered: (SentText & { submissionId: string }) | null = null

/** It may be heard of before the answer to its sending. */
let newestBegun = ''

function keepDraft() {
  const text = field().value
  const draft = JSON.stringify({ text, sessionId: shownSessionId(), unanswered, waiting: waitingText() })
  try {
    sessionStorage.setItem(DRAFT_KEY, draft)
  } catch {
    sessionStorage.removeItem(DRAFT_KEY) // too long for the browser, and still to be sent
  }
}

/**
 * For the session that it was written for. Without a text too: whoever has read a question there answers it, whatever has
 * run elsewhere since.
 */
function restoreDraft() {
  const draft = fieldsOf(parseJsonOrUndefined(sessionStorage.getItem(DRAFT_KEY) ?? ''))
  unanswered = draft.unanswered ? (draft.unanswered as typeof unanswered) : null
  noteWaiting(draft.waiting ? (draft.waiting as ReturnType<typeof waitingText>) : null)
  const text = textOf(draft.text)
  showSession((!text && unanswered?.sessionId) || textOf(draft.sessionId))
  setText(text || (unanswered?.text ?? ''))
}

function updateComposerTextState() {
  const hasText = $('composer').classList.toggle('has-text', field().value.trim() !== '')
  $('send').classList.toggle('btn-primary', hasText)
  field().style.height = ''
  if (field().value) field().style.height = `${field().scrollHeight}px`
  keepDraft()
}

const newSubmission = (text: string) => ({
  text,
  sessionId: shownSessionId(),
  after: newestMessageAt(),
  submissionId: randomSuffix(20),
})

/** Another page will hold the same text: whichever sends it, it is one task, and the other drops it. */
export function shareDraft() {
  const text = field().value.trim()
  if (text && unanswered?.text !== text) unanswered = newSubmission(text)
  keepDraft()
}

export const hasDraft = () => field().value.trim() !== ''

function setText(text: string) {
  field().value = text
  updateComposerTextState()
}

/** What is there already stays as it is. */
export function insertText(text: string) {
  setText(field().value.trim() ? `${field().value}\n\n${text}` : text)
  field().focus()
}

const takeOut = (text: string) => setText(field().value.replace(text, '').trim())

export function noteBegun(requestId: string) {
  newestBegun = requestId
  if (waitingText()?.requestId !== requestId) return
  noteWaiting(null)
  keepDraft()
}

const hasBegunUnheard = async (sent: SentText) =>
  isStoredIn(await call('messages.list', { sessionId: sent.sessionId, limit: MESSAGES_READ }), sent)

/** Its answer was lost on the way, and the computer has the task all the same. */
export function noteReceived(active: ServiceInfo['active']) {
  const task = unanswered && active.find(({ submissionId }) => submissionId === unanswered?.submissionId)
  if (!unanswered || !task) return
  const { text, after } = unanswered
  noteWaiting({ text, after, sessionId: task.sessionId, requestId: task.requestId })
  unanswered = null
  takeOut(text)
}

/** Of a task that was refused, or that a computer which was started anew no longer knows. */
export async function takeBackText(isLost: (requestId: string) => boolean) {
  const waiting = waitingText()
  if (!waiting || !isLost(waiting.requestId)) return
  const { text, sessionId } = waiting
  const hasBegun = await hasBegunUnheard(waiting)
  if (waitingText() !== waiting) return
  noteWaiting(null)
  keepDraft()
  if (hasBegun) return
  if (!hasDraft()) showSession(sessionId)
  insertText(text)
}

/** A computer that was started anew does not know it for the same task any more, and would do it twice. */
export async function dropArrivedText() {
  const sent = unanswered
  if (!sent || !(await hasBegunUnheard({ ...sent, sessionId: sent.sessionId || shownSessionId() }))) return
  if (unanswered !== sent) return
  unanswered = null
  takeOut(sent.text)
}

/** That the task runs is heard from the computer, which announces it before it answers. */
async function sendTask() {
  const text = field().value.trim()
  if (!text) return field().focus()
  if (isTaskRunning()) return
  expectAnswer()
  const isAgain = unanswered?.text === text && ['', shownSessionId()].includes(unanswered.sessionId)
  const submission = isAgain ? unanswered! : newSubmission(text)
  unanswered = submission
  setText('')
  abandonLoad()
  const message = appendOptimisticUserMessage(text)
  try {
    if (!submission.sessionId) {
      await refreshSessionList() // the page was just opened: without a session the computer would begin a new one
      submission.sessionId = shownSessionId()
    }
    const { sessionId, requestId } = await call('task.submit', submission)
    unanswered = null
    noteWaiting(requestId === newestBegun ? null : { text, sessionId, after: submission.after, requestId })
    keepDraft()
    showSession(sessionId)
    if (!message.isConnected) renderWaiting(sessionId) // the list was drawn anew meanwhile
    if (!isRunningIn(sessionId)) await refreshSessions().catch(() => {}) // it has ended meanwhile, and stored the message
  } catch (error) {
    message.remove()
    const isElsewhere = !hasDraft() && ![shownSessionId(), ''].includes(submission.sessionId)
    if (isElsewhere) showSession(submission.sessionId) // sent again from here, it would go to another conversation
    unanswered = submission
    insertText(text)
    showFailure(error)
    if (isElsewhere) refreshSessions().catch(() => {})
    if (codeOf(error) === 'SESSION_NOT_FOUND')
      await leaveSession(submission.sessionId).finally(keepDraft).catch(showFailure)
  }
}

async function stopTask() {
  const task = taskToStop(shownSessionId())
  if (!task) return showToast(t('stop_which'))
  setStopping(true)
  try {
    const { error } = await call('task.stop', task)
    if (!error) return
    forgetTask(task.sessionId, task.requestId) // its end was missed, else it is found running again
    await takeBackText((requestId) => requestId === task.requestId).catch(() => {})
    await refreshSessions().catch(() => {})
    throw new Error(error)
  } catch (error) {
    setStopping(false)
    showFailure(error)
  }
}

export function initComposer() {
  field().addEventListener('input', () => {
    unanswered = null
    updateComposerTextState()
  })
  document.addEventListener('visibilitychange', keepDraft)
  restoreDraft()
  $('stop').addEventListener('click', stopTask)
  $('composer').addEventListener('submit', (event) => {
    event.preventDefault()
    void sendTask()
  })
}
