// The elements of a page, gathered frame by frame under one snapshot id, so also from frames of other origins.

import { setTimeout as sleep } from 'node:timers/promises'
import { delayOf, joinNotes } from '../call-args.ts'
import { formatRef, refLifecycleNote } from '../element-refs.ts'
import type { SnapshotArgs } from '../engine.ts'
import { sameOriginAs } from '../in-page/frame-spec.ts'
import type { BrowserSnapshot, SnapshotPlan } from '../in-page/snapshot.ts'
import { buildSnapshotScript, relocateFramePaths, snapshotPlanOf } from '../in-page/snapshot.ts'
import { previewOf } from '../in-page/text-preview.ts'
import { FRAME_WAIT_MS, type FrameEntry, framesInScope, runIn, tryIn } from './frames.ts'
import type { PageCall } from './session.ts'

/**
 * This floor wins over the plan's limit when frames are many. With maxElements 100 and 10 frames
 * the even share would be 10, so each frame gets 20, and the snapshot may hold up to 200 elements.
 */
const LEAST_PER_FRAME = 20

interface FrameReport {
  entry: FrameEntry
  /** Null when the frame did not answer. */
  report: BrowserSnapshot | null
}

/** Each frame has an equal share. The first is read last, and also gets what the others did not need. */
async function collect(entries: FrameEntry[], plan: SnapshotPlan): Promise<FrameReport[]> {
  const share = Math.max(LEAST_PER_FRAME, Math.ceil(plan.maxElements / entries.length))
  const reports: FrameReport[] = []
  let refOffset = 0
  // The frames are read one after another because each script needs the number of elements found
  // so far. Reversing the numbered pairs keeps the old index, so 0 still marks the first frame
  // when its turn comes last, and unshift restores the order of entries.
  for (const [index, entry] of [...entries.entries()].reverse()) {
    // With maxElements 100 and 4 frames the share is 25. If the other three give 5, 25 and 0, the
    // first may have 100 - 30 = 70; had they filled their shares, it would have 25. The inner
    // minimum serves small plans: one frame and maxElements 10 make a share of 20, cut back to 10.
    const rest = Math.max(plan.maxElements - refOffset, Math.min(share, plan.maxElements))
    const script = buildSnapshotScript({ ...plan, maxElements: index ? share : rest, refOffset, ownDocumentOnly: true })
    // A failure of the first frame rejects, which makes snapshot look a second time; another frame
    // that fails just leaves null.
    const report = await (index ? tryIn(entry, script) : runIn(entry.frame, script))
    reports.unshift({ entry, report: report && relocateFramePaths(report, entry.path) })
    refOffset += report?.elements.length ?? 0
  }
  return reports
}

/** The samples are those of the first frame; the counts are of all. */
function coverageOf(read: BrowserSnapshot[], blockedFrames: number) {
  const total = (count: 'included' | 'omitted' | 'filteredVisible' | 'scanned') =>
    read.reduce((sum, { coverage }) => sum + coverage[count], 0)
  return {
    ...read[0]?.coverage,
    included: total('included'),
    omitted: total('omitted'),
    filteredVisible: total('filteredVisible'),
    scanned: total('scanned'),
    frames: read.length,
    blockedFrames,
  }
}

export async function snapshot({ session, page }: PageCall, args: SnapshotArgs) {
  if (delayOf(args)) await sleep(delayOf(args))
  const plan = snapshotPlanOf(args)
  const { snapshotId, mode } = plan
  // The frames are listed anew at each look, since those of a page that has gone are of no use,
  // while the snapshot id stays the same.
  const look = async () => collect(await framesInScope(page, args.frame), plan)
  // After a login the page that arrives often only leads on to another one.
  const reports = await look().catch(async () => {
    await page.waitForLoadState('domcontentloaded', { timeout: FRAME_WAIT_MS }).catch(() => {})
    return look()
  })
  const refFrames = reports.flatMap(
    ({ entry, report }) => report?.elements.map(({ ref }) => [ref, entry] as const) ?? [],
  )
  // Set only after a look has succeeded, so a failed one leaves the previous record in place.
  // targets.ts checks a ref against this id and takes its frame from the map.
  session.snapshot = { id: snapshotId, refFrames: new Map(refFrames) }

  const read = reports.flatMap(({ report }) => report ?? [])
  const blockedIframes = reports
    .filter(({ report }) => !report)
    .map(({ entry }) => ({ framePath: entry.path, src: entry.url, crossOrigin: false, error: 'evaluate failed' }))
  const frames = reports
    .filter(({ report }) => report)
    .map(({ entry: { path, name, url, main } }) => ({
      path,
      name,
      src: url,
      sameOrigin: main || sameOriginAs(url, page.url()),
    }))
  const coverage = coverageOf(read, blockedIframes.length)
  const [first, ...others] = read
  const textPreview = previewOf(
    first?.textPreview ?? '',
    others.map((report) => ({ path: report.framePath, text: report.textPreview })),
  )
  return {
    ok: true,
    url: page.url(),
    title: first?.framePath === 'main' ? first.title : await page.title(),
    snapshotId,
    mode,
    framePath: first?.framePath,
    textPreview,
    textRest: first?.textRest,
    elements: read.flatMap(({ elements }) => elements),
    frames,
    blockedIframes,
    coverage,
    note: joinNotes(
      refLifecycleNote({ example: formatRef(0, snapshotId) }),
      coverage.omitted > 0 && `另有 ${coverage.omitted} 个元素因 maxElements 未纳入`,
      reports.length > 1 && `已跨 ${reports.length} 个 frame 采集（跨域 iframe 也能进）`,
    ),
  }
}
