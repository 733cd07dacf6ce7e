// Puts what one page has changed onto the settings as they are by now. Another page may have saved since, or the user
// may have edited the file; a page sends its whole copy, and would take that back.
import { isRecord } from '../base/unknown-value.ts'

type Fields = Record<string, unknown>
type Row = Fields & { id: unknown }

/** With the order of their fields, which for a supplier's models is the user's order of preference. */
const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

export const differingFields = (one: object, other: object) =>
  Object.keys({ ...one, ...other }).filter((key) => !isSame((one as Fields)[key], (other as Fields)[key]))

function isRowList(value: unknown): value is Row[] {
  if (!Array.isArray(value) || !value.every((row) => isRecord(row) && row.id)) return false
  return new Set(value.map(({ id }) => id)).size === value.length
}

/** The edited order counts. A row that only one side has changed, added or removed is as that side has it. */
function mergeRows(before: Row[], edited: Row[], now: Row[]): Row[] {
  const find = (rows: Row[], { id }: Row) => rows.find((row) => row.id === id)
  const kept = edited.flatMap((row) => (isSame(row, find(before, row)) ? (find(now, row) ?? []) : row))
  return [...kept, ...now.filter((row) => !find(before, row) && !find(edited, row))]
}

/** `before` is what the page had when it was last in step with the file. */
export function mergeSettingsEdits(before: Fields, edited: Fields, now: Fields): Fields {
  const merged = { ...now }
  for (const key of differingFields(before, edited)) {
    const lists = [before[key], edited[key], now[key]]
    merged[key] = lists.every(isRowList) ? mergeRows(...(lists as [Row[], Row[], Row[]])) : edited[key]
  }
  return merged
}
