// The ruler beside the chat: one tick per turn. It knows the turns only by the elements of the chat list.

import { clamp } from '../../foundation/base/clamp.ts'
import { oneLine } from '../../foundation/base/unknown-value.ts'
import { onPageEvent } from '../core/page-events.ts'
import { CHAT_AUTO_SCROLL_THRESHOLD, chatList } from '../sessions/chat-state.ts'
import { setChatAutoFollow } from '../sessions/view-state.ts'
import { $ } from '../ui/dom.ts'
import { t } from '../ui/i18n.ts'
import { elementOf, html } from '../ui/markup.ts'
import { isChatNearBottom, maxChatScroll, topInChatList } from './scroll/position.ts'
import { markChatUserScrollIntent } from './scroll/user-scroll.ts'

/**
 * Draws a column of small buttons, one for each turn's first element, that jump the chat to that
 * turn and preview its text. A change in the list's children starts a delayed rebuild, which
 * replaces the ticks only if the anchors differ and then places them. Placing or scrolling asks
 * for one animation frame, in which the active tick is worked out. The tick array, the rail height
 * and the two pending handles are shared by all these paths, and the height must be measured
 * before the positions mean anything.
 */
const CHAT_NAV_TICK_PITCH = 10
const CHAT_NAV_TICK_HEIGHT = 2
const CHAT_NAV_MIN_COUNT = 2
const CHAT_NAV_REBUILD_MS = 160
const CHAT_NAV_JUMP_MARGIN = 12
const CHAT_NAV_ACTIVE_TOL = 1
const CHAT_NAV_EXCERPT_MAX = 96
const TIP_MARGIN = 4
/**
 * The infinite steps rely on the clamp in the key handler, which turns them into the first or last
 * index.
 */
const TICK_KEYS: Record<string, number> = { ArrowUp: -1, ArrowDown: 1, Home: -Infinity, End: Infinity }

let chatNavItems: { tick: HTMLElement; anchor: Element }[] = []
let activeTick: HTMLElement | undefined
/** Kept by an observer, so that placing the ticks reads no layout. */
let chatNavRailHeight = 0
let rebuildTimer: number | undefined
let highlightFrame = 0

function roleLabelOf(anchor: Element) {
  if (anchor.matches('.user')) return t('chat_nav_user')
  return anchor.matches('.assistant') ? 'Agent' : t('chat_nav_system')
}

/** A reply belongs to the turn above it, unless the loaded messages begin with it. */
function collectChatTurnAnchors() {
  // For children msg, msg, msg-turn, msg-turn this gives three anchors: the first loose message
  // and the first element of both turns.
  const anchors: Element[] = []
  for (const child of chatList.children) {
    if (child.classList.contains('msg-turn')) anchors.push(child.firstElementChild!)
    else if (!anchors.length && child.classList.contains('msg')) anchors.push(child)
  }
  // A single turn yields an empty list, which empties the ruler.
  return anchors.length < CHAT_NAV_MIN_COUNT ? [] : anchors
}

// ---- Where the ticks stand ---------------------------------------------------------------------------------------

const columnLength = () => (chatNavItems.length - 1) * CHAT_NAV_TICK_PITCH + CHAT_NAV_TICK_HEIGHT

/**
 * With 5 ticks the column is 42 px, so in a rail of 100 px the first stands at 29 and the last at
 * 69. With 20 ticks it is 192 px, the offset stops at 0 and the track scrolls instead.
 */
const tickTop = (index: number) =>
  Math.round(Math.max(0, (chatNavRailHeight - columnLength()) / 2) + index * CHAT_NAV_TICK_PITCH)

/** A column that fits is centred; a longer one is held at its newest end. */
export function layoutChatNav() {
  if (!chatNavItems.length) return
  $('chat-nav-track').style.height = `${Math.max(chatNavRailHeight, columnLength())}px`
  for (const [index, { tick }] of chatNavItems.entries()) tick.style.top = `${tickTop(index)}px`
  // More than the scroller can reach; the browser limits it to the end.
  $('chat-nav-scroller').scrollTop = columnLength()
  scheduleChatNavActive()
}

/** The last turn that begins above the top of the view, found with few measurements. */
function activeIndex() {
  // The search needs anchors in page order, so that their tops only increase. If none has passed
  // the top, index 0 remains.
  let [low, high] = [0, chatNavItems.length - 1]
  if (isChatNearBottom(chatList, CHAT_NAV_ACTIVE_TOL)) return high
  while (low < high) {
    // Rounded up so that `middle` is above `low`: for 0 and 1 it tries 1, while rounding down
    // would try 0 and could loop for ever.
    const middle = Math.ceil((low + high) / 2)
    const { anchor } = chatNavItems[middle]!
    // A jump leaves the anchor 12 px below the top edge, so the limit of 13 counts that turn as
    // active, with a pixel for rounding.
    if (anchor.isConnected && topInChatList(anchor) <= CHAT_NAV_JUMP_MARGIN + CHAT_NAV_ACTIVE_TOL) low = middle
    else high = middle - 1
  }
  return low
}

/** The active tick is also the ruler's one stop for the Tab key. */
function updateChatNavActive() {
  highlightFrame = 0
  const previous = activeTick
  activeTick = chatNavItems[activeIndex()]?.tick
  if (activeTick === previous) return
  for (const tick of [previous, activeTick]) {
    if (tick) tick.tabIndex = tick.classList.toggle('is-active', tick === activeTick) ? 0 : -1
  }
}

