/*
 * Checks that a fetched page gets the cookies of the session that asks, and none while the
 * approvals name an asker. Session and asker are read anew at each call, so changing the two
 * variables moves the same handlers from case to case.
 */
import { expect, test } from 'vitest'
import type { RpcHandlerDeps } from '../../../src/gateway/handler-deps.ts'
import { createWebHandlers } from '../../../src/gateway/handlers/web.ts'
import { startInternet } from '../../fixtures/network/internet.ts'

test('a page is read with the logins of its conversation, but not while that works for somebody else', async () => {
  // The page answers with the cookie header it received, so its text shows which login was sent.
  await startInternet((_url, response, { headers }) => response.end(headers.cookie ?? 'please log in'))
  let sessionId = 'mine'
  let asker = ''
  const handlers = createWebHandlers({
    assertWebFetchEnabled: () => {},
    getActiveCallSessionId: () => sessionId,
    sandbox: { approvals: { getAsker: () => asker } },
    ctx: { getBrowser: () => ({ cookiesOf: (value: string) => async () => [{ name: 'login', value }] }) },
  } as unknown as RpcHandlerDeps)
  const read = async () => Object(await handlers['web.fetch']({ url: 'https://inbox.example/' })).text
  expect(await read()).toBe('login=mine')
  asker = 'peer'
  expect(await read()).toBe('please log in')
  asker = ''
  sessionId = 'other'
  expect(await read()).toBe('login=other')
})
