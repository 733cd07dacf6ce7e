// Whether the document shows anything, by its own account.
import { ofDocument } from './dom.page.ts'
import { isStyledAway, pageText } from './elements.page.ts'
import type { PageScripts } from './scripts.ts'

/**
 * Takes one synchronous reading of the document, with its load state, text length and element
 * counts, and leaves the verdict to the caller.
 */
const MAX_INTERACTIVE_SCAN = 60
const CANDIDATES = 'a[href], button, input, select, textarea, [role], [onclick], [contenteditable="true"], [tabindex]'

const isVisible = (element: Element) =>
  element.getClientRects().length > 0 && !isStyledAway(element) && getComputedStyle(element).opacity !== '0'

export const contentSignals: PageScripts['contentSignals'] = () => {
  const body = ofDocument(document, 'body')
  const candidates = document.querySelectorAll(CANDIDATES)
  // Filtering is lazy and stops at the 60th visible candidate, which spares style lookups on large
  // pages. `interactiveScanned` is the number of matches, visible or not: 200 matches with 90
  // visible give 60 and 200.
  return {
    readyState: document.readyState,
    title: ofDocument(document, 'title'),
    url: location.href,
    textLength: pageText().trim().length,
    interactiveCount: Iterator.from(candidates).filter(isVisible).take(MAX_INTERACTIVE_SCAN).toArray().length,
    interactiveScanned: candidates.length,
    canvasCount: document.querySelectorAll('canvas').length,
    svgCount: document.querySelectorAll('svg').length,
    imageCount: ofDocument(document, 'images').length,
    bodyBackground: body ? getComputedStyle(body).backgroundColor : '',
  }
}
