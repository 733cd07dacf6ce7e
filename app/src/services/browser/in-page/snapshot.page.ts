// One pass over the page that lists its elements of interest, stamps each with a ref, and counts what it left out.
import { formatRef, REF_ATTRIBUTE, refLifecycleNote } from '../element-refs.ts'
import { contentSignals } from './content-signals.page.ts'
import { matches, ofDocument } from './dom.page.ts'
import {
  attributeOf,
  centreOf,
  HEADING_SEL,
  isEmptyBox,
  isGreyed,
  isLaidOut,
  isStyledAway,
  labelOf,
  occlusionOf,
  optionLabelOf,
  pageText,
  propertyOf,
  selectorHint,
  shownTextIn,
  shownValueOf,
  tickOf,
} from './elements.page.ts'
import { joinFramePaths } from './frame-spec.ts'
import { frameElementsIn, hasTag, readableFrames } from './frames.page.ts'
import { PDF_TYPE } from './pdf-file.page.ts'
import type {
  BlockedIframe,
  BrowserSnapshot,
  SnapshotCoverage,
  SnapshotElement,
  SnapshotFrame,
  SnapshotMode,
  SnapshotPlan,
  SnapshotSample,
} from './snapshot.ts'
import { type KnownControls, knownOf, nameOf } from './surroundings.page.ts'
import { previewOf, TEXT_PREVIEW_LENGTH } from './text-preview.ts'

/**
 * Takes a snapshot of the page: it waits a short while for the document to arrive, walks its
 * elements, turns those that the mode asks for into rows, and stamps their refs on the page.
 * collect holds the state that its inner functions share: refs, rows, tallies and the scan
 * counter. tellAlikeApart then reads what surrounds the listed elements, and restamp writes to the
 * DOM once that measuring is over. The maps of refs and known controls stay on the window until
 * the next snapshot replaces them.
 */
const SNAPSHOT_SCAN_LIMIT = 20_000
const SNAPSHOT_SAMPLE_LIMIT = 5
const FILTERED_SAMPLE_LIMIT = 3
const FRAME_DEPTH_LIMIT = 10
const ARRIVAL_LIMIT_MS = 3000
const ARRIVAL_LOOK_MS = 50

const INTERACTIVE_SEL =
  'a, button, summary, input, textarea, select, label, [role=button], [role=link], [role=textbox], [role=combobox], ' +
  '[onclick], [tabindex]:not([tabindex="-1"]), [contenteditable]:not([contenteditable=false])'
/**
 * The last part takes the direct children of menus, tab lists and list boxes even if they carry no
 * role. Here a tabindex of -1 counts too, which INTERACTIVE_SEL leaves out.
 */
const SEMANTIC_SEL =
  '[role]:not([role=""]), [tabindex], :is([role=menu], [role=menubar], [role=tablist], [role=listbox]) > *'

/**
 * The cursor is inherited, so whatever lies inside a clickable element passes as well unless it
 * sets its own; fillsCell exists for that case.
 */
const isClickable = (element: Element) => getComputedStyle(element).cursor === 'pointer'

/** Its label or a button may draw it. */
const isDrawnByOthers = (element: Element) =>
  hasTag(element, 'input') && ['checkbox', 'radio', 'file'].includes(element.type)

/** A field that is laid out may have no size. One that isn't belongs to a closed dialog, or to the page for phones. */
const isVisible = (element: Element) =>
  !isStyledAway(element) &&
  (!isEmptyBox(element.getBoundingClientRect()) ||
    isDrawnByOthers(element) ||
    (hasTag(element, 'input') && isLaidOut(element)))

/**
 * Each mode widens the one before: 'interactive' takes INTERACTIVE_SEL, 'all' adds ARIA
 * attributes, headings, roles and the pointer cursor, 'dom' takes everything visible. The computed
 * style is asked for last, when no selector has settled the matter.
 */
function matchesMode(element: Element, mode: SnapshotMode): boolean {
  if (mode === 'dom' || matches(element, INTERACTIVE_SEL)) return true
  if (mode === 'interactive') return false
  const hasAria = element.getAttributeNames().some((name) => name.startsWith('aria-'))
  if (hasAria || matches(element, `${HEADING_SEL}, ${SEMANTIC_SEL}`)) return true
  return isClickable(element) && !fillsCell(element)
}

