// Workbooks and other tables.
import { type Format, refuse } from '../format.ts'
import { answerFormulas } from './answer-formulas.ts'
import { buildWorkbook } from './build-workbook.ts'
import { changeWorkbook } from './change-workbook.ts'
import { readWorkbook } from './read-workbook.ts'
import { readSheets } from './sheet-sources.ts'

export const excel: Format = {
  read: readWorkbook,
  answer: answerFormulas,
  make: async (sources, options) => buildWorkbook((await Promise.all(sources.map(readSheets))).flat(), options),
  change: changeWorkbook,
}

/** What others still send, and nobody should get from us. */
export const tables: Format = {
  read: excel.read,
  answer: excel.answer,
  make: () => refuse('表格只写成 .xlsx：把新文件的扩展名改成它'),
}
