// Makes a Word document from Markdown. The library turns HTML into Word's own styles, lists and notes, so the Markdown
// takes that road; tables get their widths here, and pictures and charts their places.
import {
  Document,
  Footer,
  Header,
  Packer,
  PageBreak,
  PageNumber,
  PageOrientation,
  Paragraph,
  type Table,
  TableOfContents,
  TextRun,
} from 'docx'
import { ChartRun } from 'docx/charts'
import { htmlToContent } from 'docx/html'
import { estimatePageNumbersWith } from 'docx/layout'
import { marked, Renderer, type Token, type Tokens } from 'marked'
import { type Input, refuse } from '../format.ts'
import { type Chart, chartOf, type Picture, readMarkdown, readPicture, takeTitle } from '../markdown.ts'
import { looksOf } from './styles.ts'

const A4 = { width: 11906, height: 16838 }
const MARGIN = 1440
const TWIPS_PER_PIXEL = 15

const STYLE_MAP = {
  'body > p': 'BodyText',
  'blockquote p': 'Quote',
  pre: 'Code',
  code: 'CodeText',
  'th, td, td p': 'TableText',
  'p.picture': 'Picture',
  'p.caption': 'Caption',
  'p.caption:has(+ table)': 'TableCaption',
}
const STYLE_SHEET = `
  blockquote { margin: 0 }
  pre, code { font-family: initial }
  img { max-height: 4.5in }
  table { width: 100% }
  th, td { border: 0.5pt solid #a6a6a6; padding: 2pt 5pt; vertical-align: middle }
  th { background-color: #e7ecf4 }
`

/** A Chinese character is one wide. */
const widthOf = (text: string) => [...text].reduce((sum, sign) => sum + (sign > '\u2e80' ? 1 : 0.55), 0)
const PIXELS_PER_CHARACTER = 14
const CELL_PADDING = 16

/** Columns that need less than their share get what they need, and the long texts wrap in what is left. */
function columnWidths({ header, rows }: Tokens.Table, available: number): number[] {
  const needed = header.map((head, at) => {
    const longest = Math.max(...[head, ...rows.map((row) => row[at]!)].map(({ text }) => widthOf(text)))
    return longest * PIXELS_PER_CHARACTER + CELL_PADDING
  })
  const sum = needed.reduce((left, right) => left + right)
  if (sum <= available) return needed.map((width) => Math.round((width / sum) * available))
  const widths: number[] = []
  let left = available
  const byNeed = needed.map((width, at) => ({ width, at })).sort((one, other) => one.width - other.width)
  for (const [place, { width, at }] of byNeed.entries()) {
    widths[at] = Math.round(Math.min(width, left / (needed.length - place)))
    left -= widths[at]
  }
  return widths
}

/** The line that a writer puts above a table or below a chart; not a sentence that begins like it. */
const CAPTION = /^(图|表|Figure|Table)\s*\d.*[^。；：:.\n]$/

class WordRenderer extends Renderer {
  readonly pageWidth: number

  constructor(pageWidth: number) {
    super()
    this.pageWidth = pageWidth
  }

  override table(token: Tokens.Table) {
    const columns = columnWidths(token, this.pageWidth).map((width) => `<col width="${width}">`)
    return super.table(token).replace('<table>', `<table><colgroup>${columns.join('')}</colgroup>`)
  }

  override paragraph(token: Tokens.Paragraph) {
    if (CAPTION.test(token.text)) return `<p class="caption">${this.parser.parseInline(token.tokens)}</p>`
    const [first, ...rest] = token.tokens
    if (first?.type !== 'image' || rest.length) return super.paragraph(token)
    const caption =
      first.text && `<p class="caption">${this.text({ type: 'text', raw: first.text, text: first.text })}</p>`
    return `<p class="picture">${this.image(first as Tokens.Image)}</p>${caption}`
  }
}

/** Gives each picture a name that needs no escaping. */
async function takePictures(blocks: Token[], source: Input): Promise<Map<string, Picture>> {
  const pictures = new Map<string, Picture>()
  let count = 0
  const reads = marked.walkTokens(blocks, async (token) => {
    if (token.type !== 'image') return
    const { href } = token
    token.href = `picture${++count}`
    pictures.set(token.href, await readPicture(href, source))
  })
  await Promise.all(reads)
  return pictures
}

