// The sheets that a new workbook is made of, as JSON, Markdown or another table describes them.
import { basename, extname } from 'node:path'
import type { Tokens } from 'marked'
import { isRecord, listOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { type Input, readJson, refuse } from '../format.ts'
import { type ChartType, chartOf, chartTypeOf, plainText, readMarkdown } from '../markdown.ts'
import { type Cell, readCell } from './entry.ts'
import { openTables } from './table-file.ts'

/** The functions of `SUBTOTAL`, which leaves out the rows that a filter hides. */
export const TOTALS = { sum: 109, average: 101, count: 103, max: 104, min: 105 }

/**
 * The header is also the key by which JSON rows given as records and charts find the column, so
 * both must spell it exactly alike.
 */
export interface Column {
  header: string
  format?: string
  /** For every row; `{row}` stands for its number. */
  formula?: string
  total?: keyof typeof TOTALS
  /** A condition such as `<0`, and the name of its colour. */
  highlight?: Record<string, string>
}

/**
 * Holds headers and no positions. readSheet refuses a chart that names one that is not among the
 * columns of its sheet.
 */
export interface SheetChart {
  type: ChartType
  title: string
  /** Columns, by their headers. */
  categories: string
  values: string[]
}

export interface Sheet {
  name: string
  /** Without any, the rows stand alone. */
  columns: Column[]
  /**
   * By position: the first value belongs to the first column. A row of JSON or Markdown may be
   * shorter than the columns, while those of another table are filled up to one width.
   */
  rows: Cell[][]
  /** Of each cell of the rows, where they come from a workbook. */
  formats?: string[][]
  charts: SheetChart[]
}

/** A misspelt key would be passed over in silence. */
export function checkKeys(record: Record<string, unknown>, known: string[], place: string) {
  // Finds the first unknown key only, so a record with two of them is refused for one at a time.
  const wrong = Object.keys(record).find((key) => !known.includes(key))
  if (wrong) refuse(`${place}里没有 ${wrong} 这一项。可用：${known.join(' ')}`)
}

/**
 * A bare value is a header alone, so `"columns": ["Name", {"header": "Price", "total": "sum"}]`
 * mixes both ways of writing.
 */
function readColumn(written: unknown, place: string): Column {
  if (!isRecord(written)) return { header: textOf(written) }
  checkKeys(written, ['header', 'format', 'formula', 'total', 'highlight'], `${place}的 columns `)
  // Only the header is turned into text here. The other keys keep the values they were written
  // with, and of these only `total` is checked below.
  const column = { ...written, header: textOf(written.header) } as Column
  if (column.total && !TOTALS[column.total])
    refuse(`${place}的 total 只能是 ${Object.keys(TOTALS).join(' ')}，不是 ${column.total}`)
  return column
}

function readSheet(written: Record<string, unknown>, name: string): Sheet {
  const place = `工作表「${name}」`
  checkKeys(written, ['name', 'columns', 'rows', 'charts'], place)
  const rows = listOf(written.rows)
  // Without `columns`, the keys of the first row become the headers if it is a record. If it is a
  // list there are none, and the sheet has only rows.
  const given = listOf(written.columns ?? (isRecord(rows[0]) ? Object.keys(rows[0]) : []))
  const columns = given.map((column) => readColumn(column, place))
  const headers = columns.map(({ header }) => header)
  return {
    name,
    columns,
    rows: rows.map((row, at) => {
      const where = `${place}第 ${at + 1} 行`
      // Headers taken from the first row bind the later ones: after `{"a": 1}`, a row `{"a": 2,
      // "b": 3}` is refused for `b`.
      if (isRecord(row)) checkKeys(row, headers, where)
      // A record is put in the order of the headers, whatever the order of its keys, and a key it
      // lacks leaves undefined in its place.
      const values = isRecord(row) ? headers.map((header) => row[header]) : listOf(row)
      // Three values for two columns are refused, one value passes. Without columns a row may have
      // any length.
      if (columns.length && values.length > columns.length)
        refuse(`${where}有 ${values.length} 个值，而 columns 只有 ${columns.length} 列`)
      return values.map((value) => readCell(value, where))
    }),
    charts: listOf(written.charts).map((chart) => {
      if (!isRecord(chart)) refuse(`${place}的 charts 要是 {"type", "title", "categories", "values"} 的列表`)
      checkKeys(chart, ['type', 'title', 'categories', 'values'], `${place}的 charts `)
      const categories = textOf(chart.categories ?? headers[0])
      const values = Array.isArray(chart.values) ? chart.values.map(textOf) : [textOf(chart.values)]
      const missing = [categories, ...values].find((header) => !headers.includes(header))
      // Compared with undefined because the missing header may be an empty text. In a sheet
      // without columns every chart ends here.
      if (missing !== undefined) refuse(`${place}的图表用到「${missing}」列，但没有这个表头`)
      return { type: chartTypeOf(chart.type), title: textOf(chart.title), categories, values }
    }),
  }
}

/**
 * Takes three shapes: a bare list is the rows of one sheet, an object with `sheets` holds several,
 * and any other object is itself a sheet.
 */
function sheetsOfJson(source: Input): Sheet[] {
  const written = readJson(source)
  const whole = Array.isArray(written) ? { rows: written } : written
  const sheets = isRecord(whole) && whole.sheets ? listOf(whole.sheets) : [whole]
  // An empty list of rows passes, a sheet without `rows` does not. A second sheet without a name
  // becomes `Sheet2`.
  return sheets.map((sheet, at) =>
    isRecord(sheet) && sheet.rows
      ? readSheet(sheet, textOf(sheet.name) || `Sheet${at + 1}`)
      : refuse(`JSON 里没有表格：${source.path}。写成 {"sheets": [{"name": "…", "columns": […], "rows": [[…]]}]}`),
  )
}

/** A formula's `*` is no emphasis. */
const cellOfMarkdown = ({ text, tokens }: Tokens.TableCell) =>
  /^`?=/.test(text) ? text.replaceAll('`', '') : plainText(tokens)

function sheetsOfMarkdown(input: Input): Sheet[] {
  // Blocks are visited in their order, so a table is named after the nearest heading above it, or
  // after the file if none came yet. Two tables under one heading leave here with the same name.
  let heading = basename(input.path, extname(input.path))
  return readMarkdown(input).blocks.flatMap((block): Sheet[] => {
    if (block.type === 'heading') heading = plainText(block.tokens)
    const chart = chartOf(block)
    if (chart) {
      const columns = ['类别', ...chart.series.map(({ name }) => name)]
      // One row for each category, with the value of each series at the same position: three
      // categories and two series make three rows of three cells.
      const rows = chart.categories.map((name, at) => [`'${name}`, ...chart.series.map(({ values }) => values[at]!)])
      const { type, title } = chart
      const charts = [{ type, title, categories: columns[0]!, values: columns.slice(1) }]
      return [{ name: title || heading, columns: columns.map((header) => ({ header })), rows, charts }]
    }
    if (block.type !== 'table') return []
    const { header, rows } = block as Tokens.Table
    return [
      {
        name: heading,
        columns: header.map((cell) => ({ header: cellOfMarkdown(cell) })),
        rows: rows.map((row) => row.map(cellOfMarkdown)),
        charts: [],
      },
    ]
  })
}

/** Empty cells with a look may go on to the last row and column that a sheet can have. */
const upToLast = <T>(list: T[], isFilled: (item: T) => unknown) => list.slice(0, list.findLastIndex(isFilled) + 1)

/** The values of another table, each in its place. The first row is taken for the headers. */
async function sheetsOfTables(input: Input): Promise<Sheet[]> {
  const { book, isText } = await openTables(input)
  return book.SheetNames.map((name) => {
    // Array.from turns the holes of the list into undefined, where map would skip them. An empty
    // row in between thus stays as an empty list, and the rows below keep their places.
    const all = Array.from(book.Sheets[name]!['!data'] ?? [], (row) =>
      upToLast(row ?? [], (cell) => cell?.v !== undefined),
    )
    const written = upToLast(all, (row) => row.length)
    // A reduce, since spreading the lengths of very many rows into Math.max can exceed the number
    // of arguments a call may have. An empty sheet gives 0.
    const width = written.reduce((most, row) => Math.max(most, row.length), 0)
    // Rows of 3, 1 and 2 cells all become 3 long, with undefined in the gaps, so that `rows` and
    // `formats` match cell by cell.
    const [headers = [], ...rows] = written.map((row) => Array.from({ length: width }, (_, at) => row[at]))
    return {
      name: book.SheetNames.length > 1 ? name : basename(input.path, extname(input.path)),
      columns: headers.map((cell) => ({ header: cell?.w ?? textOf(cell?.v) })),
      ...(!isText && { formats: rows.map((row) => row.map((cell) => textOf(cell?.z).replace(/^General$/, ''))) }),
      rows: rows.map((row) =>
        row.map((cell) => {
          // Only values are carried over, so a formula without a stored result would otherwise
          // turn into an empty cell.
          if (cell?.t === 'z' && cell.f)
            refuse(`「${name}」里有公式没有算出结果：${input.path}。请用户用 Excel 或 WPS 打开它，保存后再试`)
          // For an error `v` is a numeric code, such as 7, and `w` the text `#DIV/0!`.
          const value = (cell?.t === 'e' ? cell.w : cell?.v) ?? null
          // A text `=A1` becomes `'=A1`, which keeps it from being read as a formula. One that
          // already starts with an apostrophe gets a second, so its own is kept.
          return typeof value === 'string' && /^[=']/.test(value) ? `'${value}` : (value as Cell)
        }),
      ),
      charts: [],
    }
  })
}

/**
 * The keys are in lower case because readSheets lowers the extension before it looks here. They
 * are also the list that its refusal shows.
 */
const READERS: Record<string, (input: Input) => Sheet[] | Promise<Sheet[]>> = {
  '.json': sheetsOfJson,
  '.md': sheetsOfMarkdown,
  '.csv': sheetsOfTables,
  '.xls': sheetsOfTables,
  '.xlsx': sheetsOfTables,
}

export async function readSheets(source: Input): Promise<Sheet[]> {
  const readSource = READERS[extname(source.path).toLowerCase()]
  if (!readSource) refuse(`Excel 不能由这种文件生成：${source.path}。可用：${Object.keys(READERS).join(' ')}`)
  const sheets = await readSource(source)
  // Reached by Markdown without a table or chart, and by JSON whose `sheets` is an empty list.
  return sheets.length ? sheets : refuse(`没有找到表格：${source.path}`)
}
