// Finds the ticks and crosses that say what a plan has and has not: no text tells them, and its points would all seem
// to hold, or none.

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

export const drawnSignsNote = () =>
  hasDrawnSigns()
    ? '表格或清单里有只用图标画出的勾、叉，textPreview 里看不到，不要据此判断“有”或“没有”：用 browser_evaluate 读取那部分的 outerHTML'
    : undefined
