// Turns Markdown into Word's paragraphs and tables. The library does that for HTML, with Word's own styles, lists and
// notes, so the Markdown takes that road; tables get their widths here, and pictures and charts their places.
import { Paragraph, Table } from 'docx'
import { ChartRun } from 'docx/charts'
import { htmlToContent } from 'docx/html'
import { marked, type Token } from 'marked'
import { COLORS } from '../design.ts'
import { type Input, refuse } from '../format.ts'
import { type Chart, chartOf, DocumentRenderer, type Picture, readPicture } from '../markdown.ts'

const STYLE_MAP = {
  'body > p': 'BodyText',
  'p.flush': 'Salutation',
  '[role=doc-footnote]': 'FootnoteText',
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
  .dense td, .dense th { font-size: 9pt; padding: 2pt 3pt }
  table + p, table + ul, table + ol, table + blockquote { margin-top: 8pt }
  tr { break-inside: avoid }
  th, td { border: 0.5pt solid #bfbfbf; padding: 2pt 5pt; vertical-align: middle }
  th { background-color: #${COLORS.tint} }
  p:not(.caption):has(+ table), ul:has(+ table), ol:has(+ table) { margin-bottom: 6pt }
  p[align=right] { margin-top: 12pt }
  math { margin: auto }
  hr { border-top: 0.75pt solid #bfbfbf }
  ul:has(> li > input) { list-style-type: none }
`

/** What a Chinese letter doesn't indent: whom it is for, and its last word. */
const FLUSH = /^(致[：:]|敬礼)/

/** Each line is indented, and none but a full one reaches the margin. */
function chineseParagraph(text: string, isOpening: boolean): string {
  const lines = text.split(/<br\s*\/?>/)
  const isFlush = (line: string) => FLUSH.test(line) || (isOpening && /[：:]$/.test(line))
  return lines.map((line) => `<p${isFlush(line) ? ' class="flush"' : ''}>${line}</p>`).join('')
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

function chartRun({ type, title, categories, series }: Chart): ChartRun {
  const shared = {
    title,
    categories,
    series,
    transformation: { width: 540, height: 300 },
    chartArea: { border: 'none' },
  } as const
  if (type === 'pie') return new ChartRun({ ...shared, type, dataLabels: { percentage: true } })
  const isWhole = series.every(({ values }) => values.every(Number.isInteger))
  return new ChartRun({
    ...shared,
    type,
    ...(series.length === 1 && { legend: false }),
    valueAxis: { ...(isWhole && { numberFormat: '#,##0' }), ...(type === 'bar' && { crossesAt: 'maximum' }) },
    ...(type === 'bar' && { categoryAxis: { reverseOrder: true } }), // the first on top, as in the table
  })
}

/** `width` is in pixels, between the margins. */
export async function contentOf(blocks: Token[], source: Input, width: number, isChinese: boolean) {
  const pictures = await takePictures(blocks, source)
  const opening = blocks.find(({ type }) => type !== 'space')
  const renderer = new DocumentRenderer(width)
  if (isChinese) renderer.textParagraph = (text, token) => chineseParagraph(text, token === opening)
  const options = { ...marked.defaults, renderer }
  const notes = new Map(
    blocks.flatMap((block) => (block.type === 'note' ? [[block.id, marked.parser([block], options)]] : [])),
  )
  const content: (Paragraph | Table)[] = []
  let piece: Token[] = []

  function convert(end = '') {
    const html = marked.parser(piece, options)
    piece = []
    const marks = new Set([...html.matchAll(/ href="#note-(.+?)"/g)].map(([, id]) => id!))
    const notesOfPiece = [...marks].map((id) => notes.get(id) ?? refuse(`脚注 [^${decodeURIComponent(id)}] 没有内容`))
    const added = htmlToContent(html + notesOfPiece.join('') + end, {
      images: (name) => pictures.get(name)?.bytes,
      maxImageWidth: width * 0.8,
      stylesheet: STYLE_SHEET,
      styleMap: STYLE_MAP,
      onWarning: ({ message }) => refuse(`有 Word 文件放不下的内容：${message}`),
    })
    // Word joins tables that touch, and wants a paragraph behind the last one.
    for (const [at, block] of added.entries()) {
      content.push(block)
      if (block instanceof Table && !(added[at + 1] instanceof Paragraph)) content.push(new Paragraph({}))
    }
  }

  for (const block of blocks) {
    const chart = chartOf(block)
    if (chart) {
      // It ends a piece of the HTML, whose last paragraph then holds it.
      convert('<p class="picture"></p>')
      ;(content.at(-1) as Paragraph).addRunToFront(chartRun(chart))
    } else if (block.type !== 'note') piece.push(block)
  }
  convert()
  return content
}
