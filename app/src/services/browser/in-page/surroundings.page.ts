// Where a control stands, as a reader of the page would say it: of thirty "Delete" the model would have to count its way
// to the right one.
import { raisedFigures } from '../../../foundation/base/raised-figures.ts'
import { oneLine } from '../../../foundation/base/unknown-value.ts'
import { matches, ofElement } from './dom.page.ts'
import { attributeOf, centreOf, HEADING_SEL, isStyledAway } from './elements.page.ts'
import { hasTag } from './frames.page.ts'

const OWN_LENGTH = 60
const HEAD_LENGTH = 40
/** Further back another item may begin, which has no such control. */
const NEAREST = 3

const FIELD_SEL = 'input, select, textarea'
const CONTROL_SEL = `a, button, [role=button], [tabindex], ${FIELD_SEL}`
const TABLE_SEL = 'table, [role=table], [role=grid]'
const ROW_SEL = 'tr, [role=row]'
const CELL_SEL = 'td, [role=cell], [role=gridcell]'
const COLUMN_HEAD_SEL = 'thead *, th, [role=columnheader]'

/** The page stands still while the script runs, which is evaluated anew for each call. */
function once<Key, Value>(find: (key: Key) => Value) {
  const known = new Map<Key, Value>()
  return (key: Key): Value => {
    if (!known.has(key)) known.set(key, find(key))
    return known.get(key)!
  }
}

const isElement = (node: Node): node is Element => node.nodeType === Node.ELEMENT_NODE
const childrenOf = (element: Element) => [...ofElement(element, 'children')]
/** Out of a web component too, whose row may be the component itself. */
const parentOf = (element: Element) =>
  element.parentElement ?? (element.getRootNode() as Partial<ShadowRoot>).host ?? undefined

/** Piece by piece: `innerText` joins "Hall 1" and "17:00" where only the style keeps them apart. */
function* piecesOf(node: Node): Generator<string> {
  if (node.nodeType === Node.TEXT_NODE) yield node.textContent ?? ''
  if (!isElement(node) || hasTag(node, 'select', 'textarea', 'script', 'style') || isStyledAway(node)) return
  const label = attributeOf(node, 'aria-label')
  if (label) yield label
  if (label && matches(node, CONTROL_SEL)) return
  if (hasTag(node, 'sup')) return yield raisedFigures(node.textContent)
  for (const child of [...node.childNodes, ...(node.shadowRoot?.childNodes ?? [])]) yield* piecesOf(child)
}

function textOf(nodes: Iterable<Node>, length: number): string {
  let text = ''
  for (const node of nodes)
    for (const piece of piecesOf(node)) {
      text = oneLine(/^[¹²³⁰-⁹]/.test(piece) ? text + piece : `${text} ${piece}`)
      if (text.length >= length) return text.slice(0, length)
    }
  return text
}

/** Fields, and the labels of fields, head nothing but themselves. */
const isOfField = (node: Node) =>
  isElement(node) &&
  Boolean((hasTag(node, 'label') && node.control) || matches(node, FIELD_SEL) || node.querySelector(FIELD_SEL))
const headTextOf = once((node: Node) => (isOfField(node) ? '' : textOf([node], HEAD_LENGTH)))

const PLAIN = 7
function rankOf(node: Node): number {
  const heading = isElement(node) && (matches(node, HEADING_SEL) ? node : node.querySelector(HEADING_SEL))
  return heading ? Number(attributeOf(heading, 'aria-level') || heading.localName.slice(1)) || 2 : PLAIN
}

/** Another item of the same list is no head of this one, as a chair that is sold out. Nor is a row that heads columns. */
function isPeer(node: Node, place: Element): boolean {
  if (!isElement(node)) return false
  if (hasTag(node, 'thead')) return true
  if (matches(place, ROW_SEL)) return node.childElementCount !== 1
  if (node.localName !== place.localName || matches(place, CELL_SEL)) return false
  const names = [...place.classList]
  const isNamedAlike = names.length ? names.some((name) => node.classList.contains(name)) : !node.classList.length
  return (
    hasTag(place, 'li', 'dd') ||
    (isNamedAlike && node.firstElementChild?.localName === place.firstElementChild?.localName)
  )
}

const boxOf = once((element: Element) => element.getBoundingClientRect())
const middleOf = (element: Element) => centreOf(boxOf(element)).x
const isInColumn = (element: Element, x: number) => boxOf(element).left <= x && x < boxOf(element).right

