// Each chat session keeps its cookies in a lasting partition of the view. This is the way into and out of it.
import { fieldsOf, textOf } from '../../foundation/base/unknown-value.ts'

/** Serves the view while no session is bound, and the program's own web requests. */
const BROWSER_SESSION_PARTITION = 'persist:zolvar-browser'

export function browserPartitionForSession(sessionId: string | null | undefined): string {
  if (!sessionId) return BROWSER_SESSION_PARTITION
  return `${BROWSER_SESSION_PARTITION}-${sessionId.replace(/[^\w-]/g, '_').slice(0, 64)}`
}

export type SameSite = 'None' | 'Strict' | 'Lax'

/** As the model sees a cookie, and as the automation engine takes it. */
export interface CookieRow {
  name: string
  value: string
  /** With a leading dot it also goes to subdomains. */
  domain: string
  path: string
  httpOnly: boolean
  secure: boolean
  sameSite: SameSite
  /** Seconds since the epoch; none for a cookie that ends with the browser. */
  expires?: number
}

export type StoredCookie = Omit<CookieRow, 'sameSite'> & { sameSite?: string }
export type NewCookie = Omit<CookieRow, 'domain'> & { url: string; domain?: string }

/** The cookies of one partition, in the DevTools protocol's form. A refused change is thrown. */
export interface CookieStore {
  list(): Promise<StoredCookie[]>
  set(cookie: NewCookie): Promise<unknown>
  remove(cookie: Pick<CookieRow, 'name' | 'domain' | 'path'>): Promise<unknown>
}

function sameSiteOf(value: unknown): SameSite {
  const name = textOf(value).toLowerCase()
  if (name === 'none' || name === 'no_restriction') return 'None'
  return name === 'strict' ? 'Strict' : 'Lax'
}

function expiryOf(seconds: unknown) {
  const expires = Math.floor(Number(seconds))
  return expires > 0 ? { expires } : {}
}

const isLoopback = ({ hostname }: URL) => /^(localhost|.+\.localhost|127(\.\d+){3}|\[::1\])$/.test(hostname)

function isSentTo({ domain, path, secure }: StoredCookie, url: URL): boolean {
  const host = url.hostname
  const inDomain = domain.startsWith('.') ? `.${host}`.endsWith(domain) : host === domain
  const inPath = url.pathname === path || url.pathname.startsWith(path.endsWith('/') ? path : `${path}/`)
  return inDomain && inPath && (!secure || url.protocol === 'https:' || isLoopback(url))
}

/** Those that a request to the address would carry; all without an address. None when the store can't be read. */
export async function exportCookies(store: CookieStore, url = ''): Promise<CookieRow[]> {
  const address = URL.parse(url)
  if (url && !address) return []
  const cookies = await store.list().catch(() => [])
  return cookies
    .filter((cookie) => cookie.name && cookie.domain && (!address || isSentTo(cookie, address)))
    .map(({ name, value, domain, path, httpOnly, secure, sameSite, expires }) => ({
      name,
      value,
      domain,
      path: path || '/',
      httpOnly,
      secure,
      sameSite: sameSiteOf(sameSite),
      ...expiryOf(expires),
    }))
}

/** Null for a row with neither `url` nor `domain`. */
function cookieSetUrl(row: Record<string, unknown>): URL | null {
  if (row.url) return URL.parse(textOf(row.url))
  const host = textOf(row.domain).replace(/^\./, '')
  const path = textOf(row.path).replace(/^\/?/, '/')
  return host ? URL.parse(`${row.secure ? 'https' : 'http'}://${host}${path}`) : null
}

const succeeds = (change: Promise<unknown>) =>
  change.then(
    () => true,
    () => false,
  )

/** A row without a name is passed over; a bad row does not stop the others. */
export async function importCookiesToView(store: CookieStore, rows: readonly unknown[]) {
  const counts = { applied: 0, failed: 0, total: rows.length }
  for (const row of rows.map(fieldsOf).filter(({ name }) => name)) {
    const url = cookieSetUrl(row)
    const isSet = url && (await succeeds(store.set(newCookieOf(row, url))))
    counts[isSet ? 'applied' : 'failed']++
  }
  return counts
}

function newCookieOf(row: Record<string, unknown>, url: URL): NewCookie {
  return {
    url: url.href,
    name: textOf(row.name),
    value: textOf(row.value),
    ...(row.domain ? { domain: textOf(row.domain) } : {}),
    path: textOf(row.path) || '/',
    secure: Boolean(row.secure),
    httpOnly: Boolean(row.httpOnly),
    sameSite: sameSiteOf(row.sameSite),
    ...expiryOf(row.expirationDate ?? row.expires),
  }
}

/** Each row removes the cookies of its name that its address has, secure or not. One that has none counts as neither. */
export async function removeCookiesFromView(store: CookieStore, rows: readonly unknown[]) {
  const counts = { removed: 0, failed: 0, total: rows.length }
  for (const row of rows.map(fieldsOf)) {
    const url = cookieSetUrl(row)
    const found = row.name && url && (await removeCookie(store, textOf(row.name), url).catch(() => null))
    if (found) counts.removed++
    else if (found !== 0) counts.failed++
  }
  return counts
}

async function removeCookie(store: CookieStore, name: string, url: URL): Promise<number> {
  const all = await store.list()
  const meant = all.filter((cookie) => cookie.name === name && isSentTo({ ...cookie, secure: false }, url))
  for (const cookie of meant) await store.remove(cookie)
  return meant.length
}
