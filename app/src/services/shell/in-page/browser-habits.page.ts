// Takes from the browser what an application's window does not do: its shortcuts, its zoom, and going to other pages.

import { askHost } from './ask-host.page.ts'
import { afterThePage } from './last-word.page.ts'

/** With Ctrl these edit text or move in it. */
const EDITING_KEY = /^(?:Arrow\w+|Home|End|Insert|Backspace|Delete|Enter| )$/
const EDITING_CODE = /^Key[ACVXYZ]$/
const SHIFTED_EDITING_CODE = /^Key[VZ]$/

function isBrowserShortcut(event: KeyboardEvent): boolean {
  const { key, code, ctrlKey, metaKey, altKey, shiftKey } = event
  if (event.isComposing || event.getModifierState('AltGraph')) return false
  if (key === 'F4' && altKey) return false // the window manager's
  if (key === 'F10' && shiftKey) return false // opens the right-click menu
  if (/^(?:F\d+|Browser\w+)$/.test(key) || altKey) return true
  if (!ctrlKey && !metaKey) return shiftKey && key === 'Escape'
  if (key.length > 1 || key === ' ') return !EDITING_KEY.test(key) || (shiftKey && key === 'Delete')
  // A keyboard without Latin letters has its shortcuts where the Latin one has them.
  const letter = /^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : code
  return !(shiftKey ? SHIFTED_EDITING_CODE : EDITING_CODE).test(letter)
}

const prevent = (event: Event) => event.preventDefault()

/** Only while Ctrl is held: a listener that may prevent it makes all scrolling wait for the page. */
function guardWheelZoom({ ctrlKey }: KeyboardEvent) {
  if (ctrlKey) addEventListener('wheel', preventZoom, { passive: false })
  else removeEventListener('wheel', preventZoom)
}

function preventZoom(event: WheelEvent) {
  if (event.ctrlKey) event.preventDefault()
}

function openLinkOutside(event: MouseEvent) {
  const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement)
  if (!link?.href || link.hasAttribute('download') || event.button > 1) return
  if (link.getAttribute('href')?.startsWith('#') && event.type === 'click' && !event.ctrlKey) return
  event.preventDefault()
  if (event.isTrusted && link.origin !== location.origin) void askHost('openLink', link.href)
}

export function breakBrowserHabits() {
  afterThePage('keydown', (event) => isBrowserShortcut(event) && prevent(event))
  addEventListener('keydown', guardWheelZoom, true)
  addEventListener('keyup', guardWheelZoom, true)
  afterThePage('click', openLinkOutside)
  afterThePage('auxclick', openLinkOutside)
  // A file or a link that is dropped where the page takes none would be opened.
  afterThePage('dragover', (event) => {
    const isText = !event.dataTransfer?.types.includes('Files')
    if (isText && event.target instanceof Element && event.target.matches(':read-write')) return
    event.preventDefault()
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
  })
}
