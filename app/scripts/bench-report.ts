// What the bench prints: a line for each figure as it comes, and at the end every row's ratio beside its goal.

export type Goal =
  | { kind: 'under' | 'at least'; limit: number }
  /** At most so many times the floor's cost. */
  | { kind: 'times'; limit: number }
  /** Less than so much on top of the floor. */
  | { kind: 'on top'; limit: number }

export const under = (limit: number): Goal => ({ kind: 'under', limit })
export const atLeast = (limit: number): Goal => ({ kind: 'at least', limit })
export const timesFloor = (limit: number): Goal => ({ kind: 'times', limit })
export const onTopOfFloor = (limit: number): Goal => ({ kind: 'on top', limit })

/**
 * With floorName and floor unset, a row has nothing to be compared with: figureLine then leaves
 * out the part beside the figure, and the closing table has no floor or ratio for it.
 */
export interface Measured {
  subject: string
  name: string
  unit: string
  value: number
  floorName?: string
  floor?: number
  goal?: Goal
}

/**
 * Larger figures get fewer decimals: 4.256 gives 4.26, 42.56 gives 42.6 and 425.6 gives 426. The
 * bounds are tested before rounding, so 9.999 comes out as 10.00.
 */
const round = (value: number) => (value < 10 ? value.toFixed(2) : value < 100 ? value.toFixed(1) : value.toFixed(0))

export function figureLine({ name, unit, value, floorName, floor }: Measured): string {
  const beside = floor === undefined ? '' : `   ${floorName}: ${round(floor)} ${unit}`
  return `  ${name.padEnd(58)} ${round(value).padStart(8)} ${unit.padEnd(4)}${beside}`
}

/** How many times the floor's cost; not a number without a floor. */
const ratioOf = ({ unit, value, floor = Number.NaN }: Measured) => (unit === '/s' ? floor / value : value / floor)

function judge(row: Measured, { kind, limit }: Goal) {
  // A comparison with NaN is false, so a 'times' or 'on top' goal on a row without a floor counts
  // as missed.
  const { unit, value, floor = Number.NaN } = row
  const amount = `${limit} ${unit}`.trim()
  switch (kind) {
    case 'under':
      return { wording: `under ${amount}`, met: value < limit }
    case 'at least':
      // Rounded first, so 199.6 meets a goal of at least 200. The other kinds compare the exact
      // figure: 49.96 is under 50, though the table prints it as 50.0.
      return { wording: `at least ${amount}`, met: Math.round(value) >= limit }
    case 'times':
      // For "/s" ratioOf divides the other way round: 200 /s beside a floor of 300 /s costs 1.5
      // times as much.
      return { wording: `at most ${limit} ×`, met: ratioOf(row) <= limit }
    case 'on top':
      return { wording: `under floor + ${amount}`, met: value - floor < limit }
  }
}

function cellsOf(row: Measured): string[] {
  const { subject, name, unit, value, floor, goal } = row
  const ratio = ratioOf(row)
  const verdict = goal && judge(row, goal)
  return [
    subject,
    name,
    `${round(value)} ${unit}`,
    floor === undefined ? '' : round(floor),
    Number.isFinite(ratio) ? `${ratio.toFixed(2)} ×` : '',
    verdict?.wording ?? '',
    verdict ? (verdict.met ? 'met' : 'MISSED') : '',
  ]
}

export function closingTable(rows: Measured[]): string {
  const head = ['subject', 'row', 'figure', 'floor', 'ratio', 'goal', '']
  const table = [head, ...rows.map(cellsOf)]
  // Columns are looked up by the head's index, so cellsOf must return as many cells as head has,
  // in the same order.
  const widths = head.map((_, column) => Math.max(...table.map((cells) => cells[column]!.length)))
  const lines = table.map((cells) => cells.map((cell, column) => cell.padEnd(widths[column]!)).join('  '))
  // Rows without a goal yield nothing here and so stay out of both numbers in the sum.
  const verdicts = rows.flatMap((row) => (row.goal ? [judge(row, row.goal).met] : []))
  const sum = `${verdicts.filter(Boolean).length} of ${verdicts.length} goals met`
  return [...lines.map((line) => line.trimEnd()), '', sum].join('\n')
}
