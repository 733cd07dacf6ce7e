// What stays in a window to tell the host what happens there. Each is installed once, and never disturbs the page.
import { oneLine, textOf } from '../../../foundation/base/unknown-value.ts'
import { PAGE_ERROR_MARKER, TIMELINE_BINDING, TIMELINE_CHANNEL, UNHANDLED_REJECTION_MARKER } from '../journals/marks.ts'
import { ofElement } from './dom.page.ts'
import { attributeOf, isPassword, propertyOf, textIn, textNodesIn } from './elements.page.ts'
import type { PageScripts } from './scripts.ts'
import { followWriting } from './surroundings.page.ts'

declare global {
  interface Window {
    /** Called when the agent gets the page's text. */
    __zolvarSeen?(): void
  }
}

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
      if (!target.value || target.value === before) return // a chat empties what it has sent
      const [old, now] = [before, target.value].map((text) => text.slice(0, TEXT_LENGTH))
      send('altered', { target: describe(target), value: `${nameOf(target)}: ${old} → ${now}` })
    }, ALTERING_MS)
  }
  for (const type of ['change', 'blur']) listen(document, type, begin)
}

/** Many a page, and some of the most used libraries, do not say what they are: they are known by their names. */
const MESSAGE_NAMES = ['toast', 'snackbar', 'message-notice', 'layer-msg']
const NAMED_MESSAGE_SEL = MESSAGE_NAMES.map((name) => `[class*=${name} i], [id*=${name} i]`).join()
const MESSAGE_SEL = `[role=alert], [role=status], [aria-live]:not([aria-live=off]), ${NAMED_MESSAGE_SEL}`
/** A list of results may be announced too. */
const MESSAGE_LENGTH = 400
const LOOK_EVERY_MS = 250
const LONGEST_LOOK_MS = 30_000

/** What is written there for screen readers alone has a box of one pixel. */
function isReadable(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect()
  return width > 1 && height > 1 && element.checkVisibility({ opacityProperty: true, visibilityProperty: true })
}

function messageIn(region: Element): string {
  const nodes = textNodesIn(region).filter(({ data, parentElement }) => data.trim() && isReadable(parentElement!))
  const text = oneLine([...nodes.map(({ data }) => data)].join(' '))
  return /(…|\.\.\.)$/.test(text) ? '' : text // "Saving…" tells no outcome
}

/** By what they stand in: of those in each other the outermost, which has all parts of the message. */
function messagesShown(): Map<Element, string> {
  const messages = new Map<Element, string>()
  for (const region of document.querySelectorAll(MESSAGE_SEL)) {
    let around = region.parentElement?.closest(MESSAGE_SEL)
    while (around && !messages.has(around)) around = around.parentElement?.closest(MESSAGE_SEL)
    if (!around && region.textContent.length <= MESSAGE_LENGTH) messages.set(region, messageIn(region))
  }
  return messages
}

/** "Not saved" stands there for a few seconds, and the form as if it had been: by the agent's next look nothing tells. */
function recordPassingMessages() {
  const shown = new Map<Element, { text: string; isSeen: boolean }>()
  let watchedUntil = 0
  let timer: ReturnType<typeof setInterval> | undefined

  function look() {
    const texts = messagesShown()
    for (const [region, { text, isSeen }] of shown) {
      if (texts.get(region)) continue
      shown.delete(region)
      if (!isSeen) send('passed', { target: describe(region), value: text })
    }
    for (const [region, text] of texts)
      if (text && !shown.get(region)?.text.includes(text)) shown.set(region, { text, isSeen: false })
  }
  function watch() {
    look()
    if (performance.now() < watchedUntil) return
    clearInterval(timer)
    timer = undefined
    shown.clear()
  }
  function begin() {
    watchedUntil = performance.now() + LONGEST_LOOK_MS
    timer ??= setInterval(watch, LOOK_EVERY_MS)
  }
  begin()
  for (const type of ['click', 'keydown', 'change']) listen(document, type, begin)
  window.__zolvarSeen = () => {
    look()
    for (const message of shown.values()) message.isSeen = true
  }
}

export const timelineRecorder: PageScripts['timelineRecorder'] = () =>
  installOnce(RECORDER_FLAG, () => {
    recordRefusedFields()
    recordAlteredFields()
    recordPassingMessages()
    for (const type of PAGE_EVENT_TYPES) listen(document, type, recordElementEvent)
    for (const type of ['input', 'change', 'keyup']) listen(document, type, followWriting)
    for (const reason of ['popstate', 'hashchange'])
      listen(window, reason, () => send('navigate', { reason, url: location.href }))
  })
