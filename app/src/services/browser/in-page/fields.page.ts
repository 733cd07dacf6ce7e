// Reads and writes form fields from inside the page, with the events that a user's action would send.
import { matches, ofDocument } from './dom.page.ts'
import { contains, isLaidOut, optionLabelOf, propertyOf, roundBox } from './elements.page.ts'
import { hasTag } from './frames.page.ts'
import { scrollToCentre } from './pointer.page.ts'
import type { Attempt, Field } from './reports.ts'
import type { PageScripts } from './scripts.ts'
import { withNamed, withTarget } from './targets.page.ts'

/**
 * Each operation here acts on an element that `withTarget` or `withNamed` supplies, except
 * `focusField`, which looks for one itself. Text goes through `refusalToText` first, then focus,
 * the write and its events, and the answer describes the field as it stands after the listeners
 * have run. An unfit target is answered with `ok: false` and a message for the model, which often
 * names the tool to use instead. Choosing an option and setting files share `announceChange`,
 * while text sends its own events with the inserted data.
 */
type TextField = HTMLInputElement | HTMLTextAreaElement
/** Text would only change what they send, and look like a success. */
const TOOLS_OF_INPUTS = new Map([
  ['checkbox', 'browser_click'],
  ['radio', 'browser_click'],
  ['file', 'browser_upload_file'],
  ['submit', 'browser_click'],
  ['button', 'browser_click'],
  ['reset', 'browser_click'],
  ['image', 'browser_click'],
])
const NOT_A_FIELD = '目标不可输入文本，请改用其中的 input、textarea 或可编辑区域'
/** Many a page has a second copy of its form, for phones. */
const NOT_SHOWN = '目标没有显示在页面上：用 browser_snapshot 找到显示出来的那个'
const DISABLED = '目标已禁用'
const NOT_TAKEN = '控件不接受这个值：数字不带分隔符，日期用 YYYY-MM-DD，时间用 HH:MM，颜色用 #RRGGBB'
const NO_DROP_ZONE = '目标既不是文件控件，也不是拖放区：请改用页面里的 input[type=file]（可能是隐藏的）'
const OTHERS_STAY = '先前选中的仍然保留；若只要其中一项，用 browser_click 点击那个 option（selector）'
/**
 * Bubbling reaches listeners that a page has put on an ancestor, and `composed` lets the event
 * leave a shadow root.
 */
const BUBBLING = { bubbles: true, composed: true }

const isTextField = (element: Element) => hasTag(element, 'input', 'textarea')
/**
 * The selector also holds for a field inside a disabled fieldset, whose own `disabled` property is
 * still false.
 */
const isDisabled = (element: Element) => matches(element, ':disabled')
/**
 * Also true for an element inside an editable region, not just for the region itself.
 */
const isEditable = (element: Element) => 'isContentEditable' in element && element.isContentEditable === true

const fieldOf = (element: Element): { ok: true } & Field => ({
  ok: true,
  value: isTextField(element) ? element.value : element.textContent,
  tag: element.localName,
  type: propertyOf(element, 'type'),
  hasFocus: focusedIn(element.ownerDocument) === element,
})

function takeFocus(element: Element) {
  scrollToCentre(element)
  ;(element as HTMLElement).focus()
}

function announceChange(element: Element) {
  for (const type of ['input', 'change']) element.dispatchEvent(new Event(type, BUBBLING))
}

/** Past a `value` that a framework has put on the element: its tracker must still hold the old one to see a change. */
function setNativeValue(field: TextField & { _valueTracker?: { setValue?(value: string): void } }, value: string) {
  // React keeps such a tracker and ignores an input event whose value equals the tracked one.
  // Fields without it skip this step.
  field._valueTracker?.setValue?.(field.value)
  const { prototype } = hasTag(field, 'textarea') ? HTMLTextAreaElement : HTMLInputElement
  // With `field` as the receiver, the prototype's setter runs on it even if the element has a
  // `value` property of its own.
  Reflect.set(prototype, 'value', value, field)
}

/**
 * Why it takes no text from a user. A script could write all the same, and the page would send what nobody can have
 * entered, or nothing; and to click there first might press a button.
 */
function refusalToText(element: Element): string | undefined {
  // Comes first, so that a link or button that has been made editable still takes text.
  if (isEditable(element)) return undefined
  if (hasTag(element, 'select')) return '目标是 select 下拉框，请用 browser_select_option'
  const tool = hasTag(element, 'input') && TOOLS_OF_INPUTS.get(element.type)
  if (tool) return `目标是 ${propertyOf(element, 'type')} 控件，不接受文本，请用 ${tool}`
  if (hasTag(element, 'button', 'a', 'label', 'summary')) return NOT_A_FIELD
  // No refusal is given here for other elements, such as a plain div; `setFieldValue` turns those
  // away itself.
  if (!isTextField(element)) return undefined
  if (isDisabled(element)) return DISABLED
  if (!isLaidOut(element)) return NOT_SHOWN
  return element.readOnly ? '目标是只读控件，不能直接输入；若点击它会打开选择器，请用 browser_click 选择' : undefined
}

