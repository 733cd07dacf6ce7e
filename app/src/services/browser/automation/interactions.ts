// What the agent does to a page's elements, through the driver's real input; a page script where that won't do.

import { basename } from 'node:path'
import { stripVTControlCharacters } from 'node:util'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { messageOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import { folderOfConfined } from '../../shell/browser/find-browser.ts'
import { hasTarget, normalizeClickButton, normalizeClickCount, numberOr, scrollOffsetOf } from '../call-args.ts'
import {
  type ClickArgs,
  type DragArgs,
  type ElementArgs,
  FORM_PENDING,
  type KeyArgs,
  type ScrollArgs,
  type SelectArgs,
  type TypeArgs,
  type UploadArgs,
} from '../engine.ts'
import type { Modifier } from '../in-page/interactions.ts'
import {
  buildBeginClickScript,
  buildClickCoordsScript,
  buildEndClickScript,
  buildReadFieldScript,
  buildScrollPageScript,
  buildSelectFieldScript,
  buildSelectOptionScript,
  buildTypePrepareScript,
  buildUploadFileScript,
  normalizeModifiers,
  takesTypedText,
} from '../in-page/interactions.ts'
import type { Attempt, Failure, Field } from '../in-page/reports.ts'
import type { PageScript } from '../in-page/scripts.ts'
import { hasTaken, isTextField, takenAs, textToType } from '../shared/typed-text.ts'
import { readUploadFile, uploadPathOf } from '../shared/upload-file.ts'
import { FRAME_WAIT_MS, runIn, tryIn } from './frames.ts'
import { type PageCall, Refusal } from './session.ts'
import { diagnoseTarget, type Located, locateNamed, locateTarget, refuseChanged, requireTarget } from './targets.ts'

const KEY_LABELS: Record<Modifier, string> = { control: 'Control', shift: 'Shift', alt: 'Alt', meta: 'Meta' }

/** For the timeline. */
const actedOn = (args: ElementArgs, { entry }: Located, tag = '') => ({
  target: { selector: args.ref ? '' : textOf(args.selector), tag },
  frame: entry.path,
})

const limitsOf = ({ timeout, signal }: PageCall) => ({ timeout, signal })

/** Why the driver could not do it, '' when it could. After a stop nothing else is tried. */
async function failureOf({ signal }: PageCall, work: Promise<unknown>): Promise<string> {
  const failure = await work.then(() => '', messageOf)
  signal?.throwIfAborted()
  return failure
}

/** A script that throws has failed like one that says so. */
const attemptIn = <Facts>({ entry }: Located, script: PageScript<Attempt<Facts>>) =>
  runIn(entry.frame, script).catch((error): Failure => ({ ok: false, error: messageOf(error) }))

async function clickFailure(call: PageCall, args: ClickArgs, target: Located, reason: string) {
  const diagnostics = await diagnoseTarget(call, args, target, reason)
  const { occludedBy: cover } = diagnostics
  if (!cover)
    return codedError('CLICK_FAILED', reason, {
      diagnostics,
      suggestedFix: '用 browser_frames 确认 frame，或换 selector/ref',
    })
  return codedError('TARGET_OCCLUDED', `${reason}（被 ${cover.tag}${cover.id ? `#${cover.id}` : ''} 遮挡）`, {
    diagnostics,
    suggestedFix: '先关闭/收起遮挡层，或传 force=true 强行点击',
  })
}

/** The driver may wait long until it can click, and the page draw another list meanwhile. */
async function clickNamed({ entry, inFrame }: Located, press: () => Promise<void>) {
  await tryIn(entry, buildBeginClickScript(inFrame))
  try {
    await press()
  } finally {
    refuseChanged(await withTimeout(runIn(entry.frame, buildEndClickScript()), FRAME_WAIT_MS, { mode: 'null' }))
  }
}

