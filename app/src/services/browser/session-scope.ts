// What the browser knows of each chat session: which engine owns its page, where that page is, which snapshot counts.
import { trimmed } from '../../foundation/base/unknown-value.ts'
import type { Engine } from './engine-target.ts'

export interface SnapshotRecord {
  id: string
  /** Counts the session's snapshots from 1. */
  epoch: number
  engine: Engine
  url: string
  at: number
  seq: number
}

interface SessionRecord {
  url?: string
  title?: string
  /** The engine that last ran a page operation. */
  engine?: Engine
  snapshot?: SnapshotRecord
  navigation?: { url: string; at: number; seq: number }
  /** The agent has acted on the page since it was loaded; lost once the program has loaded it again by itself. */
  work?: 'done' | 'lost'
  /** Then the view began to show the page on which the automation engine works, for the user to see. */
  copyShownAt?: number
  /** Orders snapshots and navigations, which may fall in the same millisecond. */
  seq: number
}

export const normalizeSessionId = (sessionId: unknown) => trimmed(sessionId) || null

export type BrowserSessionScope = ReturnType<typeof createBrowserSessionScope>

export function createBrowserSessionScope() {
  const records = new Map<string, SessionRecord>()
  let viewSessionId: string | null = null

  const recordOf = (key: string) => records.getOrInsert(key, { seq: 0 })

  function recordSnapshot(key: string, { id, engine, url }: Pick<SnapshotRecord, 'id' | 'engine' | 'url'>) {
    const record = recordOf(key)
    const epoch = (record.snapshot?.epoch ?? 0) + 1
    record.snapshot = { id, epoch, engine, url, at: Date.now(), seq: ++record.seq }
    return record.snapshot
  }

  function recordNavigation(key: string, url: string) {
    const record = recordOf(key)
    record.navigation = { url, at: Date.now(), seq: ++record.seq }
  }

  /** By a call, or by itself: then only the address tells. Without evidence it has not. */
  function navigatedSinceSnapshot(key: string, currentUrl?: string): boolean {
    const { snapshot, navigation, url } = records.get(key) ?? {}
    if (!snapshot) return false
    if (navigation && navigation.seq > snapshot.seq) return true
    const now = trimmed(currentUrl || url)
    const then = snapshot.url.trim()
    return now !== '' && then !== '' && now !== then
  }

  /** The engines have no such page any more: an old owner would misroute a call, and no old ref may count. */
  function forgetPage(key: string) {
    const record = records.get(key)
    delete record?.engine
    delete record?.snapshot
    delete record?.work
  }

  return {
    setActiveViewSessionId(sessionId: unknown) {
      viewSessionId = normalizeSessionId(sessionId)
    },
    getActiveViewSessionId: () => viewSessionId,
    resolveEffectiveSessionId: (sessionId: unknown) => normalizeSessionId(sessionId) ?? viewSessionId,
    isBackgroundSession: (sessionId: string | null) => !!sessionId && !!viewSessionId && sessionId !== viewSessionId,
    /** The page is loaded again, or shown by another engine: what was filled in there is not in it. */
    loseWork(key: string) {
      const record = records.get(key)
      if (record?.work) record.work = 'lost'
    },
    updateMeta(key: string, patch: Pick<SessionRecord, 'url' | 'title' | 'engine' | 'work' | 'copyShownAt'>) {
      Object.assign(recordOf(key), patch)
    },
    getMeta: (key: string): Readonly<SessionRecord> | undefined => records.get(key),
    recordSnapshot,
    recordNavigation,
    navigatedSinceSnapshot,
    forgetPage,
    forgetPages: () => [...records.keys()].forEach(forgetPage),
    forget: (key: string) => records.delete(key),
  }
}
