// Finds the part of a page that is its content, and gives its text.
import { HTMLElement, type Node, parse, TextNode } from 'node-html-parser'
import { oneLine } from '../../foundation/base/unknown-value.ts'
import { collapseWhitespace } from './text.ts'

const words = (list: string) => list.trim().split(/\s+/)

const MAIN_SELECTORS = words(`article main [role=main] .article .post .entry-content .markdown-body
  .rich_media_content #js_content .content #content .main-content`)
const ENOUGH_CANDIDATES = 6
/** Of a container that is only guessed from its name. */
const MIN_GUESSED_CHARS = 40
const SEMANTIC_BONUS = 1.35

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
  const pageText = () => blockTextOf(root.querySelector('body') ?? root)
  const container = pickContainer(root)
  if (!container) return { title, text: pageText(), mode: 'plain', matched: false }

  stripNoise(container)
  const text = blockTextOf(container)
  const fallback = text.length < minimumLengthOf(container) ? pageText() : ''
  return fallback.length > text.length
    ? { title, text: fallback, mode: 'plain', matched: true }
    : { title, text, mode: 'main', matched: true }
}

const tagOf = (element: HTMLElement) => element.rawTagName?.toLowerCase()

const isSemantic = (element: HTMLElement) =>
  ['article', 'main'].includes(tagOf(element)) || element.getAttribute('role') === 'main'

const minimumLengthOf = (element: HTMLElement) => (isSemantic(element) ? 1 : MIN_GUESSED_CHARS)

function rawTextOf(node: Node, shieldCode = (code: string) => code): string {
  if (node instanceof TextNode) return node.text
  if (!(node instanceof HTMLElement) || SILENT_TAGS.has(tagOf(node))) return ''
  const inner = node.childNodes.map((child) => rawTextOf(child, shieldCode)).join('')
  if (tagOf(node) === 'pre') return `\n${shieldCode(inner)}\n`
  return BLOCK_TAGS.has(tagOf(node)) ? `\n${inner}\n` : inner
}

/** Code keeps its indentation: these two, which are no characters of any text, stand for its blanks meanwhile. */
function blockTextOf(node: Node): string {
  const text = rawTextOf(node, (code) => code.replaceAll(' ', '\uFDD0').replaceAll('\t', '\uFDD1'))
  return collapseWhitespace(text).replaceAll('\uFDD0', ' ').replaceAll('\uFDD1', '\t').trimEnd()
}

const textLength = (node: Node) => oneLine(rawTextOf(node)).length

function scoreOf(candidate: HTMLElement): number {
  const length = textLength(candidate)
  if (length < minimumLengthOf(candidate)) return 0
  const inLinks = candidate.querySelectorAll('a').reduce((sum, link) => sum + textLength(link), 0)
  return (length - inLinks) * (isSemantic(candidate) ? SEMANTIC_BONUS : 1)
}

function pickContainer(root: HTMLElement): HTMLElement | undefined {
  const candidates = new Set<HTMLElement>()
  for (const selector of MAIN_SELECTORS) {
    for (const element of root.querySelectorAll(selector)) candidates.add(element)
    if (candidates.size >= ENOUGH_CANDIDATES) break
  }
  let best: { element?: HTMLElement; score: number } = { score: 0 }
  for (const element of candidates) {
    const score = scoreOf(element)
    if (score > best.score) best = { element, score }
  }
  return best.element
}

function isNoise(element: HTMLElement): boolean {
  const signature = `${element.getAttribute('class') ?? ''} ${element.id}`.toLowerCase()
  return NOISE_TAGS.has(tagOf(element)) || signature.split(/[\s_-]/).some((word) => NOISE_WORDS.has(word))
}

/** Code stays whole: its colouring has classes such as "comment". */
function stripNoise(container: HTMLElement) {
  container.childNodes = container.childNodes.filter((node) => !(node instanceof HTMLElement && isNoise(node)))
  for (const child of container.children) if (tagOf(child) !== 'pre') stripNoise(child)
}
