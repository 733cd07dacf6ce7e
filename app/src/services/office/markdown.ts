// The Markdown that Word, PDF and PowerPoint files are made from: its head, its blocks, and the charts and pictures in it.
import { existsSync, readFileSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import querystring from 'node:querystring'
import { fileURLToPath } from 'node:url'
import { marked, Renderer, type Token, Tokenizer, type Tokens, type TokensList } from 'marked'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { decodeWithSharp } from '../files/sharp-codec.ts'
import { parseFrontmatter, type SkillMeta } from '../skills/frontmatter.ts'
import { decodeText, type Input, refuse } from './format.ts'
import { type Formula, formulaAt } from './math.ts'
import { fitColumns } from './text-width.ts'

/** 600*400*300 and 单价*数量 are products. A foreign name behind Chinese is set off: 学名*Homo sapiens*. */
const PRODUCT = /^(?:[\p{L}\p{N})）%]\*[\p{N}\p{Script=Han}(（]|[\p{N})）%]\*\p{L})/u
/** No element, but something to be filled in, such as `<name>`: nothing ends it. */
const PLACEHOLDER = /^<(?!(?:br|hr|img|input|li|p)\b)([a-z][\w-]*)\b[^>]*>(?![\s\S]*<\/\1\b)/i
/** Signs that begin a line of a formula, such as `-`, begin no list. */
const FORMULA_BLOCK = /^ {0,3}(\$\$[^$]+\$\$|\\\[.+?\\\])[ \t]*(?:\n|$)/s
const SENTENCE_SIGN = /[\u3000-\u303f\uff01-\uff5e“”‘’—…]/

/** What a row has more than its heading would be left out, such as the end of $|x-2|<3$. */
function refuseLostCells({ raw, header }: Tokens.Table) {
  const cellsOf = (row: string) => row.replace(/^\s*\||\\./g, '_').split('|')
  const rows = raw.split('\n').slice(2)
  const wrong = rows.find((row) =>
    cellsOf(row)
      .slice(header.length)
      .some((cell) => cell.trim()),
  )
  if (wrong) refuse(`表格的这一行比表头多出几格：${wrong.trim()}。格子里的 | 要写成 \\|，公式和代码里的也是`)
}