export async function click(call: PageCall, args: ClickArgs) {
  const target = await locateTarget(call, args)
  const how = { button: normalizeClickButton(args.button), clickCount: normalizeClickCount(args.clickCount) }
  const point = await attemptIn(target, buildClickCoordsScript(target.inFrame))
  refuseChanged(point)
  const name = point.ok ? point.name : undefined
  async function press() {
    // The driver takes the control's own label for a cover, and a control that is only drawn by its label for hidden.
    const isFree = point.ok && !point.occludedBy && !point.crossOriginFrame && !point.isDisabled
    const ownLabel = point.ok && point.ownLabel && (isFree || args.force === true)
    if (ownLabel && target.entry.main) return call.page.mouse.click(point.x, point.y, how)
    return target.locator.click({ ...how, force: args.force === true || ownLabel, ...limitsOf(call) })
  }
  try {
    await (args.ref ? clickNamed(target, press) : press())
  } catch (error) {
    call.signal?.throwIfAborted()
    if (error instanceof Refusal) throw error
    const reason = stripVTControlCharacters(messageOf(error)) || '点击失败' // the driver colours its log
    // The driver waits for the page that a click leads to, and calls the click itself a failure when that takes long.
    if (reason.includes('click action done')) {
      call.record('click', actedOn(args, target))
      return { ok: true, name, ...how, clickedVia: 'locator', ...target.place, note: FORM_PENDING.error }
    }
    if (/performing click action\s*$/.test(reason)) throw codedError('PAGE_TIMEOUT', reason) // the page is busy with it
    call.record('click', { ok: false, error: reason })
    const now = await attemptIn(target, buildClickCoordsScript(target.inFrame))
    if (!now.ok && now.errorCode === 'TARGET_OUTSIDE') throw new Refusal(now)
    throw await clickFailure(call, args, target, reason)
  }
  call.record('click', actedOn(args, target))
  return { ok: true, name, ...how, clickedVia: 'locator', ...target.place }
}

/** Null for an element that has no value of a field, or is not there. */
const asField = (read: Attempt<Field>) => (read.ok && isTextField(read) ? read : null)

/**
 * The driver puts the caret at the start of a field that it has to focus. It would press Enter for a line end, and so
 * send what is still being written.
 */
async function append(call: PageCall, { locator }: Located, text: string, isEmpty: boolean) {
  const limits = limitsOf(call)
  await locator.focus(limits)
  if (!isEmpty) await locator.press(process.platform === 'darwin' ? 'Meta+ArrowDown' : 'Control+End', limits)
  for (const [index, line] of text.split('\n').entries()) {
    if (index > 0) await call.page.keyboard.insertText('\n')
    await locator.pressSequentially(line, limits)
  }
}

/** False for what can't have the focus. The driver fills no editor that draws its text itself. */
async function typeIntoEditor({ page }: PageCall, target: Located, text: string, clear: boolean): Promise<boolean> {
  const found = await attemptIn(target, buildSelectFieldScript(target.inFrame, clear))
  if (!found.ok || !['field', 'editor'].includes(found.focus)) return false
  if (clear && found.focus === 'editor') await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.insertText(text)
  return true
}

export async function typeText(call: PageCall, args: TypeArgs) {
  requireTarget(args, 'browser_type 需要 snapshot 返回的 ref 或 selector')
  const target = await locateNamed(call, args)
  const text = textToType(args)
  const readField = () => attemptIn(target, buildReadFieldScript(target.inFrame))
  const seen = await readField()
  if (seen.ok && seen.refusal) throw codedError('TYPE_FAILED', seen.refusal)
  const before = asField(seen)
  const clear = args.clear === true || (before !== null && !takesTypedText(before))
  const start = before && !clear ? before.value : ''
  const expected = start + text
  async function write() {
    if (!before && (await typeIntoEditor(call, target, text, clear))) return
    if (!clear) return append(call, target, text, before?.value === '')
    await target.locator.fill(text, limitsOf(call))
    // Many a list of suggestions waits for a key. The field has the focus, and its ref may be gone with the redrawing.
    if (before && takesTypedText(before)) await call.page.keyboard.press('Shift').catch(() => {})
  }
  const failure = await failureOf(call, write())
  const after = asField(await readField())
  const isSecret = [before, after].some((field) => field?.type === 'password')
  const action = { ...actedOn(args, target), value: isSecret ? undefined : text }

  if (!failure && (!before || !after || hasTaken(before, after, expected))) {
    call.record('type', action)
    return { ok: true, filledVia: 'locator', ...target.place, ...takenAs(after, expected, start) }
  }
  // Some of the keys may have arrived, so a field gets its whole value anew.
  const written = await attemptIn(target, buildTypePrepareScript(target.inFrame, expected, clear || after !== null))
  if (!written.ok || (before && !hasTaken(before, written, expected))) {
    const reason = written.ok ? '页面没有接受输入的内容' : written.error
    const diagnostics = await diagnoseTarget(call, args, target, reason)
    throw codedError('TYPE_FAILED', reason || failure || '输入失败', { diagnostics })
  }
  call.record('type', action)
  return { filledVia: 'js', ...written, ...(isSecret && { value: undefined }), ...takenAs(written, expected, start) }
}

