// Prepares a target to show our page, and follows the documents that it loads one after another.

import type { Target } from './browser/browser.ts'
import type { Channels } from './channels.ts'
import type { Content } from './content.ts'
import { readInjectedScript } from './page-files.ts'
import type { WindowOptions } from './shell.ts'
import { CALL_BINDING, type HostMethods, ORIGIN, WORLD_BINDING, WORLD_NAME } from './wire.ts'
import { connectWorld, type World } from './world.ts'

export interface PageHostDeps {
  channels: Channels
  content: Content
  options: Pick<WindowOptions, 'path' | 'bridgeScript'>
  /** Without them the shell has no world in the page. */
  hostMethods?: Omit<HostMethods, 'pathsOfFiles'>
  onLoading?(): void
  onWorld?(): void
  onLoaded?(): void
}

export type PageHost = ReturnType<typeof hostPage>

export function hostPage({ id: targetId, session }: Target, deps: PageHostDeps) {
  const { channels, content, options, hostMethods } = deps
  let life = new AbortController()
  let main: ({ contextId: number } & ReturnType<Channels['connect']>) | null = null
  let shell: { contextId: number; world: World } | null = null

  function endDocument() {
    const ended = life
    life = new AbortController()
    main = null
    shell = null
    deps.onLoading?.()
    ended.abort()
  }

  session.on('Runtime.executionContextsCleared', endDocument)
  session.on('Runtime.executionContextCreated', ({ context: { id: contextId, origin, name, auxData } }) => {
    if (auxData?.frameId !== targetId) return
    if (auxData.isDefault && origin === ORIGIN) {
      if (main) endDocument()
      main = { contextId, ...channels.connect(session, contextId, life.signal) }
    } else if (name === WORLD_NAME && hostMethods) {
      shell = { contextId, world: connectWorld(session, contextId, hostMethods) }
      deps.onWorld?.()
    }
  })
  // Each binding is heard from one context only: what a frame calls goes nowhere.
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name === CALL_BINDING && executionContextId === main?.contextId) void main.receive(payload)
    if (name === WORLD_BINDING && executionContextId === shell?.contextId) void shell.world.receive(payload)
  })
  session.on('Page.loadEventFired', () => {
    if (!main) return
    session.tell('Page.resetNavigationHistory') // the blank page, to which a mouse's back button would lead
    deps.onLoaded?.()
  })

  // The browser works through these in order, so only the last is waited for.
  content.intercept(session)
  session.tell('Page.enable')
  session.tell('Runtime.enable')
  session.tell('Runtime.addBinding', { name: WORLD_BINDING, executionContextName: WORLD_NAME })
  session.tell('Page.addScriptToEvaluateOnNewDocument', { source: options.bridgeScript })
  if (hostMethods)
    session.tell('Page.addScriptToEvaluateOnNewDocument', {
      source: readInjectedScript('shell-world'),
      worldName: WORLD_NAME,
    })
  // A hidden page keeps its animation frames and timers at full speed.
  session.tell('Emulation.setFocusEmulationEnabled', { enabled: true })
  session
    .send('Runtime.addBinding', { name: CALL_BINDING })
    .then(() => session.send('Page.navigate', { url: ORIGIN + options.path }))
    .catch(() => {}) // the target has gone, which its window hears

  return {
    get page() {
      return main?.page ?? null
    },
    get world() {
      return main && shell?.world
    },
    endDocument,
  }
}
