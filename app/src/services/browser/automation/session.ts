// One chat session's share of the automation browser: an isolated context, and the tab that the operations act on.
import type { BrowserContext, CDPSession, Page } from 'playwright-core'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import { ENGINE_PLAYWRIGHT } from '../engine-target.ts'
import type { JournalScope } from '../journals/journal-scope.ts'
import type { AgentAction } from '../journals/timeline.ts'
import type { PageNews } from '../shared/page-news.ts'
import type { FrameEntry } from './frames.ts'

/** The key of the calls that name no session while none is active. */
export const DEFAULT_SESSION = '__default__'

const TITLE_WAIT_MS = 2000

export interface Session {
  /** Null for the default session, which shares the partition that no session owns. */
  readonly sessionId: string | null
  readonly journalKey: string
  readonly context: BrowserContext
  /** Null once the last tab has closed. */
  page: Page | null
  /** The last snapshot taken here, and the frame of each of its refs. */
  snapshot: { id: string; refFrames: Map<string, FrameEntry> } | null
  readonly news: PageNews
  lastUsedAt: number
}

/** What an operation on a page is handed. */
export interface PageCall {
  session: Session
  page: Page
  /** The call's own, or the operation's default. */
  timeout: number
  /** Aborted when the user stops the run: the driver must not go on waiting for something to click. */
  signal?: AbortSignal
  /** Puts what the agent did on the session's timeline. */
  record(type: string, action: AgentAction): void
}

export const recordAction = (journals: JournalScope, session: Session, type: string, action: AgentAction) =>
  journals.timeline(session.journalKey).addAction(type, ENGINE_PLAYWRIGHT, action)

/** '' for a page that does not tell it soon: a list of tabs must not wait for one that hangs. */
export const titleOf = async (page: Page) => (await withTimeout(page.title(), TITLE_WAIT_MS, { mode: 'null' })) ?? ''

/** For what the driver does not offer. */
export async function withProtocol<T>(page: Page, ask: (cdp: CDPSession) => Promise<T>): Promise<T> {
  const cdp = await page.context().newCDPSession(page)
  try {
    return await ask(cdp)
  } finally {
    cdp.detach().catch(() => {}) // it went with its page
  }
}

/** Ends an operation with an answer, not with a failure: the model can act on it. */
export class Refusal extends Error {
  readonly body: { ok: false; error: string; [field: string]: unknown }

  constructor(body: Refusal['body']) {
    super(body.error)
    this.body = body
  }
}
