// The styles of a workbook, by the numbers that its cells name.
import { SSF } from '@e965/xlsx'
import type { Element } from '@xmldom/xmldom'
import { type Parts, refuse } from '../format.ts'
import { openPart, savePart } from '../xml.ts'
import { FORMATS, isDayFormat, isNumberFormat } from './cell-text.ts'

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
const GENERAL = '0'
const TEXT = '49'
/** Those of Chinese and Japanese dates stand in no file. */
const isBuiltInDate = (id: number) => (id >= 14 && id <= 22) || (id >= 27 && id <= 36) || (id >= 45 && id <= 58)
const isBuiltInTime = (id: number) => (id >= 18 && id <= 21) || (id >= 32 && id <= 35) || (id >= 45 && id <= 47)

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
  const formatOf = (style: string) => styles[Number(style)]?.getAttribute('numFmtId') ?? GENERAL
  const codeOf = (id: string) => codes.get(id) ?? SSF.get_table()[id] ?? ''
  const isDate = (id: string) => isBuiltInDate(Number(id)) || SSF.is_date(codeOf(id))
  const isDay = (id: string) => (isBuiltInDate(Number(id)) && !isBuiltInTime(Number(id))) || isDayFormat(codeOf(id))

  return {
    isText: (style: string) => formatOf(style) === TEXT || codes.get(formatOf(style)) === FORMATS.text,

    /** Of a cell that shows a day. */
    dayFormat: (style: string) => (isDay(formatOf(style)) ? codeOf(formatOf(style)) : undefined),

    isNumber: (style: string) => isNumberFormat(codeOf(formatOf(style))),

    /** The same style, unless it would show the value as something else: a date as 46027. */
    withFormat(style: string, format = ''): string {
      const wanted = BUILT_IN[format]
      const current = formatOf(style)
      if (!wanted || (isDate(wanted) ? isDate(current) && isDay(current) === isDay(wanted) : current !== GENERAL))
        return style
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
