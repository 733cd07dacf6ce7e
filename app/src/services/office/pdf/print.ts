// Prints Markdown or HTML with the installed browser. Nothing in the pages runs, and of files they get pictures only.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import querystring from 'node:querystring'
import { marked } from 'marked'
import type { Browser, Page } from 'playwright-core'
import { mapWithConcurrency } from '../../../foundation/base/map-with-concurrency.ts'
import { codeOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import { launchBrowser } from '../../browser/automation/launch.ts'
import { CHART_COLORS, COLORS } from '../design.ts'
import { decodeText, type Input, refuse } from '../format.ts'
import {
  type Chart,
  chartOf,
  DocumentRenderer,
  type MarkdownSource,
  readMarkdown,
  readPicture,
  takeTitle,
} from '../markdown.ts'
import { PRINT_STYLE } from './print-style.ts'

/** No network has such a host. Its root stands for that of this machine, and the folder for the one of the source. */
const HOST = 'http://document.invalid'
/**
 * The page is opened at this address, so a relative `a.png` is asked for as `/here/a.png` and an
 * absolute `/home/a.png` as itself. `printWith` takes the prefix off again to get the path.
 */
const FOLDER = `${HOST}/here/`
const CHART = { width: 640, height: 320 }
/** Each has a large photo in memory. */
const PRINTED_AT_ONCE = 4

/** Of a sheet between its margins, in pixels, with room for the outer lines of a table. */
const WIDTHS = { upright: 610, landscape: 939 }

/** For the lines around formulas. The build puts it beside the command. */
const FORMULA_STYLE = join(import.meta.dirname, 'Temml-Local.css')

/**
 * Numeric references hold in text and in quoted attributes alike: `<` becomes `&#60;`. A missing
 * value gives an empty string.
 */
const escaped = (text = '') => text.replace(/[&<>"]/g, (mark) => `&#${mark.charCodeAt(0)};`)

/**
 * Scripts are off in the printed page, so the chart has to arrive there as finished SVG. It is
 * drawn here without a DOM, which is why `init` gets no element and needs its size given.
 */
async function drawChart({ type, title, categories, series }: Chart): Promise<string> {
  const [{ init, use }, charts, components, { SVGRenderer }] = await Promise.all([
    import('echarts/core'),
    import('echarts/charts'),
    import('echarts/components'),
    import('echarts/renderers'),
  ])
  use([charts.BarChart, charts.LineChart, charts.PieChart, SVGRenderer])
  use([components.GridComponent, components.LegendComponent, components.TitleComponent])
  const chart = init(null, null, { renderer: 'svg', ssr: true, ...CHART })
  // With `onZero` off the line of the names stays at the edge, even where values are below zero.
  const names = { type: 'category', data: categories, axisTick: { show: false }, axisLine: { onZero: false } } as const
  const values = { type: 'value' } as const
  // Four categories in four series make 16 values and get their numbers; five in four make 20 and
  // get none.
  const label = { show: categories.length * series.length <= 16 }
  // A `bar` chart lies on its side, and `inverse` puts its first category at the top, as an axis
  // counts upwards otherwise. A type other than pie, line and `bar` gets upright bars. A pie shows
  // the first series only.
  chart.setOption({
    animation: false,
    color: CHART_COLORS.map((color) => `#${color}`),
    textStyle: { fontFamily: 'sans-serif' },
    title: { text: title, left: 'center', textStyle: { fontSize: 14 } },
    legend: type !== 'pie' && series.length > 1 ? { bottom: 0 } : undefined,
    grid: { top: 44, bottom: series.length > 1 ? 36 : 12, left: 12, right: 24, outerBoundsMode: 'same' },
    ...(type !== 'pie' &&
      (type === 'bar' ? { xAxis: values, yAxis: { ...names, inverse: true } } : { xAxis: names, yAxis: values })),
    series:
      type === 'pie'
        ? [
            {
              type,
              radius: '62%',
              label: { formatter: '{b} {d}%', color: '#333', textBorderWidth: 0 },
              data: categories.map((name, at) => ({ name, value: series[0]!.values[at] })),
            },
          ]
        : series.map(({ name, values: data }) => ({
            type: type === 'line' ? 'line' : 'bar',
            name,
            data,
            label: { ...label, position: type === 'bar' ? 'right' : 'top' },
          })),
  })
  const picture = chart.renderToSVGString()
  chart.dispose() // else its clock keeps the program running
  return `<figure>${picture}</figure>`
}

async function pagesOf(markdown: MarkdownSource): Promise<string> {
  const { meta } = markdown
  const { title, blocks } = takeTitle(markdown)
  const byline = [meta.author, meta.date].filter(Boolean).join('　')
  const renderer = new DocumentRenderer(meta.landscape === 'true' ? WIDTHS.landscape : WIDTHS.upright)
  const options = { ...marked.defaults, renderer }
  // Must run before the parser, as it changes the tokens in place. Encoded whole, `../a#1.png`
  // becomes `..%2Fa%231.png`: the browser neither resolves the dots nor cuts the name at `#`, and
  // `printWith` decodes it to the path as written.
  void marked.walkTokens(blocks, (token) => {
    if (token.type === 'image') token.href = encodeURIComponent(token.href)
  })
  // Each block is rendered alone, so that a chart can take the place of its block. The list mixes
  // strings and promises; `Promise.all` below keeps their order.
  const parts = blocks.map((block) => {
    const chart = chartOf(block)
    return chart ? drawChart(chart) : marked.parser([block], options)
  })
  const heading = title && `<header><h1>${escaped(title)}</h1><p>${escaped(byline)}</p></header>`
  return pageWith([heading, ...(await Promise.all(parts))].join('\n'), title)
}

const pageWith = (body: string, title?: string) =>
  `<!doctype html><html><head><meta charset="utf-8"><title>${escaped(title)}</title><style>${readFileSync(FORMULA_STYLE, 'utf8')}${PRINT_STYLE}</style></head><body>${body}</body></html>`

/** The mark of a TIFF, and the tag that tells a smaller copy of another page. */
const [TIFF, KIND_OF_PAGE] = [42, 254]

/** Files of photos and maps hold smaller copies of a picture as further pages. */
function isSmallerCopy(tiff: Buffer, page: number): boolean {
  // A TIFF begins with `II` when its numbers have their lowest byte first.
  const numberAt = (at: number, size: number) =>
    tiff.toString('latin1', 0, 2) === 'II' ? tiff.readUIntLE(at, size) : tiff.readUIntBE(at, size)
  // Other kinds of pictures have no such directory, so their pages all count as whole.
  if (numberAt(2, 2) !== TIFF) return false
  // Byte 4 holds the place of the first directory. Each has a count of 2 bytes, entries of 12
  // bytes, then the place of the next: with 10 entries that stands 2 + 120 = 122 bytes after its
  // start.
  let start = numberAt(4, 4)
  for (let before = 0; before < page; before++) start = numberAt(start + 2 + 12 * numberAt(start, 2), 4)
  const tags = Array.from({ length: numberAt(start, 2) }, (_, at) => start + 2 + 12 * at)
  // An entry's value begins at its byte 8, and the lowest bit of this one marks the smaller copy.
  return tags.some((at) => numberAt(at, 2) === KIND_OF_PAGE && (numberAt(at + 8, 4) & 1) === 1)
}

type Layout = Parameters<Page['pdf']>[0]

/**
 * The layout of a printer is spread over this in `printWith`, so it wins where both name an
 * option.
 */
const PAPER: Layout = { format: 'A4', printBackground: true, outline: true, tagged: true }
const MARGIN = { top: '22mm', bottom: '20mm', left: '24mm', right: '24mm' }
/**
 * The browser does not apply the page's own styles to headers and footers, so everything stands
 * inline.
 */
const marginLine = (content: string) =>
  `<div style="width:100%;text-align:center;font:8px sans-serif;color:#${COLORS.muted}">${content}</div>`

/** What the browser shows, and how it is laid on paper. */
const PRINTERS: [RegExp, (source: Input) => Promise<{ markup: string; layout: Layout }>][] = [
  [
    /\.(md|markdown|txt)$/i,
    async (source) => {
      const markdown = readMarkdown(source)
      const { header, footer, landscape } = markdown.meta
      // The browser fills these two spans by their class names.
      const numbers = '<span class="pageNumber"></span> / <span class="totalPages"></span>'
      const layout = {
        margin: MARGIN,
        landscape: landscape === 'true',
        displayHeaderFooter: true,
        headerTemplate: marginLine(escaped(header)),
        footerTemplate: marginLine(`${escaped(footer)}　${numbers}`),
      }
      return { markup: await pagesOf(markdown), layout }
    },
  ],
  [
    /\.html?$/i,
    async ({ bytes }) => ({
      markup: decodeText(bytes).replace(/\bfile:\/\/(\/(?=[a-z]:))?/gi, ''), // the browser wouldn't even ask for these
      layout: { margin: MARGIN, preferCSSPageSize: true },
    }),
  ],
  [
    /\.(png|jpe?g|webp|tiff?|gif|bmp)$/i,
    async (source) => {
      // Read first because it tells the number of pages; it is used again below as page 0 instead
      // of being read twice.
      const first = await readPicture(source.path, source)
      const pages = Array.from({ length: first.pages }, (_, at) => at)
      const whole = pages.filter((page) => !isSmallerCopy(source.bytes, page))
      // Should every page be marked as a smaller copy, all are printed rather than none.
      const pictures = await mapWithConcurrency(whole.length ? whole : pages, PRINTED_AT_ONCE, async (page) =>
        page ? readPicture(source.path, source, page) : first,
      )
      // A4 less the top margin leaves 297 - 5 = 292mm, so a picture of 285mm stays on one sheet.
      // The break gives each picture a sheet of its own.
      const fill = 'display:block;margin:auto;max-width:100%;max-height:285mm;break-after:page'
      const images = pictures.map(({ mime, bytes }) => {
        const data = Buffer.from(bytes).toString('base64')
        return `<img src="data:${mime};base64,${data}" style="${fill}">`
      })
      return {
        markup: pageWith(images.join('')),
        layout: { margin: { top: '5mm', left: '5mm', right: '5mm' } },
      }
    },
  ],
]

/**
 * The ending of the path alone decides. `printWith` relies on a match, so callers must ask
 * `isPrintable` first.
 */
const printerOf = ({ path }: Input) => PRINTERS.find(([ending]) => ending.test(path))?.[1]
export const isPrintable = (source: Input) => Boolean(printerOf(source))

async function printWith(browser: Browser, source: Input): Promise<Uint8Array> {
  const { markup, layout } = await printerOf(source)!(source)
  const page = await browser.newPage({ javaScriptEnabled: false })
  let failure: unknown
  // Has to be in place before `goto`, since no server answers for the host. The page itself is
  // answered with the markup, pictures are read from files, and every other request that comes
  // here is dropped.
  await page.route('**/*', async (route) => {
    const request = route.request()
    if (request.isNavigationRequest() && request.frame() === page.mainFrame())
      return route.fulfill({
        contentType: 'text/html; charset=utf-8',
        headers: { 'content-security-policy': 'sandbox' }, // a page that sends on to another can't be printed
        body: markup,
      })
    if (request.resourceType() !== 'image') return route.abort()
    try {
      // `FOLDER` goes first: it begins with `HOST`, and taking that off first would leave `/here/`
      // in the path.
      const path = querystring.unescape(request.url().replace(FOLDER, '').replace(HOST, ''))
      const { bytes, mime } = await readPicture(path, source)
      return await route.fulfill({ contentType: mime, body: Buffer.from(bytes) })
    } catch (error) {
      // An error thrown in here would not reach the caller of `goto`, so the first one is kept and
      // thrown once the page has loaded. Otherwise the PDF would come out with a picture missing.
      failure ??= error
      return route.abort()
    }
  })
  // `load` waits for the pictures, so by then a failure to read one has been noted.
  await page.goto(FOLDER, { waitUntil: 'load' })
  if (failure) throw failure
  const printed = await page.pdf({ ...PAPER, ...layout })
  await page.close()
  return printed
}

/** With one browser: starting another takes longer than printing a photo. */
export async function printPages(sources: Input[]): Promise<Uint8Array[]> {
  const { browser } = await launchBrowser(true, () => undefined)
  try {
    // The `await` matters: without it `finally` would close the browser while pages are still
    // being printed. The same goes for the inner one, without which `catch` would see no failure.
    return await mapWithConcurrency(sources, PRINTED_AT_ONCE, async (source) => {
      try {
        return await printWith(browser, source)
      } catch (error) {
        // A refusal already carries its message for the user and passes unchanged; other errors
        // are wrapped in one that names the source.
        if (codeOf(error) === 'OFFICE_REFUSED') throw error
        refuse(`浏览器打印不了 ${source.path}：${messageOf(error)}`)
      }
    })
  } finally {
    // Also ends the pages that `printWith` left open when it threw.
    await browser.close()
  }
}
