// What can be said of an element: its text and value, a short way to name it, and what covers it.
import { raisedFigures } from '../../../foundation/base/raised-figures.ts'
import { oneLine, textOf } from '../../../foundation/base/unknown-value.ts'
import { matches, ofDocument, ofElement } from './dom.page.ts'
import { absoluteRect, framePlace, hasTag, isFrameElement } from './frames.page.ts'
import type { Box, ElementDescription, Point } from './reports.ts'

const HINT_STEPS = 4
const MAX_AIMS = 5
export const HEADING_SEL = 'h1, h2, h3, h4, h5, h6, [role=heading]'
const CONTROLS = 'a, button, input, select, textarea, [role=button], [role=link]'

/** '' where the element has no such property, or where a form's field of that name hides it. */
export function propertyOf(element: Element, name: 'type' | 'value' | 'href' | 'innerText'): string {
  const value: unknown = Reflect.get(element, name)
  return typeof value === 'object' ? '' : textOf(value)
}

export const attributeOf = (element: Element, name: string) => element.getAttribute(name) ?? ''

export const isPassword = (element: Element) => hasTag(element, 'input') && element.type === 'password'

/** For the model's eyes, which a password is not. */
export const shownValueOf = (element: Element) => (isPassword(element) ? '' : propertyOf(element, 'value'))

/** Of a box, a switch or a choice, also when its label draws it: the value says the same whether it is ticked or not. */
export function tickOf(element: Element): boolean | undefined {
  const control = hasTag(element, 'label') ? element.control : element
  if (control && hasTag(control, 'input') && ['checkbox', 'radio'].includes(control.type)) return control.checked
  const states = ['checked', 'pressed', 'selected'].map((state) => element.getAttribute(`aria-${state}`))
  const state = states.find((value) => value !== null)
  return state === undefined ? undefined : state === 'true'
}

/** A size that is sold out, a time that is taken: its text is the same. */
export function isGreyed(element: Element): boolean {
  const control = (hasTag(element, 'label') && element.control) || element
  return matches(control, ':disabled, [aria-disabled=true]')
}

/** As a reader sees it: the cents of a price do not join its figure. */
export const shownTextIn = (element: Element) => withRaisedFigures(propertyOf(element, 'innerText'), element)
export const textIn = (element: Element) => shownTextIn(element) || element.textContent

/** The name that it tells its users itself. */
export const ownLabelOf = (element: Element) =>
  ['aria-label', 'placeholder', 'title'].map((name) => attributeOf(element, name)).find(Boolean)

/** Of an icon, which has no text. */
function pictureNameOf(element: Element): string {
  const root = element.getRootNode() as Document | ShadowRoot
  const labels = attributeOf(element, 'aria-labelledby').split(/\s+/)
  const texts = labels.map((id) => (id && root.getElementById(id)?.textContent) || '')
  const pictures = [...element.querySelectorAll('img[alt], svg title')]
  return oneLine([...texts, ...pictures.map((each) => attributeOf(each, 'alt') || each.textContent)].join(' '))
}

/** By what a user or the page's author calls it. */
export function labelOf(element: Element): string {
  const named = ownLabelOf(element)
  const text = () => shownTextIn(element).trim().slice(0, 120)
  // Of buttons that send a choice all have one `name`.
  const called = (hasTag(element, 'button') && text()) || attributeOf(element, 'name')
  return (named || called || text() || shownValueOf(element) || pictureNameOf(element)).trim()
}

/** What has no box is not drawn, and its `innerText` would be all that it hides. */
const isDrawn = (element: Element) => rectsIn(element).length > 0

/** What web components draw themselves, which may be a whole shop: `innerText` leaves it out. */
export const shadowTextsIn = (root: ParentNode): string[] => [...root.querySelectorAll('*')].flatMap(shadowTextsOf)

export function shadowTextsOf({ shadowRoot }: Element): string[] {
  if (!shadowRoot) return []
  const own = [...shadowRoot.children].filter(isDrawn).map(shownTextIn)
  return [...own, ...shadowTextsIn(shadowRoot)]
}

function bodyText(): string {
  const body = ofDocument(document, 'body')
  return body ? shownTextIn(body) : ''
}

/** More than a bare price, which may stand elsewhere as a year. */
const TELLING_CHARS = 12

