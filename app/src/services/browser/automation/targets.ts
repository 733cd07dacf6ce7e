// Finds the element that a call names, in whichever frame it lies, and explains why it could not be used.

import type { Locator } from 'playwright-core'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { messageOf, textOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import { hasTarget } from '../call-args.ts'
import { checkRefOrigin, isRefFailureError, refSelector } from '../element-refs.ts'
import type { ElementArgs } from '../engine.ts'
import {
  describeFrameSpec,
  isMainFrameSpec,
  normalizeFrameSpec,
  summarizeFramesForHint,
} from '../in-page/frame-spec.ts'
import { buildCheckNamedScript, buildTargetDiagnosticsScript, targetOf } from '../in-page/interactions.ts'
import type { Attempt, ElementDescription, Target } from '../in-page/reports.ts'
import { FRAME_WAIT_MS, type FrameEntry, frameListOf, resolveFrameTarget, runIn, topEntryOf, tryIn } from './frames.ts'
import { type PageCall, Refusal } from './session.ts'

/** A page with dozens of advertising frames must not be searched in all of them at each miss. */
const SCANNED_FRAMES = 12

export interface Located {
  locator: Locator
  selector: string
  entry: FrameEntry
  /** For a page script that runs in the element's own frame. */
  inFrame: Target
  /** For the answer. */
  place: { framePath: string; crossFrame: boolean }
}

export function requireTarget(args: ElementArgs, message = '需要提供 ref 或 selector') {
  if (!hasTarget(args)) throw codedError('TARGET_REQUIRED', message)
}

async function hasMatch({ frame, main, url }: FrameEntry, selector: string): Promise<boolean> {
  if (!url) return false // it has not begun to load
  return Boolean(await withTimeout(frame.locator(selector).count(), main ? 0 : FRAME_WAIT_MS, { mode: 'null' }))
}

/** Without a match the top document, where the action then waits for one. */
async function locateAcrossFrames({ page }: PageCall, selector: string): Promise<FrameEntry> {
  const top = topEntryOf(page)
  if (page.frames().length === 1 || (await hasMatch(top, selector))) return top
  const others = (await frameListOf(page)).slice(1, 1 + SCANNED_FRAMES)
  const matches = await Promise.all(others.map((entry) => hasMatch(entry, selector)))
  return others[matches.indexOf(true)] ?? top
}

function assertRefCounts({ page }: PageCall, ref: unknown, currentSnapshotId: unknown) {
  const origin = checkRefOrigin(ref, currentSnapshotId)
  if (!origin.ok) throw new Refusal({ ...origin, url: page.url() })
}

/** A new document has no stamp, so a ref of the last one fails at once and not after the time-out. */
async function frameOfRef(call: PageCall, ref: unknown, selector: string): Promise<FrameEntry> {
  const recorded = call.session.snapshot?.refFrames.get(trimmed(ref))
  const isThere = recorded && recorded.frame.page() === call.page && !recorded.frame.isDetached()
  const entry = isThere ? recorded : await locateAcrossFrames(call, selector)
  assertRefCounts(call, ref, await tryIn(entry, 'window.__zolvarRefSnapshotId'))
  return entry
}

async function frameOfTarget(call: PageCall, { ref, frame }: ElementArgs, selector: string): Promise<FrameEntry> {
  if (!isMainFrameSpec(normalizeFrameSpec(frame))) return resolveFrameTarget(call.page, frame)
  return ref ? frameOfRef(call, ref, selector) : locateAcrossFrames(call, selector)
}

/** Refuses a ref that does not count and a frame that is not there. The element itself may still be missing. */
export async function locateTarget(call: PageCall, args: ElementArgs): Promise<Located> {
  requireTarget(args)
  if (args.ref) assertRefCounts(call, args.ref, call.session.snapshot?.id)
  const selector = refSelector(args.ref) ?? textOf(args.selector)
  const entry = await frameOfTarget(call, args, selector)
  const inFrame = targetOf({ ref: args.ref, selector: args.selector })
  return {
    locator: entry.frame.locator(selector).first(),
    selector,
    entry,
    inFrame,
    place: { framePath: entry.path, crossFrame: !entry.main },
  }
}

export function refuseChanged(found: Attempt | null) {
  if (found && !found.ok && isRefFailureError(found)) throw new Refusal(found)
}

/** For what acts on the element: it must still be known by what the agent has read. */
export async function locateNamed(call: PageCall, args: ElementArgs): Promise<Located> {
  const target = await locateTarget(call, args)
  if (args.ref) refuseChanged(await tryIn(target.entry, buildCheckNamedScript(target.inFrame)))
  return target
}

export interface Diagnosis {
  ok: boolean
  occludedBy?: ElementDescription
  [fact: string]: unknown
}

export async function diagnoseTarget(
  { page }: PageCall,
  args: ElementArgs,
  { locator, entry, inFrame }: Located,
  reason: string,
): Promise<Diagnosis> {
  const requestedFrame = describeFrameSpec(normalizeFrameSpec(args.frame))
  const facts = { url: page.url(), requestedFrame, frames: summarizeFramesForHint(await frameListOf(page)), reason }
  try {
    if (!(await locator.count())) return { ok: false, ...facts, errorCode: 'TARGET_NOT_FOUND' }
    const [visible, seen] = await Promise.all([
      locator.isVisible(),
      runIn(entry.frame, buildTargetDiagnosticsScript(inFrame)),
    ])
    const { target, rect, occluded = false, occludedBy } = seen.ok ? seen : {}
    return { ok: true, ...facts, framePath: entry.path, target, visible, rect, occluded, occludedBy }
  } catch (error) {
    return { ok: false, ...facts, reason: messageOf(error) }
  }
}
