// Sends a task to the computer, and stops it.
import { $ } from '../../ui/dom.ts'
import { showFailure } from '../frame/toast.ts'
import { call } from '../link/connection.ts'
import { appendOptimisticUserMessage } from './messages.ts'
import { isTaskRunning, setStopping, taskToStop } from './run-state.ts'
import { abandonLoad, shownSessionId, showSession } from './sessions.ts'

const field = () => $<HTMLTextAreaElement>('input')

function updateComposerTextState() {
  const hasText = $('composer').classList.toggle('has-text', field().value.trim() !== '')
  $('send').classList.toggle('btn-primary', hasText)
  field().style.height = ''
  if (field().value) field().style.height = `${field().scrollHeight}px`
}

function setText(text: string) {
  field().value = text
  updateComposerTextState()
}

/** What is there already stays as it is. */
export function insertText(text: string) {
  setText(field().value.trim() ? `${field().value}\n\n${text}` : text)
  field().focus()
}

/** That the task runs is heard from the computer, which announces it before it answers. */
async function sendTask() {
  const text = field().value.trim()
  if (!text) return field().focus()
  if (isTaskRunning()) return
  setText('')
  abandonLoad()
  const message = appendOptimisticUserMessage(text)
  try {
    const { sessionId } = await call('task.submit', { text, sessionId: shownSessionId() })
    showSession(sessionId)
  } catch (error) {
    message.remove()
    insertText(text)
    showFailure(error)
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
  field().addEventListener('input', updateComposerTextState)
  $('stop').addEventListener('click', stopTask)
  $('composer').addEventListener('submit', (event) => {
    event.preventDefault()
    void sendTask()
  })
}
