// Formulas as a workbook stores them, and their results.
import { calculateFormulas, parse, tokenize, type WorkbookLike } from '@cj-tech-master/excelts/formula'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { refuse } from '../format.ts'
import { FUNCTIONS } from './functions.ts'

/** They fill further cells or name values, for which a file needs more than the formula. Older programs know none. */
const SPILLING =
  /^(FILTER|SORT|SORTBY|UNIQUE|SEQUENCE|RANDARRAY|LET|LAMBDA|MAP|REDUCE|SCAN|BYROW|BYCOL|MAKEARRAY|VSTACK|HSTACK|TOROW|TOCOL|WRAPROWS|WRAPCOLS|TAKE|DROP|EXPAND|CHOOSEROWS|CHOOSECOLS|TEXTSPLIT)$/

/** Functions since 2010 carry a mark in the file, without which the program says `#NAME?`. */
const NEW_FUNCTIONS = new Set(
  `ACOT ACOTH AGGREGATE ARABIC ARRAYTOTEXT BASE BITAND BITLSHIFT BITOR BITRSHIFT BITXOR COMBINA CONCAT COT COTH CSC CSCH
  DAYS DECIMAL ENCODEURL FILTERXML FORMULATEXT GAMMA GAUSS IFNA IFS IMCOSH IMCOT IMCSC IMCSCH IMSEC IMSECH IMSINH IMTAN
  ISFORMULA ISOWEEKNUM MAXIFS MINIFS MUNIT NUMBERVALUE PDURATION PERMUTATIONA PHI RRI SEC SECH SHEET SHEETS SWITCH
  TEXTAFTER TEXTBEFORE TEXTJOIN UNICHAR UNICODE VALUETOTEXT WEBSERVICE XLOOKUP XMATCH XOR`.split(/\s+/),
)
const OLD_WITH_DOT = /^(ERROR\.TYPE|ISO\.CEILING|NETWORKDAYS\.INTL|WORKDAY\.INTL)$/
const isNew = (name: string) => NEW_FUNCTIONS.has(name) || (name.includes('.') && !OLD_WITH_DOT.test(name))

/** With `=` or without. */
export function storedFormula(written: string, place: string): string {
  const text = written.trim().replace(/^=/, '')
  if (text.includes('[@')) refuse(`${place}的公式在文件里不能用 [@列名]：写单元格地址，如 =C{row}*D{row}`)
  try {
    parse(tokenize(text))
  } catch (error) {
    refuse(
      `${place}的公式写错了：=${text}（${messageOf(error)}）。标点用半角，含数字或空格的工作表名加单引号：'1月'!B2`,
    )
  }
  return text.replace(/"[^"]*"|'[^']*'|(?<![\w.])[A-Z][A-Z0-9.]*(?=\()/gi, (name) => {
    if (/^["']/.test(name)) return name
    const known = name.toUpperCase()
    if (SPILLING.test(known))
      refuse(`${place}用了 ${known}，许多 Excel 和 WPS 没有这个函数：换成更早的函数，或直接写出结果`)
    return isNew(known) ? `_xlfn.${known}` : name
  })
}

export const LEFT_TO_PROGRAM = '公式的结果空着：Excel 或 WPS 打开文件时会算出来'

/** Fills in the results. False where it would take too long: the program then calculates them when it opens the file. */
export function calculate(book: WorkbookLike): boolean {
  try {
    calculateFormulas(Object.assign(book, { userFunctions: FUNCTIONS }))
    return true
  } catch {
    return false
  }
}
