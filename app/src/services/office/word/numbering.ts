// What Word writes before a paragraph by itself: the numbers of clauses and headings, which no text in the file holds.
import type { Element } from '@xmldom/xmldom'
import type { Parts } from '../format.ts'
import { childAt, childrenOf, mainPartOf, openPart, relationsOf } from '../xml.ts'

/**
 * A null attribute turns into undefined here, because `first` in marksOf and the check of the
 * start override compare with undefined alone.
 */
const settingOf = (parent: Element | undefined, ...path: string[]) =>
  childAt(parent, ...path)?.getAttribute('w:val') ?? undefined

const DIGITS = '零一二三四五六七八九'
const UNITS = ['', '十', '百', '千']

/**
 * Writes a unit behind every digit but zero, then tidies up: 105 gives 一百零五, 110 gives 一百一十零 and
 * so 一百一十, and 12 gives 一十二 and so 十二. UNITS names four places, so 9999 is the highest value it
 * covers.
 */
function inChinese(value: number): string {
  const signs = [...String(value)].map((digit, at, all) =>
    digit === '0' ? '零' : DIGITS[Number(digit)]! + UNITS[all.length - 1 - at]!,
  )
  // Zeros are joined first, so that one sign at most is left to drop at the end. The lookbehind
  // keeps a lone 零 for the value 0.
  return signs
    .join('')
    .replace(/零+/g, '零')
    .replace(/(?<=.)零$/, '')
    .replace(/^一十/, '十')
}

/**
 * Must stay in falling order, pairs such as CM included: inRoman takes the first entry that fits.
 */
const ROMAN = { M: 1000, CM: 900, D: 500, CD: 400, C: 100, XC: 90, L: 50, XL: 40, X: 10, IX: 9, V: 5, IV: 4, I: 1 }

/**
 * Takes off the largest size that fits and goes on with the rest: 14 gives X, then IV. Zero ends
 * it with an empty string.
 */
function inRoman(value: number): string {
  const next = Object.entries(ROMAN).find(([, size]) => size <= value)
  return next ? next[0] + inRoman(value - next[1]) : ''
}

/** After Z come AA, BB and so on. */
const inLetters = (value: number) => String.fromCharCode(65 + ((value - 1) % 26)).repeat(Math.ceil(value / 26))

/** There are such signs from 1 to 20. */
const inCircle = (value: number) => (value > 0 && value <= 20 ? String.fromCodePoint(0x245f + value) : String(value))

/**
 * A format that is not listed here, such as plain decimal, falls back to String in labelOf.
 */
const FORMATS: Record<string, (value: number) => string> = {
  upperRoman: inRoman,
  lowerRoman: (value) => inRoman(value).toLowerCase(),
  upperLetter: inLetters,
  lowerLetter: (value) => inLetters(value).toLowerCase(),
  decimalZero: (value) => String(value).padStart(2, '0'),
  chineseCounting: inChinese,
  chineseCountingThousand: inChinese,
  japaneseCounting: inChinese,
  taiwaneseCountingThousand: inChinese,
  ideographDigital: inChinese,
  decimalEnclosedCircle: inCircle,
  decimalEnclosedCircleChinese: inCircle,
}

export interface Marks {
  /** 1 for a chapter; undefined for text. */
  heading?: number
  /** Its number, such as `第一条` or `1.1`, or `-`. */
  label?: string
  /** How deep it stands in its list, from 0. */
  depth?: number
  /**
   * The name of the style, not its id; empty if the paragraph names no style that the file
   * defines.
   */
  style: string
}

