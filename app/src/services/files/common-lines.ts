// Finds the lines that two texts have in common, in time that grows with their difference and not with their length.

/** Some tens of milliseconds. Enough for any two texts that differ in two thousand lines which both of them hold. */
const MAX_SEARCH_STEPS = 2_500_000

/** Its index in the first list, and in the second. */
export type CommonLine = [before: number, after: number]

/** A longest common subsequence, in order. Empty for lists so unlike that the search gives up. */
export function findCommonLines(before: readonly string[], after: readonly string[]): CommonLine[] {
  const ids = new Map(before.map((line, at) => [line, at]))
  const inAfter = new Set(after)
  // A line that only one side has is a change for certain; most changed lines are such.
  const beforeAt = [...before.keys()].filter((at) => inAfter.has(before[at]!))
  const afterAt = [...after.keys()].filter((at) => ids.has(after[at]!))
  const idsOf = (lines: readonly string[], places: number[]) => Int32Array.from(places, (at) => ids.get(lines[at]!)!)
  const fronts = searchFronts(idsOf(before, beforeAt), idsOf(after, afterAt))
  if (!fronts) return []
  return walkBack(fronts, beforeAt.length, afterAt.length).map(([x, y]) => [beforeAt[x]!, afterAt[y]!])
}

// The greedy search of an edit graph: x counts the lines taken from the first list, y those from the second, and a
// diagonal is x - y.

/** How far some number of edits gets: the largest x on every second diagonal from `lowest` on. */
interface Front {
  lowest: number
  reach: Int32Array
}

function reachOf({ lowest, reach }: Front, diagonal: number) {
  const at = (diagonal - lowest) >> 1
  return at >= 0 && at < reach.length ? reach[at]! : -1
}

const comesByAddition = (front: Front, diagonal: number) => reachOf(front, diagonal + 1) > reachOf(front, diagonal - 1)

/** The x at which one more edit enters the diagonal. */
const entryOf = (front: Front | undefined, diagonal: number) =>
  front ? Math.max(reachOf(front, diagonal + 1), reachOf(front, diagonal - 1) + 1) : 0

/** The front of each number of edits, up to the one that gets through both lists. */
function searchFronts(before: Int32Array, after: Int32Array): Front[] | null {
  const fronts: Front[] = []
  for (let edits = 0, steps = 0; steps < MAX_SEARCH_STEPS; edits++) {
    const previous = fronts.at(-1)
    const lowest = Math.max(-edits, edits - 2 * after.length)
    const highest = Math.min(edits, 2 * before.length - edits)
    const reach = new Int32Array((highest - lowest) / 2 + 1)
    fronts.push({ lowest, reach })
    for (let at = 0, diagonal = lowest; diagonal <= highest; at++, diagonal += 2, steps++) {
      let x = entryOf(previous, diagonal)
      for (; x < before.length && x - diagonal < after.length && before[x] === after[x - diagonal]; steps++) x++
      reach[at] = x
      if (x === before.length && x - diagonal === after.length) return fronts
    }
  }
  return null
}

function walkBack(fronts: readonly Front[], beforeCount: number, afterCount: number): CommonLine[] {
  const common: CommonLine[] = []
  let diagonal = beforeCount - afterCount
  for (let edits = fronts.length - 1; edits >= 0; edits--) {
    const previous = fronts[edits - 1]
    const entry = entryOf(previous, diagonal)
    for (let x = reachOf(fronts[edits]!, diagonal) - 1; x >= entry; x--) common.push([x, x - diagonal])
    if (previous) diagonal += comesByAddition(previous, diagonal) ? 1 : -1
  }
  return common.reverse()
}
