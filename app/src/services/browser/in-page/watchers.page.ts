// What stays in a window to tell the host what happens there. Each is installed once, and never disturbs the page.
import { oneLine, textOf } from '../../../foundation/base/unknown-value.ts'
import { PAGE_ERROR_MARKER, TIMELINE_BINDING, TIMELINE_CHANNEL, UNHANDLED_REJECTION_MARKER } from '../journals/marks.ts'
import { ofElement } from './dom.page.ts'
import { attributeOf, isPassword, propertyOf, textIn } from './elements.page.ts'
import type { PageScripts } from './scripts.ts'

const HOOK_FLAG = '__zolvarConsoleHookInstalled'
const RECORDER_FLAG = '__zolvarTimelineInstalled'
const PAGE_EVENT_TYPES = ['click', 'dblclick', 'contextmenu', 'input', 'change', 'keydown', 'submit', 'focus']
const RECORDED_KEYS = ['Enter', 'Escape', 'Tab']
const TEXT_LENGTH = 120

function installOnce(flag: string, install: () => void) {
  if (Reflect.get(window, flag)) return 'already'
  Reflect.set(window, flag, true)
  install()
  return 'installed'
}

/** In the capture phase, before the page can stop the event. */
function listen<Kind extends Event>(target: EventTarget, type: string, listener: (event: Kind) => void) {
  const quietly = (event: Event) => {
    try {
      listener(event as Kind)
    } catch {
      // It would show as an error of the page.
    }
  }
  target.addEventListener(type, quietly, true)
}

export const consoleErrorHook: PageScripts['consoleErrorHook'] = () =>
  installOnce(HOOK_FLAG, () => {
    listen(window, 'error', ({ error, message, target, filename, lineno }: ErrorEvent) => {
      const text = error?.message || message
      if (!text && target !== window) return // a picture or script that did not load
      console.error(`${PAGE_ERROR_MARKER} ${text || 'unknown error'}${filename ? ` @ ${filename}:${lineno}` : ''}`)
    })
    listen(window, 'unhandledrejection', ({ reason }: PromiseRejectionEvent) => {
      console.error(`${UNHANDLED_REJECTION_MARKER} ${textOf(reason?.message || reason) || 'unhandled rejection'}`)
    })
  })

function describe(target: EventTarget | null) {
  if (!(target instanceof Element)) return { tag: '', selector: '' }
  const [tag, id] = [target.localName, attributeOf(target, 'id')]
  return {
    tag,
    id,
    class: attributeOf(target, 'class').slice(0, TEXT_LENGTH),
    text: oneLine(textIn(target)).slice(0, TEXT_LENGTH),
    selector: id ? `#${id}` : [tag, ...[...ofElement(target, 'classList')].slice(0, 2)].join('.'),
  }
}

function send(type: string, fields: object) {
  const frame = window === window.top ? 'main' : 'iframe'
  const row = { channel: TIMELINE_CHANNEL, type, ts: Date.now(), frame, ...fields }
  Reflect.get(window, TIMELINE_BINDING)?.(JSON.stringify(row))?.catch?.(() => {})
}

function recordElementEvent({ type, target, key }: Event & { key?: string }) {
  if (type === 'keydown' && !RECORDED_KEYS.includes(key ?? '')) return
  const isEdit = type === 'input' || type === 'change'
  const hasValue = isEdit && target instanceof Element && 'value' in target && !isPassword(target)
  const value = hasValue ? propertyOf(target, 'value').slice(0, TEXT_LENGTH) : undefined
  send(type, { target: describe(target), value, key })
}

const nameOf = (field: Element) =>
  ['aria-label', 'placeholder', 'name', 'id'].map((key) => attributeOf(field, key)).find(Boolean) ?? ''

/** What the browser itself says of a field when it sends no form. It is drawn on no picture, and stands in no document. */
function recordRefusedFields() {
  let isSending = false
  function begin({ type, key }: Event & { key?: string }) {
    if (type !== 'click' && key !== 'Enter') return
    isSending = true
    setTimeout(() => (isSending = false)) // a page that checks a field by itself, as at each letter, refuses nothing
  }
  for (const type of ['click', 'keydown', 'keypress']) listen(document, type, begin)
  listen(document, 'invalid', ({ type, target }) => {
    if (!isSending || !(target instanceof Element)) return
    send(type, {
      target: describe(target),
      value: `${nameOf(target)}: ${textOf(Reflect.get(target, 'validationMessage'))}`,
    })
  })
}

const ALTERING_MS = 200

/** Such as a search field that takes the first suggestion, or a date that is read in another order. */
function recordAlteredFields() {
  const watched = new Set<EventTarget>()
  function begin({ target }: Event) {
    const isField = target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement
    if (!isField || isPassword(target) || target.type === 'file' || !target.value || watched.has(target)) return
    const before = target.value
    watched.add(target)
    setTimeout(() => {
      watched.delete(target)
      if (target.value === before) return
      const value = `${nameOf(target)}: ${before.slice(0, TEXT_LENGTH)}`
      const now = target.value.slice(0, TEXT_LENGTH)
      if (now) send('altered', { target: describe(target), value: `${value} → ${now}` })
      else send('emptied', { target: describe(target), value }) // as a chat does with what it has sent
    }, ALTERING_MS)
  }
  for (const type of ['change', 'blur']) listen(document, type, begin)
}

export const timelineRecorder: PageScripts['timelineRecorder'] = () =>
  installOnce(RECORDER_FLAG, () => {
    recordRefusedFields()
    recordAlteredFields()
    for (const type of PAGE_EVENT_TYPES) listen(document, type, recordElementEvent)
    for (const reason of ['popstate', 'hashchange'])
      listen(window, reason, () => send('navigate', { reason, url: location.href }))
  })
