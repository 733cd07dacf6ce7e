// The thread that answers questions to indexes. A root without an index answers like an empty one.
import { existsSync } from 'node:fs'
import type { Database } from '../../store/database.ts'
import { openIndex, readState } from '../database.ts'
import { findCallees, findCallers, type WantedSymbol } from './calls.ts'
import { impactOf, moduleDepsOf } from './modules.ts'
import { drawRepoMap } from './repo-map.ts'
import { type Search, searchSnippets } from './search.ts'
import { searchSymbols } from './symbols.ts'
import { loadVectors } from './vector-search.ts'

function reading<Args extends unknown[], T>(answer: (db: Database, ...args: Args) => T) {
  return (file: string, ...args: Args): T => {
    // An empty database in memory stands in for a missing file, so the answers need no case of
    // their own for it.
    const db = openIndex(existsSync(file) ? file : ':memory:')
    try {
      return db.snapshot(() => answer(db, ...args)) // a build may be writing
    } finally {
      // An answer must be finished data by now: an iterator still reading from the database could
      // not go on after this.
      db.close()
    }
  }
}

/** Keeps the last value for as long as it is asked for under the same key. */
function createKeeper<T>() {
  let kept: { key: string; value: T } | undefined
  return (key: unknown[], make: () => T): T => {
    // The keys are new arrays on each call, so they are compared as JSON. There is one slot:
    // asking about two roots in turn makes the value anew each time.
    if (kept?.key !== JSON.stringify(key)) kept = { key: JSON.stringify(key), value: make() }
    return kept.value
  }
}

export function createQueries() {
  // These outlive the database, which is opened anew for each question. With a keeper each, a map
  // does not push out the vectors.
  const keepVectors = createKeeper<ReturnType<typeof loadVectors>>()
  const keepMap = createKeeper<ReturnType<typeof drawRepoMap>>()
  const callGraphBuilt = (db: Database) => readState(db, 'graph').builtAt > 0

  return {
    search: reading((db, search: Search) => {
      const { root, builtAt, vectors } = readState(db, 'codebase')
      // Runs only if searchSnippets needs it, so a search without a vector loads none. A later
      // build changes builtAt and with it the key.
      const getVectors = () => keepVectors([root, builtAt, vectors], () => loadVectors(db, vectors.dims))
      return { ...searchSnippets(db, search, getVectors), vectorSearch: !!search.vector, needsIndex: !builtAt }
    }),
    symbols: reading((db, query: string, kind: string, limit: number) => ({
      results: searchSymbols(db, query, kind, limit),
    })),
    callers: reading((db, wanted: WantedSymbol) => ({
      ...findCallers(db, wanted),
      callGraphBuilt: callGraphBuilt(db),
    })),
    callees: reading((db, wanted: WantedSymbol) => ({
      ...findCallees(db, wanted),
      callGraphBuilt: callGraphBuilt(db),
    })),
    moduleDeps: reading(moduleDepsOf),
    impact: reading(impactOf),
    repoMap: reading((db, limit: number) => {
      const { root, builtAt } = readState(db, 'graph')
      // The limit is in the key because it also decides how many candidates are weighed.
      return keepMap([root, builtAt, limit], () => drawRepoMap(db, limit))
    }),
  }
}
