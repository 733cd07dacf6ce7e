// Finding the page's elements, and writing to them without needless layout.

const missingElementCache = new Map<string, HTMLElement>()

/** Never absent: an id that the page lacks gives a hidden placeholder, on which writes and listeners are lost. */
export function $<T extends HTMLElement = HTMLElement>(id: string): T {
  const found = document.getElementById(id)
  if (found) missingElementCache.delete(id)
  return (found ?? placeholderOf(id)) as T
}

function placeholderOf(id: string) {
  const placeholder = missingElementCache.get(id) ?? Object.assign(document.createElement('div'), { id, hidden: true })
  missingElementCache.set(id, placeholder)
  return placeholder
}

/** An unchanged text costs no layout and keeps the user's selection. */
export function setTextIfChanged(element: Element, text: string) {
  if (element.textContent !== text) element.textContent = text
}

/** For a line that is cut where its panel is narrow: the tooltip has all of it. */
export function setLineText(element: HTMLElement, text: string) {
  setTextIfChanged(element, text)
  element.title = text
}

const DEFAULT_MOTION_MS = 280

const motionTokens = new Map<string, number>()

function readMotionMs(name: string) {
  const value = getComputedStyle(document.documentElement).getPropertyValue(name).trim()
  const amount = Number.parseFloat(value)
  if (!(amount > 0)) return DEFAULT_MOTION_MS
  return value.endsWith('ms') ? amount : amount * 1000
}

/** The duration of one of the style sheet's motion tokens. Read once: each reading costs a layout of the page. */
export const motionMs = (name: `--motion-${string}`) =>
  motionTokens.get(name) ?? motionTokens.set(name, readMotionMs(name)).get(name)!

/**
 * For a button that takes something away: the next one, or the one that clears them all, then lies under the pointer, and
 * would get the second click of a double click.
 */
export const onSingleClick = (act: () => unknown) => (event: MouseEvent) => event.detail < 2 && act()
