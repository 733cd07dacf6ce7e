// The commands and events of the browser's debugging protocol that the shell uses, with the fields that it reads.

import type { Size } from '../shell.ts'
import type { Command, ViewCommands, ViewEvents } from './view-protocol.ts'

export interface WindowBounds extends Size {
  left: number
  top: number
  /**
   * In a command, a state other than `normal` goes without position and size: the browser refuses
   * them together.
   */
  windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen'
}

export interface ScreenInfo {
  isPrimary: boolean
  devicePixelRatio: number
  /**
   * The available area leaves out the desktop's bars. With several screens, `availLeft` and
   * `availTop` may be negative.
   */
  availLeft: number
  availTop: number
  availWidth: number
  availHeight: number
}

export interface Evaluation {
  /**
   * `value` holds plain data. An object that was not asked for by value comes as `objectId`, a
   * handle that keeps it alive in the page until `Runtime.releaseObject`.
   */
  result: { value?: unknown; objectId?: string }
  /**
   * A script that throws still gets an ordinary answer: `send` resolves, and only this field tells
   * of the failure.
   */
  exceptionDetails?: { text: string; lineNumber: number; exception?: { description?: string; className?: string } }
}

/**
 * Each entry pairs the parameters with the result, which `send` reads as `Commands[M][0]` and
 * `Commands[M][1]`. These are types only: an answer is cast, not checked, so a field misnamed here
 * is `undefined` at run time.
 */
export interface Commands extends ViewCommands {
  'Browser.close': Command
  'Browser.getWindowForTarget': Command<{ targetId: string }, { windowId: number; bounds: WindowBounds }>
  'Browser.setPermission': Command<{ origin: string; permission: { name: string }; setting: 'granted' | 'denied' }>
  'Browser.setWindowBounds': Command<{ windowId: number; bounds: Partial<WindowBounds> }>
  'DOM.getFileInfo': Command<{ objectId: string }, { path: string }>
  'Emulation.getScreenInfos': Command<object, { screenInfos: ScreenInfo[] }>
  'Emulation.setFocusEmulationEnabled': Command<{ enabled: boolean }>
  'Fetch.enable': Command<{ patterns: { urlPattern: string }[] }>
  'Fetch.failRequest': Command<{ requestId: string; errorReason: string }>
  'Fetch.fulfillRequest': Command<{
    requestId: string
    responseCode: number
    responseHeaders: { name: string; value: string }[]
    /**
     * In base64, even for text: `hi` is sent as `aGk=`.
     */
    body: string
  }>
  'Page.addScriptToEvaluateOnNewDocument': Command<{ source: string; worldName?: string }>
  'Page.bringToFront': Command
  'Page.crash': Command
  'Page.enable': Command
  'Page.handleJavaScriptDialog': Command<{ accept: boolean; promptText?: string }>
  'Page.navigate': Command<{ url: string }, { loaderId?: string; errorText?: string; isDownload?: boolean }>
  'Page.reload': Command<{ ignoreCache: boolean }>
  'Page.resetNavigationHistory': Command
  'Runtime.addBinding': Command<{ name: string; executionContextName?: string }>
  'Runtime.callFunctionOn': Command<
    {
      functionDeclaration: string
      /**
       * Comes from `Runtime.executionContextCreated` and ends with its document, so a new document
       * needs a new one.
       */
      executionContextId: number
      arguments: { value: unknown }[]
      silent?: boolean
      /**
       * Without it a promise is answered at once as an object, not with what it settles to.
       */
      awaitPromise?: boolean
      returnByValue?: boolean
      userGesture?: boolean
    },
    Evaluation
  >
  'Runtime.enable': Command
  'Runtime.evaluate': Command<
    { expression: string; contextId?: number; userGesture?: boolean; awaitPromise?: boolean; returnByValue?: boolean },
    Evaluation
  >
  'Runtime.releaseObject': Command<{ objectId: string }>
  'Runtime.runIfWaitingForDebugger': Command
  'SystemInfo.getProcessInfo': Command<object, { processInfo: { type: string; id: number; cpuTime: number }[] }>
  'Target.attachToTarget': Command<{ targetId: string; flatten: true }, { sessionId: string }>
  'Target.closeTarget': Command<{ targetId: string }>
  'Target.setAutoAttach': Command<{
    autoAttach: boolean
    /**
     * A new page then stands still until `Runtime.runIfWaitingForDebugger`, which `browser.ts`
     * sends to each page it hears of here.
     */
    waitForDebuggerOnStart: boolean
    /**
     * Puts `sessionId` beside `id` or `method` in a page's messages, which `take` relies on to
     * find the right listeners.
     */
    flatten: boolean
    filter: { type: string }[]
  }>
  'Target.setDiscoverTargets': Command<{ discover: boolean; filter: { type: string }[] }>
}

export interface Events extends ViewEvents {
  'Fetch.requestPaused': {
    /**
     * The request stands still until `Fetch.fulfillRequest` or `Fetch.failRequest` names this id.
     */
    requestId: string
    request: { url: string; method: string; headers: Record<string, string> }
  }
  'Inspector.targetCrashed': object
  'Page.javascriptDialogOpening': { type: string; message: string; defaultPrompt?: string; url: string }
  'Page.loadEventFired': object
  'Runtime.bindingCalled': { name: string; payload: string; executionContextId: number }
  'Runtime.executionContextCreated': {
    /**
     * `isDefault` is true where the page's own scripts run, and false for a separate world in the
     * same frame.
     */
    context: { id: number; origin: string; name: string; auxData?: { isDefault?: boolean; frameId?: string } }
  }
  'Runtime.executionContextsCleared': object
  'Target.attachedToTarget': { sessionId: string; targetInfo: { targetId: string; type: string } }
  'Target.detachedFromTarget': { sessionId: string; targetId: string }
  'Target.targetCrashed': { targetId: string; status: string; errorCode: number }
}
