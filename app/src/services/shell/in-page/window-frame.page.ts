// What the window manager's decorations would do: moving, resizing, and a close button that is heard.

import type { Edges, WorldSetup } from '../wire.ts'
import { askHost } from './ask-host.page.ts'
import { addLayer, element } from './layer.page.ts'

const GRIPS: [edges: Edges, cursor: string, place: string][] = [
  [{ top: true }, 'ns', 'inset: 0 0 auto; height: 3px'],
  [{ bottom: true }, 'ns', 'inset: auto 0 0; height: 4px'],
  [{ left: true }, 'ew', 'inset: 0 auto 0 0; width: 4px'],
  [{ right: true }, 'ew', 'inset: 0 0 0 auto; width: 4px'],
  [{ top: true, left: true }, 'nwse', 'inset: 0 auto auto 0; width: 8px; height: 8px'],
  [{ top: true, right: true }, 'nesw', 'inset: 0 0 auto auto; width: 6px; height: 6px'],
  [{ bottom: true, left: true }, 'nesw', 'inset: auto auto 0 0; width: 12px; height: 12px'],
  [{ bottom: true, right: true }, 'nwse', 'inset: auto 0 0 auto; width: 12px; height: 12px'],
]

/** A caret that blinks is drawn twice a second, also where nobody sees it. */
const NO_CARET = ':focus { caret-color: transparent !important; caret-animation: manual !important }'

const caretSheet = new CSSStyleSheet()
let setup: WorldSetup | undefined
let removeGrips: (() => void) | undefined
let reloading = false

function grasp({ clientX, clientY }: MouseEvent, edges: Edges) {
  void askHost('drag', { x: Math.round(clientX * devicePixelRatio), y: Math.round(clientY * devicePixelRatio), edges })
}

function grip([edges, cursor, place]: (typeof GRIPS)[number]) {
  const made = element('div', { className: 'grip' })
  made.style.cssText = `${place}; cursor: ${cursor}-resize`
  made.onmousedown = (event) => {
    event.preventDefault()
    if (event.isTrusted && event.button === 0) grasp(event, edges)
  }
  return made
}

function apply() {
  if (!setup || document.readyState === 'loading') return
  const { style } = document.documentElement
  style.zoom = setup.zoom === 1 ? '' : String(setup.zoom)
  style.setProperty('--zoom', String(setup.zoom)) // for lengths that are shares of the window, which no zoom changes
  caretSheet.replaceSync(setup.focused ? '' : NO_CARET)
  removeGrips?.()
  if (setup.frameless && !setup.maximised) removeGrips = addLayer(GRIPS.map(grip))
}

export function setUp(next: WorldSetup) {
  setup = next
  apply()
}

function isDragRegion(target: EventTarget | null): boolean {
  for (let node = target instanceof Element ? target : null; node; node = node.parentElement) {
    const region = getComputedStyle(node).getPropertyValue('app-region')
    if (region === 'drag' || region === 'no-drag') return region === 'drag'
  }
  return false
}

function moveByTitleBar(event: MouseEvent) {
  if (!setup?.frameless || !event.isTrusted || event.button !== 0 || !isDragRegion(event.target)) return
  event.preventDefault() // the caret stays where it is
  if (event.detail === 1) grasp(event, {})
}

/** So the only reason for leaving that the host hears of is the user's wish to close the window. */
function stayOnThePage(event: NavigateEvent) {
  if (event.navigationType === 'reload') reloading = true
  else if (!event.destination.sameDocument && event.downloadRequest === null) event.preventDefault()
}

export function watchWindowFrame() {
  document.adoptedStyleSheets.push(caretSheet)
  addEventListener('DOMContentLoaded', apply)
  addEventListener('mousedown', moveByTitleBar, true)
  addEventListener('resize', () => setup?.frameless || void askHost('resized'))
  navigation.addEventListener('navigate', stayOnThePage)
  addEventListener('beforeunload', (event) => setup?.guardClose && !reloading && event.preventDefault())
}

/** Unseen, and makes the browser put every pixel on the screen again. */
export function repaint() {
  document.documentElement.animate({ opacity: [0.999, 1] }, 50)
}
