// What is on each slide, as the Markdown behind them says.
import { marked, type Token, type Tokens } from 'marked'
import { type Input, refuse } from '../format.ts'
import { type Chart, chartOf, type Picture, plainText, readMarkdown, readPicture } from '../markdown.ts'

/**
 * Styles nest by being copied inward, so bold text inside a link becomes a single run with both
 * `bold` and `href`.
 */
export interface Run {
  text: string
  bold?: boolean
  italic?: boolean
  strike?: boolean
  isCode?: boolean
  href?: string
}

/** A paragraph. */
export interface Line {
  runs: Run[]
  /**
   * Depth of nesting in lists, from zero; text outside a list is at zero too.
   */
  level: number
  /** A number stands for itself. */
  mark?: 'bullet' | number
  isHeading?: boolean
  isQuote?: boolean
}

export type Visual =
  | { kind: 'picture'; picture: Picture; text: string }
  | { kind: 'chart'; chart: Chart }
  | { kind: 'table'; rows: Run[][][]; aligns: Tokens.TableCell['align'][] }

/** Texts and pictures that stay together. */
export interface Block {
  lines: Line[]
  visuals: Visual[]
}

export interface Slide {
  kind: 'cover' | 'section' | 'content'
  title: string
  /** Above the columns. */
  lead: Block
  /** One for each smaller heading. */
  columns: Block[]
  /**
   * One entry for each comment or footnote, joined by line breaks when the slide is drawn.
   */
  notes: string[]
}

/** Narrower ones hold no text that can be read from afar. */
const MAX_COLUMNS = 3

/** The speaker's notes. */
const COMMENT = /<!--([\s\S]*?)-->/g

const emptyBlock = (): Block => ({ lines: [], visuals: [] })
export const isEmpty = ({ lines, visuals }: Block) => !lines.length && !visuals.length

/**
 * Flattens nested inline tokens, each wrapper adding its flag to a copy of the style it was given.
 * `**a *b***` becomes a bold "a " and a bold italic "b". Images yield no run here because `addTo`
 * collects them on its own.
 */
function runsOf(tokens: Token[] = [], style: Omit<Run, 'text'> = {}): Run[] {
  return tokens.flatMap((token): Run[] => {
    if (token.type === 'strong') return runsOf(token.tokens, { ...style, bold: true })
    if (token.type === 'em') return runsOf(token.tokens, { ...style, italic: true })
    if (token.type === 'del') return runsOf(token.tokens, { ...style, strike: true })
    if (token.type === 'link') return runsOf(token.tokens, { ...style, href: token.href })
    if (token.type === 'image') return []
    if (token.type === 'codespan') return [{ ...style, text: token.text, isCode: true }]
    if ('tokens' in token && token.tokens) return runsOf(token.tokens, style)
    return [{ ...style, text: plainText([token]) }]
  })
}

/** Line breaks of the writer are paragraphs of their own. */
function linesOf(runs: Run[], look: Omit<Line, 'runs'>): Line[] {
  const lines: Line[] = [{ ...look, runs: [] }]
  for (const run of runs)
    for (const [at, text] of run.text.split('\n').entries()) {
      // Only the first line keeps the mark. A bullet with "one\ntwo" gives a marked line and an
      // unmarked one at the same level.
      if (at) lines.push({ ...look, mark: undefined, runs: [] })
      if (text) lines.at(-1)!.runs.push({ ...run, text })
    }
  // Lines of nothing but blanks go, so a list item that holds just an image leaves no empty bullet
  // behind.
  return lines.filter(({ runs: [...words] }) => words.some(({ text }) => text.trim()))
}

function listLines({ items, ordered, start }: Tokens.List, level: number): Line[] {
  return items.flatMap((item, index) => {
    // An ordered list may begin anywhere: with a start of 3, the items get 3, 4 and 5.
    const mark = ordered ? Number(start) + index : 'bullet'
    // Only the first token of an item carries its mark; further paragraphs in it stand unmarked at
    // the same level, and an inner list goes one level deeper.
    return item.tokens.flatMap((token, at) =>
      token.type === 'list'
        ? listLines(token as Tokens.List, level + 1)
        : linesOf(runsOf('tokens' in token ? token.tokens : [token]), { level, mark: at ? undefined : mark }),
    )
  })
}

/**
 * Charts are tried before the other kinds, so a token that `chartOf` accepts isn't also set as a
 * table or as code. What no branch takes is refused unless nothing but tags is in it.
 */
