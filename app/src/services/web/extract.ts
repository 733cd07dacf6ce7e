// Finds the part of a page that is its content, and gives its text.
import { HTMLElement, type Node, parse, TextNode } from 'node-html-parser'
import { clampCount } from '../../foundation/base/clamp.ts'
import { raisedFigures } from '../../foundation/base/raised-figures.ts'
import { oneLine } from '../../foundation/base/unknown-value.ts'
import { collapseWhitespace } from './text.ts'

const words = (list: string) => list.trim().split(/\s+/)

const MAIN_SELECTORS = words(`article main [role=main] .article .post .entry-content .markdown-body
  .rich_media_content #js_content .content #content .main-content`)
const ENOUGH_CANDIDATES = 6
/** Of a container that is only guessed from its name. */
const MIN_GUESSED_CHARS = 40
const SEMANTIC_BONUS = 1.35
/** What the others must have of the longest one's text. */
const LEAST_LIST_SHARE = 0.25

const SILENT_TAGS = new Set(words('script style noscript template'))
const NOISE_TAGS = new Set([
  ...SILENT_TAGS,
  ...words('svg canvas iframe nav header footer aside form button select option input textarea label dialog'),
])
const NOISE_WORDS = new Set(
  words(`nav navbar menu sidebar side footer header comment comments share social related recommend advert ad ads
    banner cookie breadcrumb pagination pager toolbar popup modal subscribe newsletter login signin tool widget promo`),
)
const BLOCK_TAGS = new Set(
  words(`p div section article main li ul ol tr td th table tbody h1 h2 h3 h4 h5 h6 blockquote pre figcaption figure
    dd dt header footer aside nav hr br form`),
)

const CELL_TAGS = new Set(['td', 'th'])
/** In a table, of what is repeated. */
const CELL_CHARS = 60
const MAX_SPAN = 50
const STRUCK_TAGS = new Set(words('del s strike'))
/** Without it, each value after the gap would stand in the column before its own. The cell may hold a drawn tick. */
const EMPTY_CELL = '（无文字）'

export interface ExtractedContent {
  title: string
  text: string
  mode: 'main' | 'plain'
  /** A container was found, even if its text was too short to use. */
  matched: boolean
}

/** More than any page that people read has. */
const MAX_DEPTH = 1000
/** They have no end tag, or mostly go without. */
const UNCLOSED_TAGS = new Set(
  words('area base br col embed hr img input link meta source track wbr p li dt dd tr td th option'),
)

/** The parser takes quadratic time for elements that are never closed, and reading what lies too deep takes the stack. */
export function isNestedTooDeep(html: string): boolean {
  const open = new Map<string, number>()
  let depth = 0
  let latest = ''
  const count = (name: string, step: number) => {
    open.set(name, (open.get(name) ?? 0) + step)
    depth += step
  }
  for (const [, slash, tag = ''] of html.matchAll(/<(\/?)([a-z][a-z\d]*)|\/>/gi)) {
    const name = tag.toLowerCase() || latest
    latest = slash ? '' : tag.toLowerCase()
    if (UNCLOSED_TAGS.has(name)) continue
    if (tag && !slash) count(name, 1)
    else if (open.get(name)) count(name, -1)
    if (depth > MAX_DEPTH) return true
  }
  return false
}

/** The inside of `pre` is parsed too: code examples are full of colouring markup, which is no text of the page. */
export const parseHtml = (html: string) =>
  parse(html, { comment: false, blockTextElements: { script: true, style: true, noscript: true } })

export function extractMainContent(html: string): ExtractedContent {
  const root = parseHtml(html)
  const title = collapseWhitespace(root.querySelector('title')?.text ?? '')
  sayDrawings(root)
  function textOf(node: HTMLElement) {
    for (const table of node.querySelectorAll('table')) layOutTable(table)
    return blockTextOf(node)
  }
  const pageText = () => textOf(root.querySelector('body') ?? root)
  const container = pickContainer(root)
  if (!container) return { title, text: pageText(), mode: 'plain', matched: false }

  stripNoise(container)
  const text = textOf(container)
  const fallback = text.length < minimumLengthOf(container) ? pageText() : ''
  return fallback.length > text.length
    ? { title, text: fallback, mode: 'plain', matched: true }
    : { title, text, mode: 'main', matched: true }
}

const tagOf = (element: HTMLElement) => element.rawTagName?.toLowerCase()

const isSemantic = (element: HTMLElement) =>
  ['article', 'main'].includes(tagOf(element)) || element.getAttribute('role') === 'main'

const minimumLengthOf = (element: HTMLElement) => (isSemantic(element) ? 1 : MIN_GUESSED_CHARS)

/** These two, which are no characters of any text, stand for the blanks of code, which keeps its indentation. */
const shieldCode = (code: string) => code.replaceAll(' ', '\uFDD0').replaceAll('\t', '\uFDD1')
const unshieldCode = (text: string) => text.replaceAll('\uFDD0', ' ').replaceAll('\uFDD1', '\t')

