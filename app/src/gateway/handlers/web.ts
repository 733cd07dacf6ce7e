// The methods that read the internet. Their modules hold an HTML parser, so they load at the first call.
import { codedError } from '../../foundation/base/coded-error.ts'
import type { WebFetchOptions } from '../../services/web/web-fetch.ts'
import type { WebSearchOptions } from '../../services/web/web-search.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'

type WebFetchParams = Omit<WebFetchOptions, 'cookiesFor'> & { url?: unknown }
type WebSearchParams = Omit<WebSearchOptions, 'cookiesFor'> & { query?: unknown }

export function createWebHandlers(deps: RpcHandlerDeps) {
  const { ctx, sandbox, assertWebFetchEnabled, getActiveCallSessionId } = deps

  /**
   * Where the user has logged in, in the browser of this conversation. Somebody else who writes there goes without: a page
   * is read for him unasked.
   */
  function cookieSource() {
    const sessionId = getActiveCallSessionId()
    return sessionId && sandbox.approvals.getAsker(sessionId) ? undefined : ctx.getBrowser()?.cookiesOf(sessionId)
  }

  return {
    'web.fetch': async ({ url, ...options }: WebFetchParams) => {
      assertWebFetchEnabled()
      if (typeof url !== 'string' || !url) throw codedError('INVALID_URL', 'url 必填')
      const { webFetch } = await import('../../services/web/web-fetch.ts')
      return webFetch(url, { ...options, cookiesFor: cookieSource() })
    },
    'web.search': async ({ query, ...options }: WebSearchParams) => {
      assertWebFetchEnabled()
      if (typeof query !== 'string' || !query) throw codedError('INVALID_QUERY', 'query 必填')
      const { webSearch } = await import('../../services/web/web-search.ts')
      return webSearch(query, { ...options, cookiesFor: cookieSource() })
    },
  } satisfies RpcHandlers
}
