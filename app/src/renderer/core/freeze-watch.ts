// Evidence for the main log when the page's thread was blocked. A page that never comes free can't report itself:
// for that case the main process measures the time since the last beat.
import { chatList, currentSessionId, messages } from '../sessions/chat-state.ts'
import { bridge } from './bridge.ts'

const FREEZE_LONG_TASK_MS = 500
const FREEZE_BEAT_MS = 10_000
const FREEZE_BEAT_LAG_MS = 2000
const FREEZE_LONG_TASK_KEEP = 3

interface LongTask {
  start: number
  duration: number
  name: string
  attribution: string
}

type LongTaskEntry = PerformanceEntry & { attribution?: PerformanceEntry[] }

let longTasks: LongTask[] = []

/** On the page's clock; 0 while the page is hidden, whose throttled timers would pass for freezes. */
let lastVisibleBeat = 0

function report(finding: { kind: 'longtask' } | { kind: 'beat-lag'; lagMs: number }) {
  const snapshot = {
    ...finding,
    at: Date.now(),
    perfNow: Math.round(performance.now()),
    sessionId: currentSessionId,
    messages: messages.length,
    bubbles: chatList.childElementCount,
    domNodes: document.getElementsByTagName('*').length,
    visibility: document.visibilityState,
    bodyClass: document.body.className,
    longTasks,
  }
  bridge.reportRendererFreeze?.(snapshot)
}

function noteLongTask({ startTime, duration, name, attribution = [] }: LongTaskEntry) {
  if (duration < FREEZE_LONG_TASK_MS) return
  const sources = attribution.map((source) => source.name).filter(Boolean)
  const task = { start: Math.round(startTime), duration: Math.round(duration), name, attribution: sources.join(',') }
  longTasks = [...longTasks, task].slice(-FREEZE_LONG_TASK_KEEP)
  report({ kind: 'longtask' })
}

/** A hidden page beats too, or its time in the tray would count as part of the next freeze. */
function beat() {
  bridge.rendererFreezeBeat()
  const now = document.visibilityState === 'visible' ? performance.now() : 0
  const lagMs = now - lastVisibleBeat - FREEZE_BEAT_MS
  if (lastVisibleBeat && lagMs > FREEZE_BEAT_LAG_MS) report({ kind: 'beat-lag', lagMs: Math.round(lagMs) })
  lastVisibleBeat = now
}

export function startRendererFreezeWatch() {
  setInterval(beat, FREEZE_BEAT_MS)
  if (!PerformanceObserver.supportedEntryTypes.includes('longtask')) return
  new PerformanceObserver((batch) => batch.getEntries().forEach(noteLongTask)).observe({ type: 'longtask' })
}
