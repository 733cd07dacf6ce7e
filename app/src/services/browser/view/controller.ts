// The view engine: the pages of the foreground chat session, shown in the window's browser pane. It serves one session
// at a time, in that session's partition.
import { codedError } from '../../../foundation/base/coded-error.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import type { AppWindow, Rect, Shell } from '../../shell/shell.ts'
import { type BrowserEngine, CHROME_USER_AGENT, type EngineDeps, type TabsArgs } from '../engine.ts'
import { ENGINE_BROWSERVIEW } from '../engine-target.ts'
import { buildPostKeeperScript } from '../in-page/interactions.ts'
import { browserPartitionForSession, type CookieStore } from '../partition-cookies.ts'
import type { Viewport } from '../viewport.ts'
import { createCaptures, recordDownload } from './captures.ts'
import { createEmulation } from './emulation.ts'
import { createPageOperations } from './operations.ts'
import { createPanel } from './panel.ts'
import { createRenderProbe, type RenderHealthRecord } from './render-probe.ts'
import { guardRequests, intercept } from './requests.ts'
import { createTabTable, type TabRow, type TabTableDeps } from './tab-table.ts'
import { operateTabs } from './tabs-operation.ts'
import { openViewPage, type PageState } from './view-page.ts'

/**
 * Runs the tabs, panel, emulation and page operations of the foreground session around one shared
 * variable, the id of the session being served. Settings and journals are looked up by that id at
 * the time of use, so activateSession changes it and closes the tabs of the session before. A
 * page, by contrast, is opened with the id of that moment fixed in its captures and its file
 * check. Changes of tabs, panel or viewport end in emitState, which sends the window a state only
 * if it differs from the last one sent.
 */
const INTERCEPT_WAIT_MS = 2000
/** So long a site may send a visitor on by itself, as from a page that is for members only. */
const OPENING_MS = 5000

/**
 * Without a main window no page opens (NO_WINDOW) and state pushes are skipped; nothing is queued
 * for later.
 */
export interface ViewEngineDeps extends EngineDeps {
  shell: Pick<Shell, 'partition'>
  getMainWindow(): AppWindow | null | undefined
}

export interface ViewStatePush extends PageState {
  /** Whose page it is. The window may show another session already. */
  sessionId: string | null
  engine: typeof ENGINE_BROWSERVIEW
  panelOpen: boolean
  bounds: Rect | null
  hasView: boolean
  renderHealth: RenderHealthRecord | null
  viewport: Viewport | null
  activeTabId: string | null
  tabs: TabRow[]
}

export type ViewEngine = ReturnType<typeof createBrowserViewController>

