// Draws each ref beside its element, for the moment of a screenshot.
import { REF_ATTRIBUTE } from '../element-refs.ts'
import { attributeOf, isFlatBox, roundBox } from './elements.page.ts'
import { absoluteRect, readableFrames } from './frames.page.ts'
import type { PageScripts } from './scripts.ts'

/**
 * Drawing and clearing meet only through this id: the boxes and labels hang under one root that
 * carries it, and clearing finds that root by query, so no reference has to outlive a call.
 * Drawing clears first, so a second call replaces the labels instead of stacking them.
 */
const OVERLAY_ID = '__zolvar_annotate_overlay'
const COLOUR = '#e11d48'

/**
 * `all: initial` has to come first, since it would reset any declaration before it.
 */
function fixedAt(x: number, y: number, style: string) {
  const element = document.createElement('div')
  element.style.cssText = `all: initial; position: fixed; left: ${x}px; top: ${y}px; pointer-events: none; ${style}`
  return element
}

/** No query finds those in shadow roots; the last snapshot knows them. */
function stampedElements(docs: Document[]): Element[] {
  const found = docs.flatMap((doc) => [...doc.querySelectorAll(`[${REF_ATTRIBUTE}]`)])
  // The map may still list elements of documents that were not asked for; the Set then drops those
  // found both ways.
  const listed = Object.values(window.__zolvarRefs ?? {}).filter((element) => docs.includes(element.ownerDocument))
  return [...new Set([...found, ...listed])]
}

export const clearAnnotation: PageScripts['clearAnnotation'] = () => {
  const overlays = document.querySelectorAll(`#${OVERLAY_ID}`)
  for (const overlay of overlays) overlay.remove()
  return { ok: true, removed: overlays.length }
}

export const annotate: PageScripts['annotate'] = ({ absolute, labelInside, maxLabels }) => {
  clearAnnotation()
  const root = fixedAt(0, 0, 'width: 0; height: 0; z-index: 2147483647')
  root.id = OVERLAY_ID
  root.dataset.zolvarOverlay = '1'
  const targets = stampedElements(absolute ? readableFrames().map(({ doc }) => doc) : [document])
  // Flat boxes go before the cut, so they use up no labels: of 130 targets with 20 flat, a limit
  // of 120 draws 110.
  const drawn = targets
    .map((element) => ({ ref: attributeOf(element, REF_ATTRIBUTE), box: absoluteRect(element) }))
    .filter(({ box }) => !isFlatBox(box))
    .slice(0, maxLabels)
  for (const { ref, box } of drawn) {
    const { x, y, width, height } = roundBox(box)
    const frame = `width: ${width}px; height: ${height}px; box-sizing: border-box; border: 2px solid ${COLOUR}`
    const text = `font: 11px / 16px monospace; color: white; background: ${COLOUR}; white-space: nowrap; padding: 0 2px`
    // The label of an element that is scrolled out of sight stays with it.
    const above = y + height > 0 ? Math.max(0, y - 16) : y - 16
    // At y = 10 the outer label sits at 0; at y = -50 with height 30, at -66.
    const label = labelInside ? fixedAt(x + 2, y + 2, text) : fixedAt(x, above, text)
    label.textContent = ref
    // The appended 14 is a hex alpha, about 8% opaque, so the element stays readable.
    root.append(fixedAt(x, y, `${frame}; background: ${COLOUR}14`), label)
  }
  document.documentElement.append(root)
  return { ok: true, drawn: drawn.length, total: targets.length, absolute }
}
