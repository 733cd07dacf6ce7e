// Workbooks and other tables.
import type { Format } from '../format.ts'
import { buildWorkbook } from './build-workbook.ts'
import { changeWorkbook } from './change-workbook.ts'
import { readWorkbook } from './read-workbook.ts'
import { readSheets } from './sheet-sources.ts'

export const excel: Format = {
  read: async (input, options) => readWorkbook(input, options),
  make: (sources) => buildWorkbook(sources.flatMap(readSheets)),
  change: changeWorkbook,
}
