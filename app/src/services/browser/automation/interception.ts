// What stands between a session's pages and their requests: the agent's route rules, and the rule for local files.
// Either makes every request pass through this process, so neither is installed before it is needed.
import type { BrowserContext, Route } from 'playwright-core'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { EngineDeps, RouteArgs } from '../engine.ts'
import { createRouteRules, type RouteRule } from '../shared/route-rules.ts'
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

export function createInterception({ log, mayLoadFile }: Pick<EngineDeps, 'log' | 'mayLoadFile'>) {
  const rules = createRouteRules()
  const carriers = new WeakSet<BrowserContext>()
  const guarded = new WeakMap<BrowserContext, Promise<unknown>>()

  const intercept = (route: Route) =>
    answer(route, rules.hit(route.request().url()))
      .catch(() => route.fallback())
      .catch(() => {}) // the request is gone

  async function applyRoutesToContext({ context }: Session) {
    if (!rules.any() || carriers.has(context)) return
    carriers.add(context)
    await context.route(EVERYTHING, intercept).catch((error) => log(`browser route: ${messageOf(error)}`))
  }

  async function removeRoutesFrom({ context }: Session) {
    if (carriers.delete(context)) await context.unroute(EVERYTHING, intercept).catch(() => {})
  }

  async function route(args: RouteArgs, sessions: { own(): Promise<Session>; all(): Session[] }) {
    const result = rules.operate(args)
    if (result.action === 'add') await applyRoutesToContext(await sessions.own())
    if (!rules.any()) await Promise.all(sessions.all().map(removeRoutesFrom))
    return result
  }

  /** Before the session loads the address. No page of the web can reach a file, but a local page can reach any. */
  async function guardFiles({ context, sessionId }: Session, url: string) {
    if (!/^file:/i.test(url)) return
    const isForbidden = ({ protocol, href }: URL) => protocol === 'file:' && !mayLoadFile(sessionId, href)
    const refuse = (route: Route) => route.abort('accessdenied').catch(() => {})
    await guarded.getOrInsertComputed(context, () => context.route(isForbidden, refuse))
  }

  return { applyRoutesToContext, route, guardFiles }
}
