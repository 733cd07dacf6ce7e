// Finds a long list of which the page draws only the part in view: the rest is in no text and has no elements.

import { matches } from './dom.page.ts'
import { selectorHint } from './elements.page.ts'
import { hasTag } from './frames.page.ts'

const PICTURES = 'img, canvas, video, iframe, object, embed'

function bottomOf(node: Node): number | undefined {
  if (node.nodeType === Node.TEXT_NODE) {
    if (!node.textContent?.trim()) return undefined
    const range = new Range()
    range.selectNodeContents(node)
    return range.getBoundingClientRect().bottom
  }
  const element = node as Element
  return element.shadowRoot || matches(element, PICTURES) ? element.getBoundingClientRect().bottom : undefined
}

/** Below all that is drawn it can be scrolled on for more than what it shows at once. */
function hasUndrawnRows(list: Element): boolean {
  const { scrollTop, scrollHeight, clientHeight } = list
  const top = list === document.scrollingElement ? 0 : list.getBoundingClientRect().top
  const blankFrom = top - scrollTop + scrollHeight - clientHeight
  const nodes = document.createTreeWalker(list, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
  let isDrawn = false
  // From its end, where an ordinary page has something at once.
  while (nodes.lastChild());
  for (let node: Node | null = nodes.currentNode; node && node !== list; node = nodes.previousNode()) {
    const bottom = bottomOf(node)
    if (bottom !== undefined && bottom >= blankFrom) return false
    isDrawn ||= bottom !== undefined
  }
  return isDrawn
}

function canScroll(element: Element): boolean {
  if (!element.clientHeight || element.scrollHeight <= 2 * element.clientHeight) return false
  if (hasTag(element, 'textarea', 'select')) return false
  const { overflowY, flexDirection } = getComputedStyle(element)
  // A chat that grows upwards counts its offsets from the end.
  if (flexDirection === 'column-reverse') return false
  return element === document.scrollingElement || /auto|scroll/.test(overflowY)
}

export function undrawnRowsNote(): string | undefined {
  const list = [...document.querySelectorAll('*')].find((element) => canScroll(element) && hasUndrawnRows(element))
  if (!list) return undefined
  const where = list === document.scrollingElement ? '' : `selector=${selectorHint(list)}，`
  return `页面里有一个长列表只画出了眼前的几行，其余的行现在既不在 textPreview 也不在 elements 里，不要把看到的当作全部：用 browser_scroll（${where}amount=${list.clientHeight}）逐段向下滚动，每段再 browser_snapshot`
}
