// Acts on the shown page. A script finds the element, and the input itself is trusted; each action ends with a short
// pause, in which the page reacts.
import { setTimeout as sleep } from 'node:timers/promises'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { textOf } from '../../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import {
  hasTarget,
  normalizeClickButton,
  normalizeClickCount,
  numberOr,
  numberWithin,
  scrollOffsetOf,
} from '../call-args.ts'
import { isRefFailureError } from '../element-refs.ts'
import type {
  ClickArgs,
  DragArgs,
  ElementArgs,
  EngineResult,
  KeyArgs,
  ScrollArgs,
  SelectArgs,
  TypeArgs,
  UploadArgs,
} from '../engine.ts'
import { chosenFrameOf, describeFrameSpec, isMainFrameSpec, normalizeFrameSpec } from '../in-page/frame-spec.ts'
import {
  buildBeginClickScript,
  buildClickCoordsScript,
  buildDragCoordsScript,
  buildEndClickScript,
  buildFocusFieldScript,
  buildReadFieldScript,
  buildScrollPageScript,
  buildScrollTargetScript,
  buildSelectFieldScript,
  buildSelectOptionScript,
  buildTypePrepareScript,
  buildUploadFileScript,
  normalizeModifiers,
  takesTypedText,
  targetOf,
} from '../in-page/interactions.ts'
import type { Attempt, ClickPoint, Failure, Field, Point, Target } from '../in-page/reports.ts'
import { hasTaken, isTextField, takenAs, textToType } from '../shared/typed-text.ts'
import { readUploadFile, uploadPathOf } from '../shared/upload-file.ts'
import { evaluateInTarget, resolveFrameTarget } from './frames.ts'
import { diagnoseTarget, targetFailure } from './target-failure.ts'
import { sendKeyPress, sendMouseClickAt, sendMouseDragAt, sendMouseMove } from './trusted-input.ts'
import { orNull, type ViewCall } from './view-call.ts'

/**
 * Carries out clicks, typing, selection, scrolling, keys, hovering, dragging and uploads. The
 * typical path checks the target, lets a script in the page find or measure the element, sends
 * mouse or key input, pauses, then writes a timeline entry and answers. Selecting, scrolling and
 * uploading are left to the script alone. Missing arguments are thrown as coded errors, while an
 * element that can't be acted on comes back as a failure answer. Clicking and typing share press,
 * which puts a begin and an end script around the mouse input.
 */
const CLICK_RETRY_MS = 200
/** For a page that draws to tell whether it has held the click back. */
const ANSWER_WAIT_MS = 3000
/**
 * Milliseconds. The focus pause lies between the click and the question where the focus went; the
 * others follow the input, so that the page's handlers run before the result is read or answered.
 */
const PAUSE_MS = { click: 300, doubleClick: 350, focus: 60, insert: 50, key: 50, hover: 120, drag: 200 }

/**
 * Throws instead of answering a failure. Callers run it first, so a call without a target leaves
 * the page untouched.
 */
function requireTarget(args: ElementArgs, message: string): Target {
  const target = targetOf(args)
  if (!hasTarget(target)) throw codedError('TARGET_REQUIRED', message)
  return target
}

/**
 * Writes the failed attempt to the timeline under the action's name, then hands the failure to
 * targetFailure for the answer. It is for failures met before or during the input, where nothing
 * else has been recorded yet.
 */
function refuse(call: ViewCall, type: string, args: ElementArgs, failure: Failure) {
  call.recordTimeline(type, { ok: false, error: failure.error, target: { selector: textOf(args.selector) } })
  return targetFailure(call, args, failure)
}

/** Until the element is there, free and enabled, or the time is over. A stale ref never becomes good. */
async function awaitClickPoint(call: ViewCall, target: Target, args: ClickArgs) {
  const deadline = performance.now() + numberWithin(args.timeoutMs, 500, 30_000, 8000)
  // The sleep stands in the loop's update clause, so the first look happens at once and the pause
  // falls only between looks.
  for (; ; await sleep(CLICK_RETRY_MS)) {
    const point = await call.evaluate(buildClickCoordsScript(target))
    // With force, an element that was found is final even if covered or disabled. Without it, a
    // selector that finds nothing is tried again, while a failed ref ends the wait.
    const isFinal = point.ok
      ? (!point.occludedBy && !point.isDisabled) || args.force === true
      : isRefFailureError(point)
    // The deadline is checked after a look, so there is at least one, and the last point is
    // returned even if still covered or disabled. The caller has to check for that.
    if (isFinal || performance.now() >= deadline) return point
  }
}

