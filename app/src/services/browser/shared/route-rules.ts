// The rules by which the agent mocks, blocks or changes a page's requests, and the operation that edits them.
import { isGiven, isRecord, textIfGiven, textOf } from '../../../foundation/base/unknown-value.ts'
import { actionOf } from '../call-args.ts'
import type { RouteArgs } from '../engine.ts'
import { matchUrlPattern } from '../url-policy.ts'

const ROUTE_TYPES = ['abort', 'fulfill', 'continue', 'modifyHeaders'] as const

export interface RouteRule {
  id: string
  urlPattern: string
  type: (typeof ROUTE_TYPES)[number]
  status?: number
  body?: string
  headers?: Record<string, string>
  contentType?: string
  errorReason?: string
  enabled: true
  hits: number
}

const newRule = (id: string, args: RouteArgs): RouteRule => ({
  id,
  urlPattern: textOf(args.urlPattern || args.pattern || '*'),
  type: ROUTE_TYPES.find((type) => type.toLowerCase() === textOf(args.type).toLowerCase()) ?? 'fulfill',
  status: isGiven(args.status) ? Number(args.status) : undefined,
  // A model often gives the body of a JSON answer as the value itself.
  body: args.body && typeof args.body === 'object' ? JSON.stringify(args.body) : textIfGiven(args.body),
  headers: isRecord(args.headers)
    ? Object.fromEntries(Object.entries(args.headers).map(([name, value]) => [name, textOf(value)]))
    : undefined,
  contentType: textIfGiven(args.contentType),
  errorReason: textIfGiven(args.errorReason),
  enabled: true,
  hits: 0,
})

export type RouteRules = ReturnType<typeof createRouteRules>

export function createRouteRules() {
  let rules: RouteRule[] = []
  let count = 0

  /** The first rule for the address; it counts as hit. */
  function hit(url: string): RouteRule | undefined {
    const rule = rules.find(({ urlPattern }) => matchUrlPattern(urlPattern, url))
    if (rule) rule.hits++
    return rule
  }

  const listing = () => ({ routes: rules.map((rule) => ({ ...rule })), interception: rules.length > 0 })

  /** Afterwards the engine intercepts exactly when `any()`. */
  function operate(args: RouteArgs) {
    const action = actionOf(args)
    if (action === 'add') {
      const added = newRule(`route-${count++}`, args)
      rules.push(added)
      return { ok: true, action, added: { ...added }, ...listing() }
    }
    if (action === 'remove') {
      const id = textOf(args.id)
      if (!rules.some((rule) => rule.id === id)) return { ok: false, action, error: `未找到规则 ${id}` }
      rules = rules.filter((rule) => rule.id !== id)
      return { ok: true, action, removed: id, ...listing() }
    }
    if (action === 'clear') rules = []
    return { ok: true, action: action === 'clear' ? action : 'list', ...listing() }
  }

  return { hit, any: () => rules.length > 0, operate }
}
