// The sum of each column of a table. The numbers decide which rows are totals, and count in none.

export interface SumRow {
  row: number
  /** By their columns. */
  numbers: Map<number, number>
  /** A table or a group of rows begins here. */
  isFirst: boolean
  isCalledTotal: boolean
  /** Of what the rows above say: it begins with 其中. */
  isCalledPart: boolean
}

export interface ColumnSum {
  sum: number
  count: number
  totals: number[]
  /** Rows that may be totals: only their name says so, or only their numbers. */
  doubtful: { row: number; number: number }[]
}

/**
 * What the rows above come to: without those that look like totals, with them, or without those that are the sum of rows
 * below them, such as an account above its parts.
 */
const READINGS = ['items', 'all', 'parts'] as const
type Reading = (typeof READINGS)[number]

interface Sum {
  sum: number
  /** Other than 0. */
  terms: number
}
type Sums = Record<Reading, Sum>

const sumsOf = (sumOf: (reading: Reading) => Sum): Sums => ({
  items: sumOf('items'),
  all: sumOf('all'),
  parts: sumOf('parts'),
})

interface Column {
  sums: Sums
  count: number
  last?: number
  totals: number[]
  /** Rows that are not in every reading. */
  open: { row: number; number: number; readings: readonly Reading[] }[]
}

/** Where a table, a group or the rows behind a total begin. */
interface Start {
  isBehindTotal: boolean
  columns: Map<Column, { sums: Sums; open: number }>
}

/** More would take minutes where each of some thousand rows is called a total. */
const MAX_STARTS = 100

/** Each of the numbers may have been rounded, up or down. */
const isClose = (number: number, { sum, terms }: Sum) =>
  terms > 0 && Math.abs(number - sum) <= 0.01 * Math.sqrt(terms + 1)

const plus = ({ sum, terms }: Sum, number = 0): Sum =>
  number ? { sum: sum + number, terms: terms + 1 } : { sum, terms }

function addTo(column: Column, { row }: SumRow, number: number, readings: readonly Reading[]) {
  column.sums = sumsOf((each) => plus(column.sums[each], readings.includes(each) ? number : 0))
  if (readings.length < READINGS.length) column.open.push({ row, number, readings })
}

/** Where reversed bookings sum up to nothing, no row would be the last to look at. */
const MAX_PARTS = 1000

/**
 * Rows above what they are the sum of, and those of them that no total will confirm: where all rows are such groups, or the
 * next one says so. A part whose row above says more is as open.
 */
function findParents(rows: SumRow[]): { parents: Set<SumRow>; open: Set<SumRow> } {
  const parents = new Set<SumRow>()
  const parts = new Set<SumRow>()
  const hasTotal = rows.some(({ isCalledTotal }) => isCalledTotal)
  for (let at = rows.length - 1; at >= 0; at--) {
    const cells = [...rows[at]!.numbers].filter(([, number]) => number)
    let sums = cells.map((): Sum => ({ sum: 0, terms: 0 }))
    for (let next = at + 1; next < Math.min(rows.length, at + MAX_PARTS); next++) {
      const below = rows[next]!
      if (parents.has(below)) continue
      if (below.isCalledTotal) break
      sums = sums.map((sum, index) => plus(sum, below.numbers.get(cells[index]![0])))
      const found = sums.filter((sum, index) => isClose(cells[index]![1], sum))
      const hasParts = found.some(({ terms }) => terms > 1)
      const isParent = hasTotal
        ? found.length * 2 >= cells.length && (found.length > 1 || hasParts)
        : found.length * 2 > cells.length && hasParts
      if (isParent) {
        parents.add(rows[at]!)
        for (const part of rows.slice(at + 1, next + 1)) parts.add(part)
      }
      if (isParent || cells.every(([, number], index) => Math.abs(sums[index]!.sum) > Math.abs(number))) break
    }
  }
  const isTiled = rows.every((row) => parents.has(row) || parts.has(row))
  const open = rows.filter((row, at) =>
    parents.has(row) ? !hasTotal && (isTiled || rows[at + 1]!.isCalledPart) : row.isCalledPart && !parts.has(row),
  )
  return { parents, open: new Set(open) }
}

