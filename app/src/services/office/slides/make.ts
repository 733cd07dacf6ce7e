// Draws the slides of a new presentation.
import library from 'pptxgenjs'
import { CHART_COLORS, COLORS, FONT } from '../design.ts'
import { type Input, openParts, packParts, partText, refuse, setPartText } from '../format.ts'
import type { Chart } from '../markdown.ts'
import { textWidth } from '../text-width.ts'
import { type Line, type Run, readDeck, type Visual } from './deck.ts'
import { BODY, CELL_MARGIN, INDENT_EMS, LINE_SPACING, layOut, type Placed, spaceAfter } from './layout.ts'

/** Its types say that there is one more `default` than there is. */
const Presentation = library as unknown as typeof library.default
type Presentation = library.default

const WHITE = 'FFFFFF'
const CODE_FONT = 'Consolas'

/** The titles of each kind of slide, in the sizes that one or two lines of them have. */
const TITLES = {
  cover: { x: 1.2, y: 2.2, w: 10.9, h: 1.7, color: WHITE, sizes: [44, 24], lines: 2 },
  section: { x: 1.2, y: 2.9, w: 10.9, h: 1.7, color: WHITE, sizes: [36, 24], lines: 2 },
  content: { x: BODY.x, y: 0.45, w: BODY.w, h: 0.8, color: COLORS.accent, sizes: [28, 20], lines: 1 },
} as const

function titleSize(kind: keyof typeof TITLES, title: string): number {
  const { w, lines, sizes } = TITLES[kind]
  const [largest, smallest] = sizes
  // A content title has about 766 points to fill: 30 Chinese characters get 25, while 40 would get
  // 19 and are held at 20. An empty title divides by zero, and the infinite result is capped at
  // the largest size.
  return Math.max(smallest, Math.min(largest, Math.floor((lines * w * 72 * 0.9) / textWidth(title))))
}

const FOOTER = { y: 6.98, h: 0.3, margin: 0, valign: 'top', fontFace: FONT, fontSize: 10, color: COLORS.muted } as const

/**
 * The masters are named after the kinds of slide, which is how `makeSlides` picks one for each
 * page. They have to be defined before the first slide is added.
 */
function defineMasters(deck: Presentation, title: string) {
  // `sizes` and `lines` are taken out because the rest of the entry is spread into the options of
  // the placeholder.
  for (const [kind, { sizes, lines, ...box }] of Object.entries(TITLES)) {
    const isContent = kind === 'content'
    const look = { fontFace: FONT, fontSize: sizes[0], bold: true, align: 'left', valign: 'middle', margin: 0 } as const
    // Content slides have a bar at the left edge, a little shorter than the title. The others have
    // a thin line under the title, on the cover at 4.05 and thus above the byline at 4.4.
    const mark = isContent
      ? { x: 0, y: box.y + 0.08, w: 0.18, h: box.h - 0.16, fill: { color: COLORS.accent } }
      : { x: box.x, y: box.y + 1.85, w: 1.6, h: 0.06, fill: { color: CHART_COLORS[3] } }
    deck.defineSlideMaster({
      title: kind,
      background: { color: isContent ? WHITE : COLORS.accent },
      objects: [
        { rect: mark },
        { placeholder: { options: { name: 'title', type: 'title', ...box, ...look }, text: '' } },
        ...(isContent ? [{ text: { text: title, options: { ...FOOTER, x: BODY.x, w: 9 } } }] : []),
      ],
      ...(isContent && { slideNumber: { ...FOOTER, x: 12, w: 0.58, align: 'right' } }),
    })
  }
}

/**
 * Only web and mail addresses become links. A relative path or an anchor keeps its text and loses
 * its target.
 */
const runOptions = ({ bold, italic, strike, isCode, href }: Run) => ({
  bold,
  italic,
  strike,
  ...(isCode && { fontFace: CODE_FONT, color: COLORS.accent }),
  ...(href && /^(https?|mailto):/.test(href) && { hyperlink: { url: href } }),
})

