// An embedded view: one page of a partition's browser, with the frames of other sites that run in processes of their own.

import type { Target } from '../browser/browser.ts'
import type { Session } from '../browser/link.ts'
import type { BrowserProcess } from '../browser/process.ts'
import { readInjectedScript } from '../page-files.ts'
import type { AppWindow } from '../shell.ts'
import { VIEW_BINDING, type ViewNews, WORLD_NAME } from '../wire.ts'
import { createViewDisplay, type ViewDisplay } from './view-display.ts'

export interface ViewOptions {
  /** For the page, and for each frame that gets a session of its own; before any of their scripts runs. */
  equip(session: Session): void
  onTitle(title: string): void
  /** The page wanted another window, and got none. */
  onPopup(url: string): void
}

export interface ViewDeps extends ViewOptions {
  browser: BrowserProcess
  window: AppWindow | undefined
  life: AbortController
}

/** Where the scripts of a frame run. */
export interface FrameContext {
  session: Session
  contextId: number
}

export interface View {
  /** Also that of its top frame. */
  id: string
  session: Session
  /** By frame id. */
  contexts: ReadonlyMap<string, FrameContext>
  /** The page's, then those of its frames. */
  sessions(): Session[]
  /** The reason is "closed" or "crashed". */
  gone: AbortSignal
  display: ViewDisplay
  /** For every page of the partition; whatever is not named is refused. */
  grantPermissions(permissions: string[]): Promise<unknown>
  close(): void
}

export async function createView({ id, session }: Target, deps: ViewDeps): Promise<View> {
  const { browser, life } = deps
  const frameSessions = new Map<string, Session>()
  const contexts = new Map<string, FrameContext>()
  const display = createViewDisplay({ session, contexts, window: deps.window, gone: life.signal })

  function forgetContexts(of: Session, contextId?: number) {
    for (const [frameId, context] of contexts)
      if (context.session === of && (contextId ?? context.contextId) === context.contextId) contexts.delete(frameId)
  }

  function followFrames(own: Session) {
    own.on('Runtime.executionContextCreated', ({ context: { id: contextId, auxData } }) => {
      if (auxData?.isDefault && auxData.frameId) contexts.set(auxData.frameId, { session: own, contextId })
    })
    own.on('Runtime.executionContextDestroyed', ({ executionContextId }) => forgetContexts(own, executionContextId))
    own.on('Runtime.executionContextsCleared', () => forgetContexts(own))
    own.on('Target.attachedToTarget', ({ sessionId }) => {
      const child = browser.session(sessionId)
      frameSessions.set(sessionId, child)
      setUp(child)
    })
    own.on('Target.detachedFromTarget', ({ sessionId }) => {
      const child = frameSessions.get(sessionId)
      if (child) forgetContexts(child)
      frameSessions.delete(sessionId)
    })
    const filter = [{ type: 'iframe' }]
    own.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter })
  }

  function hear({ name, payload }: { name: string; payload: string }) {
    if (name !== VIEW_BINDING) return
    const news: ViewNews = JSON.parse(payload)
    if ('title' in news) deps.onTitle(news.title)
    else display.setCursor(news.cursor)
  }

  function setUp(own: Session) {
    followFrames(own)
    own.on('Runtime.bindingCalled', hear)
    own.on('Page.windowOpen', ({ url }) => deps.onPopup(url))
    own.on(
      'Page.frameRequestedNavigation',
      ({ url, disposition }) => disposition.startsWith('new') && deps.onPopup(url),
    )
    own.tell('Page.enable')
    own.tell('Runtime.enable')
    own.tell('Runtime.addBinding', { name: VIEW_BINDING, executionContextName: WORLD_NAME })
    own.tell('Page.addScriptToEvaluateOnNewDocument', {
      source: readInjectedScript('view-world'),
      worldName: WORLD_NAME,
    })
    display.offerFileChoice(own)
    deps.equip(own)
    own.tell('Runtime.runIfWaitingForDebugger')
  }

  setUp(session)
  await session.send('Emulation.setFocusEmulationEnabled', { enabled: true })

  return {
    id,
    session,
    contexts,
    sessions: () => [session, ...frameSessions.values()],
    gone: life.signal,
    display,
    grantPermissions: (permissions) => browser.root.send('Browser.grantPermissions', { permissions }),
    close: () => life.abort('closed'),
  }
}