marked.use({
  breaks: true, // who writes an address or a list of names in lines means lines
  tokenizer: {
    del: () => undefined, // 3~5天，7~10天
    emStrong: (text, _, before) => (PRODUCT.test(before + text) ? undefined : false),
    html: (text) => (PLACEHOLDER.test(text) ? undefined : false),
    table(text) {
      const table = Tokenizer.prototype.table.call(this, text)
      if (table) refuseLostCells(table)
      return table
    },
    tag: (text) => (PLACEHOLDER.test(text) ? undefined : false),
    url(text) {
      return Tokenizer.prototype.url.call(this, text.split(SENTENCE_SIGN)[0]!)
    },
  },
  extensions: [
    {
      name: 'formula',
      level: 'inline',
      start: (text) => text.search(/\$|\\[([]/),
      tokenizer(text, tokens) {
        const formula = this.lexer.state.inRawBlock ? undefined : formulaAt(text, tokens.at(-1)?.raw)
        return formula && { type: 'formula', ...formula }
      },
      renderer: (token) => (token as Tokens.Generic & Formula).markup,
    },
    {
      name: 'formulaBlock',
      level: 'block',
      start: (text) => text.search(/^ {0,3}(\$\$|\\\[)/m),
      tokenizer(text) {
        const [raw = '', written = ''] = FORMULA_BLOCK.exec(text) ?? []
        const formula = formulaAt(written)
        if (formula?.raw !== written) return // as in \[ 3 + 5 = \] ____, up to the end of the next one
        return { type: 'formulaBlock', raw, text: '', tokens: [{ type: 'formula', ...formula }] }
      },
    },
    {
      // Beside Chinese quotation marks and brackets the rules for English would leave the signs standing: 的**“重点”**是
      name: 'emphasis',
      level: 'inline',
      start: (text) => text.search(/\*\*|~~/),
      tokenizer(text) {
        const [raw, sign, inner] = /^(\*\*|~~)(?=[^\s*~])(.*?[^\s*~])\1(?!\*)/s.exec(text) ?? []
        if (!raw) return
        return { type: sign === '**' ? 'strong' : 'del', raw, text: inner, tokens: this.lexer.inlineTokens(inner!) }
      },
    },
    {
      name: 'noteMark',
      level: 'inline',
      start: (text) => text.indexOf('[^'),
      tokenizer(text) {
        const [raw, id] = /^\[\^([^\]\s]+)\]/.exec(text) ?? []
        return raw ? { type: 'noteMark', raw, id: encodeURIComponent(id!) } : undefined
      },
      renderer: ({ id }) => `<sup><a id="mark-${id}" href="#note-${id}" role="doc-noteref">${id}</a></sup>`,
    },
    {
      name: 'note',
      level: 'block',
      start: (text) => text.search(/^\[\^/m),
      tokenizer(text) {
        const [raw, id, note] = /^\[\^([^\]\s]+)\]:[ \t]*(.+(?:\n[ \t]+\S.*)*)(?:\n|$)/.exec(text) ?? []
        if (!raw) return
        const tokens = this.lexer.inlineTokens(note!.replace(/\n\s+/g, ' '))
        return { type: 'note', raw, id: encodeURIComponent(id!), tokens }
      },
      childTokens: ['tokens'],
      renderer({ id, tokens }) {
        const mark = `<sup><a href="#mark-${id}">${id}</a></sup>`
        return `<p id="note-${id}" role="doc-footnote">${mark} ${this.parser.parseInline(tokens!)}</p>\n`
      },
    },
  ],
})

/** With a unit behind it, or a stroke for none. */
const AMOUNT = /^[-+−]?\s?[¥￥$€]?\s?\d[\d,，.]*\s?[^\d\s]{0,4}$|^[-—–/]*$/

/** Where the writer gave a column none: amounts end below each other, and the numbers of the rows stand centred. */
function alignColumns({ header, rows }: Tokens.Table) {
  header.forEach((head, at) => {
    const cells = rows.map((row) => row[at]!)
    const texts = cells.map(({ tokens }) => plainText(tokens).trim())
    if (head.align || !texts.some((text) => /\d/.test(text)) || !texts.every((text) => AMOUNT.test(text))) return
    const align = texts.every((text, row) => !text || text === String(row + 1)) ? 'center' : 'right'
    for (const cell of [head, ...cells]) cell.align = align
  })
}

/** Paths as people have them, with spaces, brackets and the strokes of Windows, are no addresses in Markdown. */
const PICTURE = /(!\[[^\]\n]*\]\()([^<>\n]*?\.(?:png|jpe?g|webp|gif|bmp|tiff?|heic|svg))\)/gi
const quotePaths = (text: string) =>
  text.replace(PICTURE, (_, start, path) => `${start}<${path.replaceAll('\\', '/')}>)`)

/** Paragraphs are indented by their style. */
const TYPED_INDENT = /^\u3000+/gm

export interface MarkdownSource {
  /** Such as `title`, `author`, `header`. Every value is a text. */
  meta: SkillMeta
  blocks: TokensList
}

export function readMarkdown({ path, bytes }: Input): MarkdownSource {
  const text = decodeText(bytes)
  if (text.includes('\0')) refuse(`这不是 Markdown：${path}。先单用 --input 读出它的文字，整理成 Markdown 再用`)
  const { meta, body } = parseFrontmatter(text)
  const blocks = marked.lexer(quotePaths(body.replace(TYPED_INDENT, '')))
  void marked.walkTokens(blocks, (token) => {
    if (token.type === 'table') alignColumns(token as Tokens.Table)
    if (token.type === 'formulaBlock') token.type = 'paragraph' // sooner, the lexer would join it to the next one
  })
  return { meta, blocks }
}

/**
 * For documents that show their title above the text: writers often repeat it as the first heading, or give it only
 * there. The headings that remain begin at the first level.
 */
export function takeTitle({ meta, blocks }: MarkdownSource): { title: string; blocks: Token[] } {
  const headings = blocks.filter((block): block is Tokens.Heading => block.type === 'heading')
  const [first, ...others] = headings
  const isTitle =
    first &&
    first === blocks.find(({ type }) => type !== 'space') &&
    (meta.title ? first.text === meta.title : others.every(({ depth }) => depth > first.depth))
  const chapters = isTitle ? others : headings
  const top = Math.min(...chapters.map(({ depth }) => depth))
  for (const chapter of chapters) chapter.depth -= top - 1
  return isTitle
    ? { title: plainText(first.tokens), blocks: blocks.filter((block) => block !== first) }
    : { title: meta.title ?? '', blocks }
}

/** The line that a writer puts above a table or below a chart; not a sentence that begins like it. */
const CAPTION = /^(图|表|Figure|Table)\s*\d.*[^。；：:.\n]$/

const PIXELS_PER_CHARACTER = 14
const CELL_PADDING = 16

/** Sets captions and pictures apart from the text, and gives the columns of tables their widths. */
export class DocumentRenderer extends Renderer {
  /** In pixels, between the margins. */
  readonly width: number

  constructor(width: number) {
    super()
    this.width = width
  }

  override table(token: Tokens.Table) {
    const texts = [token.header, ...token.rows].map((row) => row.map(({ tokens }) => plainText(tokens)))
    const { widths, isDense } = fitColumns(texts, this.width, PIXELS_PER_CHARACTER, CELL_PADDING)
    const columns = widths.map((width) => `<col width="${Math.round(width)}">`).join('')
    const start = `<table${isDense ? ' class="dense"' : ''} style="width: ${this.width}px">`
    return super.table(token).replace('<table>', `${start}<colgroup>${columns}</colgroup>`)
  }

  override paragraph(token: Tokens.Paragraph) {
    const text = this.parser.parseInline(token.tokens)
    if (CAPTION.test(token.text)) return `<p class="caption">${text}</p>`
    const [first, ...rest] = token.tokens
    if (first?.type !== 'image' || rest.length) return this.textParagraph(text, token)
    const caption = this.text({ type: 'text', raw: first.text, text: first.text })
    return `<p class="picture">${text}</p>${caption && `<p class="caption">${caption}</p>`}`
  }

  textParagraph(text: string, _token: Token) {
    return `<p>${text}</p>`
  }
}

/** Without its marks. */
export const plainText = (tokens: Token[] = []): string =>
  tokens
    .map((token) => {
      if (token.type === 'br' || /^<br\b/i.test(token.raw)) return '\n'
      if (token.type === 'html') return ''
      if (token.type === 'text') return token.raw // `text` has `&lt;` for `<`
      return 'tokens' in token ? plainText(token.tokens) : 'text' in token ? token.text : ''
    })
    .join('')

const CHART_TYPES = ['column', 'bar', 'line', 'pie'] as const
export type ChartType = (typeof CHART_TYPES)[number]

export const chartTypeOf = (name: unknown = 'column'): ChartType =>
  CHART_TYPES.find((type) => type === name) ?? refuse(`图表类型 ${name} 不支持。可用：${CHART_TYPES.join(' ')}`)

export interface Chart {
  type: ChartType
  title: string
  categories: string[]
  series: { name: string; values: (number | null)[] }[]
}

/** Nothing where a month, say, is still to come. */
const numberIn = ({ text }: Tokens.TableCell) => (text ? Number(text.replace(/[,，\s¥￥$€%]/g, '')) : null)

/**
 * A fenced block named `chart`: lines such as `type: column` and `title: …`, then a table whose first column names the
 * categories and whose other columns are the series. Null for every other block.
 */
export function chartOf(block: Token): Chart | null {
  if (block.type !== 'code' || block.lang !== 'chart') return null
  const table = marked.lexer(block.text.replace(/^.*?(?=^\s*\|)/ms, '')).find((token) => token.type === 'table')
  const settings = Object.fromEntries(
    [...(block.text as string).matchAll(/^(\w+):[ \t]*(.*)$/gm)].map(([, key, value]) => [key, value!.trim()]),
  )
  const type = chartTypeOf(settings.type)
  if (!table)
    refuse(
      `图表${settings.title ?? ''}里没有数据：在 type、title 之后写一个 Markdown 表格，第一列是类别，其余每列一个系列`,
    )
  const { header, rows } = table as Tokens.Table
  const series = header
    .slice(1)
    .map(({ text: name }, at) => ({ name, values: rows.map((row) => numberIn(row[at + 1]!)) }))
  const wrong = rows.flatMap((row) => row.slice(1)).find((cell) => Number.isNaN(numberIn(cell)))
  if (wrong) refuse(`图表${settings.title ?? ''}的数据里有不是数字的内容：${wrong.text}`)
  return { type, title: settings.title ?? '', categories: rows.map(([cell]) => cell!.text), series }
}

export interface Picture {
  bytes: Uint8Array
  mime: 'image/png' | 'image/jpeg'
  width: number
  height: number
  /** Of its file, which is more than one picture if a scanner wrote it. */
  pages: number
}

/** Enough for a whole page in print. */
const MAX_PICTURE_EDGE = 2000
const PHOTO_QUALITY = 88

/** `href` as the Markdown has it, from the folder of its file. Turned upright, and no larger than print needs. `page` counts from 0. */
export async function readPicture(href: string, source: Input, page = 0): Promise<Picture> {
  if (/^(https?|data):/i.test(href)) refuse(`图片要先存成本机文件：${href.slice(0, 100)}`)
  const written = resolve(dirname(source.path), href)
  const path = href.startsWith('file:')
    ? fileURLToPath(href)
    : existsSync(written)
      ? written
      : querystring.unescape(written)
  try {
    const bytes = readFileSync(path)
    const image = await decodeWithSharp(bytes, page)
    if (!image) throw new Error('尺寸为 0')
    const scale = Math.min(1, MAX_PICTURE_EDGE / Math.max(image.width, image.height))
    const [width, height] = [Math.round(image.width * scale), Math.round(image.height * scale)]
    const isPhoto = /\.(jpe?g|heic|webp|tiff?)$/i.test(path)
    const encoded = await image.encode(width, height, isPhoto ? PHOTO_QUALITY : undefined)
    return { bytes: encoded, mime: isPhoto ? 'image/jpeg' : 'image/png', width, height, pages: image.pages ?? 1 }
  } catch (error) {
    refuse(`图片读不出来：${path}（${messageOf(error)}）`)
  }
}
