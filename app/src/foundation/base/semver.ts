// The order of version numbers. Any text has a place in it: a piece without leading digits counts as 0.

const NUMERIC = /^\d+$/

function partsOf(version: string) {
  const [release = '', ...prerelease] = version
    .trim()
    .replace(/^v(?=\d)|\+.*/g, '')
    .split('-')
  return {
    release: release.split('.').map((piece) => Number.parseInt(piece, 10) || 0),
    prerelease: prerelease.length ? prerelease.join('-').split('.') : [],
  }
}

/** Numbers come before words, and a word that is missing before both. */
function compareWords(a: string | undefined, b: string | undefined): number {
  if (a === b) return 0
  if (a === undefined || b === undefined) return a === undefined ? -1 : 1
  if (NUMERIC.test(a) && NUMERIC.test(b)) return Number(a) - Number(b)
  if (NUMERIC.test(a) !== NUMERIC.test(b)) return NUMERIC.test(a) ? -1 : 1
  return a < b ? -1 : 1
}

function firstDifference<T>(a: T[], b: T[], compare: (a: T | undefined, b: T | undefined) => number): number {
  const differences = Array.from({ length: Math.max(a.length, b.length) }, (_, at) => compare(a[at], b[at]))
  return Math.sign(differences.find(Boolean) ?? 0)
}

/** 1 when `a` is newer, -1 when it is older, else 0. A pre-release is older than its release. */
export function compareSemver(a: string, b: string): number {
  const [left, right] = [partsOf(a), partsOf(b)]
  const byRelease = firstDifference(left.release, right.release, (x = 0, y = 0) => x - y)
  if (byRelease) return byRelease
  if (!left.prerelease.length || !right.prerelease.length)
    return Math.sign(right.prerelease.length - left.prerelease.length)
  return firstDifference(left.prerelease, right.prerelease, compareWords)
}