async function addTo(block: Block, token: Token, source: Input) {
  const chart = chartOf(token)
  if (chart) block.visuals.push({ kind: 'chart', chart })
  else if (token.type === 'table') {
    // The header becomes row 0, which the layout repeats on further pages and the drawing colours.
    const { header, rows } = token as Tokens.Table
    block.visuals.push({
      kind: 'table',
      rows: [header, ...rows].map((row) => row.map((cell) => runsOf(cell.tokens))),
      aligns: header.map(({ align }) => align),
    })
  } else if (token.type === 'list') block.lines.push(...listLines(token as Tokens.List, 0))
  else if (token.type === 'blockquote')
    for (const inner of token.tokens ?? [])
      block.lines.push(...linesOf(runsOf('tokens' in inner ? inner.tokens : []), { level: 0, isQuote: true }))
  else if (token.type === 'code') block.lines.push(...linesOf([{ text: token.text, isCode: true }], { level: 0 }))
  else if (token.type === 'paragraph') block.lines.push(...linesOf(runsOf(token.tokens), { level: 0 }))
  else if (token.raw.replace(/<[^>]*>/g, '').trim())
    refuse(`幻灯片里放不下 HTML：${token.raw.slice(0, 100)}。写成 Markdown`)
  // The walk goes into list items, quotes and table cells as well. Pictures are read one after
  // another, so they keep the order of the text.
  const images: Tokens.Image[] = []
  void marked.walkTokens([token], (inner) => void (inner.type === 'image' && images.push(inner as Tokens.Image)))
  for (const { href, text } of images)
    block.visuals.push({ kind: 'picture', picture: await readPicture(href, source), text })
}

/** What the audience doesn't see, and a footnote, which has no place on a slide. */
function notesIn(token: Token): string[] {
  if (token.type === 'note') return [plainText(token.tokens)]
  // HTML without a comment gives an empty list, and the caller then treats the token as content.
  return token.type === 'html' ? [...token.text.matchAll(COMMENT)].map(([, note]) => note!.trim()) : []
}

const newSlide = (title: string): Slide => ({ kind: 'content', title, lead: emptyBlock(), columns: [], notes: [] })

/**
 * All lines come before all visuals afterwards, so a picture no longer stands next to the heading
 * it was under.
 */
function merge(blocks: Block[]): Block {
  return { lines: blocks.flatMap(({ lines }) => lines), visuals: blocks.flatMap(({ visuals }) => visuals) }
}

/** Such as a subtitle, a name and a date. */
const isCover = ({ lead, columns }: Slide) =>
  !columns.length &&
  !lead.visuals.length &&
  lead.lines.length <= 3 &&
  lead.lines.every(({ mark, runs }) => !mark && runs.reduce((sum, { text }) => sum + text.length, 0) <= 35)

export interface Deck {
  title: string
  slides: Slide[]
}

/** A heading of the first or second level begins a slide, and `---` one more with the same title. */
export async function readDeck(source: Input): Promise<Deck> {
  const { meta, blocks } = readMarkdown(source)
  const slides: Slide[] = []
  // A break only takes effect when content follows. "# A", text, `---`, text makes two slides
  // titled A, while a `---` at the end or right before a heading adds none.
  let isBreak = true
  for (const token of blocks) {
    if (token.type === 'heading' && token.depth <= 2) {
      slides.push(newSlide(plainText(token.tokens)))
      isBreak = false
      continue
    }
    if (token.type === 'hr') isBreak = true
    if (token.type === 'hr' || token.type === 'space') continue
    const notes = notesIn(token)
    // A note alone begins no slide unless there is none yet, so one written just after `---` still
    // belongs to the slide before.
    if (!slides.length || (isBreak && !notes.length)) slides.push(newSlide(slides.at(-1)?.title ?? meta.title ?? ''))
    const slide = slides.at(-1)!
    slide.notes.push(...notes)
    // `isBreak` stays as it is here, so content after the note can still begin the new slide.
    if (notes.length) continue
    isBreak = false
    if (token.type === 'heading') {
      const heading = { runs: runsOf(token.tokens), level: 0, isHeading: true }
      // Whatever follows goes into this last column until the next heading; before the first one
      // it goes into the lead.
      slide.columns.push({ lines: [heading], visuals: [] })
    } else await addTo(slide.columns.at(-1) ?? slide.lead, token, source)
  }
  for (const slide of slides) {
    const isSplit = slide.columns.length > 1 && slide.columns.length <= MAX_COLUMNS
    // One column, or more than `MAX_COLUMNS`, is folded into the lead with its heading as a line
    // there. Two or three stay side by side.
    if (!isSplit) Object.assign(slide, { lead: merge([slide.lead, ...slide.columns]), columns: [] })
    if (isEmpty(slide.lead) && !slide.columns.length) slide.kind = 'section'
  }

  const [first] = slides
  // A first slide with only a title was made a section above and turns into the cover here. If its
  // title differs from the one in the metadata, a cover is put before it instead.
  if (first && isCover(first) && (!meta.title || first.title === meta.title)) first.kind = 'cover'
  else if (meta.title) slides.unshift({ ...newSlide(meta.title), kind: 'cover' })
  const byline = [meta.author, meta.date].filter(Boolean).join('　')
  // These lines are added after `isCover` has judged the slide, so they don't count towards its
  // limit of three.
  if (slides[0]?.kind === 'cover')
    for (const text of [meta.subtitle, byline]) if (text) slides[0].lead.lines.push({ runs: [{ text }], level: 0 })
  return { title: meta.title ?? first?.title ?? '', slides }
}