/** Answers whether the page heard of it, if it is not too busy with the click to tell. */
async function press(call: ViewCall, target: Target, { x, y }: Point, how: Parameters<typeof sendMouseClickAt>[2]) {
  await call.evaluate(buildBeginClickScript(target, { x, y }))
  let ended: { result: { value?: unknown } } | null = null
  try {
    await sendMouseClickAt(call, { x, y }, how)
  } finally {
    // Also when the page hangs or the user stops the call: else no later click might reach the page.
    const end = call.send('Runtime.evaluate', { expression: buildEndClickScript(), returnByValue: true })
    // A page that stays silent for 3000 ms gives null instead of holding up the call.
    ended = await withTimeout(end, ANSWER_WAIT_MS, { mode: 'null' })
  }
  // Undefined means that the page did not tell, which callers must not take for a failure; click
  // repeats only on an explicit ok of false.
  return ended?.result.value as Attempt | undefined
}

/**
 * Calls itself when the page reports that the click did not arrive. With the default of 10 there
 * are at most 11 presses, and each round measures the element anew with a fresh deadline, so the
 * whole can outlast timeoutMs.
 */
export async function click(call: ViewCall, args: ClickArgs, tries = 10): Promise<EngineResult> {
  const target = requireTarget(args, '需要提供 ref 或 selector')
  // Has to come before the measuring: a pane that opens or changes its size moves the elements,
  // and the coordinates would be stale.
  await call.panel.ensurePaintableSurface()
  const point = await awaitClickPoint(call, target, args)
  if (!point.ok) return refuse(call, 'click', args, point)
  const { tag, name, framePath, occludedBy, isDisabled } = point
  // True or undefined, never false, so the answer shows the field only when force was used.
  const forced = args.force === true || undefined
  if (isDisabled && !forced)
    return refuse(call, 'click', args, { ok: false, error: '目标已禁用', errorCode: 'TARGET_DISABLED' })
  const acted = { selector: target.selector || `[ref=${target.ref}]`, tag }
  // Recorded here and not through refuse, because by now the element's tag is known and
  // targetFailure also gets what covers it.
  if (occludedBy && !forced) {
    call.recordTimeline('click', { ok: false, error: '目标被遮挡', target: acted })
    return targetFailure(call, args, { error: '目标被遮挡，点击不会命中它', errorCode: 'TARGET_OCCLUDED', occludedBy })
  }
  const how = { button: normalizeClickButton(args.button), clickCount: normalizeClickCount(args.clickCount) }
  const pressed = await press(call, target, point, how)
  if (pressed?.ok === false) {
    // A failed ref is not worth another round; other reports are, until the tries are used up.
    if (isRefFailureError(pressed) || !tries) return refuse(call, 'click', args, pressed)
    await sleep(CLICK_RETRY_MS)
    return click(call, args, tries - 1)
  }
  // Only a count of exactly 2 gets the longer pause.
  await sleep(how.clickCount === 2 ? PAUSE_MS.doubleClick : PAUSE_MS.click)
  call.recordTimeline('click', { target: acted, frame: framePath })
  return { ok: true, tag, name, ...how, framePath, forced }
}

/** Only where it reaches the element: else the text would land in whatever has the focus, or had it before. */
async function typeTrusted(
  call: ViewCall,
  target: Target,
  point: Attempt<ClickPoint>,
  field: Field,
  text: string,
  clear: boolean,
) {
  // A focus of 'none' tells typeText that no text was sent, and that the script has to fill the
  // field.
  if (!takesTypedText(field)) return { focus: 'none', framePath: point.ok ? point.framePath : 'main' }
  // A covered point is not clicked, since the click would hit what lies on top. The script below
  // may still give the field its focus.
  const isClicked = point.ok && !point.occludedBy
  if (isClicked) {
    await press(call, target, point, { button: 'left', clickCount: 1 })
    await sleep(PAUSE_MS.focus)
  }
  const found = await call.evaluate(buildSelectFieldScript(target, clear))
  const seen = found.ok ? found.focus : 'none'
  // 'beside' counts as an editor only after a click, which is then the reason to believe that the
  // focus belongs to the target. Without a click it becomes 'none', and nothing is typed.
  const focus = seen !== 'beside' ? seen : isClicked ? 'editor' : 'none'
  // Selects what the editor holds, so that the inserted text replaces it.
  if (focus === 'editor' && clear) await sendKeyPress(call, 'a', ['control'])
  if (focus !== 'none') {
    // A text field that keeps its content gets old and new text in one insert: 'ab' in the field
    // and 'c' to type go in as 'abc', the same value that typeText expects afterwards.
    await call.send('Input.insertText', { text: isTextField(field) && !clear ? field.value + text : text })
    if (focus === 'field') await sendKeyPress(call, 'Shift', []) // many a list of suggestions waits for a key
    await sleep(PAUSE_MS.insert)
  }
  return { focus, framePath: point.ok ? point.framePath : 'main' }
}

