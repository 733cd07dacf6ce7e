// Finds the ticks and crosses that say what a plan has and has not: no text tells them, and its points would all seem
// to hold, or none. And what the page has crossed out, such as a cancelled train.
import { oneLine } from '../../../foundation/base/unknown-value.ts'
import { isLaidOut, shownTextIn } from './elements.page.ts'

const ICONS = 'svg, img, i'
const CONTROLS = 'a, button, input, select'

const isDrawn = (element: Element) => !element.textContent.trim() && element.querySelector(ICONS) !== null

/** Of its points some begin with one sign, and some with another. A menu has an icon for each. */
function tellsBySigns(list: Element): boolean {
  const signs = [...list.children].flatMap((item) => {
    const icon = item.querySelector(ICONS)
    return icon && !icon.textContent.trim() && !item.querySelector(CONTROLS) ? icon.outerHTML : []
  })
  const kinds = new Set(signs).size
  return kinds > 1 && kinds < signs.length
}

const hasDrawnSigns = () =>
  [...document.querySelectorAll('td, [role=cell]')].some((cell) => isDrawn(cell) && !cell.querySelector(CONTROLS)) ||
  [...document.querySelectorAll('ul, ol')].some(tellsBySigns)

const CROSSED_LENGTH = 300
/** A shop has one beside each offer, and the new one tells it. */
const isPrice = (text: string) => text.length < 20 && /\p{Sc}|^\d+[.,]\d\d$/u.test(text)

function crossedOutTexts(): string {
  const crossed = [...document.querySelectorAll('body *')].filter(
    (element) => getComputedStyle(element).textDecorationLine.includes('line-through') && isLaidOut(element),
  )
  const texts = new Set(crossed.map((element) => oneLine(shownTextIn(element))))
  return [...texts].flatMap((text) => (!text || isPrice(text) ? [] : `「${text}」`)).join('')
}

export function crossedOutNote() {
  const texts = crossedOutTexts()
  const shown = texts.length > CROSSED_LENGTH ? `${texts.slice(0, CROSSED_LENGTH)}…` : texts
  return texts ? `textPreview 里看不出来，但页面把这些文字划掉了（多为已取消、已订满或已改）：${shown}` : undefined
}

export const drawnSignsNote = () =>
  hasDrawnSigns()
    ? '表格或清单里有只用图标画出的勾、叉，textPreview 里看不到，不要据此判断“有”或“没有”：用 browser_evaluate 读取那部分的 outerHTML'
    : undefined
