// Records why and when the main window's page froze or died: one line in the main log for each time.
import type { Handlers } from '../../bridge/channel.ts'
import type { FREEZE_CHANNELS } from '../../bridge/channels/freeze.ts'
import { fieldsOf, isRecord } from '../../foundation/base/unknown-value.ts'
import type { Log } from '../../foundation/logs/log.ts'
import type { AppWindow } from '../../services/shell/shell.ts'

/**
 * Heartbeats from the page set `lastBeatAt`, and each report measures the silence since then, adds
 * the figures of the page's process and writes the line as an error. Snapshots come from the page
 * through a channel; the other two tags are for callers in the main process, which use
 * `reportRendererFreeze` directly. Repeated snapshots are dropped before anything is measured.
 * Callers should reset the beat when a new page is loaded.
 */
const RENDERER_FREEZE_PREFIX = '[zolvar:renderer] freeze'
const RENDERER_FREEZE_PAYLOAD_LIMIT = 4000
const REPEAT_WINDOW_MS = 1000

type FreezeTag = 'snapshot' | 'unresponsive' | 'render-process-gone'
export type ObservedWindow = Pick<AppWindow, 'page' | 'processFigures'>

export interface RendererFreezeDeps {
  log: Pick<Log, 'error'>
  getMainWindow(): ObservedWindow | null
}

export type RendererFreezeReporter = ReturnType<typeof createRendererFreezeReporter>

export function createRendererFreezeReporter({ log, getMainWindow }: RendererFreezeDeps) {
  // Zero means that no heartbeat has come since the start or the last reset; the log then shows
  // `n/a` instead of a huge span.
  let lastBeatAt = 0
  let lastSnapshot = { key: '', at: 0 }

  /** One batch of long tasks sends several snapshots that differ only by one more task. */
  function isRepetition(snapshot: unknown): boolean {
    const { kind, sessionId, at } = fieldsOf(snapshot)
    // Two snapshots can match only within the same whole second of their own time: `at` 12000 and
    // 12999 both give 12, but 13000 gives 13 and is logged. A missing or unreadable `at` counts as
    // 0.
    const key = `${kind}|${sessionId}|${Math.floor((Number(at) || 0) / 1000)}`
    // A repeat returns before `lastSnapshot` is renewed, so the window runs from the last logged
    // snapshot. With the same key at 0, 600 and 1100 ms, the second is dropped and the third is
    // logged.
    if (key === lastSnapshot.key && Date.now() - lastSnapshot.at < REPEAT_WINDOW_MS) return true
    lastSnapshot = { key, at: Date.now() }
    return false
  }

  function reportRendererFreeze(tag: FreezeTag, payload?: unknown): void {
    // The other tags are never dropped as repeats, and neither is a snapshot whose payload is not
    // a record.
    if (tag === 'snapshot' && isRecord(payload) && isRepetition(payload)) return
    const silentMs = lastBeatAt ? Date.now() - lastBeatAt : 'n/a'
    const metrics = JSON.stringify(collectRendererProcessMetrics(getMainWindow()))
    log.error(
      `${RENDERER_FREEZE_PREFIX} ${tag} silentMs=${silentMs} metrics=${metrics} payload=${payloadText(payload)}`,
    )
  }

  // The window is asked for at each call, because it may have been replaced or closed since.
  // Messages from other pages must not renew the beat, or they would hide a frozen main page.
  const isMainPage = (page: unknown) => page === getMainWindow()?.page

  return {
    reportRendererFreeze,
    /** A fresh page is not measured against the last heartbeat of the one before. */
    resetRendererBeat() {
      lastBeatAt = 0
    },
    handlers: {
      'renderer:freeze-beat'(page) {
        if (isMainPage(page)) lastBeatAt = Date.now()
      },
      'renderer:freeze-report'(page, snapshot) {
        if (isMainPage(page)) reportRendererFreeze('snapshot', snapshot)
      },
    } satisfies Handlers<typeof FREEZE_CHANNELS>,
  }
}

function collectRendererProcessMetrics(window: ObservedWindow | null) {
  const figures = window?.processFigures()
  // Without a window or figures the line keeps the same fields, so a report about a dead process
  // is still written.
  if (!figures) return { pid: 0, cpuPercent: null, workingSetMB: null, privateMB: null }
  return {
    pid: figures.pid,
    cpuPercent: Math.round(figures.cpuPercent * 10) / 10,
    workingSetMB: Math.round(figures.workingSetKB / 1024),
    privateMB: Math.round(figures.privateKB / 1024),
  }
}

function payloadText(payload: unknown): string {
  // JSON.stringify gives `undefined` for an undefined value, and reading its length would throw;
  // `{}` stands in for a missing payload.
  const text = JSON.stringify(payload ?? {})
  // The cut can fall in the middle of the JSON, so a payload that ends in `…` can't be parsed
  // back. The mark comes on top of the 4000 characters.
  return text.length > RENDERER_FREEZE_PAYLOAD_LIMIT ? `${text.slice(0, RENDERER_FREEZE_PAYLOAD_LIMIT)}…` : text
}
