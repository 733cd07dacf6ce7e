// Whether the document shows anything, by its own account.
import { isStyledAway, propertyOf } from './elements.page.ts'
import type { PageScripts } from './scripts.ts'

const MAX_INTERACTIVE_SCAN = 60
const CANDIDATES = 'a[href], button, input, select, textarea, [role], [onclick], [contenteditable="true"], [tabindex]'

const isVisible = (element: Element) =>
  element.getClientRects().length > 0 && !isStyledAway(element) && getComputedStyle(element).opacity !== '0'

export const contentSignals: PageScripts['contentSignals'] = () => {
  const { readyState, title, body, images } = document
  const candidates = document.querySelectorAll(CANDIDATES)
  return {
    readyState,
    title,
    url: location.href,
    textLength: body ? propertyOf(body, 'innerText').trim().length : 0,
    interactiveCount: Iterator.from(candidates).filter(isVisible).take(MAX_INTERACTIVE_SCAN).toArray().length,
    interactiveScanned: candidates.length,
    canvasCount: document.querySelectorAll('canvas').length,
    svgCount: document.querySelectorAll('svg').length,
    imageCount: images.length,
    bodyBackground: body ? getComputedStyle(body).backgroundColor : '',
  }
}