/**
 * Reads the field, types with trusted input, reads again, and falls back to a script if the text
 * did not arrive. Only when that fails too does it answer with a retryable error.
 */
export async function typeText(call: ViewCall, args: TypeArgs) {
  const target = requireTarget(args, 'browser_type 需要 snapshot 返回的 ref 或 selector')
  await call.panel.ensurePaintableSurface()
  const text = textToType(args)
  const before = await call.evaluate(buildReadFieldScript(target))
  if (!before.ok) return { ...(await refuse(call, 'type', args, before)), tag: '' }
  if (before.refusal) return refuse(call, 'type', args, { ok: false, error: before.refusal, errorCode: 'NOT_EDITABLE' })
  // A control that takes no typed text has its value replaced as a whole, so the old value must
  // not count towards what is expected.
  const clear = args.clear === true || !takesTypedText(before)
  // With 'ab' in the field and 'c' to type, this is 'abc', or 'c' when clearing.
  const expected = clear ? text : before.value + text
  const point = await call.evaluate(buildClickCoordsScript(target))
  // Other failures to find a point are no reason to stop: typeTrusted then skips the click, and
  // the script remains as the last way.
  if (!point.ok && isRefFailureError(point)) return { ...(await refuse(call, 'type', args, point)), tag: '' }
  const { focus, framePath } = await typeTrusted(call, target, point, before, text, clear)

  let read: Attempt<Field> | null = await call.evaluate(buildReadFieldScript(target)).catch(orNull)
  // Only a field can be told to have missed the text; one that went away on the input has taken it.
  const isTrusted = focus !== 'none' && !(read?.ok && isTextField(read) && !hasTaken(before, read, expected))
  // The script's report takes the place of the earlier reading, so the checks below judge the
  // field as the script left it.
  if (!isTrusted) read = await call.evaluate(buildTypePrepareScript(target, text, clear))
  if (!isTrusted && read && !read.ok) return { ...(await refuse(call, 'type', args, read)), tag: '' }

  const { tag, type } = before
  const after = read?.ok ? read : null
  // The text of a password field stays out of the timeline.
  const entry = { value: type === 'password' ? undefined : text, target: { selector: target.selector, tag } }
  // Trusted input was judged above already, so this concerns the script's attempt only. A field
  // that can't be read is not counted as a miss.
  if (!isTrusted && after && !hasTaken(before, after, expected)) {
    const error = `输入未写入控件（期望 ${expected.length} 字，实际 ${after.value.length} 字）`
    call.recordTimeline('type', { ...entry, ok: false, error })
    // 'trusted+js' says that real input was sent and missed before the script tried as well.
    const filledVia = focus === 'none' ? 'js' : 'trusted+js'
    const diagnostics = await diagnoseTarget(call, args, null)
    const { value } = takenAs(after, expected)
    return { ok: false, retryable: true, errorCode: 'TRANSIENT', error, tag, type, value, filledVia, diagnostics }
  }
  call.recordTimeline('type', { ...entry, frame: framePath })
  // An editor keeps its text elsewhere, where it can't be read back.
  const taken = focus === 'editor' ? {} : takenAs(after, expected, clear ? '' : before.value)
  return { ok: true, tag, type, ...taken, filledVia: isTrusted ? 'trusted' : 'js', framePath }
}

/**
 * Either value or label is enough. Success and failure share one timeline entry, where the failure
 * adds ok and error, and the value shown is the label if no value was given.
 */
export async function selectOption(call: ViewCall, args: SelectArgs) {
  const [value, label] = [textOf(args.value), textOf(args.label)]
  if (!value && !label) throw codedError('TARGET_REQUIRED', 'browser_select_option 需要 value 或 label')
  const target = targetOf(args)
  const report = await call.evaluate(buildSelectOptionScript(target, value, label))
  call.recordTimeline('change', {
    ...(!report.ok && { ok: false, error: report.error }),
    value: value || label,
    target: { selector: target.selector, tag: 'select' },
    frame: describeFrameSpec(target.frame),
  })
  return report.ok ? report : { ...(await targetFailure(call, args, report)), tag: 'select' }
}

