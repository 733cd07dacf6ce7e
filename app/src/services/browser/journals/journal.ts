// What the three journals have in common: a bounded list of numbered entries, and the filters that all of them know.
import { textOf } from '../../../foundation/base/unknown-value.ts'
import { numberWithin } from '../call-args.ts'
import type { Engine } from '../engine-target.ts'

export interface JournalEntry {
  id: string
  ts: number
  url: string
  engine: Engine
}

export type JournalFilter<Name extends string = never> = {
  readonly [Key in Name | 'engine' | 'urlPattern' | 'sinceMs' | 'limit']?: unknown
}

export interface JournalKind<Entry, Filter> {
  idPrefix: string
  capacity: number
  defaultLimit: number
  maxLimit: number
  passes(entry: Entry, filter: Filter): boolean
}

/** A regular expression, or a plain text where it is none. Case never counts. */
function urlTest(pattern: string): RegExp {
  try {
    return new RegExp(pattern, 'i')
  } catch {
    return new RegExp(RegExp.escape(pattern), 'i')
  }
}

export function createJournal<Entry extends JournalEntry, Filter extends JournalFilter>(
  kind: JournalKind<Entry, Filter>,
) {
  let entries: Entry[] = []
  let count = 0 // goes on after a clear

  function append(entryWithId: (id: string) => Entry) {
    entries.push(entryWithId(`${kind.idPrefix}-${++count}`))
    if (entries.length > kind.capacity) entries.shift()
  }

  function matching(filter: Filter): Entry[] {
    const url = urlTest(textOf(filter.urlPattern))
    const since = Number(filter.sinceMs) > 0 ? Date.now() - Number(filter.sinceMs) : 0
    return entries.filter(
      (entry) =>
        (!filter.engine || entry.engine === filter.engine) &&
        entry.ts >= since &&
        url.test(entry.url) &&
        kind.passes(entry, filter),
    )
  }

  return {
    append,
    matching,
    /** The newest that pass, oldest first. */
    list: (filter: Filter) => matching(filter).slice(-numberWithin(filter.limit, 1, kind.maxLimit, kind.defaultLimit)),
    clear() {
      entries = []
    },
  }
}
