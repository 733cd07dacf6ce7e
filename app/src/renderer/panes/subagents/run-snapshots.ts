// What the trace pane shows of each session: its running turn, else its last one. Nothing is copied or read from the ledger.
import type { TraceEntry } from '../../../foundation/messages/run-events.ts'
import { currentSessionId, isSessionSending, type SessionActiveRun } from '../../sessions/chat-state.ts'

const SUBAGENT_PANEL_SNAPSHOT_LIMIT = 8

interface SessionTrace {
  runId: string
  trace: readonly TraceEntry[]
  /** Ids repeat from run to run, so it goes with its run. */
  selection?: string
  /** Of an ended turn whose card the user has asked about. */
  askedTrace?: readonly TraceEntry[] | null
}

export interface SubagentPanelSnapshot {
  /** The same for as long as the same run is shown. */
  runKey: object
  trace: readonly TraceEntry[]
  running: boolean
  selection?: string
}

const NO_RUN: SessionTrace = { runId: '', trace: [] }
const sessions = new Map<string, SessionTrace>()

function keep(sessionId: string, shown: SessionTrace) {
  sessions.set(sessionId, shown)
  const [oldest] = sessions.keys()
  if (oldest && sessions.size > SUBAGENT_PANEL_SNAPSHOT_LIMIT) sessions.delete(oldest)
  return shown
}

/** Also while the pane is hidden: the chat forgets a run when it ends, and the pane may be opened only then. */
export function noteRunTrace(sessionId: string, { runId, trace }: SessionActiveRun) {
  const known = sessions.get(sessionId)
  if (known && known.runId === runId) known.trace = trace
  else keep(sessionId, { runId: runId ?? '', trace })
}

export function selectSubagent(subagentId: string, more?: Pick<SessionTrace, 'askedTrace'>) {
  Object.assign(
    sessions.get(currentSessionId) ?? keep(currentSessionId, { ...NO_RUN }),
    { selection: subagentId },
    more,
  )
}

export function showLatestRun() {
  const shown = sessions.get(currentSessionId)
  if (shown) shown.askedTrace = null
}

export function readSubagentPanelSnapshot(): SubagentPanelSnapshot {
  const shown = sessions.get(currentSessionId) ?? NO_RUN
  const { trace, askedTrace, selection } = shown
  const running = !askedTrace && isSessionSending(currentSessionId)
  return { runKey: askedTrace ?? shown, trace: askedTrace ?? trace, running, selection }
}