/**
 * Without a target the page itself scrolls. Neither way writes to the timeline.
 */
export async function scroll(call: ViewCall, args: ScrollArgs) {
  const target = targetOf(args)
  if (!hasTarget(target)) return call.evaluate(buildScrollPageScript(scrollOffsetOf(args)))
  const report = await call.evaluate(buildScrollTargetScript(target, scrollOffsetOf(args)))
  return report.ok ? report : targetFailure(call, args, report)
}

export async function pressKey(call: ViewCall, args: KeyArgs) {
  await call.panel.ensurePaintableSurface()
  const key = textOf(args.key) || 'Enter'
  const modifiers = normalizeModifiers(args.modifiers)
  const frame = normalizeFrameSpec(args.frame)
  if (!isMainFrameSpec(frame)) {
    // Keys go to whatever has the focus, so the frame has to take it first. If it can't, no key is
    // sent.
    const focused = await evaluateInTarget(call, buildFocusFieldScript(), await resolveFrameTarget(call, frame))
    if (!focused.ok) return targetFailure(call, args, focused)
  }
  // A model also writes the whole combination as the key: "Control+a".
  const [, held = '', pressed = key] = /^((?:\w+\+)+)(.+)$/.exec(key) ?? []
  // 'Control+Shift+a' splits into held 'Control+Shift+' and pressed 'a'; 'Control++' presses '+'.
  // A plain 'a' or '+' does not match and is pressed as given. Held modifiers join those from the
  // arguments.
  await sendKeyPress(call, pressed, [...modifiers, ...normalizeModifiers(held)])
  await sleep(PAUSE_MS.key)
  call.recordTimeline('keydown', { key, frame: describeFrameSpec(frame) })
  // Answers the key as the caller wrote it; modifiers lists only those given separately, not the
  // ones split off the key.
  return { ok: true, key, modifiers, frame: chosenFrameOf(frame) }
}

/**
 * Measures once, without the waiting of click, and moves the mouse there even if something covers
 * the element.
 */
export async function hover(call: ViewCall, args: ElementArgs) {
  const target = requireTarget(args, 'browser_hover 需要 ref 或 selector')
  const point = await call.evaluate(buildClickCoordsScript(target))
  if (!point.ok) return refuse(call, 'hover', args, point)
  const { x, y, tag, framePath } = point
  await sendMouseMove(call, point)
  await sleep(PAUSE_MS.hover)
  call.recordTimeline('hover', { target: { selector: target.selector, tag }, frame: framePath })
  return { ok: true, x, y, framePath }
}

export async function drag(call: ViewCall, args: DragArgs) {
  const from = requireTarget(args, 'browser_drag 需要起始 ref 或 selector')
  // Both ends are looked up in the same frame.
  const to = targetOf({ ref: args.toRef, selector: args.toSelector, frame: args.frame })
  const by = { dx: numberOr(args.dx, 0), dy: numberOr(args.dy, 0) }
  // One offset is enough: dx 0 with dy 40 passes, while two zeros count as no destination. If a
  // target and offsets are both given, the target wins.
  if (!hasTarget(to) && !by.dx && !by.dy)
    throw codedError('TARGET_REQUIRED', 'browser_drag 需要 toRef/toSelector 或 dx/dy')
  const points = await call.evaluate(buildDragCoordsScript(from, hasTarget(to) ? to : by))
  if (!points.ok) return refuse(call, 'drag', args, points)
  await sendMouseDragAt(call, points)
  await sleep(PAUSE_MS.drag)
  call.recordTimeline('drag', { target: { selector: from.selector } })
  return { ...points }
}

export async function uploadFile(call: ViewCall, args: UploadArgs) {
  const path = uploadPathOf(args)
  // Read before the page is touched, so a file that can't be read ends the call with the input
  // unchanged.
  const file = await readUploadFile(args)
  const target = targetOf(args)
  const report = await call.evaluate(buildUploadFileScript(target, file))
  if (!report.ok) return { ...(await targetFailure(call, args, report)), path }
  // Only the file's name goes to the timeline; the path is part of the answer alone.
  call.recordTimeline('upload', { value: file.fileName, target: { selector: target.selector, tag: 'input' } })
  return { ...report, path }
}
