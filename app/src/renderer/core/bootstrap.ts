// Runs the page's start-up domains, so that one that fails does not hide what is wrong with the next.
import { messageOf } from '../../foundation/base/unknown-value.ts'

/** Each domain's initialisers, by its name. Both run in the order in which they are written. */
export type Domains = Record<string, (() => unknown)[]>

/** Fails after the whole pass, with one line for each domain that failed. */
export function runDomains(domains: Domains) {
  const errors: unknown[] = []
  const lines = ['[ZolvarBootstrap] domain init failed:']
  for (const [id, initialisers] of Object.entries(domains))
    try {
      for (const init of initialisers) init()
    } catch (error) {
      errors.push(error)
      lines.push(`  ${id}: init failed — ${messageOf(error)}`)
    }
  if (errors.length) throw new AggregateError(errors, lines.join('\n'))
}
