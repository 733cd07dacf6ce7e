// PDF files: read page by page, printed from Markdown, HTML and pictures, and joined.
import { type Format, type Input, type Options, refuse, savePicture } from '../format.ts'
import { type Line, linesOf, textOfLines, withoutMargins } from './page-text.ts'
import { joinPdfs, openPdf } from './pdfium.ts'
import { isPrintable, printPages } from './print.ts'

/** The numbers that `1-3,7` stands for, each within the file. Who reads `1-20` means the beginning, however short it is. */
function pageNumbers(pages: string | undefined, count: number, isForReading = false): number[] {
  // An empty string counts as no list too, so every page from 1 to `count` is taken.
  if (!pages) return Array.from({ length: count }, (_, at) => at + 1)
  return pages.split(',').flatMap((range) => {
    // A lone `7` leaves `last` unset, so it takes the value of `first` and becomes the range 7 to
    // 7. Blanks around a comma are trimmed; `3-` or the empty item after a trailing comma is
    // refused.
    const [, first, last = first] =
      /^(\d+)(?:-(\d+))?$/.exec(range.trim()) ?? refuse(`页码写法不对：${pages}。例如 1-3,7`)
    // Reading cuts only the end: in a file of 5 pages `1-20` becomes 1 to 5, but `7-9` becomes 7
    // to 5 and is refused on the next line. When making a PDF nothing is cut, so `1-20` is refused
    // as well.
    const [from, to] = [Number(first), isForReading ? Math.min(Number(last), count) : Number(last)]
    if (from < 1 || to > count || from > to) refuse(`没有第 ${range.trim()} 页：这个文件共 ${count} 页`)
    return Array.from({ length: to - from + 1 }, (_, at) => from + at)
  })
}

/** In characters. Apps for scanning write their name on each page. */
const SHORT_TEXT = 30

async function read(input: Input, { pages, images, compare }: Options): Promise<string> {
  const file = await openPdf(input)
  const withoutText: number[] = []
  const texts: string[] = []
  const lines: Line[][] = []
  const numbers = pageNumbers(pages, file.pageCount, true)
  for (const number of numbers) {
    const page = file.readPage(number)
    lines.push(linesOf(page))
    const text = textOfLines(lines.at(-1)!)
    // A page without text counts at once. One with a few characters counts only if pictures cover
    // it, which opens the page again, so that is asked last.
    if (!text || (page.glyphs.length < SHORT_TEXT && file.isPictured(number))) withoutText.push(number)
    texts.push([`--- 第 ${number} 页`, text, ...page.notes.map((note) => `[批注] ${note}`)].filter(Boolean).join('\n'))
    if (!images) continue
    const { default: sharp } = await import('sharp')
    const { pixels, width, height } = file.drawPage(number)
    const picture = await sharp(pixels, { raw: { width, height, channels: 4 } })
      .removeAlpha()
      .png()
      .toBuffer()
    texts.push(`图片：${savePicture(input, images, `${number}.png`, picture)}`)
  }
  // Margins can only be told by looking across pages, so `lines` is gathered for all of them
  // first. A comparison gets neither page headings nor notes.
  const result = compare ? [textOfLines(withoutMargins(lines))] : texts
  if (!compare && numbers.length < file.pageCount) result.push(`这个文件共 ${file.pageCount} 页`)
  if (withoutText.length && !images)
    result.push(`第 ${withoutText.join('、')} 页几乎没有文字，多半是扫描件：加 --images "文件夹" 存成图片，再看图`)
  return result.join('\n')
}

async function make(sources: Input[], { pages }: Options) {
  if (pages && sources.length > 1) refuse('--pages 只能配一个 PDF：先取出要的页，再合并')
  const isPdf = ({ path }: Input) => /\.pdf$/i.test(path)
  const wrong = sources.find((source) => !isPdf(source) && !isPrintable(source))
  if (wrong)
    refuse(`不能由它生成 PDF：${wrong.path}。可用 Markdown、HTML、图片和 PDF；Word、Excel 文件请用户在原软件里导出 PDF`)
  const toPrint = sources.filter((source) => !isPdf(source))
  const printed = toPrint.length ? await printPages(toPrint) : []
  // A single printed source is already a whole PDF and needs no joining.
  if (printed.length && sources.length === 1) return printed[0]!
  const parts = []
  for (const source of sources) {
    // `printed` holds one entry for each source that is no PDF, in the same order, so each `shift`
    // must pair with exactly one such source.
    const file = await openPdf(isPdf(source) ? source : { ...source, bytes: Buffer.from(printed.shift()!) })
    parts.push({ file, pages: pages && pageNumbers(pages, file.pageCount).join(',') })
  }
  return joinPdfs(parts)
}

export const pdf: Format = { read, make }
