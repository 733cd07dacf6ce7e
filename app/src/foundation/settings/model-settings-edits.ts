// Puts what one page has changed onto the settings as they are by now. Another page may have saved since, or the user
// may have edited the file; a page sends its whole copy, and would take that back.
import { isRecord } from '../base/unknown-value.ts'

type Fields = Record<string, unknown>
type Row = Fields & { id: unknown }

/** Who changes one of a pair has it with the other as it stands there: no key goes to an address it was not given for. */
const ENDPOINTS = [
  ['baseUrl', 'apiKey'],
  ['builtinBaseUrl', 'builtinApiKey'],
  ['speechBaseUrl', 'speechApiKey'],
  ['reviewerBaseUrl', 'reviewerApiKey'],
]

/** With the order of their fields, which for a supplier's models is the user's order of preference. */
const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

export const differingFields = (one: object, other: object) =>
  Object.keys({ ...one, ...other }).filter((key) => !isSame((one as Fields)[key], (other as Fields)[key]))

function isRowList(value: unknown): value is Row[] {
  if (!Array.isArray(value) || !value.every((row) => isRecord(row) && row.id)) return false
  return new Set(value.map(({ id }) => id)).size === value.length
}

/** The edited order counts. What only one side has changed, added or removed is as that side has it. */
function mergeRows(before: Row[], edited: Row[], now: Row[]): Row[] {
  const find = (rows: Row[], { id }: Row) => rows.find((row) => row.id === id)
  const kept = edited.flatMap((row) => (mergeValue(find(before, row), row, find(now, row)) as Row | undefined) ?? [])
  return [...kept, ...now.filter((row) => !find(before, row) && !find(edited, row))]
}

function mergeValue(before: unknown, edited: unknown, now: unknown): unknown {
  if (isSame(before, edited)) return now
  if (isRowList(before) && isRowList(edited) && isRowList(now)) return mergeRows(before, edited, now)
  return isRecord(before) && isRecord(edited) && isRecord(now) ? mergeSettingsEdits(before, edited, now) : edited
}

/** `before` is what the page had when it was last in step with the file. Here too the edited order counts. */
export function mergeSettingsEdits(before: Fields, edited: Fields, now: Fields): Fields {
  const added = Object.keys(now).filter((key) => !Object.hasOwn(before, key) && !Object.hasOwn(edited, key))
  const merged: Fields = {}
  for (const key of Object.keys(edited)) merged[key] = mergeValue(before[key], edited[key], now[key])
  for (const key of added) merged[key] = now[key]
  for (const pair of ENDPOINTS)
    if (pair.some((key) => !isSame(before[key], edited[key]))) for (const key of pair) merged[key] = edited[key]
  return merged
}