/** Boxes may stand above others by chance. */
const isAligned = (one: Element, other: Element) =>
  Math.abs(boxOf(one).left - boxOf(other).left) < 2 || Math.abs(middleOf(one) - middleOf(other)) < 2

const spanningCells = once((table: Element) => [...table.querySelectorAll('[rowspan]')])
/** Cells of earlier rows that reach down to this one. */
function cellsInto(row: Element): Element[] {
  const { y } = centreOf(boxOf(row))
  const table = row.closest('table')
  const cells = table ? spanningCells(table) : []
  return cells.filter((cell) => boxOf(cell).top <= y && y < boxOf(cell).bottom && !row.contains(cell))
}

interface Row {
  cells: Element[]
  /** The rows that name its columns. Where none does, the first row may. */
  heads: Element[][]
}

function rowsOf(lines: Element[][]) {
  const rows = new Map<Element, Row>()
  let heads: Element[][] = []
  let wasHead = false
  for (const cells of lines) {
    for (const cell of cells) rows.set(cell, { cells, heads })
    const isHead = cells.length > 1 && cells.slice(1).every((cell) => matches(cell, COLUMN_HEAD_SEL))
    if (isHead) heads = wasHead ? [...heads, cells] : [cells]
    wasHead = isHead
  }
  return { rows, top: lines[0] ?? [] }
}
const tableRows = once((table: Element) => rowsOf([...table.querySelectorAll(ROW_SEL)].map(childrenOf)))
const boxRows = once((box: Element) => rowsOf(childrenOf(box).map(childrenOf)))
const gridLines = once((grid: Element) =>
  getComputedStyle(grid).display.includes('grid')
    ? rowsOf([...Map.groupBy(childrenOf(grid), (cell) => boxOf(cell).top).values()])
    : undefined,
)

const holdsOnlyControls = once((node: Node): boolean =>
  isElement(node)
    ? matches(node, CONTROL_SEL) || [...node.childNodes].every(holdsOnlyControls)
    : node.nodeType !== Node.TEXT_NODE || !node.textContent?.trim(),
)

const isField = (element: Element) => hasTag(element, 'input', 'select', 'textarea')
const isTick = (element: Element) => hasTag(element, 'input') && ['checkbox', 'radio'].includes(element.type)

/** Controls that read alike, and what `tellApart` said of each. */
export interface AlikeControls {
  controls: Element[]
  places: string[]
}

const isOnce = (text: string, texts: string[]) => texts.indexOf(text) === texts.lastIndexOf(text)
/** A price or "3 min ago" changes while its row moves. */
const wordsOf = (text: string) => text.replace(/[^\p{L}]+/gu, ' ')

/**
 * What a control stands for by now, if it has changed places with others: many pages draw a changed list into the
 * elements that they have, so once a mail is deleted the next "Delete" is of the one behind it.
 */
export function changedPlaceOf(control: Element, groups: AlikeControls[]): { before: string; now: string } | undefined {
  const group = groups.find(({ controls }) => controls.includes(control))
  if (!group) return undefined
  const left = group.controls.filter(({ isConnected }) => isConnected)
  const placesNow = tellApart(left)
  const before = group.places[group.controls.indexOf(control)]
  const now = placesNow[left.indexOf(control)]
  if (!before || !now || before === now) return undefined
  const hasMoved =
    // Of two free seats one may become "mine", and the other is free still.
    (isOnce(before, group.places) && (group.places.includes(now) || placesNow.includes(before))) ||
    (wordsOf(before) !== wordsOf(now) &&
      isOnce(wordsOf(before), group.places.map(wordsOf)) &&
      placesNow.map(wordsOf).includes(wordsOf(before)))
  return hasMoved ? { before, now } : undefined
}