/** Asked for each paragraph in the order of the text. */
export function createNumbering(parts: Parts) {
  const relations = relationsOf(parts, mainPartOf(parts))
  const [styles, numbering] = ['styles', 'numbering'].map((kind) =>
    openPart(parts, relations.find(({ type }) => type === kind)?.target),
  )
  const entriesOf = (root: Element | null | undefined, name: string, id: string) =>
    new Map(childrenOf(root, name).map((entry) => [entry.getAttribute(id), entry]))
  const styleById = entriesOf(styles, 'w:style', 'w:styleId')
  const lists = entriesOf(numbering, 'w:num', 'w:numId')
  const abstracts = entriesOf(numbering, 'w:abstractNum', 'w:abstractNumId')
  // Kept by abstract list, so two lists built on the same one go on counting together: after 1 and
  // 2 in the first, the second shows 3 unless it has a start of its own.
  const counters = new Map<string, number[]>()
  // Lists that have given a number already. Their start override must not apply again, or every
  // paragraph would go back to it.
  const begun = new Set<string>()

  /** The properties of a paragraph and of its styles, the nearest first. */
  function propertiesOf(paragraph: Element): (Element | undefined)[] {
    const own = childAt(paragraph, 'w:pPr')
    const found = [own]
    const seen = new Set<string>()
    // Climbs from the paragraph's style to those it is based on; `seen` ends the climb if styles
    // are based on each other in a circle.
    for (let id = settingOf(own, 'w:pStyle'); id && !seen.has(id); id = settingOf(styleById.get(id), 'w:basedOn')) {
      seen.add(id)
      found.push(childAt(styleById.get(id), 'w:pPr'))
    }
    return found
  }

  // Counts as it reads: a second call for the same paragraph would give the next number. Without
  // the list or its abstract definition there is no label, and nothing is counted.
  function labelOf(listId: string, depth: number): string | undefined {
    const list = lists.get(listId)
    const abstractId = settingOf(list, 'w:abstractNumId') ?? ''
    const abstract = abstracts.get(abstractId)
    if (!list || !abstract) return
    const levels = new Map(childrenOf(abstract, 'w:lvl').map((level) => [Number(level.getAttribute('w:ilvl')), level]))
    const counts = counters.get(abstractId) ?? []
    counters.set(abstractId, counts)
    for (const override of childrenOf(list, 'w:lvlOverride')) {
      const at = Number(override.getAttribute('w:ilvl'))
      const level = childAt(override, 'w:lvl')
      // The map of levels is built afresh for this call, so the replacement holds for this list
      // and not for others that share the abstract one.
      if (level) levels.set(at, level)
      const start = settingOf(override, 'w:startOverride')
      // One less, since the paragraph's own level is counted up before it is shown: a start of 5
      // is stored as 4 and shown as 5.
      if (start !== undefined && !begun.has(listId)) counts[at] = Number(start) - 1
    }
    begun.add(listId)
    const startOf = (at: number) => Number(settingOf(levels.get(at), 'w:start') ?? 1)
    counts.length = Math.min(counts.length, depth + 1) // what stands deeper begins anew
    // Levels above that had no paragraph yet stand at their start, while the own level stands one
    // before it. A list that opens at depth 1 thus gets [1, 0], then [1, 1], and can show 1.1.
    for (let at = 0; at <= depth; at++) counts[at] ??= startOf(at) - (at === depth ? 1 : 0)
    counts[depth]!++

    const level = levels.get(depth)
    const kind = settingOf(level, 'w:numFmt')
    if (kind === 'bullet') return '-'
    if (kind === 'none') return
    // The pattern counts places from 1, the array from 0: with counts [2, 3], `%1.%2` gives 2.3.
    return settingOf(level, 'w:lvlText')?.replace(/%(\d)/g, (_, place: string) => {
      const at = Number(place) - 1
      // With `w:isLgl` every place is written in plain digits, so a chapter II shows as 2 in its
      // clause 2.1.
      const format = childAt(level, 'w:isLgl') ? undefined : FORMATS[settingOf(levels.get(at), 'w:numFmt') ?? '']
      return (format ?? String)(counts[at] ?? startOf(at))
    })
  }

  return function marksOf(paragraph: Element): Marks {
    const properties = propertiesOf(paragraph)
    // The nearest value wins, setting by setting: a paragraph may give its own depth and take the
    // list from its style.
    const first = (...path: string[]) =>
      properties.map((each) => settingOf(each, ...path)).find((value) => value !== undefined)
    const style = settingOf(styleById.get(settingOf(properties[0], 'w:pStyle') ?? ''), 'w:name') ?? ''
    const named = /^(?:heading|标题) (\d)$/i.exec(style)?.[1]
    // Outline levels run from 0, and 9 stands for text. The style's name counts only where no
    // outline level is set: `heading 2` gives 1 here and heading 2 in the result.
    const outline = Number(first('w:outlineLvl') ?? (named ? Number(named) - 1 : 9))
    const listId = first('w:numPr', 'w:numId')
    const depth = Number(first('w:numPr', 'w:ilvl') ?? 0)
    // A list id of 0 takes a paragraph out of the list of its style, so it gets no label and moves
    // no counter.
    return {
      style,
      ...(outline < 9 ? { heading: outline + 1 } : style.toLowerCase() === 'title' ? { heading: 1 } : {}),
      ...(listId && listId !== '0' ? { label: labelOf(listId, depth), depth } : {}),
    }
  }
}