/** All that a clickable cell says, in its middle: a click on the cell reaches it. */
function fillsCell(element: Element): boolean {
  const cell = element.parentElement
  const text = element.textContent.trim()
  // An element without text, such as an icon, fills nothing and keeps its own row.
  if (!text || !cell || !isClickable(cell) || cell.textContent.trim() !== text) return false
  // With a cell from 0 to 200 the middle is at 100: a span from 40 to 160 is dropped in favour of
  // the cell, while one from 10 to 60 misses the middle and is listed too.
  const { x, y } = centreOf(cell.getBoundingClientRect())
  const { left, right, top, bottom } = element.getBoundingClientRect()
  return x >= left && x <= right && y >= top && y <= bottom
}

const MAX_OPTIONS = 30
const VALUE_LENGTH = 80
const NEAR_LENGTH = 100

/**
 * An option that is selected after the first 30 does not show up here.
 */
const optionsOf = (select: HTMLSelectElement) =>
  [...select.options].slice(0, MAX_OPTIONS).map((option) => ({
    value: option.value,
    label: optionLabelOf(option).slice(0, 80),
    group: option.closest('optgroup')?.label || undefined,
    selected: option.selected,
    disabled: isGreyed(option) || undefined,
  }))

/**
 * A covered element still gets its row, with a hint at what covers it. The selector and the
 * clickable and heading marks are left out in interactive mode.
 */
function rowOf(element: Element, ref: string, framePath: string, mode: SnapshotMode): SnapshotElement {
  const { coveredBy } = occlusionOf(element)
  return {
    ref,
    tag: element.localName,
    role: attributeOf(element, 'role'),
    type: propertyOf(element, 'type'),
    name: labelOf(element),
    href: propertyOf(element, 'href'),
    value: shownValueOf(element).slice(0, VALUE_LENGTH),
    checked: tickOf(element),
    disabled: isGreyed(element) || undefined,
    frame: framePath === 'main' ? 'main' : 'iframe',
    ...(hasTag(element, 'select') && { options: optionsOf(element) }),
    framePath,
    ...(mode !== 'interactive' && {
      selector: selectorHint(element),
      ...(isClickable(element) && { clickable: true }),
      ...(matches(element, HEADING_SEL) && { heading: true }),
    }),
    ...(coveredBy && { occludedBy: selectorHint(coveredBy) }),
  }
}

function blockedRowOf(frame: HTMLIFrameElement, framePath: string): BlockedIframe {
  const { id, name } = frame
  const src = attributeOf(frame, 'src')
  // The last part of the path that isn't empty: "/shop/pay/?id=7" loses its query and gives "pay".
  // An empty src gives undefined, and no selector is made of it.
  const tail = src.replace(/\?.*/s, '').split('/').findLast(Boolean)
  const selectors = [
    id && `#${CSS.escape(id)}`,
    name && `iframe[name=${JSON.stringify(name)}]`,
    tail && `iframe[src*=${JSON.stringify(tail)}]`,
  ]
  // Whatever is empty drops out, so a frame without id, name and src has an empty list.
  return { framePath, src, id, name, crossOrigin: true, selectors: selectors.flatMap((selector) => selector || []) }
}

/** Counts elements, and describes the first few. */
function createTally(reason: string, limit: number) {
  const tally = { count: 0, samples: [] as SnapshotSample[], add }
  function add(element: Element, framePath: string) {
    // The count goes on past the limit, but a selector is worked out for the samples alone: with a
    // limit of 3 the fourth element only raises the count.
    if (tally.count++ >= limit) return
    tally.samples.push({ reason, tag: element.localName, selector: selectorHint(element), framePath })
  }
  return tally
}

