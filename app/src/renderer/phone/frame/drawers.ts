// The two drawers, of which one is open at a time, and the swipes that open and close them.
import { $ } from '../../ui/dom.ts'

const EDGE_PX = 60
const SWIPE_MIN_PX = 36
const SWIPE_MAX_DRIFT_PX = 100
const SCROLL_MIN_PX = 16
const SCROLL_LEAD_PX = 8
const SCROLLING_AREAS = '#messages, .msg-thinking-body, .session-list'

export type Drawer = 'sessions' | 'settings'

const PARTS = {
  sessions: { panel: 'session-drawer', backdrop: 'drawer-backdrop' },
  settings: { panel: 'settings-drawer', backdrop: 'settings-backdrop' },
}

let open: Drawer | null = null
/** Where the touch began that may still become a swipe. */
let start: { x: number; y: number } | null = null

/** Null closes both. */
export function showDrawer(drawer: Drawer | null) {
  // Kept for the focus below, which on closing goes back to the button of the drawer that was
  // open.
  const before = open
  open = drawer
  for (const [name, { panel, backdrop }] of Object.entries(PARTS)) {
    const isOpen = $(panel).classList.toggle('open', name === drawer)
    $(panel).ariaHidden = String(!isOpen)
    $(backdrop).hidden = !isOpen
  }
  $('screen').inert = drawer !== null
  // Opening the sessions focuses "sessions-close", closing them "sessions-open". With nothing open
  // before or after, the focus stays where it is.
  if (drawer || before) $(drawer ? `${drawer}-close` : `${before}-open`).focus({ preventScroll: true })
}

/**
 * On a page 400 px wide, 59 is the left edge, 341 the right one, and 60 to 340 is neither.
 */
function drawerAtEdge(x: number): Drawer | null {
  if (x < EDGE_PX) return 'sessions'
  return x > innerWidth - EDGE_PX ? 'settings' : null
}

function beginTouch({ target, touches }: TouchEvent) {
  const { clientX: x, clientY: y } = touches[0]!
  const scrolls = target instanceof Element && target.closest(SCROLLING_AREAS)
  // Inside a scrolling area a touch counts only if it begins at an edge.
  start = scrolls && !drawerAtEdge(x) ? null : { x, y }
}

function moveTouch({ touches }: TouchEvent) {
  if (!start) return
  const { clientX, clientY } = touches[0]!
  const down = Math.abs(clientY - start.y)
  // With 25 px across, 30 px down may still become a swipe, but 40 px down exceeds 25 + 8 and
  // drops the touch until the next one begins.
  if (down > SCROLL_MIN_PX && down > Math.abs(clientX - start.x) + SCROLL_LEAD_PX) start = null
}

function endTouch({ changedTouches }: TouchEvent) {
  if (!start) return
  const { clientX, clientY } = changedTouches[0]!
  const across = clientX - start.x
  if (Math.abs(across) < SWIPE_MIN_PX || Math.abs(clientY - start.y) > SWIPE_MAX_DRIFT_PX) return
  // Named after the drawer that a pull in this direction brings in. With the sessions open, a pull
  // to the left gives "settings", which differs and so closes them; a pull to the right does
  // nothing.
  const pulled = across > 0 ? 'sessions' : 'settings'
  if (open && open !== pulled) showDrawer(null)
  else if (!open && drawerAtEdge(start.x) === pulled) showDrawer(pulled)
}

export function initDrawers() {
  for (const drawer of ['sessions', 'settings'] as const) {
    $(`${drawer}-open`).addEventListener('click', () => showDrawer(drawer))
    $(`${drawer}-close`).addEventListener('click', () => showDrawer(null))
  }
  // None of the handlers prevents the default, so the browser can scroll without waiting for them.
  addEventListener('touchstart', beginTouch, { passive: true })
  addEventListener('touchmove', moveTouch, { passive: true })
  addEventListener('touchend', endTouch, { passive: true })
}