function withRaisedFigures(text: string, root: Element): string {
  const pieces: string[] = []
  let done = 0
  let block = 0
  let last: Element | undefined
  for (const raised of root.querySelectorAll('sup')) {
    const [before = ''] = /\d$/.exec(raised.previousSibling?.textContent ?? '') ?? []
    const figures = raised.textContent.trim()
    let around = raised.parentElement
    if (!before || !/^\d/.test(figures) || !around) continue
    while (around !== root && around.parentElement && around.textContent.trim().length < TELLING_CHARS)
      around = around.parentElement
    const shown = propertyOf(around, 'innerText').trim()
    // A bare price is found by what lies around it, which may begin before the last one: "was 25⁹⁹ …", "19⁹⁹".
    const from = last && around.contains(last) ? text.lastIndexOf(shown, block) : text.indexOf(shown, block)
    const at = text.indexOf(before + figures, Math.max(from, done)) + 1
    if (from < 0 || !at) continue
    block = from
    last = raised
    pieces.push(text.slice(done, at), raisedFigures(figures))
    done = at + figures.length
  }
  return pieces.join('') + text.slice(done)
}

export const pageText = () => [bodyText(), ...shadowTextsIn(document)].filter(Boolean).join('\n')

export const optionLabelOf = (option: HTMLOptionElement) => option.text.trim() || option.label

export function isStyledAway(element: Element): boolean {
  const { display, visibility } = getComputedStyle(element)
  return display === 'none' || visibility === 'hidden'
}

export const isLaidOut = (element: Element) => element.getClientRects().length > 0
export const isEmptyBox = ({ width, height }: Box) => width < 1 && height < 1
export const isFlatBox = ({ width, height }: Box) => width < 1 || height < 1
export const centreOf = ({ x, y, width, height }: Box): Point => ({ x: x + width / 2, y: y + height / 2 })

export const roundBox = ({ x, y, width, height }: Box): Box => ({
  x: Math.round(x),
  y: Math.round(y),
  width: Math.round(width),
  height: Math.round(height),
})

function hintStep(element: Element): string {
  const classes = [...ofElement(element, 'classList')].slice(0, 2).map((name) => `.${CSS.escape(name)}`)
  const parent = element.parentElement
  const siblings = parent ? [...ofElement(parent, 'children')] : []
  const peers = siblings.filter(({ localName }) => localName === element.localName)
  const place = peers.length > 1 ? `:nth-of-type(${peers.indexOf(element) + 1})` : ''
  return element.localName + classes.join('') + place
}

/** A short CSS path. */
export function selectorHint(element: Element): string {
  const steps: string[] = []
  for (let at: Element | null = element; at && steps.length < HINT_STEPS; at = at.parentElement) {
    const id = attributeOf(at, 'id')
    steps.unshift(id ? `#${CSS.escape(id)}` : hintStep(at))
    if (id) break
  }
  return steps.join(' > ')
}

export const describeElement = (element: Element): ElementDescription => ({
  tag: element.localName,
  id: attributeOf(element, 'id') || undefined,
  class: attributeOf(element, 'class').slice(0, 160) || undefined,
  text: oneLine(textIn(element)).slice(0, 120) || undefined,
  rect: roundBox(element.getBoundingClientRect()),
  selector: selectorHint(element),
})

/** The topmost element at the point, through open shadow roots and the frames that can be read. */
function hitTestAt(root: DocumentOrShadowRoot, { x, y }: Point): Element | null {
  const hit = root.elementFromPoint(x, y)
  if (hit?.shadowRoot && hit.shadowRoot !== root) return hitTestAt(hit.shadowRoot, { x, y }) ?? hit
  if (!hit || !isFrameElement(hit) || !hit.contentDocument) return hit
  const place = framePlace(hit)
  return hitTestAt(hit.contentDocument, { x: (x - place.x) / place.scaleX, y: (y - place.y) / place.scaleY })
}

/** As it is drawn: through slots and shadow roots. */
export function contains(outer: Element, inner: Element): boolean {
  const drawnIn = (element: Element) =>
    element.assignedSlot ?? element.parentElement ?? (element.parentNode as ShadowRoot | null)?.host
  for (let at: Element | undefined = inner; at; at = drawnIn(at)) if (at === outer) return true
  return false
}

