// Looks at the screen again and again, until it has changed or come to rest.
import { setTimeout as sleep } from 'node:timers/promises'

export type WaitCondition = 'changed' | 'stable'

export interface WatchOptions<Signature> {
  condition: WaitCondition
  budgetMs: number
  pollMs: number
  /** What a change is measured against; without it, the first look. */
  baseline?: Signature
}

export const conditionOf = (asked: unknown): WaitCondition => (asked === 'stable' ? 'stable' : 'changed')

/** `stable` is unknown until there were two looks. */
export async function watch<Look extends { signature: unknown }>(
  look: () => Promise<Look>,
  { condition, budgetMs, pollMs, baseline }: WatchOptions<Look['signature']>,
) {
  const start = performance.now()
  let last = await look()
  const reference = baseline ?? last.signature
  let stable: boolean | undefined
  for (;;) {
    const outcome = { changed: last.signature !== reference, stable }
    const waitedMs = Math.round(performance.now() - start)
    if (outcome[condition] || waitedMs >= budgetMs) return { last, ...outcome, timedOut: !outcome[condition], waitedMs }
    await sleep(pollMs)
    const next = await look()
    stable = next.signature === last.signature
    last = next
  }
}
