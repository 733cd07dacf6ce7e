// Answers every request that a page makes: from our own content, or not at all.

import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { Session } from './browser/link.ts'
import type { Events } from './browser/protocol.ts'
import type { ContentHandler, ContentRequest, ContentResponse } from './shell.ts'
import { ORIGIN } from './wire.ts'

/** A player can seek only in an address of the web's kind, so one of our own schemes is sent on to here. */
const SCHEME_PREFIX = `${ORIGIN}/scheme/`
/** Seeking is four times faster than with answers of 8 MiB. */
const OPEN_RANGE_BYTES = 1024 * 1024

export type Content = ReturnType<typeof createContent>

export function createContent(files: ContentHandler) {
  const schemes = new Map<string, ContentHandler>()
  const handlerOf = (url: string) => schemes.get(url.slice(0, url.indexOf(':')))

  async function answer(request: ContentRequest): Promise<ContentResponse | undefined> {
    if (request.url.startsWith(SCHEME_PREFIX)) {
      const url = decodeURIComponent(request.url.slice(SCHEME_PREFIX.length))
      const response = await handlerOf(url)?.({ ...request, url, range: closeRange(request.range) })
      // It is somebody's file under our origin: it must never run as a script or a document of ours.
      const guards = { 'X-Content-Type-Options': 'nosniff', 'Content-Security-Policy': 'sandbox' }
      return response && { ...response, headers: { ...response.headers, ...guards } }
    }
    if (request.url.startsWith(`${ORIGIN}/`)) return files(request)
    if (!handlerOf(request.url)) return undefined
    return { status: 307, headers: { Location: SCHEME_PREFIX + encodeURIComponent(request.url) } }
  }

  async function respond(
    session: Session,
    { requestId, request: { url, method, headers } }: Events['Fetch.requestPaused'],
  ) {
    const range = Object.entries(headers).find(([name]) => name.toLowerCase() === 'range')?.[1]
    const response = await answer({ url, method, range }).catch(
      (error): ContentResponse => ({ status: 500, headers: {}, body: messageOf(error) }),
    )
    if (!response) return session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    session.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: response.status,
      responseHeaders: Object.entries(response.headers).map(([name, value]) => ({ name, value })),
      body: Buffer.from(response.body ?? '').toString('base64'),
    })
  }

  function intercept(session: Session) {
    session.on('Fetch.requestPaused', (paused) => void respond(session, paused))
    session.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
  }

  return { intercept, serveScheme: (scheme: string, handler: ContentHandler) => void schemes.set(scheme, handler) }
}

function closeRange(range: string | undefined) {
  const start = range?.match(/^bytes=(\d+)-$/)?.[1]
  return start ? `bytes=${start}-${Number(start) + OPEN_RANGE_BYTES - 1}` : range
}
