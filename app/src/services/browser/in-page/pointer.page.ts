// Brings an element into view and tells where it then lies, for the engine's own mouse.
import { oneLine } from '../../../foundation/base/unknown-value.ts'
import { isRefFailureError } from '../element-refs.ts'
import { type Aim, aimAt, centreOf, describeElement, isEmptyBox, isLaidOut, labelOf, tryAim } from './elements.page.ts'
import { absoluteRect, framePathOf, hasTag, readableFrames } from './frames.page.ts'
import type { Attempt, ClickPoint, Failure, Point, Target } from './reports.ts'
import type { PageScripts } from './scripts.ts'
import { HELD_BACK, resolveNamed, withNamed, withTarget } from './targets.page.ts'

declare global {
  interface Window {
    __zolvarEndClick?: () => Attempt
  }
}

const NAME_LENGTH = 60
const INVISIBLE: Failure = { ok: false, error: '元素不可见', errorCode: 'TARGET_INVISIBLE' }
const OUTSIDE: Failure = {
  ok: false,
  error: `元素在视口之外，滚动也到不了；${HELD_BACK}`,
  errorCode: 'TARGET_OUTSIDE',
  suggestedFix:
    '若在收起的菜单里，先点展开它的按钮（快照里没有就用 mode=all 重新 browser_snapshot）；若是链接，可用 browser_navigate 打开它的 href；若是勾选框，点它的 label',
}

/** Also for what lies inside one. A disabled group of fields may hold links, which work. */
const DISABLED_CONTROL = ['button', 'input', 'select', 'textarea', 'option'].map((tag) => `${tag}:disabled`).join()

/** At once, whatever the page's style says: it is measured next. */
export const scrollToCentre = (element: Element) =>
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })

/** Many a page parks a box beyond the window's edge, and draws it by its label. */
function aimAtLabel(element: Element): Aim | undefined {
  let aim: Aim | undefined
  for (const label of (hasTag(element, 'input') && element.labels) || []) {
    if (!isLaidOut(label) || (aim && !aim.coveredBy)) continue
    scrollToCentre(label)
    aim = aimAt(label)
  }
  return aim && { ...aim, ownLabel: true }
}

function clickPointOf(element: Element): Attempt<ClickPoint> {
  scrollToCentre(element)
  const box = absoluteRect(element)
  // An input that is not laid out at all has its box in the page's corner, where a click would hit something else.
  const isPlacedInput = hasTag(element, 'input') && isLaidOut(element)
  if (isEmptyBox(box) && !isPlacedInput) return INVISIBLE
  const aim = aimAt(element) ?? aimAtLabel(element)
  if (!aim) return OUTSIDE
  const { x, y, coveredBy, crossOriginFrame, ownLabel } = aim
  return {
    ok: true,
    ...{ x, y },
    tag: element.localName,
    name: oneLine(labelOf(element)).slice(0, NAME_LENGTH),
    framePath: framePathOf(element),
    ...(coveredBy && { occludedBy: describeElement(coveredBy), errorCode: 'TARGET_OCCLUDED' }),
    crossOriginFrame,
    ownLabel,
    ...(element.closest(DISABLED_CONTROL) && { isDisabled: true }),
  }
}

const MOVED: Failure = { ok: false, error: '元素一直在移动，没有点击', errorCode: 'TARGET_MOVED' }

/** A new row above it may have come since it was measured: the click would be its neighbour's. */
function hasMovedFrom(aim: Point, element: Element) {
  const { x, y, width, height } = absoluteRect(element)
  const isThere = aim.x >= x && aim.x <= x + width && aim.y >= y && aim.y <= y + height
  return !isThere && Boolean(tryAim(element, aim)?.coveredBy)
}

const CLICKS = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'auxclick', 'dblclick', 'contextmenu']

/** Should the control say something else when the click comes, nothing in the page hears of it, and `endClick` tells. */
export const beginClick: PageScripts['beginClick'] = (target, aim) => {
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  let found: Attempt<{ element: Element }> | undefined
  let lookedAt = 0
  let isPressed = false // what the page says from then on is its answer
  const isRefused = () => found === MOVED || (found?.ok === false && isRefFailureError(found))
  /** As the mouse comes, before a tooltip takes the name. One movement is told as several events. */
  function look({ timeStamp }: Event) {
    if (timeStamp !== lookedAt && !isPressed && !isRefused()) found = resolveNamed(target)
    lookedAt = timeStamp
  }
  function hear(event: Event) {
    if (!found) look(event)
    if (!isPressed && aim && found?.ok && hasMovedFrom(aim, found.element)) found = MOVED
    isPressed = true
    if (!isRefused()) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  // A frame's events are heard only there, and another one may have come under the mouse.
  for (const { doc } of readableFrames()) {
    for (const type of ['pointerover', 'pointermove']) doc.defaultView?.addEventListener(type, look, options)
    for (const type of CLICKS) doc.defaultView?.addEventListener(type, hear, options)
  }
  window.__zolvarEndClick = () => {
    listening.abort()
    return found?.ok === false && isRefused() ? found : { ok: true }
  }
  return { ok: true }
}

export const endClick: PageScripts['endClick'] = () => window.__zolvarEndClick?.() ?? { ok: true }

export const clickCoords = (target: Target) => withNamed(target, clickPointOf)

export const dragCoords: PageScripts['dragCoords'] = (from, to) => {
  const source = resolveNamed(from)
  if (!source.ok) return { ...source, error: `起始元素未找到：${source.error}` }
  const start = clickPointOf(source.element)
  if (!start.ok) return start
  if ('dx' in to) return { ok: true, startX: start.x, startY: start.y, endX: start.x + to.dx, endY: start.y + to.dy }
  const destination = resolveNamed(to)
  if (!destination.ok) return { ...destination, error: `目标元素未找到：${destination.error}` }
  if (isEmptyBox(absoluteRect(destination.element))) return INVISIBLE
  // Both are measured after the last scroll, which moves the page no further than it must.
  destination.element.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' })
  const { x: startX, y: startY } = centreOf(absoluteRect(source.element))
  const { x: endX, y: endY } = centreOf(absoluteRect(destination.element))
  if (document.elementFromPoint(startX, startY)) return { ok: true, startX, startY, endX, endY }
  return { ...INVISIBLE, error: '起始元素与目标元素无法同时显示在视口内' }
}

export const elementBounds: PageScripts['elementBounds'] = (target) =>
  withTarget(target, (element) => {
    scrollToCentre(element)
    const box = absoluteRect(element)
    if (isEmptyBox(box)) return INVISIBLE
    return {
      ok: true,
      x: Math.max(0, Math.floor(box.x + scrollX)),
      y: Math.max(0, Math.floor(box.y + scrollY)),
      width: Math.max(1, Math.ceil(box.width)),
      height: Math.max(1, Math.ceil(box.height)),
      framePath: framePathOf(element),
      inViewport: box.x >= 0 && box.y >= 0 && box.x + box.width <= innerWidth && box.y + box.height <= innerHeight,
    }
  })

export const scrollTarget: PageScripts['scrollTarget'] = (target, { dx, dy }) =>
  withTarget(target, (element) => {
    element.scrollBy({ left: dx, top: dy, behavior: 'instant' })
    return { ok: true, framePath: framePathOf(element), tag: element.localName }
  })

export const scrollPage: PageScripts['scrollPage'] = ({ dx, dy }) => {
  scrollBy({ left: dx, top: dy, behavior: 'instant' })
  return { ok: true }
}
