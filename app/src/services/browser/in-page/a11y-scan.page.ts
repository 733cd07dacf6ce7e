// Roles and names as the document itself suggests them, for when the browser's accessibility tree can't be had.
import type { A11yScan, A11yScanNode } from '../shared/a11y-snapshot.ts'
import { ofDocument, ofElement } from './dom.page.ts'
import { attributeOf, isStyledAway, selectorHint, shownValueOf, textIn, tickOf } from './elements.page.ts'
import { frameEntries, hasTag } from './frames.page.ts'
import type { PageScripts } from './scripts.ts'

/** Listed even without a name or a value. */
const TELLING_ROLES = ['button', 'link', 'textbox', 'combobox', 'checkbox', 'radio', 'menuitem', 'tab', 'heading']

/**
 * The fallback is the tag name, so an `a` without href or an `img` without alt gives `a` or `img`.
 * Those are not telling roles, and nodeOf then lists the element only if it has a name or a value.
 */
function impliedRoleOf(element: Element): string {
  if (hasTag(element, 'input')) return ['checkbox', 'radio'].includes(element.type) ? element.type : 'textbox'
  if (hasTag(element, 'textarea')) return 'textbox'
  if (hasTag(element, 'select')) return 'combobox'
  if (hasTag(element, 'h1', 'h2', 'h3')) return 'heading'
  if (hasTag(element, 'a') && element.href) return 'link'
  return hasTag(element, 'img') && element.alt ? 'image' : element.localName
}

/**
 * The first source that isn't empty wins: explicit labels go before the element's own text, and
 * the `name` attribute is the last resort. The result is cut to 200 characters.
 */
function nameOf(element: Element): string {
  const attribute = (name: string) => attributeOf(element, name)
  const name =
    attribute('aria-label') ||
    element.ownerDocument.getElementById(attribute('aria-labelledby'))?.textContent ||
    attribute('title') ||
    attribute('placeholder') ||
    attribute('alt') ||
    textIn(element).trim() ||
    attribute('name')
  return name.trim().slice(0, 200)
}

function statesOf(element: Element): A11yScanNode['states'] {
  const [checked, expanded] = [tickOf(element), element.getAttribute('aria-expanded')]
  // Undefined means that the element has no such state, which differs from false:
  // `aria-expanded="false"` gives `{ expanded: false }`, while an element with neither state gets
  // no record.
  if (checked === undefined && expanded === null) return undefined
  return { ...(checked !== undefined && { checked }), ...(expanded !== null && { expanded: expanded === 'true' }) }
}

function nodeOf(element: Element, depth: number, framePath: string): A11yScanNode | null {
  const { width, height } = element.getBoundingClientRect()
  // One side above zero is enough to be listed. Null drops only this element, since nodesFrom
  // still visits its children.
  if (isStyledAway(element) || !(width > 0 || height > 0)) return null
  const role = attributeOf(element, 'role') || impliedRoleOf(element)
  const name = nameOf(element)
  const value = shownValueOf(element).slice(0, 120) || undefined
  if (!name && !value && !TELLING_ROLES.includes(role)) return null
  return { role, name, depth, framePath, value, states: statesOf(element), selector: selectorHint(element) }
}

/**
 * Walks depth first, parent before children and shadow content before ordinary children. Being a
 * generator, it goes no further than its reader asks. An element that isn't listed still adds to
 * the depth, so depths in the output can skip a level.
 */
function* nodesFrom(element: Element, depth: number, framePath: string): Generator<A11yScanNode> {
  const node = nodeOf(element, depth, framePath)
  if (node) yield node
  for (const child of element.shadowRoot?.children ?? []) yield* nodesFrom(child, depth + 2, framePath)
  for (const child of ofElement(element, 'children')) yield* nodesFrom(child, depth + 1, framePath)
}

export const a11yDomScan: PageScripts['a11yDomScan'] = (maxNodes) => {
  const nodes: A11yScanNode[] = []
  const blockedFrames: A11yScan['blockedFrames'] = []
  for (const { doc, path, name, url } of frameEntries()) {
    // All frames share one limit: with maxNodes 100 and 70 nodes from the main document, the next
    // frame may add 30. Once the room is used up the loop ends, so later frames appear neither in
    // the nodes nor among the blocked ones.
    const room = maxNodes - nodes.length
    if (!room) break
    // A frame without a reachable document is only recorded as blocked. Frames other than main
    // start at depth 1, however deeply they are nested.
    if (doc)
      nodes.push(...nodesFrom(ofDocument(doc, 'body') ?? doc.documentElement, path === 'main' ? 0 : 1, path).take(room))
    else blockedFrames.push({ path, src: url, name, crossOrigin: true })
  }
  return { nodes, count: nodes.length, blockedFrames }
}
