// What an operation answers when its element can't be used: why not, where the page is, and what to try.
import type { ElementArgs } from '../engine.ts'
import { describeFrameSpec, FRAME_FIX, MAIN_FRAME } from '../in-page/frame-spec.ts'
import { buildTargetDiagnosticsScript, targetOf } from '../in-page/interactions.ts'
import type { ElementDescription, Failure } from '../in-page/reports.ts'
import { evaluateInTarget, resolveFrameTarget } from './frames.ts'
import { orNull, type ViewCall } from './view-call.ts'

/**
 * Explains why an operation could not use its element. `diagnoseTarget` looks at the target afresh
 * in its frame, and `targetFailure` joins that finding with the original error into an answer with
 * advice. The original error stays the main one; the fresh look only adds detail and can steer the
 * suggested fix.
 */
const OCCLUDED_FIX =
  '目标被遮挡：先关闭/收起遮挡层（常见是弹窗、下拉菜单、loading 遮罩），或对真正的可点元素操作；确实要强行点击可传 force=true'

type Primary = Pick<Failure, 'error' | 'errorCode' | 'snapshotId' | 'currentSnapshotId'> & {
  suggestedFix?: string
  occludedBy?: ElementDescription
}

export async function diagnoseTarget(call: ViewCall, args: ElementArgs, primary: Partial<Primary> | null) {
  const target = targetOf(args)
  // The script runs inside the resolved frame, so it must search from there and not look for the
  // frame again.
  const script = buildTargetDiagnosticsScript({ ...target, frame: MAIN_FRAME })
  // The catch covers resolving the frame too, so a diagnosis that ends in null falls back to the
  // primary error below.
  const report = await evaluateInTarget(call, script, await resolveFrameTarget(call, target.frame)).catch(orNull)
  if (report?.ok)
    return { ...report, frameUrl: report.framePath === 'main' ? report.url : undefined, errorCode: undefined }
  return {
    ok: false,
    url: call.page.state.url,
    requestedFrame: describeFrameSpec(target.frame),
    reason: report?.error || primary?.error || '目标不可用',
    errorCode: report?.errorCode ?? 'TARGET_NOT_FOUND',
    availableFrames: report?.frames ?? [],
    occludedBy: primary?.occludedBy,
  }
}

export async function targetFailure(call: ViewCall, args: ElementArgs, primary: Primary) {
  const { error, errorCode = 'TARGET_NOT_FOUND', snapshotId, currentSnapshotId, suggestedFix, occludedBy } = primary
  const diagnostics = await diagnoseTarget(call, args, primary)
  // The frame is there, and only this engine can't act in it.
  const isForeignFrame = errorCode === 'FRAME_NOT_FOUND' && diagnostics.errorCode !== errorCode
  // The advice is picked in order: the caller's own fix, then the one for a covered element, then
  // the one for a frame that the fresh look couldn't find.
  return {
    ok: false,
    errorCode,
    error,
    url: call.page.state.url,
    retryable: errorCode !== 'TARGET_OUTSIDE',
    diagnostics,
    snapshotId,
    currentSnapshotId,
    occludedBy,
    suggestedFix:
      suggestedFix ?? (occludedBy ? OCCLUDED_FIX : diagnostics.errorCode === 'FRAME_NOT_FOUND' ? FRAME_FIX : undefined),
    crossFrameHint: call.seen.blockedIframes > 0 || isForeignFrame || undefined,
  }
}
