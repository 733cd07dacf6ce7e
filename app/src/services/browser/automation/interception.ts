// What stands between a session's pages and their requests: the agent's route rules, and the rule for local files.
// Either makes every request pass through this process, so neither is installed before it is needed.
import type { BrowserContext, Route } from 'playwright-core'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { EngineDeps } from '../engine.ts'
import type { RouteRule } from '../shared/route-rules.ts'
import type { Session } from './session.ts'

const EVERYTHING = '**/*'

/** `fallback` goes on to the rule for local files, which `continue` would pass by. */
function answer(route: Route, rule: RouteRule | undefined): Promise<void> {
  if (!rule || rule.type === 'continue') return route.fallback()
  const { type, status, headers, contentType, body = '', errorReason } = rule
  if (type === 'abort') return route.abort(errorReason?.toLowerCase() || 'failed')
  if (type === 'fulfill') return route.fulfill({ status: status || 200, headers, contentType, body })
  const changed = Object.entries(headers ?? {}).map(([name, value]) => [name.toLowerCase(), value])
  return route.fallback({ headers: { ...route.request().headers(), ...Object.fromEntries(changed) } })
}

export function createInterception({ log, kitOf, mayLoadFile }: Pick<EngineDeps, 'log' | 'kitOf' | 'mayLoadFile'>) {
  const carriers = new WeakMap<BrowserContext, (route: Route) => Promise<void>>()
  const guarded = new WeakMap<BrowserContext, Promise<unknown>>()

  /** Again whenever the session's rules have changed. */
  async function applyRoutesToContext({ context, journalKey }: Session) {
    const { routes } = kitOf(journalKey)
    const carried = carriers.get(context)
    if (routes.any() === Boolean(carried)) return
    if (carried) {
      carriers.delete(context)
      return context.unroute(EVERYTHING, carried).catch(() => {})
    }
    const intercept = (route: Route) =>
      answer(route, routes.hit(route.request().url()))
        .catch(() => route.fallback())
        .catch(() => {}) // the request is gone
    carriers.set(context, intercept)
    await context.route(EVERYTHING, intercept).catch((error) => log(`browser route: ${messageOf(error)}`))
  }

  /** Before the session loads the address. No page of the web can reach a file, but a local page can reach any. */
  async function guardFiles({ context, sessionId }: Session, url: string) {
    if (!/^file:/i.test(url)) return
    const isForbidden = ({ protocol, href }: URL) => protocol === 'file:' && !mayLoadFile(sessionId, href)
    const refuse = (route: Route) => route.abort('accessdenied').catch(() => {})
    await guarded.getOrInsertComputed(context, () => context.route(isForbidden, refuse))
  }

  return { applyRoutesToContext, guardFiles }
}