export function sumColumns(rows: SumRow[]): Map<number, ColumnSum> {
  const columns = new Map<number, Column>()
  for (const { numbers } of rows)
    for (const at of numbers.keys())
      if (!columns.has(at))
        columns.set(at, { sums: sumsOf(() => ({ sum: 0, terms: 0 })), count: 0, totals: [], open: [] })

  const { parents, open } = findParents(rows)
  const starts: Start[] = []

  function since(start: Start, column: Column, reading: Reading): Sum {
    const [before, now] = [start.columns.get(column)!.sums[reading], column.sums[reading]]
    return { sum: now.sum - before.sum, terms: now.terms - before.terms }
  }
  const isNew = (start: Start) => [...columns.values()].every((column) => !since(start, column, 'all').terms)

  function begin(isBehindTotal = false) {
    if (starts.length && isNew(starts.at(-1)!)) return
    if (starts.length > MAX_STARTS) starts.splice(1, 1)
    const places = [...columns.values()].map(
      (column) => [column, { sums: column.sums, open: column.open.length }] as const,
    )
    starts.push({ isBehindTotal, columns: new Map(places) })
  }

  /** The columns in which a row is the sum of those above it, from the start and in the reading that explain the most. */
  function explain(row: SumRow) {
    const { numbers, isCalledTotal } = row
    const cells = [...numbers].flatMap(([at, number]) => (number ? [{ number, column: columns.get(at)! }] : []))
    // One row may happen to equal the one above, and 3 comes after 1 and 2.
    const isChance = ({ number, column }: (typeof cells)[0]) =>
      !isCalledTotal && (number === column.last || number - 1 === column.last)
    const last = starts.at(-1)!
    // Behind a total comes that of several groups, or a row that happens to equal it.
    const groups = !isNew(last) ? [last] : starts.slice(0, last.isBehindTotal ? -2 : -1)
    const isOfAll = (start: Start) => start === starts[0] && row === rows.at(-1)
    const isOpen = (start: Start) => cells.some(({ column }) => column.open.length > start.columns.get(column)!.open)
    let best: { start: Start; reading: Reading; found: Column[] } | undefined
    for (const reading of READINGS)
      for (const start of starts.toReversed()) {
        const isUsual =
          reading === 'all' ? isOpen(start) : isOfAll(start) || (reading === 'items' && groups.includes(start))
        if (!isCalledTotal && !isUsual) continue
        const found = cells.filter(({ number, column }) => isClose(number, since(start, column, reading)))
        const isMeant =
          (isCalledTotal && reading === 'items') ||
          (found.length * 2 > cells.length &&
            found.some((cell) => since(start, cell.column, reading).terms > 1 && !isChance(cell)))
        if (isMeant && found.length > (best?.found.length ?? 0))
          best = { start, reading, found: found.map(({ column }) => column) }
      }
    return best
  }

  /** A total says what the rows are that it sums up. */
  function settle(column: Column, start: Start, reading: Reading) {
    const { sums, open } = start.columns.get(column)!
    const { sum, terms } = since(start, column, reading)
    column.sums = sumsOf((each) => ({ sum: sums[each].sum + sum, terms: sums[each].terms + terms }))
    for (const { row, readings } of column.open.splice(open)) if (!readings.includes(reading)) column.totals.push(row)
  }

  begin()
  for (const row of rows) {
    if (row.isFirst) begin()
    const explained = explain(row)
    for (const [at, number] of row.numbers) {
      const column = columns.get(at)!
      const isExplained = explained?.found.includes(column)
      const isTotal = row.isCalledTotal && (isExplained || parents.has(row))
      column.count++
      column.last = number
      if (isExplained && (isTotal || explained!.reading !== 'items'))
        settle(column, explained!.start, explained!.reading)
      if (isTotal) column.totals.push(row.row)
      else if (row.isCalledTotal || isExplained || open.has(row)) addTo(column, row, number, ['all'])
      else addTo(column, row, number, parents.has(row) ? ['items', 'all'] : READINGS)
    }
    if (explained) starts.length = starts.indexOf(explained.start) + 1
    if (explained || row.isCalledTotal) begin(true)
  }
  return new Map(
    [...columns].map(([at, { sums, count, totals, open }]) => {
      const doubtful = open.filter(({ readings }) => !readings.includes('items'))
      const known = count - totals.length - doubtful.length
      return [
        at,
        known || totals.length
          ? { sum: sums.items.sum, count: known, totals, doubtful }
          : { sum: sums.all.sum, count, totals, doubtful: [] }, // a list of totals
      ]
    }),
  )
}
