// Makes a Word document from a Markdown file.
import {
  Document,
  Footer,
  Header,
  Packer,
  PageNumber,
  PageOrientation,
  Paragraph,
  TableOfContents,
  TextRun,
} from 'docx'
import type { Tokens } from 'marked'
import { type Input, openParts, type Parts, packParts, partText, refuse, setPartText } from '../format.ts'
import { readMarkdown, takeTitle } from '../markdown.ts'
import { isChineseText } from '../text-width.ts'
import { childAt, elementsIn, ensureChild, openPart, savePart } from '../xml.ts'
import { contentOf } from './content.ts'
import { looksOf } from './styles.ts'

/**
 * In twips, 1440 to an inch, so the margin is one inch. At 96 pixels to an inch, one pixel is 15
 * twips.
 */
const A4 = { width: 11906, height: 16838 }
const MARGIN = 1440
const TWIPS_PER_PIXEL = 15

const PAGE_BREAK = '<div style="break-after: page"></div>'
/**
 * Shaped like a block that the Markdown parser yields, so that it can stand in the list of blocks
 * and be converted with them.
 */
const pageBreak: Tokens.HTML = { type: 'html', raw: PAGE_BREAK, text: PAGE_BREAK, pre: false, block: true }

/** They stand in English fonts too, and would come out narrow between Chinese characters. */
const SHARED_SIGNS = /[“”‘’…—·×]/

/**
 * The hint makes Word take the East Asian font for signs that both kinds of fonts have. It holds
 * for a whole run, so one such sign is enough to set it.
 */
function widenSigns(parts: Parts) {
  for (const name of parts.keys()) {
    // False for parts such as styles, which are skipped and not saved again.
    const root = /^word\/(document|footnotes|header\d+|footer\d+)\.xml$/.test(name) && openPart(parts, name)
    if (!root) continue
    for (const run of elementsIn(root, 'w:r')) {
      if (!SHARED_SIGNS.test(run.textContent ?? '')) continue
      // The format has to come first in a run, and in it the fonts right after the style, if there
      // is one: Word's schema fixes this order.
      const format = ensureChild(run, 'w:rPr', run.firstChild)
      const fonts = ensureChild(format, 'w:rFonts', childAt(format, 'w:rStyle')?.nextSibling ?? format.firstChild)
      fonts.setAttribute('w:hint', 'eastAsia')
    }
    savePart(parts, name, root)
  }
}

/** Names beside the axis would lie under the bars of what is below zero. */
function putNamesAtEdge(parts: Parts) {
  // A chart without a category axis, such as a pie, doesn't match and keeps its text.
  for (const name of parts.keys())
    if (/^word\/charts\/chart\d+\.xml$/.test(name))
      setPartText(parts, name, partText(parts, name).replace(/(<c:catAx>.*?<c:tickLblPos val=)"nextTo"/s, '$1"low"'))
}

export async function makeWord(sources: Input[]): Promise<Uint8Array> {
  const [source] = sources
  if (!source || sources.length > 1) refuse('Word 文件由一个 Markdown 文件生成，先把内容写在一起')
  const markdown = readMarkdown(source)
  const { meta } = markdown
  const { title, blocks } = takeTitle(markdown)
  // Judged by title and text together, before the page break joins the blocks. It decides the
  // styles, the separator of the byline, the heading of the contents and whether signs are
  // widened.
  const isChinese = isChineseText(title + blocks.map(({ raw }) => raw).join(''))
  const isLandscape = meta.landscape === 'true'
  const hasContents = meta.toc === 'true'
  // Upright, (11906 − 2880) / 15 gives 602 pixels; landscape starts from the long side, and (16838
  // − 2880) / 15 gives 931.
  const width = Math.round(((isLandscape ? A4.height : A4.width) - 2 * MARGIN) / TWIPS_PER_PIXEL)

  const byline = [meta.author, meta.date].filter(Boolean).join(isChinese ? '　' : ' · ')
  // With contents, the break comes first, so that the text begins on a page of its own behind
  // them.
  const text = await contentOf(hasContents ? [pageBreak, ...blocks] : blocks, source, width, isChinese)
  const header = new Header({ children: [new Paragraph({ text: meta.header ?? '', style: 'Header' })] })
  // Called without arguments for the first page, it leaves just the footer text, and no separator.
  const footer = (...pageNumber: (string | typeof PageNumber.CURRENT)[]) =>
    new Footer({
      children: [
        new Paragraph({
          style: 'Footer',
          children: [
            new TextRun({
              children: [meta.footer ?? '', meta.footer && pageNumber.length ? '　' : '', ...pageNumber],
            }),
          ],
        }),
      ],
    })

  // A title page has its own header and footer, which is why the same header is given twice below.
  const document = new Document({
    ...looksOf(isChinese),
    title,
    creator: meta.author ?? '',
    // Else the contents are empty, and Word asks whether it may fill them in.
    ...(hasContents && { pageNumbers: (await import('docx/layout')).estimatePageNumbersWith({ guess: true }) }),
    sections: [
      {
        properties: {
          page: {
            size: { ...A4, orientation: isLandscape ? PageOrientation.LANDSCAPE : PageOrientation.PORTRAIT },
            margin: { top: MARGIN, right: MARGIN, bottom: MARGIN, left: MARGIN },
          },
          titlePage: true, // the only page of a letter has no number
        },
        headers: { default: header, first: header },
        footers: { default: footer(PageNumber.CURRENT, ' / ', PageNumber.TOTAL_PAGES), first: footer() },
        children: [
          ...(title ? [new Paragraph({ text: title, style: 'Title' })] : []),
          ...(title && byline ? [new Paragraph({ text: byline, style: 'Subtitle' })] : []),
          ...(hasContents
            ? [
                new Paragraph({ text: isChinese ? '目录' : 'Contents', style: 'ContentsHeading' }),
                new TableOfContents(undefined, { headingStyleRange: '1-3', hyperlink: true }),
              ]
            : []),
          ...text,
        ],
      },
    ],
  })
  // Packed and opened again, because the last corrections are made in the XML of the finished
  // parts.
  const parts = openParts({ path: source.path, bytes: await Packer.toBuffer(document) })
  if (isChinese) widenSigns(parts)
  putNamesAtEdge(parts)
  return packParts(parts)
}
