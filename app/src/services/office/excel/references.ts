// The cells, columns and rows that a formula names, and what they become where it stands elsewhere.
import { utils } from '@e965/xlsx'

const COLUMN = String.raw`\$?(?:[A-Z]{1,2}|[A-W][A-Z]{2}|X[A-E][A-Z]|XF[A-D])`
const CELL = String.raw`${COLUMN}\$?\d+`
const PLACE = String.raw`${CELL}(?::${CELL})?|${COLUMN}:${COLUMN}|\$?\d+:\$?\d+`
const QUOTED = "'(?:[^']|'')+'"
const NAME = String.raw`[\p{L}\p{N}_.]+`
const SHEET = String.raw`(?:${QUOTED}|(?:\[\d+\])?${NAME}(?::${NAME})?)!`
const HEADINGS = String.raw`\[(?:'.|[^[\]']|\[(?:'.|[^\]'])*\])*\]`
/** The sheet and the place of each. What else may look like one matches without them: texts, and headings of a table. */
export const REFERENCES = new RegExp(
  String.raw`"[^"]*"|(?<![\p{L}\p{N}_.$])(${SHEET})?(${PLACE})(?![\p{L}\p{N}_.(!])|${QUOTED}|${HEADINGS}`,
  'giu',
)

export const MAX_ROWS = 1_048_576
const MAX_COLUMNS = 16_384
/** Beyond the last row comes the first. */
const wrapped = (at: number, length: number) => (at + length) % length

/** As the program fills it down and across. */
export const moveFormula = (formula: string, down: number, across: number): string =>
  formula.replace(REFERENCES, (whole, sheet = '', place?: string) =>
    place
      ? sheet +
        place.replace(/(\$[A-Z]+|\$\d+)|([A-Z]+)|\d+/gi, (part, fixed, column) => {
          if (fixed) return part
          return column
            ? utils.encode_col(wrapped(utils.decode_col(column.toUpperCase()) + across, MAX_COLUMNS))
            : String(wrapped(Number(part) - 1 + down, MAX_ROWS) + 1)
        })
      : whole,
  )

/** `SUBTOTAL(103,…)` counts texts as well. */
const SUM = /\b(?:SUM|AVERAGE|MAX|MIN|SUBTOTAL)\((?!(?:10)?3,)(?:\d+,)?\$?([A-Z]+)\$?(\d+):\$?\1\$?(\d+)\)/i

/** Tells of each cell in a sheet whether these formulas add it up with others of its column. */
export function summedBy(formulas: string[]): (column: string, row: number) => boolean {
  const sums = formulas.flatMap((formula) => {
    const [, column, first, last] = SUM.exec(formula) ?? []
    return column ? [{ column: column.toUpperCase(), first: Number(first), last: Number(last) }] : []
  })
  const columns = Map.groupBy(sums, ({ column }) => column)
  return (column, row) => !!columns.get(column)?.some(({ first, last }) => row >= first && row <= last)
}
