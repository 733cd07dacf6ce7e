// Reads the heartbeat while somebody looks, and writes each answer to the pane and to the settings at once.
import type { AliveStatus } from '../../../entrances/alive/controls.ts'
import type { AliveEvent } from '../../../entrances/alive/events.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { isPaneVisible } from '../../frame/side-panel.ts'
import { renderAliveControls } from '../../settings/alive/controls.ts'
import { isSettingsPageOpen } from '../../settings/settings-shell.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { fmtClock } from '../../ui/format.ts'
import { t } from '../../ui/i18n.ts'
import { aliveEventCount, aliveEventLines } from './event-lines.ts'
import { aliveHint, aliveWriteText, holdsSelection } from './lines.ts'
import {
  aliveBudgetNote,
  aliveFatigueNote,
  aliveObedienceNote,
  aliveSessionNote,
  aliveStatusDetail,
  aliveStatusHead,
} from './status-texts.ts'
import { renderAliveTrend } from './trend.ts'

/**
 * Polls the bridge every five seconds while one of the heartbeat's views is in sight, and writes
 * each answer to the pane and the settings together. The status goes its own way and reports a
 * failure in the hint line, while decisions, note and history are read side by side and settle
 * separately. Two module variables hold the status read under way and the timer, so that
 * overlapping callers share one read and a restart replaces the old poll.
 */
const ALIVE_POLL_MS = 5000
/** The records are files on the other side, so they are read only at every third poll. */
const ALIVE_DECISIONS_EVERY = 3

/**
 * Each row is the function that words a line, followed by the ids of the elements that show it.
 * "as const" keeps the rows as tuples, so that renderAliveStatus can split the function from the
 * ids with exact types.
 */
const STATUS_LINES = [
  [aliveStatusHead, 'alive-status', 'alive-pane-status'],
  [aliveStatusDetail, 'alive-detail', 'alive-pane-detail'],
  [aliveBudgetNote, 'alive-budget-note', 'alive-pane-budget'],
  [aliveFatigueNote, 'alive-fatigue-note', 'alive-pane-fatigue'],
  [aliveSessionNote, 'alive-session-note', 'alive-pane-session'],
  [aliveObedienceNote, 'alive-loops', 'alive-pane-loops'],
] as const

let statusRead: Promise<void> | undefined
let pollTimer: number | undefined

function renderAliveWake(status: AliveStatus) {
  const line = $<HTMLButtonElement>('alive-pane-wake')
  // Leaves the whole button alone, not just its text, so that the text under the selection and the
  // session id in its value stay a pair.
  if (holdsSelection(line)) return
  const { lastWakeText, lastWakeTextAt, sessionId } = status
  setTextIfChanged(line, lastWakeText && t('alive_wrote', fmtClock(lastWakeTextAt), lastWakeText))
  line.hidden = !lastWakeText
  line.value = sessionId
  line.disabled = !sessionId
  line.title = sessionId && t('alive_wrote_tip')
}

export function renderAliveStatus(status: AliveStatus) {
  renderAliveControls(status)
  for (const [lineOf, ...ids] of STATUS_LINES) aliveWriteText(ids, ...lineOf(status))
  renderAliveWake(status)
}

function renderAliveDecisions(events: readonly AliveEvent[]) {
  aliveWriteText(['alive-decisions', 'alive-pane-events'], aliveEventLines(events))
  aliveWriteText(['alive-pane-events-meta'], aliveEventCount(events))
}

function renderAliveNote(text: string) {
  // Counts only lines with something on them: "a\n\nb\n" gives 2. A blank note gives 0, which
  // empties the meta line.
  const lineCount = text.split('\n').filter((line) => line.trim()).length
  aliveWriteText(['alive-note', 'alive-pane-note'], text.trim() || t('alive_no_note'))
  aliveWriteText(['alive-pane-note-meta'], lineCount ? t('alive_note_lines', lineCount) : '')
}

async function readStatus() {
  try {
    const answer = await bridge.aliveStatus!()
    // A refused read ends here, so the values drawn last stay in view beside the error.
    if (!answer.ok) return aliveHint(answer.error, false)
    renderAliveStatus(answer.status)
    aliveHint('')
  } catch (error) {
    aliveHint(t('alive_read_failed', messageOf(error)), false)
  }
}

/** One at a time. It clears the hint line, so a message for that line is written after it. */
export function refreshAliveStatus() {
  // Callers that come while a read is running get its promise. The slot is emptied when the read
  // ends, or every later call would get the old, finished one.
  statusRead ??= readStatus().finally(() => {
    statusRead = undefined
  })
  return statusRead
}

/** A read that fails leaves its block as it was. */
export const refreshAliveRecords = () =>
  Promise.allSettled([
    bridge.aliveDecisions!({ limit: 60 }).then((answer) => answer.ok && renderAliveDecisions(answer.events)),
    bridge.aliveNote!().then((answer) => answer.ok && renderAliveNote(answer.text)),
    bridge.aliveHistory!({ points: 240 }).then((answer) => answer.ok && renderAliveTrend(answer)),
  ])

export const refreshAlive = () => Promise.all([refreshAliveStatus(), refreshAliveRecords()])

export const alivePageVisible = () =>
  isPaneVisible('alive') || isSettingsPageOpen('alive') || isSettingsPageOpen('alive-log')

export const stopAlivePoll = () => clearInterval(pollTimer)

/** It ends by itself once nothing of the heartbeat is in view. */
export function startAlivePoll() {
  // Drops a timer that is still running, so a second start does not double the reads. With no
  // timer yet, clearInterval(undefined) does nothing.
  stopAlivePoll()
  let pollTick = 0
  pollTimer = window.setInterval(() => {
    if (!alivePageVisible()) return stopAlivePoll()
    // Ticks 1, 4, 7 and so on read everything, the others only the status. The first full read
    // therefore comes 5 seconds after the start and the next at 20 seconds; the start itself reads
    // nothing.
    void (++pollTick % ALIVE_DECISIONS_EVERY === 1 ? refreshAlive() : refreshAliveStatus())
  }, ALIVE_POLL_MS)
}
