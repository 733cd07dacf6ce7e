// The styles of a workbook, by the numbers that its cells name.
import { SSF } from '@e965/xlsx'
import type { Element } from '@xmldom/xmldom'
import { type Parts, refuse } from '../format.ts'
import { openPart, savePart } from '../xml.ts'
import { FORMATS, isDayFormat } from './cell-text.ts'

/** Formats that need no entry of their own. The program shows a date as its country writes it. */
const BUILT_IN: Record<string, string> = {
  [FORMATS.date!]: '14',
  [FORMATS.datetime!]: '22',
  'h:mm': '20',
  'hh:mm': '20',
  'h:mm:ss': '21',
  'hh:mm:ss': '21',
  '0%': '9',
  '0.00%': '10',
}
/** Those of Chinese and Japanese dates and times stand in no file. */
const UNWRITTEN_DATE = /^(2[7-9]|3[016]|5\d)$/
const UNWRITTEN_TIME = /^3[2-5]$/

export type CellStyles = ReturnType<typeof openStyles>

export function openStyles(parts: Parts, name: string | undefined) {
  const root = openPart(parts, name)
  const list = root?.getElementsByTagNameNS('*', 'cellXfs')[0]
  if (!root || !list) refuse('这个 Excel 文件没有样式表，改不了。请用户用 Excel 或 WPS 打开后另存一份')
  const styles = [...list.getElementsByTagNameNS('*', 'xf')]
  const codes = new Map(
    [...root.getElementsByTagNameNS('*', 'numFmt')].map((format) => [
      format.getAttribute('numFmtId'),
      format.getAttribute('formatCode') ?? '',
    ]),
  )
  const made = new Map<string, string>()

  function formatOf(style: string): string {
    const id = styles[Number(style)]?.getAttribute('numFmtId') ?? '0'
    const unwritten = UNWRITTEN_DATE.test(id) ? FORMATS.date! : UNWRITTEN_TIME.test(id) ? 'h:mm' : ''
    return codes.get(id) ?? SSF.get_table()[id] ?? unwritten
  }

  return {
    formatOf,

    /** The same style, unless it would show the value as something else: a date as 46027. */
    withFormat(style: string, format = ''): string {
      const wanted = BUILT_IN[format]
      const current = formatOf(style)
      const isLike = SSF.is_date(format)
        ? SSF.is_date(current) && isDayFormat(current) === isDayFormat(format)
        : current !== 'General'
      if (!wanted || isLike) return style
      const key = `${style} ${wanted}`
      if (!made.has(key)) {
        const copy = (styles[Number(style)] ?? styles[0]!).cloneNode(true) as Element
        copy.setAttribute('numFmtId', wanted)
        copy.setAttribute('applyNumberFormat', '1')
        list.appendChild(copy)
        made.set(key, String(styles.push(copy) - 1))
      }
      return made.get(key)!
    },

    save() {
      if (!made.size) return
      list.setAttribute('count', String(styles.length))
      savePart(parts, name!, root)
    },
  }
}
