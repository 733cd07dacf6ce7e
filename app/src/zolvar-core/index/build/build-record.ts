// The stored state of a build while it runs. Every save renews the lock.
import type { Database } from '../../store/database.ts'
import { type BuildState, type IndexKind, readState } from '../database.ts'
import { ownLock } from '../lock.ts'

export type BuildRecord = ReturnType<typeof createBuildRecord>

export function createBuildRecord(db: Database, kind: IndexKind) {
  const write = db.prepareWrite('INSERT OR REPLACE INTO builds VALUES (?, ?)')
  let state = readState(db, kind)
  return {
    state: () => state,
    save(change: Partial<BuildState> = {}) {
      state = { ...state, lock: ownLock(), ...change }
      write.run(kind, JSON.stringify(state))
    },
  }
}