function collect({ mode, maxElements, snapshotId, refOffset, ownDocumentOnly }: SnapshotPlan) {
  const refs: Record<string, Element> = {}
  const elements: SnapshotElement[] = []
  const frames: SnapshotFrame[] = [{ path: 'main', name: '', id: '', src: '', sameOrigin: true }]
  const blockedIframes: BlockedIframe[] = []
  const omitted = createTally('maxElements', SNAPSHOT_SAMPLE_LIMIT)
  const filtered = createTally(`mode=${mode}`, FILTERED_SAMPLE_LIMIT)
  let scanned = 0
  let scanLimitHit = false
  // Asked only when another child or frame is waiting, so a set flag means that something was left
  // unvisited. Once set it stays set, which ends the loops at every level of the recursion.
  const mustStop = () => (scanLimitHit ||= scanned >= SNAPSHOT_SCAN_LIMIT)

  // The mode is checked before the limit, so omitted counts only elements that would have been
  // listed. A full list doesn't end the walk, which goes on to complete the counts.
  function take(element: Element, framePath: string) {
    if (!matchesMode(element, mode)) return filtered.add(element, framePath)
    if (elements.length >= maxElements) return omitted.add(element, framePath)
    // Numbers follow the rows without gaps: with an offset of 120 and three rows in the list, the
    // next ref gets number 123.
    const ref = formatRef(refOffset + elements.length, snapshotId)
    refs[ref] = element
    elements.push(rowOf(element, ref, framePath, mode))
  }

  function walk(element: Element, framePath: string) {
    scanned++
    // The children are visited even if the element itself isn't visible, since a wrapper without
    // size may hold elements that show.
    if (isVisible(element)) take(element, framePath)
    // Null for a closed root, whose content is therefore not listed. An open root counts as one
    // scanned node of its own.
    if (element.shadowRoot) {
      scanned++
      walkChildren(element.shadowRoot, framePath)
    }
    walkChildren(element, framePath)
  }

  function walkChildren(parent: ParentNode, framePath: string) {
    for (let child = parent.firstElementChild; child && !mustStop(); child = child.nextElementSibling)
      walk(child, framePath)
  }

  function collectDocument(doc: Document, path: string, depth: number) {
    const body = ofDocument(doc, 'body')
    // Set before the early return, so that a document without a body carries the current id as
    // well.
    if (doc.defaultView) doc.defaultView.__zolvarRefSnapshotId = snapshotId
    // The top document has depth 0. A frame at depth 10 is still walked; one at depth 11 is in the
    // list of frames already but yields no elements.
    if (!body || depth > FRAME_DEPTH_LIMIT) return
    walk(body, path)
    if (ownDocumentOnly) return
    // The index counts blocked frames too, so the path of a readable frame doesn't depend on which
    // of its neighbours can be read.
    for (const [index, frame] of frameElementsIn(body).entries()) {
      if (mustStop()) return
      const { contentDocument, name, id } = frame
      const childPath = joinFramePaths(path, index)
      if (contentDocument && ofDocument(contentDocument, 'body')) {
        frames.push({ path: childPath, name, id, src: attributeOf(frame, 'src'), sameOrigin: true })
        collectDocument(contentDocument, childPath, depth + 1)
      } else blockedIframes.push(blockedRowOf(frame, childPath))
    }
  }

  collectDocument(document, 'main', 0)
  const known = tellAlikeApart(elements, refs)
  const coverage: SnapshotCoverage = {
    mode,
    included: elements.length,
    omitted: omitted.count,
    filteredVisible: filtered.count,
    scanned,
    maxElements,
    scanLimitHit,
    frames: frames.length,
    blockedFrames: blockedIframes.length,
    ...(omitted.count > 0 && { omittedBy: 'maxElements', samples: omitted.samples }),
    ...(mode === 'interactive' && filtered.count > 0 && { filteredSamples: filtered.samples }),
  }
  return { refs, known, elements, frames, blockedIframes, coverage }
}

/** Of those that read alike each tells its item. */
function tellAlikeApart(elements: SnapshotElement[], refs: Record<string, Element>): KnownControls {
  const known: KnownControls = {}
  // Alike means the same frame, tag and name. The three are joined into a string because a Map
  // would tell two equal arrays apart.
  const groups = Map.groupBy(elements, ({ framePath, tag, ref }) =>
    JSON.stringify([framePath, tag, nameOf(refs[ref]!)]),
  )
  for (const rows of groups.values())
    knownOf(rows.map(({ ref }) => refs[ref]!)).forEach((each, index) => {
      // knownOf answers in the order in which it was asked, so the index leads back to the row.
      const [row, text] = [rows[index]!, each.text.slice(0, NEAR_LENGTH)]
      known[row.ref] = each
      // Two "Delete" buttons each get the text of their item, while a lone one gets no near. It is
      // still entered in known, where later checks look for it.
      if (rows.length > 1 && text !== row.name) row.near = text
    })
  return known
}