function scheduleChatNavActive() {
  // Scroll events that arrive before the frame runs share it, so positions are measured at most
  // once per frame.
  if (chatNavItems.length && !highlightFrame) highlightFrame = requestAnimationFrame(updateChatNavActive)
}

// ---- One tick ----------------------------------------------------------------------------------------------------

function hideChatNavTip() {
  $('chat-nav-tip').hidden = true
}

function showChatNavTip(anchor: Element, index: number) {
  const text = oneLine((anchor.querySelector('.msg-answer') ?? anchor).textContent)
  const excerpt = text.length > CHAT_NAV_EXCERPT_MAX ? `${text.slice(0, CHAT_NAV_EXCERPT_MAX)}…` : text
  $('chat-nav-tip-meta').textContent = t('chat_nav_turn', roleLabelOf(anchor), index + 1)
  $('chat-nav-tip-text').textContent = excerpt || t('chat_nav_empty')

  const tip = $('chat-nav-tip')
  // Must come before `offsetHeight` is read, since a hidden tip has no height.
  tip.hidden = false
  const centre = tickTop(index) - $('chat-nav-scroller').scrollTop + CHAT_NAV_TICK_HEIGHT / 2
  // Keeps the tip's middle half its height plus 4 px from both ends: in a rail of 200 px, a 60 px
  // tip stays between 34 and 166.
  const edge = Math.min(tip.offsetHeight, chatNavRailHeight) / 2 + TIP_MARGIN
  tip.style.top = `${Math.round(Math.max(edge, Math.min(centre, chatNavRailHeight - edge)))}px`
}

function jumpToChatNavTick(anchor: Element) {
  if (!anchor.isConnected) return
  const room = maxChatScroll()
  // The anchor's top is relative to the view, so the current scroll is added. At scroll 1000, an
  // anchor at 300 gives 1288, cut to 1200 if that is all the room.
  const top = clamp(topInChatList(anchor) + chatList.scrollTop - CHAT_NAV_JUMP_MARGIN, 0, room)
  markChatUserScrollIntent()
  // Following new output goes on only if the jump ends near the bottom; otherwise it would pull
  // the reader away from the chosen turn.
  setChatAutoFollow(room - top <= CHAT_AUTO_SCROLL_THRESHOLD)
  chatList.scrollTo({ top, behavior: 'smooth' })
  hideChatNavTip()
}

function buildTick(anchor: Element, index: number) {
  const tick = elementOf(html`<button type="button" class="chat-nav-tick" tabindex="-1"></button>`)
  tick.ariaLabel = t('chat_nav_jump', index + 1, roleLabelOf(anchor))
  tick.addEventListener('click', () => jumpToChatNavTick(anchor))
  for (const type of ['pointerenter', 'focus']) tick.addEventListener(type, () => showChatNavTip(anchor, index))
  for (const type of ['pointerleave', 'blur']) tick.addEventListener(type, hideChatNavTip)
  tick.addEventListener('keydown', (event) => {
    const step = TICK_KEYS[event.key]
    if (!step) return
    event.preventDefault()
    // Focusing the neighbour also shows its tip, through the focus listener.
    chatNavItems[clamp(index + step, 0, chatNavItems.length - 1)]?.tick.focus()
  })
  return tick
}

// ---- Keeping up with the list ------------------------------------------------------------------------------------

function replaceTicks(anchors: Element[]) {
  // A button taken out of the page may never report that the pointer left, so its tip would stay.
  hideChatNavTip()
  chatNavItems = anchors.map((anchor, index) => ({ anchor, tick: buildTick(anchor, index) }))
  $('chat-nav-track').replaceChildren(...chatNavItems.map(({ tick }) => tick))
  $('chat-nav').ariaHidden = String($('chat-nav').classList.toggle('is-empty', !anchors.length))
}

function buildChatNav() {
  rebuildTimer = undefined
  const anchors = collectChatTurnAnchors()
  // Compared by identity, because a redrawn list can have as many turns but new elements, and the
  // old ticks would point at detached ones.
  const same = anchors.length === chatNavItems.length && chatNavItems.every(({ anchor }, at) => anchor === anchors[at])
  // A tick under the pointer is never replaced; the pointer's leaving asks again.
  if (!same && anchors.length && $('chat-nav').matches(':hover')) return
  if (!same) replaceTicks(anchors)
  layoutChatNav()
}

function scheduleChatNavBuild() {
  // A running timer is not restarted, so steady changes can't put off the rebuild indefinitely.
  if (!rebuildTimer) rebuildTimer = setTimeout(buildChatNav, CHAT_NAV_REBUILD_MS)
}

export function initChatNav() {
  const rail = $('chat-nav')
  rail.style.setProperty('--chat-nav-hit', `${(CHAT_NAV_TICK_PITCH - CHAT_NAV_TICK_HEIGHT) / 2}px`)
  rail.addEventListener('pointerleave', scheduleChatNavBuild)
  chatList.addEventListener('scroll', scheduleChatNavActive)
  // Turns are children of the list, so what streams into a bubble wakes nobody here.
  new MutationObserver(scheduleChatNavBuild).observe(chatList, { childList: true })
  // The observer also reports once when it starts, which supplies the first height.
  new ResizeObserver(() => {
    chatNavRailHeight = rail.clientHeight
    layoutChatNav()
  }).observe(rail)
  onPageEvent('zolvar:language-change', () => {
    // Labels are written when a tick is built. Without emptying the ruler first, unchanged anchors
    // would count as the same and keep the old language.
    replaceTicks([])
    buildChatNav()
  })
}