export async function selectOption(call: PageCall, args: SelectArgs) {
  const [value, label] = [textOf(args.value), textOf(args.label)]
  if (!value && !label) throw codedError('TARGET_REQUIRED', 'browser_select_option 需要 value 或 label')
  const target = await locateNamed(call, args)
  const action = { ...actedOn(args, target, 'select'), value: value || label }
  let isForScript = false
  /** The driver would take the first 9:00, whatever day was meant, and of several choices leave only the last. */
  const asksForScript = (element: object, label: string) => {
    const { multiple, options = [] } = element as { multiple?: boolean; options?: ArrayLike<{ text: string }> }
    return multiple === true || Array.from(options).filter(({ text }) => label && text.trim() === label).length > 1
  }
  async function choose() {
    isForScript = await target.locator.evaluate(asksForScript, value ? '' : label.trim(), limitsOf(call))
    if (!isForScript) await target.locator.selectOption(value ? { value } : { label }, limitsOf(call))
  }
  const failure = await failureOf(call, choose())
  if (!failure && !isForScript) {
    call.record('change', action)
    return { ok: true, value: value || undefined, label: label || undefined, framePath: target.entry.path }
  }
  const chosen = await attemptIn(target, buildSelectOptionScript(target.inFrame, value, label))
  if (!chosen.ok) {
    const diagnostics = await diagnoseTarget(call, args, target, chosen.error)
    throw codedError('SELECT_FAILED', chosen.error || 'select 失败', { diagnostics })
  }
  call.record('change', action)
  return { ...chosen, filledVia: 'js' }
}

export async function scroll(call: PageCall, args: ScrollArgs) {
  const by = scrollOffsetOf(args)
  if (!hasTarget(args)) return runIn(call.page.mainFrame(), buildScrollPageScript(by))
  const { locator } = await locateTarget(call, args)
  await locator.evaluate((element, { dx, dy }) => element.scrollBy(dx, dy), by, { timeout: call.timeout })
  return { ok: true }
}

export async function pressKey({ page }: PageCall, args: KeyArgs) {
  const key = textOf(args.key) || 'Enter'
  const modifiers = normalizeModifiers(args.modifiers)
  const combo = [...modifiers.map((name) => KEY_LABELS[name]), key.length === 1 ? key.toUpperCase() : key].join('+')
  await page.keyboard.press(combo)
  // The word of what the page has sent at the key may come behind the key's own answer, but not behind one of the page.
  await page.evaluate('0').catch(() => {})
  return { ok: true, key, modifiers, combo }
}

export async function hover(call: PageCall, args: ElementArgs) {
  const target = await locateNamed(call, args)
  await target.locator.hover(limitsOf(call))
  call.record('hover', actedOn(args, target))
  return { ok: true, selector: target.selector, ...target.place }
}

export async function drag(call: PageCall, args: DragArgs) {
  const { page } = call
  const limits = limitsOf(call)
  const { locator } = await locateNamed(call, args)
  const destination = { ref: args.toRef, selector: args.toSelector, frame: args.frame }
  if (hasTarget(destination)) {
    await locator.dragTo((await locateNamed(call, destination)).locator, limits)
    return { ok: true }
  }
  await locator.evaluate((element) => element.scrollIntoViewIfNeeded(), null, limits)
  const box = await locator.boundingBox(limits)
  if (!box) throw codedError('DRAG_FAILED', '拖拽起始元素不可见')
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2]
  await page.mouse.move(x, y)
  await page.mouse.down()
  await page.mouse.move(x + numberOr(args.dx, 0), y + numberOr(args.dy, 0))
  await page.mouse.up()
  return { ok: true }
}

/** A browser that sees no hidden folder would send an empty file from there, without a word. */
async function fileFor(args: UploadArgs) {
  if (!folderOfConfined()) return uploadPathOf(args)
  const { fileName: name, mime: mimeType, base64 } = await readUploadFile(args)
  return { name, mimeType, buffer: Buffer.from(base64, 'base64') }
}

export async function uploadFile(call: PageCall, args: UploadArgs) {
  const filePath = uploadPathOf(args)
  const target = await locateNamed(call, args)
  const namesIn = (found: object[]) =>
    found.flatMap((field) => ('files' in field ? Array.from(field.files as ArrayLike<File>, ({ name }) => name) : []))
  const replaced = await target.locator.evaluateAll(namesIn).catch(() => [])
  const uploaded = { ok: true, filePath, selector: target.selector, ...target.place, replaced }
  const failure = await failureOf(call, target.locator.setInputFiles(await fileFor(args), limitsOf(call)))
  if (!failure) {
    call.record('upload', { value: basename(filePath), frame: target.entry.path })
    return { ...uploaded, via: 'input' }
  }
  const dropped = await attemptIn(target, buildUploadFileScript(target.inFrame, await readUploadFile(args)))
  if (dropped.ok)
    return { ...uploaded, via: dropped.mode === 'dropzone' ? 'drop' : 'input', fileName: dropped.fileName }
  throw codedError('UPLOAD_FAILED', `上传失败（目标非 file input，drop 兜底也失败）：${failure}；${dropped.error}`)
}
