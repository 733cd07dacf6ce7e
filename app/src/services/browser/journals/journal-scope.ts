// The journals belong to a chat session, whichever engine wrote them. Writers and readers find them by one key.
import { normalizeSessionId } from '../session-scope.ts'
import { createConsoleJournal } from './console-journal.ts'
import { createNetworkJournal } from './network-journal.ts'
import { createTimelineJournal } from './timeline.ts'

/** The key while the view serves no session. */
export const VIEW_OWNER_KEY = '__view__'

export type JournalName = 'network' | 'console' | 'timeline'
export type JournalScope = ReturnType<typeof createJournalScope>

const newBucket = () => ({
  network: createNetworkJournal(),
  console: createConsoleJournal(),
  timeline: createTimelineJournal(),
  clearedAt: 0,
})

export function createJournalScope({ resolveDefaultSessionId }: { resolveDefaultSessionId(): string | null }) {
  const buckets = new Map<string, ReturnType<typeof newBucket>>()

  const keyOf = (sessionId: unknown) => normalizeSessionId(sessionId) ?? resolveDefaultSessionId() ?? VIEW_OWNER_KEY
  const bucketOf = (sessionId: unknown) => buckets.getOrInsertComputed(keyOf(sessionId), newBucket)

  function clear(sessionId: unknown, cleared: JournalName[]) {
    const bucket = bucketOf(sessionId)
    for (const name of cleared) bucket[name].clear()
    bucket.clearedAt = Date.now()
    return { ok: true, sessionKey: keyOf(sessionId), cleared, clearedAt: bucket.clearedAt }
  }

  return {
    keyOf,
    network: (sessionId: unknown) => bucketOf(sessionId).network,
    console: (sessionId: unknown) => bucketOf(sessionId).console,
    timeline: (sessionId: unknown) => bucketOf(sessionId).timeline,
    /** Of any of the session's journals; 0 for never. */
    clearedAt: (sessionId: unknown) => bucketOf(sessionId).clearedAt,
    clear,
    drop: (sessionId: unknown) => buckets.delete(keyOf(sessionId)),
    reset: () => buckets.clear(),
  }
}