export interface Occlusion {
  coveredBy?: Element
  point?: Point
  crossOriginFrame?: true
}

/** Tests the centre, and does not scroll: what lies outside the viewport is never covered. */
export function occlusionOf(element: Element): Occlusion {
  const box = absoluteRect(element)
  if (isFlatBox(box)) return {}
  const centre = centreOf(box)
  const point = { x: Math.round(centre.x), y: Math.round(centre.y) }
  const hit = hitTestAt(document, centre)
  if (!hit) return { point }
  if (isFrameElement(hit)) return { crossOriginFrame: true }
  return contains(element, hit) || contains(hit, element) || isLabelOf(element, hit) ? {} : { coveredBy: hit, point }
}

/** A label hands the click on to its control, over which it often draws a switch. Or that lies unseen over the label. */
const isLabelOf = (element: Element, hit: Element) =>
  hit.closest('label')?.control === element ||
  (hasTag(element, 'label') &&
    element.control !== null &&
    (element.control === hit || isChoiceOf(element.control, hit))) ||
  isChoiceOf(element, hit)

/**
 * Many a select box lays its choice over its field, or lets clicks through to the box around it, and opens at either.
 * A veil may lie over the field too, but not within so small a box, unless it only shows that the field is loading.
 */
function isChoiceOf(field: Element, hit: Element): boolean {
  const box = field.parentElement?.parentElement
  if (!matches(field, 'input:is([role=combobox], [readonly])') || !box?.contains(hit) || hit.closest(CONTROLS))
    return false
  return hit.contains(field) || (hit.textContent.trim() !== '' && box.clientHeight < 2 * field.clientHeight)
}

export interface Aim extends Point {
  coveredBy?: Element
  crossOriginFrame?: true
  ownLabel?: true
}

export function* textNodesIn(element: Element) {
  const texts = element.ownerDocument.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) yield texts.currentNode as Text
}

function rectsIn(node: Node) {
  const range = new Range()
  range.selectNodeContents(node)
  return range.getClientRects()
}

/** What the window shows of a part of an element. A field may have no size at all. */
function shownOf(part: Box, { innerWidth, innerHeight }: Window): Box[] {
  const [x, y] = [Math.max(0, part.x), Math.max(0, part.y)]
  const width = Math.min(innerWidth, part.x + part.width) - x
  const height = Math.min(innerHeight, part.y + part.height) - y
  return width < Math.min(1, part.width) || height < Math.min(1, part.height) ? [] : [{ x, y, width, height }]
}

/** Where a click reaches the element: of a link that wraps, the middle of its box may lie beside both of its lines. */
export function aimAt(element: Element): Aim | undefined {
  const ofLabel = hasTag(element, 'label') ? textNodesIn(element).flatMap(rectsIn).take(MAX_AIMS) : []
  const parts = [element.getBoundingClientRect(), ...[...element.getClientRects()].slice(0, MAX_AIMS), ...ofLabel]
  const shown = parts.flatMap((part) => shownOf(part, element.ownerDocument.defaultView ?? window))
  const placed = shown.flatMap((part) => shownOf(absoluteRect(element, part), window)) // a frame may stick out, too
  const aims = placed.flatMap((part) => tryAim(element, centreOf(part)) ?? [])
  return aims.find(({ coveredBy }) => !coveredBy) ?? aims[0]
}

export function tryAim(element: Element, at: Point): Aim | undefined {
  const hit = hitTestAt(document, at)
  if (!hit) return undefined
  if (isFrameElement(hit)) return { ...at, crossOriginFrame: true }
  if (isLabelOf(element, hit)) return { ...at, ownLabel: true }
  // "I accept the terms": the link in there would leave the page with its form, and tick nothing.
  const isLabel = hasTag(element, 'label')
  const inner = isLabel && hit.closest(CONTROLS)
  if (inner && inner !== element && inner !== element.control && element.contains(inner))
    return { ...at, coveredBy: inner }
  // What lies around a control is not the control; what lies around a picture or a text may well be meant.
  const control = isLabel ? element : element.closest(CONTROLS)
  const isReached = contains(control ?? element, hit) || (!control && contains(hit, element))
  return isReached ? at : { ...at, coveredBy: hit }
}