/** For each of several controls that read alike the text around it. */
export function tellApart(alike: Element[]): string[] {
  const controls = new Set<Node>(alike)
  /** What they lie in, and how many of them do. */
  const held = new Map<Node, number>()
  for (const control of alike)
    for (let at: Element | undefined = control; at; at = parentOf(at)) held.set(at, (held.get(at) ?? 0) + 1)

  /**
   * What a group says of each place in it that holds some. Read as an outline: what came since the last item, or else
   * before that, below its headings.
   */
  const outlineOf = once((group: Node) => {
    const places = new Map<Node, { before: string; behind: string }>()
    const nodes = [...group.childNodes]
    const first = nodes.find((node) => held.has(node)) as Element
    const end = nodes.findLastIndex((node) => held.has(node))
    let headings: { rank: number; text: string }[] = []
    let texts: string[] = []
    let last: Node | undefined
    let isLabelledBehind = isTick(first) && nodes.slice(end + 1).some(headTextOf)
    for (const node of nodes) {
      if (held.has(node)) {
        // What ends with the button of a comment is not said of the answers below it.
        if (last && controls.has(last) && !controls.has(node)) texts = []
        const heading = headings.map(({ text }) => text).join(' ')
        const before = `${heading.slice(0, HEAD_LENGTH)} ${texts.join(' ')}`.trim()
        places.set(node, { before, behind: '' })
        if (node === first) isLabelledBehind ||= controls.has(node) && !isTick(first) && !before
      }
      const isItem = held.has(node) || isPeer(node, first)
      // The "−" before a "+" is of the same article.
      if (isItem && (held.has(node) || !controls.has(first))) last = node
      const text = isItem ? '' : headTextOf(node)
      if (!text) continue
      const labelled = isLabelledBehind && places.get(last!)
      if (labelled && !labelled.behind) {
        labelled.behind = text
        continue
      }
      const rank = rankOf(node)
      if (last || rank < PLAIN) texts = []
      if (rank < PLAIN) headings = [...headings.filter((heading) => heading.rank < rank), { rank, text }]
      else texts = [...texts, text].slice(-NEAREST)
      last = undefined
    }
    return places
  })

  const columnsIn = once((grid: Element) =>
    alike.flatMap((control) => (grid.contains(control) ? middleOf(control) : [])),
  )

  /** The hour and the court, where each hour has a "free" for every one. By where it is drawn: a cell may span others. */
  function gridPlaceOf(cell: Element) {
    const row = cell.parentElement
    const table = matches(cell, CELL_SEL) && cell.closest(TABLE_SEL)
    if (!row?.parentElement || (!table && !holdsOnlyControls(cell))) return undefined
    const lines = table ? tableRows(table) : gridLines(row)
    const grid = table || (lines ? row : row.parentElement)
    const { rows, top } = lines ?? boxRows(grid)
    const { cells, heads } = rows.get(cell) ?? { cells: [], heads: [] }
    const columns = columnsIn(grid)
    if (columns.every((x) => isInColumn(cell, x))) return undefined

    const headOf = (head: Element[], below: Element) =>
      head.find((each) => (table ? isInColumn(each, middleOf(below)) : isAligned(each, below)))
    const tops = new Set(cells.map((each) => headOf(top, each)))
    const isTopHead =
      cells !== top && tops.size === cells.length && !tops.has(undefined) && !top.some((each) => held.has(each))
    const named = (heads.length ? heads : isTopHead ? [top] : []).flatMap((head) => headOf(head, cell) ?? [])
    const column = textOf(named, HEAD_LENGTH)
    if (!column) return undefined
    const lead = [...cellsInto(row), ...cells].filter(
      (each) => boxOf(each).right <= Math.min(...columns) && !isOfField(each),
    )
    return { text: `${textOf(lead, HEAD_LENGTH)} ${column}:`, around: table ? row : grid }
  }

  /** From the outermost group that holds several of them to what is its own. */
  function textsOf(control: Element): string[] {
    let place = control
    let inGrid = gridPlaceOf(place)
    for (let at = parentOf(place); !inGrid && at && held.get(at) === 1; at = parentOf(at)) {
      place = at
      inGrid = gridPlaceOf(place)
    }
    const labels = isField(place) ? ((place as HTMLInputElement).labels ?? []) : [place]
    const own = textOf([...(matches(place, 'tr') ? cellsInto(place) : []), ...labels], OWN_LENGTH)
    const texts = [own]
    for (;;) {
      if (inGrid) {
        texts.unshift(inGrid.text)
        place = inGrid.around
      }
      const group = parentOf(place)
      if (!group || held.get(place) === alike.length) return texts
      const { before, behind } = outlineOf(place.parentNode!).get(place)!
      texts.unshift(`${attributeOf(group, 'aria-label')} ${before}`.trim())
      texts.push(behind)
      place = group
      inGrid = gridPlaceOf(place)
    }
  }

  const texts = alike.map(textsOf)
  // What stands above all of them tells none from another.
  const isShared = texts.every(([outermost]) => outermost === texts[0]![0])
  return texts.map((each) => oneLine(each.slice(isShared ? 1 : 0).join(' ')))
}
