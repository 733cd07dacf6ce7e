// What the measurements share.

export function median(samples: number[]): number {
  const sorted = samples.toSorted((a, b) => a - b)
  return sorted[Math.floor(sorted.length / 2)] ?? Number.NaN
}

/** The median time of one run, in milliseconds; the first run warms up and does not count. */
export async function medianTime(times: number, run: () => unknown): Promise<number> {
  const samples: number[] = []
  for (let i = 0; i <= times; i++) {
    const start = performance.now()
    await run()
    if (i) samples.push(performance.now() - start)
  }
  return median(samples)
}