export function createBrowserViewController({
  shell,
  getMainWindow,
  log,
  journals,
  kitOf,
  mayLoadFile,
}: ViewEngineDeps) {
  // null is a session id like any other here: kits, journals and partitions are asked for with it
  // too.
  let activePartitionSessionId: string | null = null
  let lastPush = ''
  // A function and not a value, so that each use after a switch reads the kit of the new session.
  const kit = () => kitOf(activePartitionSessionId)
  // Both callbacks are hoisted, but showAndTell reads `panel`, which is declared further down. The
  // table must therefore not call onChange while it is being created. The same holds for
  // emitState, given to the emulation below, which also needs `probe`.
  const table = createTabTable({ openPage, onChange: showAndTell })
  const emulation = createEmulation({ kit, livePages: table.livePages, onViewportChanged: emitState })
  const panel = createPanel({ getMainWindow, shownView: () => table.shownPage()?.view, onToggled })
  const probe = createRenderProbe({ log, panel, shownPage: table.shownPage, emitState })
  const operations = createPageOperations(table, emulation, {
    log,
    panel,
    probe,
    seen: { blockedIframes: 0 },
    // The shown page's address is only the default: a `url` in the action itself replaces it,
    // because the action is spread last.
    recordTimeline: (type, action) =>
      journals
        .timeline(activePartitionSessionId)
        .addAction(type, ENGINE_BROWSERVIEW, { url: table.shownState().url, ...action }),
  })

  const partitionOf = (sessionId: string | null) =>
    shell.partition(browserPartitionForSession(sessionId), {
      userAgent: CHROME_USER_AGENT,
      // Looks up the kit by the partition's own session and not through kit(), so a download that
      // starts after the user has switched chats is still listed where it belongs.
      onDownload: (download) => recordDownload(kitOf(sessionId).downloads, download),
    })

  async function openPage(listeners: Parameters<TabTableDeps['openPage']>[0]) {
    if (!getMainWindow()) throw codedError('NO_WINDOW', '主窗口不可用')
    // Read once before the first await. The served session can change while the page opens, and
    // the journals, the file check and the partition must all stay with the one that asked.
    const sessionId = activePartitionSessionId
    const { dialogs, routes } = kit()
    const page = await openViewPage({
      ...listeners,
      partition: partitionOf(sessionId),
      dialogs,
      // Works in two steps: the captures are made once for the page's state, and the function
      // answered then equips each session it is given. Making them inside the inner function would
      // give each session its own pending requests, and one that begins in one session and ends in
      // another would be lost.
      equipper(state) {
        const capture = createCaptures(journals, sessionId, state)
        return (session) => {
          capture(session)
          session.tell('Page.addScriptToEvaluateOnNewDocument', { source: buildPostKeeperScript() })
          guardRequests(session, { log, routes, mayLoadFile: (url) => mayLoadFile(sessionId, url) })
          emulation.replayOn(session)
        }
      },
    })
    // The table gets the page only after its permissions and viewport are in place.
    await emulation.prepareView(page.view)
    return page
  }

  const viewState = (): Omit<ViewStatePush, 'tabs' | 'activeTabId'> => ({
    ...table.shownState(),
    sessionId: activePartitionSessionId,
    engine: ENGINE_BROWSERVIEW,
    ...panel.state(),
    hasView: table.shownPage() !== undefined,
    renderHealth: probe.last(),
    viewport: kit().viewport,
  })

  /** Only news: each push makes the window's page write to its storage. */
  function emitState() {
    const state: ViewStatePush = { ...viewState(), ...table.tabListResult() }
    const text = JSON.stringify(state)
    // The text is remembered only if the send reports success. Without a window, or after a failed
    // send, the same state counts as news at the next call.
    if (text !== lastPush && getMainWindow()?.page?.send('browser:state', state)) lastPush = text
  }

  function showAndTell() {
    panel.applyBounds()
    emitState()
  }

  function onToggled(open: boolean) {
    if (open) probe.scheduleRenderProbe('panel-open', 450)
    emitState()
  }

  async function applyRoutes(sessionId: string | null) {
    // Rules changed for a session that isn't served stay in its kit; the pages now open belong to
    // another chat and must not be told.
    if (sessionId !== activePartitionSessionId) return
    const { routes } = kit()
    const told = table.livePages().flatMap(({ view }) => view.sessions().map((session) => intercept(session, routes)))
    await withTimeout(Promise.all(told), INTERCEPT_WAIT_MS, { mode: 'null' }) // a page that hangs gets it when it wakes
  }

  // Awaits nothing, so both steps have been called by the time it returns its promise. That is why
  // activateSession can ignore the promise.
  async function close() {
    probe.forget()
    table.closeAll()
    return { ok: true }
  }

  /** The tabs of the session before are closed; its cookies and storage stay in its partition. */
  function activateSession(sessionId: string | null) {
    const swapped = sessionId !== activePartitionSessionId
    // Set after the comparison and before the closing: whatever is looked up while the tabs close
    // already belongs to the new session. Activating the same session again closes nothing.
    activePartitionSessionId = sessionId
    if (swapped) void close()
    return { ok: true, swapped, partition: browserPartitionForSession(sessionId) }
  }

  // Without a shown page the time counts as 0, which is later than no real time stamp, so the
  // answer is false.
  const isTypedSince = (at: number) => (table.shownPage()?.view.display.lastTypedAt() ?? 0) > at

  const engine = {
    ...operations,
    tabs: (args: TabsArgs) => operateTabs(args, { table, navigate: operations.navigate, close }),
    applyRoutes,
    setViewport: emulation.setViewport,
    stageViewport: emulation.stageViewport,
    close,
  } satisfies BrowserEngine

  return {
    ...engine,
    activateSession,
    setPanelState: panel.setPanelState,
    // Reaches the cookies of a session without activating it or opening a page.
    cookieStore: (sessionId: string | null): CookieStore => partitionOf(sessionId).cookies,
    isTypedSince,
    /** Whether the user may have signed in on the page that was opened then: he has typed, or it has moved on since. */
    isUsedSince: (openedAt: number) =>
      isTypedSince(openedAt) || (table.shownPage()?.progress.documentAt ?? 0) > openedAt + OPENING_MS,
    removePartition: (sessionId: string) => partitionOf(sessionId).remove(),
    status: () => ({
      ok: true,
      ...viewState(),
      activeTabId: table.activeTab()?.id ?? null,
      emulation: kit().emulation,
      cdp: { cdpAvailable: table.shownPage() !== undefined },
      timeline: journals.timeline(activePartitionSessionId).status(),
    }),
  }
}
