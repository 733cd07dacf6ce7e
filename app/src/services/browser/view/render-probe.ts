// Looks whether the shown page has rendered, and shows a page that is confirmed blank once more.
import { setTimeout as sleep } from 'node:timers/promises'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import { buildContentSignalsScript } from '../in-page/observation.ts'
import { decodeBitmap } from '../png.ts'
import {
  analyzeImage,
  type ContentSignals,
  classifyRenderHealth,
  type PixelStatistics,
  type RenderHealth,
} from '../render-health.ts'
import type { Panel } from './panel.ts'
import type { ViewPage } from './view-page.ts'

/**
 * Judges whether a page has rendered by combining the pixels of a picture with signals from its
 * content. `judge` does the measuring and keeps the latest record of the shown page;
 * `probeRenderHealth` finds it a picture. A scheduled probe goes further: when the page looks
 * blank, it takes the view out of place, puts it back and judges again. The timer, the last record
 * and the last recovery are shared by these steps, and keep probes from piling up and recoveries
 * from repeating.
 */
const PROBE_WAIT_MS = 5000
const RECOVERY_EVERY_MS = 10_000

/**
 * Told apart by `ok`. The failed form declares `likelyBlank` as undefined, so callers can read it
 * without a check and never take a failed probe for a blank page.
 */
export type RenderHealthRecord = { reason: string; at: number } & (
  | ({ ok: true; visual: PixelStatistics; page: ContentSignals | null } & RenderHealth)
  | { ok: false; error: string; likelyBlank?: undefined; page?: undefined }
)

export interface RenderProbeDeps {
  log(line: string): void
  panel: Panel
  shownPage(): ViewPage | undefined
  emitState(): void
}

export type RenderProbe = ReturnType<typeof createRenderProbe>

/** Null stands for unknown, never for empty. */
async function readPageContentSignals({ view }: ViewPage): Promise<ContentSignals | null> {
  const asked = view.session.send('Runtime.evaluate', { expression: buildContentSignalsScript(), returnByValue: true })
  const answer = await withTimeout(asked, PROBE_WAIT_MS, { mode: 'null' })
  return (answer?.result.value as ContentSignals | undefined) ?? null
}

export function createRenderProbe({ log, panel, shownPage, emitState }: RenderProbeDeps) {
  let lastRenderHealth: RenderHealthRecord | null = null
  let timer: NodeJS.Timeout | undefined
  // Both a brake and a lock: the address and time hold back repeats, and `isUnderWay` lets one
  // recovery run at a time.
  let lastRecovery = { url: '', at: 0, isUnderWay: false }

  /** Of a picture in Base64. One of an element is judged with the content of the whole page. */
  async function judge(
    shown: ViewPage,
    picture: Promise<string> | string,
    reason: string,
  ): Promise<RenderHealthRecord> {
    // Being async, it turns a failed picture or a decoding error into a rejection, which the
    // second handler below makes into a record.
    const measure = async () => analyzeImage(await decodeBitmap(Buffer.from(await picture, 'base64')))
    const record = await Promise.all([measure(), readPageContentSignals(shown)]).then(
      ([visual, page]) => ({
        ok: true as const,
        reason,
        at: Date.now(),
        visual,
        page,
        ...classifyRenderHealth({ visual, page }),
      }),
      (error) => ({ ok: false as const, reason, at: Date.now(), error: messageOf(error) }),
    )
    // The user may have changed tabs meanwhile; the caller still gets the record, but it isn't
    // kept as that of the shown page.
    if (shown === shownPage()) lastRenderHealth = record
    return record
  }

  /** Never throws, and never disturbs a page that is slow to answer. */
  function probeRenderHealth(page: ViewPage, reason: string) {
    const { lastPicture, capture } = page.view.display
    // An existing picture is used first. Otherwise a quick JPEG is taken under a time limit, which
    // is enough for pixel statistics.
    return judge(
      page,
      lastPicture() ?? withTimeout(capture({ format: 'jpeg', optimizeForSpeed: true }), PROBE_WAIT_MS),
      reason,
    )
  }

  async function probeAndRecoverBlankPaint(reason: string) {
    const page = shownPage()
    if (!page || !panel.hasPaintableSurface()) return
    const { likelyBlank } = await probeRenderHealth(page, reason)
    emitState()
    const { url } = page.state
    // With a recovery at 0 s, the same address is held back at 4 s and allowed again at 10 s. An
    // empty address never counts as repeated.
    const isRepeated = url !== '' && url === lastRecovery.url && Date.now() - lastRecovery.at < RECOVERY_EVERY_MS
    if (!likelyBlank || isRepeated || lastRecovery.isUnderWay) return
    // Set before the first pause below, so a probe that finishes during the recovery sees the lock
    // and stops.
    lastRecovery = { url, at: Date.now(), isUnderWay: true }
    page.view.display.place(null)
    await sleep(80)
    panel.applyBounds()
    // Gives the page time to paint before it is judged again; too short a pause would judge the
    // old blank.
    await sleep(350)
    const again = await probeRenderHealth(page, `${reason}:recovered`)
    lastRecovery.isUnderWay = false
    if (again.likelyBlank && url && !page.state.loading) log(`browser blank paint persists after reattach: ${url}`)
    emitState()
  }

  /** Only the last of a burst runs. */
  function scheduleRenderProbe(reason: string, delayMs: number) {
    clearTimeout(timer)
    // `unref` keeps a waiting probe from holding the process open.
    timer = setTimeout(probeAndRecoverBlankPaint, delayMs, reason).unref()
  }

  function forget() {
    clearTimeout(timer)
    lastRenderHealth = null
  }

  return { last: () => lastRenderHealth, judge, probeRenderHealth, scheduleRenderProbe, forget }
}
