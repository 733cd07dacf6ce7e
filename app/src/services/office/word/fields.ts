// A field is a code, such as that of a date or a page number, with the text that Word last wrote for it. Word writes it
// anew, over whatever stands there.
import type { Element } from '@xmldom/xmldom'
import { childAt } from '../xml.ts'
import type { Stretch } from './runs.ts'

export interface Field {
  runs: Element[]
  start: number
  end: number
  code: string
}

/** Links and forms keep the text they are given, and contents that of the headings. */
const KEEPS_TEXT = /^\s*(HYPERLINK|FORM[A-Z]+|TOC)\b/i
const COUNTS_PAGES = /^\s*(NUM|SECTION)?PAGES?\b/i

/** Those that Word writes anew, the outermost ones, if the paragraph holds them whole. */
export function fieldsIn(stretches: Stretch[]): Field[] {
  const open: Field[] = []
  const fields: Field[] = []
  for (const { run, start, end } of stretches) {
    const code = childAt(run, 'w:instrText')
    const sign = childAt(run, 'w:fldChar')?.getAttribute('w:fldCharType')
    if (sign === 'begin') open.push({ runs: [], start, end, code: '' })
    const field = open.at(-1)
    if (!field) continue
    field.code += code?.textContent ?? ''
    // Notes and pictures in it are no part of its text.
    if (end > start || code || sign) for (const { runs } of open) runs.push(run)
    if (sign !== 'end') continue
    open.pop()
    if (KEEPS_TEXT.test(field.code)) continue
    while (fields.length && fields.at(-1)!.start >= field.start) fields.pop()
    if (end > field.start) fields.push({ ...field, end })
  }
  return fields
}

/** The codes and signs of fields that begin or end in another paragraph, such as a table of contents. */
export function signsOfOthers(stretches: Stretch[]): Element[] {
  const others: Element[] = []
  const open: Element[][] = []
  for (const { run } of stretches) {
    const sign = childAt(run, 'w:fldChar')?.getAttribute('w:fldCharType')
    if (sign === 'begin') open.push([])
    if (sign || childAt(run, 'w:instrText')) (open.at(-1) ?? others).push(run)
    if (sign === 'end') open.pop()
  }
  return [...others, ...open.flat()]
}

/** Its text comes from elsewhere in the document, where the same words change. */
export const repeatsWords = ({ code }: Field) => /^\s*(STYLE)?REF\b(?!.*\\[nprsw]\b)/i.test(code)

/** Where words or a number stand as such: 1 is not in 12. */
function placesOf(text: string, words: string): number[] {
  const isWithin = (at: number) => /^(\d\d|[a-z]{2})$/i.test(text.slice(Math.max(at - 1, 0), at + 1))
  return [...text.matchAll(new RegExp(RegExp.escape(words), 'g'))]
    .map(({ index }) => index)
    .filter((at) => !isWithin(at) && !isWithin(at + words.length))
}

/**
 * Where fields go on in a new text, if that has what they show as often as the old one, which begins at `offset`. Where
 * other words are the same, only a page number does: 3 may be a clause or a number of days.
 */
export function fieldsThatStay(fields: Field[], old: string, text: string, offset: number): Field[] {
  const stay = fields.flatMap((field) => {
    const shown = old.slice(field.start - offset, field.end - offset)
    const [before, now] = [placesOf(old, shown), placesOf(text, shown)]
    const isClear =
      COUNTS_PAGES.test(field.code) || before.every((at) => fields.some(({ start }) => start === at + offset))
    const start = now[before.indexOf(field.start - offset)]
    return start !== undefined && isClear && before.length === now.length
      ? { ...field, start, end: start + shown.length }
      : []
  })
  const ordered = stay.toSorted((one, other) => one.start - other.start)
  return ordered.filter(({ start }, at) => !at || start >= ordered[at - 1]!.end)
}
