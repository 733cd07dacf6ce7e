// Compares a secret in the same time wherever the two texts differ.
import { hash, timingSafeEqual } from 'node:crypto'

const digest = (text: string) => hash('sha256', text, 'buffer')

/** An empty secret lets nobody in. */
export const tokensMatch = (given: unknown, expected: string) =>
  typeof given === 'string' && expected !== '' && timingSafeEqual(digest(given), digest(expected))