function textOf(lines: Line[], size: number): library.default.TextProps[] {
  /** By levels. The program counts from `start` until something else comes in between, and on the next slide anew. */
  const lists: { start: number; next: number }[] = []

  // Changes `lists`, so it has to be called once for each line, in order.
  function bulletOf({ mark, level }: Line) {
    // Read before the next statement cuts the list off at this level. The cut forgets this level
    // and the deeper ones but keeps the outer ones, so a numbered list goes on after bullets
    // nested in it.
    const list = lists[level]
    lists.length = level
    // Marks 1, 2 and 3 all get a start of 1, and the program counts up by itself. On a further
    // page that begins with 4, the start is 4. An unmarked line at the same level ends the count.
    if (typeof mark === 'number') lists[level] = { start: list?.next === mark ? list.start : mark, next: mark + 1 }
    const counted = lists[level] && { type: 'number' as const, numberStartAt: lists[level].start }
    return mark && { bullet: { indent: size * INDENT_EMS, ...counted } }
  }

  return lines.flatMap((line) => {
    const bullet = bulletOf(line)
    // The bullet belongs to the first run and the break to the last, so a line of several runs
    // remains one paragraph with one mark.
    return line.runs.map((run, at) => ({
      text: run.text,
      options: {
        ...runOptions(run),
        ...(at === 0 && bullet),
        ...(line.isHeading && { bold: true, color: COLORS.accent }),
        ...(line.isQuote && { italic: true, color: COLORS.muted }),
        indentLevel: line.level,
        paraSpaceAfter: spaceAfter(size),
        breakLine: at === line.runs.length - 1,
      },
    }))
  })
}

const border = { type: 'solid' as const, pt: 0.75, color: COLORS.line }

function addTable(
  slide: library.default.Slide,
  { rows, aligns }: Visual & { kind: 'table' },
  { box, size, widths, heights }: Placed,
) {
  // Row 0 is the header, and every second row after it is tinted. Widths and heights are those the
  // layout reckoned with, so the table takes the room kept for it. Columns without an alignment go
  // left.
  slide.addTable(
    rows.map((row, index) =>
      row.map((cell, at) => ({
        text: cell.map((run) => ({ text: run.text, options: runOptions(run) })),
        options: {
          align: aligns[at] ?? 'left',
          ...(index === 0 && { bold: true, color: WHITE, fill: { color: COLORS.accent } }),
          ...(index > 0 && index % 2 === 0 && { fill: { color: COLORS.tint } }),
        },
      })),
    ),
    {
      x: box.x,
      y: box.y,
      w: box.w,
      colW: widths,
      rowH: heights,
      fontFace: FONT,
      fontSize: size,
      color: COLORS.text,
      valign: 'middle',
      margin: CELL_MARGIN,
      border,
    },
  )
}

function addChart(slide: library.default.Slide, { type, title, categories, series }: Chart, { box }: Placed) {
  const isPie = type === 'pie'
  const isBars = type === 'column' || type === 'bar'
  // Labels and values are turned round alike, so each value stays with its category. `toReversed`
  // makes a copy and leaves the chart as it was.
  const inOrder = <T>(list: T[]) => (type === 'bar' ? list.toReversed() : list) // these begin at the bottom
  // The library has one type for both kinds of bars and tells them apart by `barDir`. A pie takes
  // a colour for each category, other charts one for each series. Values are written on bars up to
  // twelve of them: three series of four categories show theirs, three of five don't. The axis is
  // made to begin at zero only if no bar is negative.
  slide.addChart(
    isBars ? 'bar' : type,
    series.map(({ name, values }) => ({ name, labels: inOrder(categories), values: inOrder(values) })),
    {
      ...box,
      barDir: type === 'bar' ? 'bar' : 'col',
      barGapWidthPct: 40, // each is as wide as the number above it
      chartArea: { roundedCorners: false },
      chartColors: CHART_COLORS.slice(0, isPie ? categories.length : series.length),
      showTitle: Boolean(title),
      title,
      titleFontFace: FONT,
      titleFontSize: 16,
      titleColor: COLORS.text,
      showLegend: isPie || series.length > 1,
      legendPos: 'b',
      legendFontFace: FONT,
      legendFontSize: 12,
      legendColor: COLORS.text,
      catAxisLabelPos: 'low', // beside the bars, also of what is below zero
      catAxisLabelFontFace: FONT,
      catAxisLabelFontSize: 12,
      valAxisLabelFontFace: FONT,
      valAxisLabelFontSize: 12,
      valGridLine: { color: COLORS.line, size: 0.75 },
      showPercent: isPie,
      valAxisMinVal:
        isBars && series.every(({ values }) => values.every((value) => Number(value) >= 0)) ? 0 : undefined,
      showValue: isBars && series.length * categories.length <= 12,
      dataLabelFontSize: 12,
      dataLabelFontFace: FONT,
      dataLabelColor: isPie ? WHITE : COLORS.text,
      dataLabelFormatCode: isPie ? '0%' : '#,##0.##',
    },
  )
}

