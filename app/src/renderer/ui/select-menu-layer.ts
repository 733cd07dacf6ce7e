// Where an open dropdown's list lies: in one layer over the page, since a scrolling form would clip it.
import { clamp } from '../../foundation/base/clamp.ts'

const SELECT_MENU_LAYER_ID = 'select-menu-layer'
const SELECT_MENU_MAX_HEIGHT = 320
const SELECT_MENU_GAP = 4
const SELECT_MENU_VIEWPORT_EDGE = 8
const LEAST_WIDTH = 120
const LEAST_HEIGHT_CAP = 96

export interface FloatingList {
  wrap: HTMLElement
  trigger: HTMLElement
  list: HTMLElement
  /** The user has pressed elsewhere, or the trigger is no longer to be seen. */
  onDismiss: () => void
}

/** Inside a modal dialog, when the dropdown is: all else lies beneath that and takes no click. */
function layer(wrap: HTMLElement) {
  const made = () =>
    Object.assign(document.createElement('div'), { id: SELECT_MENU_LAYER_ID, className: SELECT_MENU_LAYER_ID })
  return (wrap.closest('dialog') ?? document.body).appendChild(document.getElementById(SELECT_MENU_LAYER_ID) ?? made())
}

function placeBeside(box: DOMRect, list: HTMLElement) {
  // The user's font size is a zoom of the page: boxes and the viewport are measured with it, styles without.
  const zoom = list.currentCSSZoom || 1
  const anchor = new DOMRect(box.x / zoom, box.y / zoom, box.width / zoom, box.height / zoom)
  const edge = SELECT_MENU_VIEWPORT_EDGE
  const width = Math.max(LEAST_WIDTH, Math.round(anchor.width))
  list.style.width = `${width}px`
  list.style.left = `${Math.max(edge, Math.min(Math.round(anchor.left), innerWidth / zoom - width - edge))}px`

  // The whole content's height, read without lifting the cap, which would lose the list's scroll position.
  const natural = list.scrollHeight + list.offsetHeight - list.clientHeight
  const below = innerHeight / zoom - anchor.bottom - SELECT_MENU_GAP - edge
  const above = anchor.top - SELECT_MENU_GAP - edge
  const upwards = below < Math.min(natural, SELECT_MENU_MAX_HEIGHT) && above > below
  const cap = Math.round(clamp(upwards ? above : below, LEAST_HEIGHT_CAP, SELECT_MENU_MAX_HEIGHT))
  const top = upwards ? anchor.top - SELECT_MENU_GAP - Math.min(natural, cap) : anchor.bottom + SELECT_MENU_GAP
  list.style.maxHeight = `${cap}px`
  list.style.top = `${Math.round(Math.max(edge, top))}px`
}

/** Shows the list in the layer and keeps it beside its trigger. */
export function floatList({ wrap, trigger, list, onDismiss }: FloatingList) {
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  const happenedIn = (element: Element, event: Event) => event.composedPath().includes(element)

  function place() {
    const anchor = trigger.getBoundingClientRect()
    if (anchor.width || anchor.height) placeBeside(anchor, list)
    else onDismiss()
  }

  /** Back in its container, the list leaves the page with it. */
  function putBack() {
    listening.abort()
    list.hidden = true
    list.removeAttribute('style')
    wrap.append(list)
  }

  layer(wrap).append(list)
  list.hidden = false
  window.addEventListener('resize', place, options)
  document.addEventListener('scroll', (event) => happenedIn(list, event) || place(), options)
  document.addEventListener(
    'mousedown',
    (event) => happenedIn(wrap, event) || happenedIn(list, event) || onDismiss(),
    options,
  )
  return { place, putBack }
}