const chartRun = ({ type, title, categories, series }: Chart) =>
  new ChartRun({
    type,
    title,
    categories,
    series,
    transformation: { width: 540, height: 300 },
    ...(type === 'pie' ? { dataLabels: { percentage: true } } : { legend: series.length > 1 ? {} : false }),
  } as ConstructorParameters<typeof ChartRun>[0])

/** A chart ends a piece of the HTML, whose last paragraph then holds it. */
function contentOf(blocks: Token[], pictures: Map<string, Picture>, width: number): (Paragraph | Table)[] {
  const options = { ...marked.defaults, renderer: new WordRenderer(width) }
  const notes = new Map(
    blocks.flatMap((block) => (block.type === 'note' ? [[block.id, marked.parser([block], options)]] : [])),
  )
  const content: (Paragraph | Table)[] = []
  let piece: Token[] = []

  function convert(end = '') {
    const html = marked.parser(piece, options)
    const marks = new Set([...html.matchAll(/ href="#note-(.+?)"/g)].map(([, id]) => id!))
    const notesOfPiece = [...marks].map((id) => notes.get(id) ?? refuse(`脚注 [^${decodeURIComponent(id)}] 没有内容`))
    piece = []
    content.push(
      ...htmlToContent(html + notesOfPiece.join('') + end, {
        images: (name) => pictures.get(name)?.bytes,
        maxImageWidth: width * 0.8,
        stylesheet: STYLE_SHEET,
        styleMap: STYLE_MAP,
        onWarning: ({ message }) => refuse(`Markdown 里有 Word 文件放不下的内容：${message}`),
      }),
    )
  }

  for (const block of blocks) {
    const chart = chartOf(block)
    if (chart) {
      convert('<p class="picture"></p>')
      ;(content.at(-1) as Paragraph).addRunToFront(chartRun(chart))
    } else if (block.type !== 'note') piece.push(block)
  }
  convert()
  return content
}

/** Chinese as soon as more than a name is. */
const isChineseText = (text: string) => (text.match(/\p{Script=Han}/gu)?.length ?? 0) > text.length / 20

export async function makeWord(sources: Input[]): Promise<Uint8Array> {
  const [source] = sources
  if (!source || sources.length > 1) refuse('Word 文件由一个 Markdown 文件生成')
  const markdown = readMarkdown(source)
  const { meta } = markdown
  const { title, blocks } = takeTitle(markdown)
  const isChinese = isChineseText(source.bytes.toString('utf8'))
  const isLandscape = meta.landscape === 'true'
  const width = Math.round(((isLandscape ? A4.height : A4.width) - 2 * MARGIN) / TWIPS_PER_PIXEL)

  const byline = [meta.author, meta.date].filter(Boolean).join(isChinese ? '　' : ' · ')
  const front = [
    ...(title ? [new Paragraph({ text: title, style: 'Title' })] : []),
    ...(byline ? [new Paragraph({ text: byline, style: 'Subtitle' })] : []),
    ...(meta.toc === 'true'
      ? [
          new Paragraph({ text: isChinese ? '目录' : 'Contents', style: 'ContentsHeading' }),
          new TableOfContents(undefined, { headingStyleRange: '1-3', hyperlink: true }),
          new Paragraph({ children: [new PageBreak()] }),
        ]
      : []),
  ]
  const text = contentOf(blocks, await takePictures(blocks, source), width)

  const document = new Document({
    ...looksOf(isChinese),
    title,
    creator: meta.author ?? '',
    pageNumbers: estimatePageNumbersWith({ guess: true }),
    sections: [
      {
        properties: {
          page: {
            size: { ...A4, orientation: isLandscape ? PageOrientation.LANDSCAPE : PageOrientation.PORTRAIT },
            margin: { top: MARGIN, right: MARGIN, bottom: MARGIN, left: MARGIN },
          },
        },
        headers: meta.header
          ? { default: new Header({ children: [new Paragraph({ text: meta.header, style: 'Header' })] }) }
          : {},
        footers: {
          default: new Footer({
            children: [
              new Paragraph({
                style: 'Footer',
                children: [
                  new TextRun({
                    children: [
                      meta.footer ? `${meta.footer}　` : '',
                      PageNumber.CURRENT,
                      ' / ',
                      PageNumber.TOTAL_PAGES,
                    ],
                  }),
                ],
              }),
            ],
          }),
        },
        children: [...front, ...text],
      },
    ],
  })
  return Packer.toBuffer(document)
}
