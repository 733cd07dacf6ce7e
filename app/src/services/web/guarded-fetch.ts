// A GET request to the internet in which every address passes the guard, also that of each redirect.
import type { Dispatcher } from 'undici'
import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf } from '../../foundation/base/unknown-value.ts'
import { fetchByProxy, proxyDispatcherFor } from '../../foundation/net/proxied-fetch.ts'
import { assertSafeUrl, lookupPublic } from './url-guard.ts'

const MAX_REDIRECTS = 5

export interface GuardedFetchOptions {
  /** Covers every hop and the body. */
  signal: AbortSignal
  /** Asked for each hop, so that what belongs to one host does not follow a redirect to another. */
  headersFor?(url: string): Record<string, string> | Promise<Record<string, string>>
  /** Named by the user's own settings: it may lie in the local network. */
  userHost?: string
}

export interface GuardedResponse {
  /** The last address. */
  url: string
  redirects: number
  status: number
  headers: { get(name: string): string | null }
  /** Reads no further than the limit; `received` counts the piece that crossed it too. */
  read(maxBytes: number): Promise<{ bytes: Buffer; received: number; isCut: boolean }>
}

/** Throws the guard's refusals, TOO_MANY_REDIRECTS, REDIRECT_NO_LOCATION, and whatever the connection does. */
export async function guardedFetch(
  rawUrl: string,
  { signal, headersFor, userHost }: GuardedFetchOptions,
): Promise<GuardedResponse> {
  let url = assertSafeUrl(rawUrl)
  for (let redirects = 0; ; redirects++) {
    const get = new URL(url).host === userHost ? fetchByProxy : getGuarded
    const { status, headers, body } = await get(url, {
      signal,
      headers: await headersFor?.(url),
      redirect: 'manual',
    })
    if (status < 300 || status > 399) return { url, redirects, status, headers, read: (max) => readUpTo(body, max) }
    await body?.cancel()
    const location = headers.get('location')
    if (!location) throw codedError('REDIRECT_NO_LOCATION', '重定向缺少 Location', { status })
    if (redirects === MAX_REDIRECTS) throw codedError('TOO_MANY_REDIRECTS', '重定向次数过多', { status })
    url = assertSafeUrl(location, url)
  }
}

let guardedAgent: Dispatcher | undefined

/** A proxy resolves the names itself, so there the text of the address has to do. */
async function getGuarded(url: string, options: RequestInit) {
  const { Agent } = await import('undici')
  guardedAgent ??= new Agent({ connect: { lookup: lookupPublic } })
  const dispatcher = (await proxyDispatcherFor(new URL(url))) ?? guardedAgent
  try {
    return await fetch(url, { ...options, dispatcher })
  } catch (error) {
    const { cause } = Object(error)
    throw codeOf(cause) === 'URL_NOT_ALLOWED' ? cause : error
  }
}

async function readUpTo(body: AsyncIterable<Uint8Array> | null, maxBytes: number) {
  const pieces: Uint8Array[] = []
  let received = 0
  for await (const piece of body ?? []) {
    pieces.push(piece)
    received += piece.length
    if (received > maxBytes) break
  }
  return { bytes: Buffer.concat(pieces, Math.min(received, maxBytes)), received, isCut: received > maxBytes }
}
