// Listens to a session's pages: what they do goes into its journals, their dialogs and downloads are taken care of.

import type { Dialog, Page, Request } from 'playwright-core'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { EngineDeps } from '../engine.ts'
import { ENGINE_PLAYWRIGHT as engine } from '../engine-target.ts'
import { buildTimelineRecorderScript } from '../in-page/observation.ts'
import { classifyConsoleEntry } from '../journals/console-journal.ts'
import type { JournalScope } from '../journals/journal-scope.ts'
import { TIMELINE_BINDING } from '../journals/marks.ts'
import type { NetworkReport } from '../journals/network-journal.ts'
import type { PageGuard } from './page-guard.ts'
import { recordAction, type Session } from './session.ts'

/** The driver blocks no pop-up, and a page may open them without end: beyond this many, each replaces the one before. */
const MAX_PAGES = 24

export interface PageEventDeps extends Pick<EngineDeps, 'log' | 'journals' | 'kitOf'> {
  guard: PageGuard
  applyViewportToPage(session: Session, page: Page): Promise<unknown>
}

function watchConsole({ context, journalKey }: Session, journals: JournalScope) {
  context.on('console', (message) => {
    const { url, lineNumber: line } = message.location()
    const entry = classifyConsoleEntry(message.type(), message.text())
    journals.console(journalKey).add({ ...entry, url: url || (message.page()?.url() ?? ''), line, engine })
  })
  context.on('weberror', (failure) => {
    const text = messageOf(failure.error()) || 'pageerror'
    const url = failure.page()?.url() ?? ''
    journals.console(journalKey).add({ source: 'pageerror', level: 'error', text, url, engine })
  })
}

/**
 * Each request is timed from its request event and becomes a row when its response starts or it
 * fails, so the duration leaves out the loading of the body.
 */
function watchNetwork({ context, journalKey }: Session, journals: JournalScope) {
  const startedAt = new WeakMap<Request, number>()
  const answered = new WeakSet<Request>()

  // Closes a request: it leaves the unanswered ones and becomes a row. One sent at 1000 and
  // answered at 1250 gets durationMs 250; one whose start was not seen gets undefined.
  function report(request: Request, outcome: Pick<NetworkReport, 'status' | 'statusText' | 'error'>) {
    journals.network(journalKey).unanswered.delete(request)
    const start = startedAt.get(request)
    const facts = { method: request.method(), url: request.url(), resourceType: request.resourceType() }
    journals.network(journalKey).add({ ...facts, ...outcome, durationMs: start && Date.now() - start, engine })
  }

  context.on('request', (request) => {
    startedAt.set(request, Date.now())
    journals.network(journalKey).sends(request, request.method(), request.resourceType())
  })
  context.on('response', (response) => {
    answered.add(response.request())
    report(response.request(), { status: response.status(), statusText: response.statusText() })
  })
  // An answered request that breaks off later with another error, such as
  // net::ERR_CONNECTION_RESET, gets a second row, so a broken body is not hidden behind its
  // status.
  context.on('requestfailed', (request) => {
    const error = request.failure()?.errorText || 'request failed'
    // So ends every download, and every answer without a body.
    if (!answered.has(request) || error !== 'net::ERR_ABORTED') report(request, { error })
  })
}

/** Of a request for the page itself. */
function pageLoadedBy(request: Request): Page | null {
  if (!request.isNavigationRequest()) return null
  try {
    const frame = request.frame()
    return frame.parentFrame() ? null : frame.page()
  } catch {
    return null // a new tab's first
  }
}

/**
 * Marks the page while a navigation other than GET is under way, which makes reading and acting
 * calls wait. A POST redirected to a GET clears the mark with that second request; a call already
 * waiting then still waits for the document to be parsed.
 */
