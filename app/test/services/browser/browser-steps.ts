// The browser methods of the real desktop program, called as the tools call them.
import { expect, onTestFinished } from 'vitest'
import type { Engine } from '../../../src/services/browser/engine-target.ts'
import type { SnapshotElement } from '../../../src/services/browser/in-page/snapshot.ts'
import type { ModelScript } from '../../fixtures/agent/model-service.ts'
import { type DesktopOptions, startDesktop } from '../../fixtures/desktop/desktop.ts'
import { startBrowserSite } from '../../fixtures/servers/browser-site.ts'
import { viewedSession } from '../../renderer/sessions/session-steps.ts'

export const ENGINES: Engine[] = ['browserview', 'playwright']

/** A failure is an answer too, as it is for the model. */
export type Answer = Record<string, unknown> & { ok: boolean; errorCode?: string }
export type Desk = Awaited<ReturnType<typeof startBrowserDesk>>
export type Visitor = ReturnType<Desk['visitor']>

export const rowsOf = (list: unknown) => list as Record<string, unknown>[]

export async function startBrowserDesk(script: ModelScript = [], options?: DesktopOptions) {
  const site = await startBrowserSite()
  onTestFinished(site.close)
  const app = await startDesktop(script, options)

  /** One session's calls, each with these parameters beside its own. */
  function visitor(scope: { sessionId: string; engine?: Engine }) {
    async function attempt(action: string, params: object = {}): Promise<Answer> {
      const request = { method: `browser.${action}`, params: { ...scope, ...params } }
      const reply = await app.page.evaluate((request) => zolvia.gatewayRpc(request), request)
      return reply.ok ? (reply.data as Answer) : { ok: false, errorCode: reply.error.code, error: reply.error.message }
    }

    /** Succeeds, and on the engine that was asked for. */
    async function call(action: string, params: object = {}) {
      const answer = await attempt(action, params)
      expect(answer, `${action}: ${answer.error}`).toMatchObject({ ok: true })
      if (scope.engine) expect(answer.downgradeReason, action).toBeUndefined()
      return answer
    }

    async function read(expression: string, frame?: string): Promise<unknown> {
      return JSON.parse(String((await call('evaluate', { script: `return ${expression}`, frame })).json))
    }

    /** The refs of a new snapshot, by the names of their elements. */
    async function refs(params?: object): Promise<Record<string, string>> {
      const elements = (await call('snapshot', params)).elements as SnapshotElement[]
      return Object.fromEntries(elements.map(({ name, ref }) => [name, ref]))
    }

    return {
      ...scope,
      attempt,
      call,
      read,
      refs,
      open: (path: string) => call('navigate', { url: site.origin + path }),
      text: () => read('document.body.innerText.trim()'),
      said: (frame?: string) => read(`document.querySelector('#said').textContent`, frame),
    }
  }

  const shownSession = await viewedSession(app.page)
  /** The view serves the session on screen, the automation engine one in the background. */
  const on = (engine: Engine) => visitor({ engine, sessionId: engine === 'browserview' ? shownSession : 'background' })
  return { app, site, shownSession, visitor, on }
}
