// Sends a task to the computer, and stops it.
import { randomSuffix } from '../../../foundation/base/random-suffix.ts'
import { codeOf, fieldsOf, parseJsonOrUndefined, textOf } from '../../../foundation/base/unknown-value.ts'
import { unpackMessageMeta } from '../../../foundation/messages/message-meta.ts'
import { $ } from '../../ui/dom.ts'
import { showFailure } from '../frame/toast.ts'
import { call } from '../link/connection.ts'
import { appendOptimisticUserMessage, newestMessageAt } from './messages.ts'
import { isRunningIn, isTaskRunning, setStopping, taskToStop } from './run-state.ts'
import { abandonLoad, leaveSession, refreshSessions, shownSessionId, showSession } from './sessions.ts'

/** Of this tab, and as long as it is open. Phones drop pages that are out of sight, and reconnecting loads the page anew. */
const DRAFT_KEY = 'zolvar.mobile.draft'

const MESSAGES_READ = 200

const field = () => $<HTMLTextAreaElement>('input')

interface SentText {
  text: string
  sessionId: string
  /** Its message is newer than this. */
  after: number
}

/** No answer has come. It may have arrived all the same: sent again unchanged, it is the same task. */
let unanswered: (SentText & { submissionId: string }) | null = null

/** The computer has taken it, but it has not begun: until then only this page holds its text. */
let waiting: (SentText & { requestId: string }) | null = null
/** It may be heard of before the answer to its sending. */
let newestBegun = ''

function keepDraft() {
  const text = field().value
  if (!text && !unanswered && !waiting) return sessionStorage.removeItem(DRAFT_KEY)
  const draft = JSON.stringify({ text, sessionId: shownSessionId(), unanswered, waiting })
  try {
    sessionStorage.setItem(DRAFT_KEY, draft)
  } catch {
    sessionStorage.removeItem(DRAFT_KEY) // too long for the browser, and still to be sent
  }
}

/** For the session that it was written for. */
function restoreDraft() {
  const draft = fieldsOf(parseJsonOrUndefined(sessionStorage.getItem(DRAFT_KEY) ?? ''))
  unanswered = draft.unanswered ? (draft.unanswered as typeof unanswered) : null
  waiting = draft.waiting ? (draft.waiting as typeof waiting) : null
  showSession(textOf(draft.sessionId))
  setText(textOf(draft.text) || (unanswered?.text ?? ''))
}

function updateComposerTextState() {
  const hasText = $('composer').classList.toggle('has-text', field().value.trim() !== '')
  $('send').classList.toggle('btn-primary', hasText)
  field().style.height = ''
  if (field().value) field().style.height = `${field().scrollHeight}px`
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

export function noteBegun(requestId: string) {
  newestBegun = requestId
  if (waiting?.requestId !== requestId) return
  waiting = null
  keepDraft()
}

/** The computer stores a message as its task begins. Others may have written there since. */
async function hasBegunUnheard({ text, sessionId, after }: SentText) {
  const rows = await call('messages.list', { sessionId, limit: MESSAGES_READ })
  const texts = rows.filter(({ role, createdAt }) => role === 'user' && createdAt > after).map(({ content }) => content)
  return texts.some((content) => unpackMessageMeta(content).content.trim() === text)
}

/** Of a task that was refused, or that a computer which was started anew no longer knows. True when the text is back. */
export async function takeBackText(isLost: (requestId: string) => boolean): Promise<boolean> {
  if (!waiting || !isLost(waiting.requestId)) return false
  const { text, sessionId } = waiting
  const hasBegun = await hasBegunUnheard(waiting)
  waiting = null
  keepDraft()
  if (hasBegun) return false
  if (!hasDraft()) showSession(sessionId)
  insertText(text)
  return true
}

/** A computer that was started anew does not know it for the same task any more, and would do it twice. */
export async function dropArrivedText() {
  const sent = unanswered
  if (!sent || !(await hasBegunUnheard({ ...sent, sessionId: sent.sessionId || shownSessionId() }))) return
  if (unanswered !== sent) return
  unanswered = null
  setText(field().value.replace(sent.text, '').trim())
}

/** That the task runs is heard from the computer, which announces it before it answers. */
async function sendTask() {
  const text = field().value.trim()
  if (!text) return field().focus()
  if (isTaskRunning()) return
  const isAgain = unanswered?.text === text && ['', shownSessionId()].includes(unanswered.sessionId)
  const anew = { text, sessionId: shownSessionId(), after: newestMessageAt(), submissionId: randomSuffix(20) }
  const submission = isAgain ? unanswered! : anew
  unanswered = submission
  setText('')
  abandonLoad()
  const message = appendOptimisticUserMessage(text)
  try {
    const { sessionId, requestId } = await call('task.submit', submission)
    unanswered = null
    waiting = requestId === newestBegun ? null : { text, sessionId, after: submission.after, requestId }
    keepDraft()
    showSession(sessionId)
    if (!isRunningIn(sessionId)) await refreshSessions().catch(() => {}) // it has ended meanwhile, and stored the message
  } catch (error) {
    message.remove()
    unanswered = submission
    insertText(text)
    showFailure(error)
    if (codeOf(error) === 'SESSION_NOT_FOUND')
      await leaveSession(submission.sessionId).finally(keepDraft).catch(showFailure)
  }
}

async function stopTask() {
  setStopping(true)
  try {
    const { error } = await call('task.stop', taskToStop(shownSessionId()))
    if (error) throw new Error(error)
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