/** `visit` is told where the text of an element begins, and called again where it ends. */
function rawTextOf(
  node: Node,
  codeText: (code: string) => string,
  visit?: (element: HTMLElement, at: number) => (end: number) => void,
): string {
  const pieces: string[] = []
  let length = 0
  const add = (piece: string) => {
    pieces.push(piece)
    length += piece.length
  }
  function walk(node: Node, isCode: boolean, isRaised = false) {
    if (node instanceof TextNode && isCode) return add(codeText(node.text))
    if (node instanceof TextNode) return add(isRaised ? raisedFigures(node.text) : node.text)
    if (!(node instanceof HTMLElement) || SILENT_TAGS.has(tagOf(node))) return
    const leave = visit?.(node, length)
    const isPre = tagOf(node) === 'pre'
    const edge = isPre || BLOCK_TAGS.has(tagOf(node)) ? '\n' : ''
    const [before, after] = isCode ? UNMARKED : marksOf(node)
    add(edge + before)
    for (const child of node.childNodes) walk(child, isCode || isPre, isRaised || tagOf(node) === 'sup')
    add(after + edge)
    leave?.(length)
  }
  walk(node, false)
  return pieces.join('')
}

const UNMARKED = ['', ''] as const

/** Around what the page has crossed out, or shows only later if ever: a "sold out" that waits for its day. */
function marksOf(element: HTMLElement): readonly [before: string, after: string] {
  const isStruck = STRUCK_TAGS.has(tagOf(element))
  const isHidden = element.hasAttribute('hidden') || /display\s*:\s*none/i.test(element.getAttribute('style') ?? '')
  if ((!isStruck && !isHidden) || !element.text.trim()) return UNMARKED
  return isStruck ? ['~~', '~~'] : ['（默认不显示：', '）']
}

/** In a comparison of plans ticks and crosses are drawn, and mostly have words for those who can't see them. */
function sayDrawings(root: HTMLElement) {
  for (const drawing of root.querySelectorAll('img, svg, i')) {
    const title = drawing.querySelector('title')?.text ?? ''
    const said = ['alt', 'aria-label', 'title'].map((name) => drawing.getAttribute(name)).find(Boolean) || title
    if (said && drawing.text.trim() === title.trim()) drawing.replaceWith(textNode(`${said} `, drawing.parentNode))
  }
}

const textNode = (text: string, parent: HTMLElement | null) => new TextNode(text.replaceAll('&', '&amp;'), parent)

/** Each row on a line of its own, with every value in its column: else prices are read from the one beside it. */
function layOutTable(table: HTMLElement) {
  if (!table.querySelector('th') || table.querySelector('table, pre')) return
  /** By column, what reaches down from the rows above. */
  const above: { text: string; rows: number }[] = []
  for (const row of table.querySelectorAll('tr')) {
    const cells = row.children.filter((child) => CELL_TAGS.has(tagOf(child)))
    const values: string[] = []
    function reachDown() {
      for (let from = above[values.length]; from?.rows && values.length < MAX_SPAN; from = above[values.length]) {
        from.rows--
        values.push(from.text)
      }
    }
    for (const cell of cells) {
      reachDown()
      const [wide, high] = ['colspan', 'rowspan'].map((name) => clampCount(cell.getAttribute(name), 1, MAX_SPAN, 1))
      const text = oneLine(blockTextOf(cell)) || EMPTY_CELL
      const isTitle = cells.length === 1 && !values.length
      const end = isTitle ? 1 : Math.min(wide!, MAX_SPAN - values.length)
      for (let column = 0; column === 0 || column < end; column++) {
        above[values.length] = { text: text.slice(0, CELL_CHARS), rows: high! - 1 }
        values.push(column ? text.slice(0, CELL_CHARS) : text)
      }
    }
    reachDown()
    row.childNodes = [textNode(values.join(' | '), row)]
  }
}

const blockTextOf = (node: Node) => unshieldCode(collapseWhitespace(rawTextOf(node, shieldCode))).trimEnd()

interface Range {
  start: number
  end: number
  /** Its links are those from here to there in the page's order. */
  firstLink: number
  lastLink: number
}

