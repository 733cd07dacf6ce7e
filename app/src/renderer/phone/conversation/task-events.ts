// Follows the computer's tasks: by its events, and by asking when some may have been missed.
import type { AgentServiceEvent } from '../../../entrances/agent-service.ts'
import type { PhoneEvent, ServiceInfo } from '../../../entrances/mobile/protocol.ts'
import { sheetFollower } from '../frame/follow-scroll.ts'
import { notify, showFailure, showToast } from '../frame/toast.ts'
import { t } from '../language.ts'
import { call } from '../link/connection.ts'
import { applySpeechSettings, autoRead } from '../voice/read-aloud.ts'
import { isDictating } from '../voice/voice-input.ts'
import { dropArrivedText, hasDraft, noteBegun, noteReceived, takeBackText } from './composer.ts'
import { cleanAssistantContent } from './message-text.ts'
import { renderMessages } from './messages.ts'
import {
  doOthersGoOn,
  forgetProgress,
  forgetTask,
  forgetTasks,
  isBehindOther,
  isRunningIn,
  liveRun,
  noteEnd,
  noteHeard,
  noteTask,
  setStopping,
  showProgress,
} from './run-state.ts'
import {
  abandonLoad,
  refreshSessionList,
  refreshSessions,
  scheduleSessionListRefresh,
  shownSessionId,
  showSession,
  titleOfSession,
} from './sessions.ts'

const END_TEXTS = {
  'task.completed': 'task_complete',
  'task.stopped': 'task_stopped_msg',
  'task.failed': 'task_failed',
} as const

/** What is heard of a task whose message may not be stored. */
const NOT_BEGUN = new Set<AgentServiceEvent['type']>(['task.queued', 'task.started', 'task.stopping'])

/** Sessions whose task has not reported yet, and whose question is therefore not sure to be stored. */
const starting = new Set<string>()

export function catchUp() {
  refreshSessions().catch(() => {})
}

/** What the computer lists is all that runs: a task may have ended while the phone was away. */
export async function takeOverTasks({ active }: ServiceInfo) {
  forgetTasks()
  starting.clear()
  for (const { sessionId, requestId, status } of active)
    if (status !== 'queued' || !isRunningIn(sessionId)) noteTask(sessionId, requestId, status === 'stopping')
  noteReceived(active)
  showSession(shownSessionId() || (active.find(({ ofPeer }) => !ofPeer)?.sessionId ?? ''))
  await call('settings.speech', {}).then(applySpeechSettings, () => {})
  const isLost = (sent: string) => !active.some(({ requestId }) => requestId === sent)
  await takeBackText(isLost).catch(() => {}) // the next connection tries again
  await refreshSessions().catch(showFailure)
  await dropArrivedText().catch(() => {}) // as above
}

function beginRun(sessionId: string, requestId: string, viewing: boolean) {
  noteTask(sessionId, requestId)
  starting.add(sessionId)
  if (viewing) {
    forgetProgress()
    sheetFollower.setFollowing(true)
  }
  refreshSessionList().catch(() => {})
}

function followRun(event: AgentServiceEvent, sessionId: string, viewing: boolean) {
  const isFirstReport = starting.delete(sessionId) || !isRunningIn(sessionId)
  noteTask(sessionId, event.requestId)
  if (!viewing) return scheduleSessionListRefresh()
  showProgress(event)
  if (isFirstReport) catchUp()
}

function endRun(event: AgentServiceEvent & { type: keyof typeof END_TEXTS }) {
  const { type, requestId, summary, error, unfinished, unapplied } = event
  const text = unfinished ? 'task_unfinished' : unapplied ? 'task_unapplied' : END_TEXTS[type]
  noteEnd(requestId)
  abandonLoad()
  catchUp()
  if (event.goesOn) return // nothing has ended for the user, nor has he to do anything
  const which = doOthersGoOn() ? titleOfSession(event.sessionId ?? '') : '' // else it passes for the end of another one
  showToast([which, t(text), text === 'task_failed' && error].filter(Boolean).join('\n'))
  notify(t(type === 'task.completed' ? text : 'app_title'), cleanAssistantContent(summary || error || ''))
}

export function handleEvent(event: PhoneEvent) {
  if (event.type === 'settings.speech') {
    applySpeechSettings(event)
    return renderMessages()
  }
  if (!event.type) return // meant for the window's pages in a browser, which share this socket
  noteHeard(event.at)
  const sessionId = event.sessionId ?? shownSessionId()
  if (!event.ofPeer) showSession(shownSessionId() || sessionId)
  const viewing = sessionId === shownSessionId()
  if (event.refused || event.type === 'task.stopped')
    void takeBackText((requestId) => requestId === event.requestId).catch(() => {})
  else if (!NOT_BEGUN.has(event.type)) noteBegun(event.requestId)
  switch (event.type) {
    case 'task.queued':
      if (isBehindOther(sessionId, event.requestId)) return scheduleSessionListRefresh()
      return beginRun(sessionId, event.requestId, viewing)
    case 'task.started':
      return beginRun(sessionId, event.requestId, viewing)
    case 'task.progress':
      return followRun(event, sessionId, viewing)
    case 'task.stopping':
      noteTask(sessionId, event.requestId, true)
      return showToast(t('stopping'))
    case 'task.completed':
    case 'task.stopped':
    case 'task.failed':
      if (isBehindOther(sessionId, event.requestId)) {
        setStopping(false) // what is in view goes on
        return catchUp()
      }
      forgetTask(sessionId)
      if (isRunningIn(shownSessionId())) return scheduleSessionListRefresh() // "completed" would be taken for the task in view
      if (event.type === 'task.completed' && viewing) autoRead(liveRun().answer)
      if (!event.ofPeer && !hasDraft() && !isDictating()) showSession(sessionId) // else what was written for one session would go to another
      return endRun({ ...event, type: event.type })
  }
}