/** After the walk: a stamp between two measurements would make the page work out its styles again. */
function restamp(refs: Record<string, Element>, snapshotId: string) {
  // The query doesn't reach into shadow roots or frames, so the elements of the last snapshot are
  // taken from its map as well. That map must be read before the new one replaces it below.
  const stamped = [...document.querySelectorAll(`[${REF_ATTRIBUTE}]`), ...Object.values(window.__zolvarRefs ?? {})]
  for (const element of stamped) element.removeAttribute(REF_ATTRIBUTE)
  for (const [ref, element] of Object.entries(refs)) element.setAttribute(REF_ATTRIBUTE, ref)
  window.__zolvarRefs = refs
  try {
    if (top) top.__zolvarRefSnapshotId = snapshotId
  } catch {
    // The top window is of another origin, and could not reach these elements anyway.
  }
}

function noteOf({ omitted, maxElements, filteredVisible, filteredSamples, blockedFrames }: SnapshotCoverage) {
  // Samples are handed over in interactive mode only, so this hint doesn't appear in the others.
  const example = filteredSamples?.[0]?.selector
  return [
    refLifecycleNote(),
    omitted &&
      `因 maxElements=${maxElements} 还有 ${omitted} 个匹配元素未纳入（可提高 maxElements，或用 ref 定位到更小的容器后重新 snapshot）`,
    example &&
      `另有 ${filteredVisible} 个可见元素不符合 interactive 判定（多为无 role 的容器/菜单项），若目标在其中请用 mode=all 重新 snapshot，或直接用 CSS selector 操作（示例：${example}）`,
    blockedFrames &&
      `存在 ${blockedFrames} 个跨域 iframe，其内部元素在当前引擎不可读；请用 browser_frames 查看 frame 树，并改用 engine=playwright（支持跨 frame 定位）。`,
  ]
    .filter(Boolean)
    .join('；')
}

/** Or the last offer before the cut would pass for the last one on the page, and an invoice for an empty page. */
function restOfText(text: string) {
  if (document.contentType === PDF_TYPE)
    return '当前页面是 PDF 文件，它的文字不在快照里：把原文件保存到本机，再读取该文件'
  // Measures the page's own text; that of its frames is not counted.
  if (text.length <= TEXT_PREVIEW_LENGTH) return undefined
  return `页面文本共 ${text.length} 字，textPreview 只有前 ${TEXT_PREVIEW_LENGTH} 字：其余用 browser_evaluate 读取`
}

/** Not one of those that only measure or send. */
const isShown = (frame: Window | null) => frame !== null && frame.innerWidth > 1 && frame.innerHeight > 1

const textsOfFrames = () =>
  readableFrames()
    .filter(({ path, doc }) => path !== 'main' && isShown(doc.defaultView))
    .map(({ path, doc }) => ({ path, text: shownTextIn(ofDocument(doc, 'body') ?? doc.documentElement) }))

/** An application has yet to draw itself. */
function awaitsScripts() {
  const frames = document.readyState === 'complete' ? [...frameElementsIn(document)] : []
  // Without scripts an empty page will stay empty, so there is nothing to wait for. A frame wider
  // than one pixel ends the wait too, but only once the document is complete.
  if (!document.scripts.length || frames.some(({ clientWidth }) => clientWidth > 1)) return false
  const { textLength, interactiveCount, canvasCount, svgCount, imageCount } = contentSignals()
  return textLength + interactiveCount + canvasCount + svgCount + imageCount === 0
}

/** Right after a login it has only begun to come. One that never ends is read as it is. */
async function documentArrives() {
  const deadline = performance.now() + ARRIVAL_LIMIT_MS
  const isArriving = () => document.readyState === 'loading' || awaitsScripts()
  // Looks every 50 ms for at most about 3 seconds. Inside a frame it doesn't wait at all.
  while (window === top && performance.now() < deadline && isArriving())
    await new Promise((resolve) => setTimeout(resolve, ARRIVAL_LOOK_MS))
}

export async function snapshot(plan: SnapshotPlan): Promise<BrowserSnapshot> {
  await documentArrives()
  // refs and known hold live elements, which can't travel in the answer; they stay behind on the
  // window, and the rest is spread into the record.
  const { refs, known, ...found } = collect(plan)
  const text = window === top || isShown(window) ? pageText() : ''
  const textPreview = previewOf(text, plan.ownDocumentOnly ? [] : textsOfFrames())
  restamp(refs, plan.snapshotId)
  window.__zolvarKnown = known
  window.__zolvarSeen?.()
  return {
    url: location.href,
    title: ofDocument(document, 'title'),
    snapshotId: plan.snapshotId,
    mode: plan.mode,
    framePath: 'main',
    textPreview,
    textRest: restOfText(text),
    ...found,
    note: noteOf(found.coverage),
  }
}
