// The pieces that a thinking area is put together from. What is in the page stays where it is, and so does a selection in it.
import { setStreamingAnswerText } from '../chat/answer/streaming-answer.ts'
import { type LabelKey, t } from '../ui/i18n.ts'

export function newElement<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, className = '', text = '') {
  const element = document.createElement(tag)
  if (className) element.className = className
  if (text) element.textContent = text
  return element
}

/** The label follows later switches of the language. */
export function setLabel<T extends HTMLElement>(element: T, key: LabelKey): T {
  if (element.dataset.i18n === key) return element
  element.dataset.i18n = key
  element.textContent = t(key)
  return element
}

/** Makes the given elements the children, without touching those that are in their place. */
export function placeChildren(parent: Element, children: readonly (Element | false | null | undefined)[]) {
  const wanted = new Set(children.filter((child) => !!child))
  for (const child of [...parent.children]) if (!wanted.has(child)) child.remove()
  let next = parent.firstElementChild
  for (const child of wanted) {
    if (child === next) next = child.nextElementSibling
    else parent.insertBefore(child, next)
  }
}

/** The element with the text, or nothing for no text. A text that grows is appended to. */
export function lineWith(element: HTMLElement, text = '') {
  if (text) setStreamingAnswerText(element, text)
  return text !== '' && element
}

export interface FoldListeners {
  /** Hears only of the user's own doing, by mouse or keyboard. */
  onChoice?(open: boolean): void
  /** Fills the body. May be called twice for one opening. */
  onOpen(): void
}

export function createFold(className: string, summaryClassName: string, { onChoice, onOpen }: FoldListeners) {
  const details = newElement('details', className)
  const summary = details.appendChild(newElement('summary', summaryClassName))
  // The toggle event comes a task later: a streamed update in between would undo the click, and the body would open empty.
  summary.addEventListener('click', () => {
    onChoice?.(!details.open)
    if (!details.open) onOpen()
  })
  details.addEventListener('toggle', () => {
    if (details.open) onOpen()
  })
  return { details, summary }
}