/** Line ends become breaks, and what was there before keeps its markup. */
function writeInto(element: Element, text: string, clear: boolean) {
  const lines = text.split('\n')
  if (clear) element.replaceChildren()
  // "a\nb" becomes a text, a break and a text, with no break before the first line. Strings are
  // appended as text nodes, so markup in them is not parsed.
  element.append(...lines.flatMap((line, at) => (at ? [element.ownerDocument.createElement('br'), line] : line)))
}

/** A date, number or colour in a notation that the browser can't read gives an empty or a black one. */
const isKept = ({ type, value }: TextField, written: string) =>
  type === 'color' ? value === written.toLowerCase() : value !== '' || !written.trim()

function setFieldValue(element: Element, text: string, clear: boolean): Attempt<Field> {
  const error = refusalToText(element) ?? (isTextField(element) || isEditable(element) ? undefined : NOT_A_FIELD)
  if (error) return { ok: false, error, errorCode: 'NOT_EDITABLE' }
  takeFocus(element)
  const announce = (type: string) =>
    element.dispatchEvent(new InputEvent(type, { ...BUBBLING, cancelable: true, inputType: 'insertText', data: text }))
  if (isTextField(element)) {
    // Kept for undoing a write that the control rejects: a number field holding 5 turns empty on
    // "1,000", and gets its 5 back. That check precedes the events, so the page is not told of a
    // rejected value.
    const before = element.value
    const value = clear ? text : before + text
    // `maxLength` is -1 where none is set, and does not bind a script, so the cut is made here:
    // with a limit of 5, "ab" plus "cdef" becomes "abcde".
    setNativeValue(element, element.maxLength < 0 ? value : value.slice(0, element.maxLength))
    if (!isKept(element, value)) {
      setNativeValue(element, before)
      return { ok: false, error: NOT_TAKEN, errorCode: 'NOT_EDITABLE' }
    }
    announce('beforeinput')
    announce('input')
    // A browser sends this when a user leaves the field, which a scripted write does not bring
    // about.
    element.dispatchEvent(new Event('change', BUBBLING))
  } else {
    writeInto(element, text, clear)
    announce('input')
  }
  return fieldOf(element)
}

/**
 * A refusal does not make the reading fail: the value is returned beside it.
 */
export const readField: PageScripts['readField'] = (target) =>
  withTarget(target, (element) => ({ ...fieldOf(element), refusal: refusalToText(element) }))

export const typePrepare: PageScripts['typePrepare'] = (target, text, clear) =>
  withTarget(target, (element) => setFieldValue(element, text, clear))

/**
 * A document names only the shadow host as active, so this goes down through open roots. Where
 * nothing inside has the focus, the host itself is the answer.
 */
function focusedIn({ activeElement }: DocumentOrShadowRoot): Element | null {
  return activeElement?.shadowRoot ? (focusedIn(activeElement.shadowRoot) ?? activeElement) : activeElement
}

export const selectField: PageScripts['selectField'] = (target, clear) =>
  withTarget(target, (element) => {
    takeFocus(element)
    // Read again because a listener may have moved the focus elsewhere, and the answer depends on
    // where it ended up.
    const focused = focusedIn(element.ownerDocument)
    if (!focused) return { ok: true, focus: 'none' }
    if (!isTextField(element) && !isEditable(element)) {
      // An element with an `editContext` takes typed text without being a field or editable. What
      // has the focus may lie within the target ('editor') or outside it ('beside').
      const takesText =
        (isTextField(focused) && !refusalToText(focused)) || isEditable(focused) || Reflect.get(focused, 'editContext')
      return { ok: true, focus: !takesText ? 'none' : contains(element, focused) ? 'editor' : 'beside' }
    }
    const selection = element.ownerDocument.getSelection()
    if (isTextField(element)) element.select()
    else selection?.selectAllChildren(element)
    // In an editable region that is not to be cleared, the caret goes behind the existing content,
    // so that typing does not replace it.
    if (!isTextField(element) && !clear) selection?.collapseToEnd()
    // In an editable region the focus rests on the outer editable element, so an ancestor of the
    // target counts too.
    const hasFocus = focused === element || (isEditable(focused) && focused.contains(element))
    return { ok: true, focus: hasFocus ? 'field' : 'none' }
  })

