// Reads the shown page: its snapshot, its accessibility tree, a script's value, and a condition that is waited for.

import { setTimeout as sleep } from 'node:timers/promises'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { messageOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { delayOf, joinNotes, numberWithin } from '../call-args.ts'
import type { A11yArgs, EvaluateArgs, SnapshotArgs, WaitArgs } from '../engine.ts'
import { buildEvaluateScript, buildExpressionProbeScript, normalizeEvaluateResult } from '../in-page/evaluation.ts'
import { chosenFrameOf, FRAME_FIX, MAIN_FRAME, normalizeFrameSpec } from '../in-page/frame-spec.ts'
import { buildWaitConditionScript, waitKindOf } from '../in-page/interactions.ts'
import { buildA11yDomScanScript, buildElementCountScript } from '../in-page/observation.ts'
import type { WaitReport } from '../in-page/reports.ts'
import { buildSnapshotScript, relocateFramePaths, snapshotPlanOf } from '../in-page/snapshot.ts'
import { renderHealthWarning } from '../render-health.ts'
import { A11Y_NOTE, takeA11ySnapshot } from '../shared/a11y-snapshot.ts'
import { evaluateInTarget, resolveFrameTarget } from './frames.ts'
import { diagnoseTarget } from './target-failure.ts'
import type { ViewCall } from './view-call.ts'
import { orNull } from './view-call.ts'

/**
 * Reads the page through scripts and the accessibility tree, and waits for conditions on it. The
 * readers normalize the frame argument, and most then resolve it to a target and evaluate their
 * script inside that target. `waitFor` turns its condition into one probe function, repeats it
 * until it holds, the frame can't be found or time runs out, and then collects render health and
 * diagnostics for the answer. Many failures come back as values with an `errorCode`, so callers
 * must look at the result as well as catch errors.
 */
const BLANK_VIEW = {
  errorCode: 'BROWSER_BLANK_VIEW',
  error:
    '页面全黑且无可见内容（已确认未渲染），等待条件未命中。请用 browser_status 查看渲染状态，或向用户说明页面渲染异常。',
  suggestedFix:
    '确认页面确实没渲染再考虑 browser_observe({engine:"playwright"})；深色主题页面属于正常渲染，不要切引擎。不要重复相同 wait_for。',
}
/** The protocol's words for a document that went away under a script. */
const NAVIGATED_RE = /context was destroyed|navigated or closed|Cannot find (?:default execution )?context/i

/**
 * A delay of zero ends the expression before `sleep`, so awaiting it starts no timer.
 */
const pauseBefore = (args: { delayMs?: unknown }) => delayOf(args) && sleep(delayOf(args))

export async function snapshot(call: ViewCall, args: SnapshotArgs) {
  await call.panel.ensurePaintableSurface()
  await pauseBefore(args)
  const spec = normalizeFrameSpec(args.frame)
  const frame = await resolveFrameTarget(call, spec)
  // Ends here before any script runs, and tells the caller that repeating the same frame won't
  // help.
  if (!frame.ok) return { ...frame, retryable: false }
  const [report, renderHealth] = await Promise.all([
    evaluateInTarget(call, buildSnapshotScript(snapshotPlanOf(args)), frame),
    call.probe.probeRenderHealth(call.page, 'snapshot'),
  ])
  // A good report has no `ok` field, so its mere presence marks a failure. The report is spread
  // after the default code, so a code of its own wins.
  if ('ok' in report) return { errorCode: 'FRAME_SNAPSHOT_FAILED', ...report, retryable: true }
  // Remembered on the call for `targetFailure`, which bases its cross-frame hint on this count.
  call.seen.blockedIframes = report.blockedIframes.length
  return {
    ok: true as const,
    ...relocateFramePaths(report, frame.path),
    note: joinNotes(report.note, frame.path !== 'main' && `本次仅在 frame ${frame.path} 内采集。`),
    requestedFrame: chosenFrameOf(spec),
    renderHealth,
    warning: renderHealthWarning(renderHealth) || undefined,
  }
}

/** The browser has a tree for each frame; the top's comes first. */
async function fetchA11yTree(call: ViewCall) {
  const { id, contexts } = call.page.view
  // The top frame is left out because it is asked for separately. If its tree fails, the whole
  // fetch fails, while an error from another frame goes through `orNull` and a null tree adds no
  // nodes.
  const frames = [...contexts].filter(([frameId]) => frameId !== id)
  const trees = await Promise.all([
    call.send('Accessibility.getFullAXTree', { frameId: id }),
    ...frames.map(([frameId, { session }]) =>
      call.send('Accessibility.getFullAXTree', { frameId }, session).catch(orNull),
    ),
  ])
  return { nodes: trees.flatMap((tree) => tree?.nodes ?? []) }
}

export async function a11ySnapshot(call: ViewCall, args: A11yArgs) {
  await pauseBefore(args)
  const spec = normalizeFrameSpec(args.frame)
  // The sources are passed as functions, so `takeA11ySnapshot` decides which of them run. The
  // frame argument reaches only the DOM scan; the count and the tree don't use it.
  const tree = await takeA11ySnapshot(args, {
    countElements: () => call.evaluate(buildElementCountScript()),
    fetchTree: () => fetchA11yTree(call),
    scan: async (maxNodes) =>
      evaluateInTarget(call, buildA11yDomScanScript(maxNodes), await resolveFrameTarget(call, spec)),
  })
  const reach =
    tree.source === 'dom'
      ? 'DOM 回退扫描已包含同源 iframe（节点带 framePath）；跨域 frame 需 engine=playwright'
      : 'CDP 无障碍树天然覆盖所有 frame'
  const { url, title } = call.page.state
  return { ...tree, url, title, frame: chosenFrameOf(spec), note: joinNotes(A11Y_NOTE, reach) }
}

export async function evaluateScript(call: ViewCall, args: EvaluateArgs) {
  const script = buildEvaluateScript(args)
  const spec = normalizeFrameSpec(args.frame)
  const report = await evaluateInTarget(call, script, await resolveFrameTarget(call, spec))
  // Read after the script has run, so a navigation already noted in the page's state shows in the
  // answer.
  const { url } = call.page.state
  if ('errorCode' in report) return { url, ...report, retryable: false }
  return { url, frame: chosenFrameOf(spec), ...normalizeEvaluateResult(report) }
}

/** One look at the condition; the report is `ok` when it holds. */
function probeOf(call: ViewCall, args: WaitArgs, kind: string): () => Promise<WaitReport> {
  const spec = normalizeFrameSpec(args.frame)
  // Idle here means that the page is no longer loading; requests are not counted.
  if (kind === 'networkidle') return async () => ({ ok: !call.page.state.loading, kind })
  // The script is built for the main frame because it is evaluated inside the resolved frame,
  // which is the main one from its own point of view. The kinds handled by `call.evaluate` below
  // get the frame inside the script instead.
  if (kind === 'text')
    return async () =>
      evaluateInTarget(call, buildWaitConditionScript(args, MAIN_FRAME), await resolveFrameTarget(call, spec))
  if (kind !== 'expression') return () => call.evaluate(buildWaitConditionScript(args, spec))
  const expression = trimmed(args.value || args.expression || args.script)
  // Thrown while the probe is being built, before the first look, so a wait without an expression
  // fails at once instead of running to its timeout.
  if (!expression) throw codedError('MISSING_ARG', 'browser_wait_for kind=expression 需要 value（表达式）')
  // The frame is resolved again on each look, since it may appear or be replaced during the wait.
  return async () => {
    const report = await evaluateInTarget(
      call,
      buildExpressionProbeScript(expression),
      await resolveFrameTarget(call, spec),
    )
    // Running without an error is not enough: the value must be truthy. A report that isn't `ok`
    // passes through with its own error and counts as a miss.
    return report.ok ? { ok: report.truthy, kind, value: report.value } : report
  }
}

/** A navigation is often the very thing that is waited for. */
function pendingIfNavigated(error: unknown): WaitReport {
  // Other errors end the wait; only a lost document counts as "not yet".
  if (!NAVIGATED_RE.test(messageOf(error))) throw error
  return { ok: false, error: messageOf(error) }
}

export async function waitFor(call: ViewCall, args: WaitArgs) {
  const asked = waitKindOf(args)
  const kind = asked === 'idle' ? 'networkidle' : asked === 'expr' ? 'expression' : asked
  const look = probeOf(call, args, kind)
  const startedAt = Date.now()
  const elapsed = () => Date.now() - startedAt
  const limit = numberWithin(args.timeoutMs, 500, 120_000, 30_000)
  let last: WaitReport
  // The pause sits in the loop's update step, so the first look comes at once. The limit is
  // checked only after a look: with a limit of 1000, pauses of 300 and instant looks, they fall at
  // 0, 300, 600, 900 and 1200 ms, and the last one can still succeed.
  for (; ; await sleep(numberWithin(args.intervalMs, 100, 3000, 300))) {
    last = await look().catch(pendingIfNavigated)
    if (last.ok) return { elapsedMs: elapsed(), ...last, frame: chosenFrameOf(normalizeFrameSpec(args.frame)) }
    // A frame that can't be found ends the wait early, without using up the remaining time.
    if (last.errorCode === 'FRAME_NOT_FOUND' || elapsed() >= limit) break
  }

  const selector = args.selector ?? last.selector
  const [renderHealth, diagnostics] = await Promise.all([
    call.probe.probeRenderHealth(call.page, 'wait_for_timeout'),
    diagnoseTarget(call, { selector, frame: args.frame }, last),
  ])
  // The time is taken again here, so it includes the probing and diagnosing above.
  const failure = { ok: false, elapsedMs: elapsed(), last, diagnostics, retryable: false }
  const { errorCode, error, frames } = last
  if (errorCode === 'FRAME_NOT_FOUND')
    return { ...failure, errorCode, error, frames, suggestedFix: `${FRAME_FIX} 参数` }
  const timedOut = {
    errorCode: 'WAIT_TIMEOUT',
    error: `等待条件超时（最后一次探测：${JSON.stringify(last).slice(0, 300)}）`,
    suggestedFix: '先 browser_observe 查看当前页面状态，再决定下一步。',
  }
  // A health record that failed has no `likelyBlank`, so an unknown rendering is reported as a
  // plain timeout, not as a blank page.
  return { ...failure, timeout: true, kind, renderHealth, ...(renderHealth.likelyBlank ? BLANK_VIEW : timedOut) }
}
