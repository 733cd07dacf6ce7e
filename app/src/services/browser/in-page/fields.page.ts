// Reads and writes form fields from inside the page, with the events that a user's action would send.
import { ofDocument } from './dom.page.ts'
import { optionLabelOf, propertyOf, roundBox } from './elements.page.ts'
import { hasTag } from './frames.page.ts'
import { scrollToCentre } from './pointer.page.ts'
import type { Attempt, Field } from './reports.ts'
import type { PageScripts } from './scripts.ts'
import { withTarget } from './targets.page.ts'

type TextField = HTMLInputElement | HTMLTextAreaElement
/** Text would only change what they send, and look like a success. */
const TOOLS_OF_INPUTS = new Map([
  ['checkbox', 'browser_click'],
  ['radio', 'browser_click'],
  ['file', 'browser_upload_file'],
])
const BUBBLING = { bubbles: true, composed: true }

const isTextField = (element: Element) => hasTag(element, 'input', 'textarea')
const isEditable = (element: Element) => 'isContentEditable' in element && element.isContentEditable === true

const fieldOf = (element: Element): { ok: true } & Field => ({
  ok: true,
  value: isTextField(element) ? element.value : element.textContent,
  tag: element.localName,
  type: propertyOf(element, 'type'),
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
  field._valueTracker?.setValue?.(field.value)
  const { prototype } = hasTag(field, 'textarea') ? HTMLTextAreaElement : HTMLInputElement
  Reflect.set(prototype, 'value', value, field)
}

function setFieldValue(element: Element, text: string, clear: boolean): Attempt<Field> {
  if (hasTag(element, 'select')) return { ok: false, error: '目标是 select 下拉框，请用 browser_select_option' }
  const tool = hasTag(element, 'input') && TOOLS_OF_INPUTS.get(element.type)
  if (tool) return { ok: false, error: `目标是 ${propertyOf(element, 'type')} 控件，不接受文本，请用 ${tool}` }
  takeFocus(element)
  const value = clear ? text : fieldOf(element).value + text
  const announce = (type: string) =>
    element.dispatchEvent(new InputEvent(type, { ...BUBBLING, cancelable: true, inputType: 'insertText', data: text }))
  if (isTextField(element)) {
    setNativeValue(element, value)
    announce('beforeinput')
    announce('input')
    element.dispatchEvent(new Event('change', BUBBLING))
  } else {
    element.textContent = value
    if (isEditable(element)) announce('input')
  }
  return fieldOf(element)
}

export const readField: PageScripts['readField'] = (target) => withTarget(target, fieldOf)

export const typePrepare: PageScripts['typePrepare'] = (target, text, clear) =>
  withTarget(target, (element) => setFieldValue(element, text, clear))

function focusedIn({ activeElement }: DocumentOrShadowRoot): Element | null {
  return activeElement?.shadowRoot ? (focusedIn(activeElement.shadowRoot) ?? activeElement) : activeElement
}

export const selectField: PageScripts['selectField'] = (target, clear) =>
  withTarget(target, (element) => {
    takeFocus(element)
    const focused = focusedIn(element.ownerDocument)
    if (!focused) return { ok: true, focus: 'none' }
    if (!isTextField(element) && !isEditable(element)) {
      const takesText = isTextField(focused) || isEditable(focused) || Reflect.get(focused, 'editContext')
      return { ok: true, focus: takesText ? 'editor' : 'none' }
    }
    if (clear && isTextField(element)) element.select()
    else if (clear) element.ownerDocument.getSelection()?.selectAllChildren(element)
    const hasFocus = focused === element || (isEditable(focused) && focused.contains(element))
    return { ok: true, focus: hasFocus ? 'field' : 'none' }
  })

export const focusField: PageScripts['focusField'] = () => {
  const { activeElement } = document
  const fallback = () => document.querySelector('input, textarea, [contenteditable="true"]')
  const field = activeElement && activeElement !== ofDocument(document, 'body') ? activeElement : fallback()
  window.focus()
  ;(field as HTMLElement | null)?.focus()
  return { ok: true }
}

export const selectOption: PageScripts['selectOption'] = (target, value, label) =>
  withTarget(target, (element) => {
    if (!hasTag(element, 'select')) return { ok: false, error: '目标不是 select 下拉框' }
    takeFocus(element)
    const options = [...element.options]
    const option =
      options.find((option) => value && option.value === value) ??
      options.find((option) => label && optionLabelOf(option).toLowerCase() === label.trim().toLowerCase())
    if (!option) return { ok: false, error: '未找到匹配的 option（请传 value 或 label）' }
    element.selectedIndex = option.index
    announceChange(element)
    return { ok: true, value: option.value, label: option.text.trim() }
  })

export const uploadFile: PageScripts['uploadFile'] = (target, { fileName, mime, base64 }) =>
  withTarget(target, (element) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File([Uint8Array.fromBase64(base64)], fileName, { type: mime }))
    const isInput = hasTag(element, 'input') && element.type === 'file'
    const input = isInput ? element : element.querySelector<HTMLInputElement>('input[type=file]')
    if (input) {
      input.files = dataTransfer.files
      const fileCount = input.files.length // a listener may empty the input
      announceChange(input)
      return { ok: true, mode: isInput ? 'input' : 'nested-input', fileName, fileCount }
    }
    for (const type of ['dragenter', 'dragover', 'drop'])
      element.dispatchEvent(new DragEvent(type, { ...BUBBLING, cancelable: true, dataTransfer }))
    const { width, height } = roundBox(element.getBoundingClientRect())
    return { ok: true, mode: 'dropzone', fileName, width, height }
  })