export const focusField: PageScripts['focusField'] = () => {
  const { activeElement } = document
  const fallback = () => document.querySelector('input, textarea, [contenteditable="true"]')
  // The body is active when nothing has the focus, so it does not count as a field. If there is no
  // fallback either, only the window is focused, and the answer is still `ok`.
  const field = activeElement && activeElement !== ofDocument(document, 'body') ? activeElement : fallback()
  window.focus()
  ;(field as HTMLElement | null)?.focus()
  return { ok: true }
}

export const selectOption: PageScripts['selectOption'] = (target, value, label) =>
  withNamed(target, (element) => {
    if (!hasTag(element, 'select')) return { ok: false, error: '目标不是 select 下拉框', errorCode: 'NOT_EDITABLE' }
    if (isDisabled(element)) return { ok: false, error: DISABLED, errorCode: 'NOT_EDITABLE' }
    takeFocus(element)
    const options = [...element.options]
    // Labels are compared without regard to case or outer spaces. A missing or empty label matches
    // nothing.
    const called = options.filter(
      (option) => label && optionLabelOf(option).toLowerCase() === label.trim().toLowerCase(),
    )
    // A value wins over a label. An empty one is ignored, or it would pick a placeholder option
    // whose value is ''.
    const chosen = options.find((option) => value && option.value === value)
    // Equal labels are a problem only if their values differ: two called "Central" with values 1
    // and 2 are refused, but with 1 and 1 the first is taken.
    if (!chosen && new Set(called.map((option) => option.value)).size > 1) {
      const error = `有 ${called.length} 个选项都叫“${label}”（分组不同）：按 browser_snapshot 的 options 改传 value`
      return { ok: false, error, errorCode: 'OPTION_NOT_FOUND' }
    }
    const option = chosen ?? called[0]
    if (!option)
      return { ok: false, error: '未找到匹配的 option（请传 value 或 label）', errorCode: 'OPTION_NOT_FOUND' }
    // This also catches an option whose group is disabled.
    if (isDisabled(option))
      return { ok: false, error: `选项“${optionLabelOf(option)}”已禁用`, errorCode: 'NOT_EDITABLE' }
    option.selected = true // beside those that a list has already
    announceChange(element)
    const all = element.multiple ? [...element.selectedOptions].map(optionLabelOf) : undefined
    // A second entry in `chosen` means that earlier choices are still selected, and only then is
    // the note added.
    return { ok: true, value: option.value, label: option.text.trim(), chosen: all, note: all?.[1] && OTHERS_STAY }
  })

/** The element itself, the one that its label stands for, or the first inside it. */
function fileInputOf(element: Element): HTMLInputElement | null {
  // A label without a control gives null here, and the search then goes on inside the label.
  const named = hasTag(element, 'label') ? element.control : element
  const isInput = named && hasTag(named, 'input') && named.type === 'file'
  return isInput ? named : element.querySelector<HTMLInputElement>('input[type=file]')
}

export const uploadFile: PageScripts['uploadFile'] = (target, { fileName, mime, base64 }) =>
  withNamed(target, (element) => {
    const dataTransfer = new DataTransfer()
    // Malformed base64 throws here, before the page has been touched. A `DataTransfer` is used
    // because a script can't construct a `FileList`, which `input.files` requires.
    dataTransfer.items.add(new File([Uint8Array.fromBase64(base64)], fileName, { type: mime }))
    const input = fileInputOf(element)
    if (input && isDisabled(input)) return { ok: false, error: DISABLED, errorCode: 'NOT_EDITABLE' }
    if (input) {
      // The names must be read before the assignment, which replaces the earlier files even in an
      // input that takes several.
      const replaced = Array.from(input.files ?? [], ({ name }) => name)
      input.files = dataTransfer.files
      const fileCount = input.files.length // a listener may empty the input
      announceChange(input)
      return { ok: true, mode: input === element ? 'input' : 'nested-input', fileName, fileCount, replaced }
    }
    // A page takes what is dropped only by keeping the browser from opening it.
    const isTaken = ['dragenter', 'dragover', 'drop'].map(
      (type) => !element.dispatchEvent(new DragEvent(type, { ...BUBBLING, cancelable: true, dataTransfer })),
    )
    // `dispatchEvent` gives false once a listener has prevented the default, hence the negation
    // above. One of the three events is enough: false, true, false counts as taken.
    if (!isTaken.includes(true)) return { ok: false, error: NO_DROP_ZONE, errorCode: 'NOT_EDITABLE' }
    const { width, height } = roundBox(element.getBoundingClientRect())
    return { ok: true, mode: 'dropzone', fileName, width, height }
  })
