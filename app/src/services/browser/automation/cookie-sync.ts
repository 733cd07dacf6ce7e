// Copies the cookies of a session's partition into its context, so that a login made in the view holds here too.
import type { BrowserContext } from 'playwright-core'
import { type CookieRow, type CookieStore, exportCookies } from '../partition-cookies.ts'
import type { Session } from './session.ts'

const THROTTLE_MS = 5000

export interface CookieCopy {
  synced: number
  partial?: boolean
  skipped?: true
  cached?: true
}

export interface CookieSyncDeps {
  log(line: string): void
  cookieStore(sessionId: string | null): CookieStore
  /** The view only shows the session's page, and nobody has signed in there. */
  showsMereCopy(sessionId: string | null): boolean
}

export const cookieStoreOf = (context: BrowserContext): CookieStore => ({
  list: () => context.cookies(),
  set: (cookie) => context.addCookies([cookie]),
  remove: ({ name, domain, path }) => context.clearCookies({ name, domain, path }),
})

/** The rows that the context took. One that it refuses does not cost the others. */
async function addCookies(context: BrowserContext, rows: CookieRow[]): Promise<CookieRow[]> {
  try {
    await context.addCookies(rows)
    return rows
  } catch {
    const outcomes = await Promise.allSettled(rows.map((row) => context.addCookies([row])))
    return rows.filter((_, index) => outcomes[index]?.status === 'fulfilled')
  }
}

const identityOf = ({ name, domain, path }: CookieRow) => JSON.stringify([name, domain, path])

export function createCookieSync({ log, cookieStore, showsMereCopy }: CookieSyncDeps) {
  const copies = new WeakMap<Session, { url: string; at: number; values: Map<string, string> }>()

  /**
   * Those that go to the address, or all. A value is copied once: the site may have replaced it in the context since,
   * as it does at a login. `full` follows a change that the agent made, and copies everything. To the site, a mere copy
   * of the page is another visitor: what it gives that one must not take the agent's login and basket away.
   */
  return async function copyCookies(session: Session, { url = '', full = false }): Promise<CookieCopy> {
    const last = copies.getOrInsertComputed(session, () => ({ url: '', at: 0, values: new Map() }))
    const keepsOwn = !full && showsMereCopy(session.sessionId)
    if (!full && url && url === last.url && Date.now() - last.at < THROTTLE_MS) return { synced: 0, cached: true }
    const rows = await exportCookies(cookieStore(session.sessionId), full ? '' : url)
    const own = new Set(keepsOwn ? (await exportCookies(cookieStoreOf(session.context))).map(identityOf) : [])
    const isDue = (row: CookieRow) => last.values.get(identityOf(row)) !== row.value && !own.has(identityOf(row))
    const due = rows.filter((row) => full || isDue(row))
    const taken = due.length ? await addCookies(session.context, due) : []
    for (const row of taken) last.values.set(identityOf(row), row.value)
    Object.assign(last, { url, at: Date.now() })
    const synced = rows.length - due.length + taken.length
    if (synced === rows.length) return { synced }
    log(`browser session-sync: ${synced}/${rows.length} cookies applied`)
    return { synced, partial: true }
  }
}