function watchForms({ context }: Session, guard: PageGuard) {
  context.on('request', (request) => {
    const page = pageLoadedBy(request)
    if (page) guard.sendsForm(page, request.method() !== 'GET')
  })
  // A form that ends in a download or is stopped brings no framenavigated. Without this the mark
  // would stay, and later calls would run into their time limit.
  context.on('requestfailed', (request) => {
    const page = pageLoadedBy(request)
    if (page) guard.sendsForm(page, false)
  })
}

function watchDialogs({ context, news, journalKey }: Session, { kitOf, guard }: PageEventDeps) {
  const { dialogs } = kitOf(journalKey)
  // Maps an open dialog to what must be undone once it ends. forget deletes the entry, so an
  // answer followed by dialogclosed undoes it once.
  const open = new Map<Dialog, () => void>()

  function forget(dialog: Dialog) {
    open.get(dialog)?.()
    open.delete(dialog)
  }

  context.on('dialog', (dialog) => {
    const page = dialog.page()
    // The page is held only if the agent is to answer. Holding it interrupts the calls now running
    // on it, since a dialog stops the page's scripts.
    const release = page && dialogs.waitsForAgent() ? guard.holdByDialog(page) : null
    const row = { type: dialog.type(), message: dialog.message(), defaultPrompt: dialog.defaultValue() }
    const answer = async (accept: boolean, promptText?: string) => {
      // Answered first, forgotten after: if the driver rejects the answer, the page stays held.
      // The wait also lets open.set below run first, even if the answer comes at once.
      await (accept ? dialog.accept(promptText) : dialog.dismiss())
      forget(dialog)
    }
    const gone = dialogs.opened(row, answer, news.add)
    open.set(dialog, () => {
      gone()
      release?.()
    })
  })
  context.on('dialogclosed', forget)
  context.on('page', (page) =>
    page.on('close', () => {
      for (const dialog of open.keys()) if (dialog.page() === page) forget(dialog)
    }),
  )
}

/** Every new page becomes the current one. When it closes, the session goes on with the one that it came from. */
function watchPages(session: Session, { journals, kitOf, guard, applyViewportToPage }: PageEventDeps) {
  const { context, journalKey } = session
  context.on('page', (page) => {
    // Kept for the closing of this page. If A opened B and B opened C, closing C returns to B;
    // with B closed already, the first page left is taken, and null when there is none.
    const previous = session.page
    session.page = page
    // The new page is counted already, so the 25th closes the page before it. session.page has
    // moved on by then, and that closing does not change the current page.
    if (context.pages().length > MAX_PAGES) previous?.close().catch(() => {})
    void applyViewportToPage(session, page)
    page.on('close', () => {
      guard.sendsForm(page, false)
      if (session.page === page) session.page = previous?.isClosed() === false ? previous : (context.pages()[0] ?? null)
    })
    page.on('framenavigated', (frame) => {
      if (frame !== page.mainFrame()) return
      guard.sendsForm(page, false)
      recordAction(journals, session, 'navigate', { url: frame.url(), reason: 'page' })
    })
    page.on('crash', guard.suspect)
    page.on('download', (download) =>
      kitOf(journalKey).downloads.add('pw', download.url(), download.suggestedFilename(), download.path()),
    )
  })
}

/**
 * Must run before the session's first tab: session.page is set by the page event, and an init
 * script reaches only documents loaded after it was added.
 */
export async function watchSession(session: Session, deps: PageEventDeps) {
  const { context, journalKey } = session
  const { journals, log } = deps
  watchConsole(session, journals)
  watchNetwork(session, journals)
  watchForms(session, deps.guard)
  watchDialogs(session, deps)
  watchPages(session, deps)
  await Promise.all([
    context.addInitScript(buildTimelineRecorderScript()),
    context.exposeFunction(TIMELINE_BINDING, (row: unknown) => {
      journals.timeline(journalKey).addBindingPayload(String(row), engine)
      session.news.follow(String(row))
    }),
  ]).catch((error) => log(`browser timeline: ${messageOf(error)}`))
}