/** Reads the page once, however deep the candidates lie in each other. */
function pickContainer(root: HTMLElement): HTMLElement | undefined {
  const candidates = new Map<HTMLElement, Range | null>()
  for (const selector of MAIN_SELECTORS) {
    for (const element of root.querySelectorAll(selector)) candidates.set(element, null)
    if (candidates.size >= ENOUGH_CANDIDATES) break
  }
  if (!candidates.size) return undefined

  const links: Range[] = []
  function visit(element: HTMLElement, start: number) {
    const range = { start, end: start, firstLink: links.length, lastLink: 0 }
    if (tagOf(element) === 'a') links.push(range)
    if (candidates.has(element)) candidates.set(element, range)
    return (end: number) => void Object.assign(range, { end, lastLink: links.length })
  }
  const text = rawTextOf(root, (code) => code, visit)
  const lengthOf = lengthsOnOneLine(text)
  const linkTotals = [0]
  for (const link of links) linkTotals.push(linkTotals.at(-1)! + lengthOf(link))

  let best: { element?: HTMLElement; score: number } = { score: 0 }
  for (const [element, range] of candidates) {
    const length = range ? lengthOf(range) : 0
    if (!range || length < minimumLengthOf(element)) continue
    const ownLink = tagOf(element) === 'a' ? 1 : 0
    const inLinks = linkTotals[range.lastLink]! - linkTotals[range.firstLink + ownLink]!
    const score = (length - inLinks) * (isSemantic(element) ? SEMANTIC_BONUS : 1)
    if (score > best.score) best = { element, score }
  }
  if (!best.element) return undefined

  const { start, end } = candidates.get(best.element)!
  const peers = [...candidates].flatMap(([element, range]) => {
    const isBeside = range && (range.end <= start || range.start >= end)
    return isBeside && kindOf(element) === kindOf(best.element!) ? [{ element, length: lengthOf(range) }] : []
  })
  const others = peers.reduce((sum, { length }) => sum + length, 0)
  if (others < lengthOf({ start, end }) * LEAST_LIST_SHARE) return best.element
  return holderOf([best.element, peers[0]!.element, peers.at(-1)!.element])
}

/** Of offers, results or news each may be an article, and the content is what holds them all. A few teasers are no list. */
const kindOf = (element: HTMLElement) =>
  isSemantic(element) ? tagOf(element) : `${tagOf(element)}.${element.getAttribute('class')}`

function holderOf([first, ...others]: HTMLElement[]): HTMLElement | undefined {
  const linesUp = others.map((element) => new Set(lineUp(element)))
  return lineUp(first!).find((element) => linesUp.every((line) => line.has(element)))
}

function lineUp(element: HTMLElement): HTMLElement[] {
  const line = [element]
  for (let at = element.parentNode; at; at = at.parentNode) line.push(at)
  return line
}

/** Answers how long a part of the text is with single blanks, and none at its ends. */
function lengthsOnOneLine(text: string) {
  /** Before each place: the letters, and the gaps that have begun. */
  const letters = new Uint32Array(text.length + 1)
  const gaps = new Uint32Array(text.length + 1)
  for (let at = 0, isGap = false; at < text.length; at++) {
    const wasGap = isGap
    isGap = /\s/.test(text[at]!)
    letters[at + 1] = letters[at]! + (isGap ? 0 : 1)
    gaps[at + 1] = gaps[at]! + (isGap && !wasGap ? 1 : 0)
  }
  const stepAt = (counts: Uint32Array, at: number) => counts[at + 1]! - counts[at]!
  return ({ start, end }: Pick<Range, 'start' | 'end'>) => {
    const inside = letters[end]! - letters[start]!
    if (!inside) return 0
    const endsInGap = 1 - stepAt(letters, end - 1)
    return inside + gaps[end]! - gaps[start]! - stepAt(gaps, start) - endsInGap
  }
}

/** A timetable or a list of offers often stands in a form, for the sake of its buttons. */
const isContentForm = (element: HTMLElement) =>
  tagOf(element) === 'form' && element.querySelector('table, article, li, h1, h2, h3') !== null

/** Of a list of questions that open at a click: without them the answers would stand alone. */
const isHeading = (element: HTMLElement) =>
  tagOf(element) === 'button' &&
  (element.hasAttribute('aria-expanded') || /^(h[1-6]|dt)$/i.test(element.parentNode?.rawTagName ?? ''))

/** What a menu or a search lies in, such as the page's own header. That of an article has its date, or a plan's name. */
function holdersOfMenus(container: HTMLElement): Set<HTMLElement> {
  const holders = new Set<HTMLElement>()
  for (const menu of container.querySelectorAll('nav, ul, form, input'))
    for (let at = menu.parentNode; at && !holders.has(at); at = at.parentNode) holders.add(at)
  return holders
}

function isNoise(element: HTMLElement, withMenu: Set<HTMLElement>): boolean {
  const signature = `${element.getAttribute('class') ?? ''} ${element.id}`.toLowerCase()
  const names = [tagOf(element), ...signature.split(/[\s_-]/)]
  if (names.includes('header') && !withMenu.has(element))
    return names.some((name) => name !== 'header' && NOISE_WORDS.has(name))
  return (
    (NOISE_TAGS.has(tagOf(element)) && !isContentForm(element) && !isHeading(element)) ||
    names.slice(1).some((word) => NOISE_WORDS.has(word))
  )
}

/** Code stays whole: its colouring has classes such as "comment". */
function stripNoise(container: HTMLElement, withMenu = holdersOfMenus(container)) {
  container.childNodes = container.childNodes.filter(
    (node) => !(node instanceof HTMLElement && isNoise(node, withMenu)),
  )
  for (const child of container.children) if (tagOf(child) !== 'pre') stripNoise(child, withMenu)
}