function addVisual(slide: library.default.Slide, placed: Placed & { visual: Visual }) {
  const { visual, box } = placed
  if (visual.kind === 'table') return addTable(slide, visual, placed)
  if (visual.kind === 'chart') return addChart(slide, visual.chart, placed)
  const { bytes, mime, width, height } = visual.picture
  // The smaller ratio keeps the whole picture in the box without distorting it. One of 800 by 400
  // in a box of 5.74 by 5.25 becomes 5.74 by 2.87. Small pictures are enlarged the same way.
  const scale = Math.min(box.w / width, box.h / height)
  const [w, h] = [width * scale, height * scale]
  // Centred across the box but held at its top, close to the text above.
  slide.addImage({
    data: `${mime};base64,${Buffer.from(bytes).toString('base64')}`,
    x: box.x + (box.w - w) / 2,
    y: box.y,
    w,
    h,
    altText: visual.text,
  })
}

/** In a paragraph the library repeats its properties before each run, which takes the mark of a list away again. */
const REPEATED = /(<\/a:r>)<a:pPr\b[^>]*?(?:\/>|>[\s\S]*?<\/a:pPr>)/g
/** Chinese characters have a font of their own. */
const LATIN_ONLY = /(<a:latin typeface="([^"]+)"\/>)(?:<a:ea typeface=""\/>|(?!\s*<a:ea))/g

/**
 * Unpacks the finished presentation, corrects the XML of its slides, charts and themes, and packs
 * it again. Other parts stay as the library wrote them.
 */
function mend(bytes: Buffer): Uint8Array {
  const parts = openParts({ path: '', bytes })
  for (const name of parts.keys())
    if (/^ppt\/(slides|charts|theme)\/\w+\.xml$/.test(name)) {
      // Only properties that follow the end of a run are removed; the first ones, right after the
      // start of the paragraph, hold the bullet and stay.
      const text = partText(parts, name).replace(REPEATED, '$1').replaceAll('"en-US"', '"zh-CN"')
      // East Asian text gets the same typeface as Latin text, where that entry is empty or absent.
      // One that already names a font is left alone.
      setPartText(parts, name, text.replace(LATIN_ONLY, '$1<a:ea typeface="$2"/>'))
    }
  return packParts(parts)
}

export async function makeSlides(sources: Input[]): Promise<Uint8Array> {
  const [source] = sources
  if (!source || sources.length > 1) refuse('幻灯片由一个 Markdown 文件生成')
  const { title, slides } = await readDeck(source)
  const deck = new Presentation()
  // 13.33 by 7.5 inches, the size that all the boxes in the layout are reckoned for.
  deck.layout = 'LAYOUT_WIDE'
  deck.title = title
  deck.theme = { headFontFace: FONT, bodyFontFace: FONT }
  defineMasters(deck, title)
  // A slide that was split gives several pages, each with the full title again.
  for (const { slide, placed } of slides.flatMap((slide) => layOut(slide))) {
    const page = deck.addSlide({ masterName: slide.kind })
    page.addText([{ text: slide.title, options: { fontSize: titleSize(slide.kind, slide.title) } }], {
      placeholder: 'title',
    })
    // The layout measures text across the full width of its box and with the same line spacing. A
    // margin or another spacing here would make text run over.
    const look = { margin: 0, fontFace: FONT, valign: 'top', lineSpacingMultiple: LINE_SPACING } as const
    for (const each of placed) {
      const { box, size, lines, visual } = each
      const color = slide.kind === 'content' ? COLORS.text : WHITE
      if (lines) page.addText(textOf(lines, size), { ...box, ...look, fontSize: size, color })
      if (visual) addVisual(page, { ...each, visual })
    }
    // Further pages of a split slide have no notes, so the speaker sees them once.
    if (slide.notes.length) page.addNotes(slide.notes.join('\n'))
  }
  return mend((await deck.write({ outputType: 'nodebuffer' })) as Buffer)
}
