// How a new Word document looks: its fonts, and the styles that its user finds in Word's own list.
import {
  AlignmentType,
  BorderStyle,
  type IParagraphStyleOptions,
  type IPropertiesOptions,
  type IThemeOptions,
  LineRuleType,
} from 'docx'
import { CHART_COLORS, COLORS } from '../design.ts'

/** Fonts that come with Windows, Office and WPS. */
const CHINESE_FONTS: IThemeOptions['fonts'] = {
  body: { latin: 'Times New Roman', eastAsia: '宋体', scripts: { Hans: '宋体' } },
  headings: { latin: 'Arial', eastAsia: '黑体', scripts: { Hans: '黑体' } },
}
/**
 * Chinese characters inside an English document still need a face of their own, so `eastAsia` is
 * set here too.
 */
const ENGLISH_FONTS: IThemeOptions['fonts'] = {
  body: { latin: 'Calibri', eastAsia: '宋体' },
  headings: { latin: 'Calibri', eastAsia: '黑体' },
}
/**
 * Named outright and not through the theme, so code looks the same in both languages. `Code` and
 * `CodeText` share it, which keeps a block of code and code within a sentence alike.
 */
const CODE_FONT = { ascii: 'Consolas', hAnsi: 'Consolas', cs: 'Consolas', eastAsia: '宋体' }

/**
 * With the AUTO rule the value counts 240ths of a single line, so 1.5 becomes 360 and the spacing
 * grows with the font. The rounding keeps it a whole number.
 */
const lines = (count: number) => ({ line: Math.round(count * 240), lineRule: LineRuleType.AUTO })
/**
 * Spacing and indents are in twentieths of a point: 6 points become 120.
 */
const points = (count: number) => count * 20
/**
 * Font sizes are in half points, so 9.5 becomes 19. Nothing is rounded here: pass whole or half
 * points only.
 */
const halfPoints = (count: number) => count * 2

/**
 * The styles name fonts by their theme role, except for code, so the choice between the two font
 * sets is made once, in `theme`. The document defaults carry the body font, size and line spacing,
 * and a style states only where it differs.
 */
export function looksOf(isChinese: boolean): Pick<IPropertiesOptions, 'theme' | 'styles'> {
  // In points. The lower headings, captions, table text and the Chinese first-line indent are
  // derived from it: 12 gives a third heading of 13 and a caption of 10.5, while 11 gives 12 and
  // 9.5.
  const size = isChinese ? 12 : 11
  const accent = isChinese ? '000000' : COLORS.accent
  // Without `as const` the role would widen to a plain string and no longer fit the option's type.
  const headings = { theme: 'headings' } as const

  // Levels count from 1 but outline levels from 0, so heading 1 gets 0. `keepNext` holds a heading
  // on the page of the text below it, and `keepLines` stops it from being split across pages.
  const heading = (level: number, headingSize: number, before: number) => ({
    run: { font: headings, bold: !isChinese, size: halfPoints(headingSize), color: accent },
    paragraph: {
      outlineLevel: level - 1,
      keepNext: true,
      keepLines: true,
      spacing: { before: points(before), after: points(6), ...lines(1.2) },
    },
  })
  // `rest` is spread last, so a style can replace any default: `TableCaption` sets its own name
  // and builds on `Caption`, while `Salutation` takes everything as it is. The id can't be
  // replaced, since the type of `rest` leaves it out.
  const style = (id: string, rest: Omit<IParagraphStyleOptions, 'id'>): IParagraphStyleOptions => ({
    id,
    name: id,
    basedOn: 'Normal',
    quickFormat: true,
    ...rest,
  })

  // The first six chart colours become `accent1` to `accent6`, hence the index plus one. In
  // Chinese body text 200 hundredths of a character indent the first line by two characters, with
  // 24 points, or 480, beside it as the absolute measure.
  return {
    theme: {
      fonts: isChinese ? CHINESE_FONTS : ENGLISH_FONTS,
      colors: Object.fromEntries(CHART_COLORS.slice(0, 6).map((color, at) => [`accent${at + 1}`, color])),
    },
    styles: {
      default: {
        document: {
          run: {
            font: { theme: 'body' },
            size: halfPoints(size),
            language: { value: 'en-US', eastAsia: 'zh-CN' },
          },
          paragraph: { spacing: { ...lines(isChinese ? 1.5 : 1.15) } },
        },
        title: {
          run: { font: headings, bold: !isChinese, size: halfPoints(22), color: accent },
          paragraph: {
            alignment: AlignmentType.CENTER,
            spacing: { before: points(12), after: points(12), ...lines(1.2) },
          },
        },
        heading1: heading(1, 16, 18),
        heading2: heading(2, 14, 14),
        heading3: heading(3, size + 1, 10),
        heading4: heading(4, size, 8),
        heading5: heading(5, size, 8),
        heading6: heading(6, size, 8),
        listParagraph: {
          paragraph: { spacing: { after: points(isChinese ? 0 : 4) } },
        },
        caption: {
          run: { font: headings, size: halfPoints(size - 1.5), color: COLORS.text },
          paragraph: {
            alignment: AlignmentType.CENTER,
            spacing: { before: points(4), after: points(10) },
          },
        },
        footnoteText: { run: { size: halfPoints(9) } },
      },
      paragraphStyles: [
        style('BodyText', {
          name: 'Body Text',
          paragraph: isChinese
            ? { alignment: AlignmentType.JUSTIFIED, indent: { firstLineChars: 200, firstLine: points(size * 2) } }
            : { spacing: { after: points(8) } },
        }),
        style('Salutation', {}),
        style('Subtitle', {
          run: { color: COLORS.muted },
          paragraph: { alignment: AlignmentType.CENTER, spacing: { after: points(18) } },
        }),
        style('Quote', {
          run: { color: COLORS.text },
          paragraph: {
            indent: { left: 480, right: 480 },
            border: { left: { style: BorderStyle.SINGLE, size: 18, space: 8, color: COLORS.line } },
            spacing: { before: points(6), after: points(6) },
          },
        }),
        style('Code', {
          run: { font: CODE_FONT, size: halfPoints(9.5), noProof: true },
          paragraph: {
            shading: { fill: 'F2F2F2' },
            spacing: { before: points(6), after: points(6), ...lines(1.1) },
          },
        }),
        style('TableText', {
          name: 'Table Text',
          run: { size: halfPoints(size - 1.5) },
          paragraph: { spacing: { before: points(2), after: points(2), ...lines(1.1) } },
        }),
        style('TableCaption', {
          name: 'Table Caption',
          basedOn: 'Caption',
          paragraph: { keepNext: true, spacing: { before: points(8), after: points(4) } },
        }),
        style('Picture', {
          paragraph: { alignment: AlignmentType.CENTER, keepNext: true, spacing: { before: points(8), ...lines(1) } },
        }),
        style('ContentsHeading', {
          name: 'TOC Heading',
          run: { font: headings, bold: !isChinese, size: halfPoints(16), color: accent },
          paragraph: { alignment: AlignmentType.CENTER, spacing: { before: points(18), after: points(10) } },
        }),
        ...['Header', 'Footer'].map((id) =>
          style(id, {
            name: id.toLowerCase(),
            run: { size: halfPoints(9), color: COLORS.muted },
            paragraph: { alignment: AlignmentType.CENTER },
          }),
        ),
      ],
      characterStyles: [{ id: 'CodeText', name: 'Code Text', run: { font: CODE_FONT, noProof: true } }],
    },
  }
}
