// Holds a page's requests for a decision: every local file, and everything while the agent has routes.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { Session } from '../../shell/browser/link.ts'
import type { Events } from '../../shell/browser/protocol.ts'
import type { RouteRule, RouteRules } from '../shared/route-rules.ts'

/**
 * Pauses requests and settles each one by refusing, answering, changing or continuing it.
 * `intercept` tells the browser which requests to pause, and must run again when the routes
 * change; `guardRequests` listens for them, checks local files first and then asks the routes. A
 * paused request waits until it is answered, so each path has to end in a command.
 */
const DEFAULT_CONTENT_TYPE = 'application/json; charset=utf-8'

type PausedRequest = Events['Fetch.requestPaused']

export interface RequestGuardDeps {
  log(line: string): void
  routes: RouteRules
  mayLoadFile(fileUrl: string): boolean
}

/** Of two with one name, in whatever case, the later holds. */
function toHeaderList(...layers: Record<string, string>[]) {
  // A later value replaces an earlier one together with its spelling: `Accept: a` followed by
  // `accept: b` leaves only `accept: b`.
  const headers = layers.flatMap((layer) => Object.entries(layer))
  return [...new Map(headers.map(([name, value]) => [name.toLowerCase(), { name, value }])).values()]
}

function answerByRule(session: Session, { requestId, request }: PausedRequest, rule: RouteRule) {
  const { type, headers = {} } = rule
  const hasHeaders = Object.keys(headers).length > 0
  if (type === 'abort')
    return session.send('Fetch.failRequest', { requestId, errorReason: rule.errorReason || 'Failed' })
  // The protocol replaces the whole header set, so the request's own headers are merged in.
  // Without headers in the rule, undefined leaves them as they were.
  if (type !== 'fulfill')
    return session.send('Fetch.continueRequest', {
      requestId,
      headers: hasHeaders ? toHeaderList(request.headers, headers) : undefined,
    })
  return session.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: rule.status || 200,
    responseHeaders: toHeaderList(hasHeaders ? headers : { 'Content-Type': rule.contentType || DEFAULT_CONTENT_TYPE }),
    body: Buffer.from(rule.body ?? '').toString('base64'),
  })
}

/** Again whenever the routes have changed. */
export const intercept = (session: Session, routes: RouteRules) =>
  session.send('Fetch.enable', { patterns: [{ urlPattern: routes.any() ? '*' : 'file:*' }] }).catch(() => {}) // it has gone

export function guardRequests(session: Session, { log, routes, mayLoadFile }: RequestGuardDeps) {
  session.on('Fetch.requestPaused', (paused) => {
    const { requestId, request } = paused
    // Comes before the routes, so no rule can answer for a file that may not be loaded.
    if (request.url.startsWith('file:') && !mayLoadFile(request.url))
      return session.tell('Fetch.failRequest', { requestId, errorReason: 'AccessDenied' })
    const letThrough = () => session.tell('Fetch.continueRequest', { requestId })
    const rule = routes.hit(request.url)
    if (!rule) return letThrough()
    // A rule that the browser rejects would leave the request hanging, so it is logged and the
    // request continues unchanged.
    answerByRule(session, paused, rule).catch((error) => {
      log(`browser route resolve: ${messageOf(error)}`)
      letThrough()
    })
  })
  // Enabled only after the listener is in place, so that no paused request goes unheard.
  void intercept(session, routes)
}
