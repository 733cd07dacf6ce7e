// The browser service with its real automation engine, beside a view whose faults a test can force.

import { onTestFinished } from 'vitest'
import { createBrowserService } from '../../../src/services/browser/browser-service.ts'
import type { CookieStore } from '../../../src/services/browser/partition-cookies.ts'
import type { ViewEngine } from '../../../src/services/browser/view/controller.ts'
import { skipWithoutBrowser } from '../../fixtures/desktop/needs-browser.ts'
import { startBrowserSite } from '../../fixtures/servers/browser-site.ts'

/**
 * The default for tests that are not about cookies: nothing to list, and writes are accepted and
 * forgotten.
 */
const NO_COOKIES: CookieStore = { list: async () => [], set: async () => {}, remove: async () => {} }

/** The view has only the operations that the test gives it. It shows `url`. */
export async function startBesideBrokenView(operations: Partial<ViewEngine> = {}, cookies = NO_COOKIES) {
  // This comes first, so that no server is started for a test that is then skipped.
  skipWithoutBrowser()
  const site = await startBrowserSite()
  onTestFinished(site.close)
  // `status` hands out this same object and the caller gets it too, so a test that sets shown.url
  // changes what the view reports from then on.
  const shown = { url: '', title: '', hasView: true, renderHealth: null }
  // The test's operations are spread in last and replace these defaults. An operation given by
  // neither is undefined, so calling it throws, which is a fault as well.
  const view: Partial<ViewEngine> = {
    status: () => shown as ReturnType<ViewEngine['status']>,
    activateSession: () => ({ ok: true, swapped: false, partition: '' }),
    cookieStore: () => cookies,
    isTypedSince: () => false,
    isUsedSince: () => false,
    navigate: () => Promise.reject(new Error('the view is broken')),
    close: async () => ({ ok: true }),
    ...operations,
  }
  const agree = async () => true
  const browser = createBrowserService({
    log: () => {},
    createView: () => view as ViewEngine,
    confirmBrowserImport: agree,
    confirmBrowserExport: agree,
  })
  onTestFinished(() => browser.close().then(() => {}))
  browser.setActiveViewSessionId('shown')
  return { browser, site, shown }
}
