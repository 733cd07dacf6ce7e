// The commands and events of the debugging protocol that only embedded views need, with the fields that are read.

export type Command<Params = object, Result = unknown> = [params: Params, result: Result]

/**
 * Each value is a bit of its own, so held keys are added up for `modifiers`: control with shift is
 * 2 | 8 = 10, and 0 means none.
 */
export const MODIFIER_BITS = { alt: 1, control: 2, meta: 4, shift: 8 }

/**
 * One shape serves all four kinds, and the compiler does not tie fields to `type`: a wheel event
 * without its deltas still passes the type check.
 */
export interface MouseInput {
  type: 'mouseMoved' | 'mousePressed' | 'mouseReleased' | 'mouseWheel'
  x: number
  y: number
  button?: 'none' | 'left' | 'middle' | 'right'
  /**
   * `button` names the one that went down or up, while this is a sum of those held: left 1, right
   * 2, middle 4. A drag with the left button therefore moves with 1 here.
   */
  buttons?: number
  /**
   * The browser does not count clicks for sent input: the second press and release of a double
   * click must carry 2 themselves.
   */
  clickCount?: number
  modifiers?: number
  deltaX?: number
  deltaY?: number
}

export interface KeyInput {
  type: 'keyDown' | 'keyUp'
  key?: string
  code?: string
  /**
   * This numbering is that of Windows on every system, so Enter is 13 on a Mac too.
   */
  windowsVirtualKeyCode?: number
  modifiers?: number
  autoRepeat?: boolean
  /** What the key types. */
  text?: string
  /**
   * Names of editing actions, such as `selectAll`, that the browser carries out along with the
   * key.
   */
  commands?: string[]
}

export interface Cookie {
  name: string
  value: string
  domain: string
  path: string
  httpOnly: boolean
  secure: boolean
  sameSite?: string
  /** Seconds since the epoch; -1 for one that ends with the browser. */
  expires: number
}
/**
 * The intersection keeps `name` and `value` required although `Partial` alone would make them
 * optional. A cookie needs a `url` or a `domain` to say where it belongs.
 */
export type NewCookie = Pick<Cookie, 'name' | 'value'> & Partial<Cookie> & { url?: string }

export interface DeviceMetrics {
  width: number
  height: number
  /** 0 keeps that of the display. */
  deviceScaleFactor: number
  mobile: boolean
}

/**
 * The main frame is the one without `parentId`. `loaderId` changes with each new document but not
 * with a move inside one, so it tells whether two reports concern the same document.
 */
export interface FrameInfo {
  id: string
  parentId?: string
  loaderId: string
  name?: string
  url: string
  /**
   * `url` comes without its fragment, and this part brings its own #, so the whole address is
   * `url` followed by this, if present.
   */
  urlFragment?: string
  /** Of an error page: what failed to load. */
  unreachableUrl?: string
}

/**
 * A frame without children has no `childFrames` at all rather than an empty list, so a walk down
 * the tree must allow for undefined.
 */
export interface FrameTree {
  frame: FrameInfo
  childFrames?: FrameTree[]
}

/**
 * A primitive arrives in `value`. An object usually comes only as a description and an `objectId`,
 * the handle that `DOM.describeNode` and `Runtime.getProperties` take. What JSON cannot hold, such
 * as NaN, has no `value` either.
 */
export interface RemoteValue {
  type: string
  value?: unknown
  description?: string
  objectId?: string
  /**
   * The values here are text for display, possibly shortened, and not the values themselves.
   */
  preview?: { subtype?: string; properties: { name: string; value?: string }[] }
}

type Area = { x: number; y: number; width: number; height: number }
/**
 * Within this module the name hides the global `Response` of fetch.
 */
type Response = { status: number; statusText: string }

/**
 * Each key is a method's name and each entry a pair: index 0 gives the type of its parameters,
 * index 1 that of its result. A bare `Command` takes any object and its result is unknown. Where a
 * literal such as `true` stands as a type, the compiler accepts no other value.
 */
export interface ViewCommands {
  'Accessibility.getFullAXTree': Command<{ frameId: string }, { nodes: { ignored?: boolean }[] }>
  'Browser.grantPermissions': Command<{ permissions: string[] }>
  'Browser.setDownloadBehavior': Command<{ behavior: 'allowAndName'; downloadPath: string; eventsEnabled: true }>
  'DOM.describeNode': Command<{ objectId: string }, { node: { frameId?: string } }>
  'DOM.setFileInputFiles': Command<{ backendNodeId: number; files: string[] }>
  'Emulation.clearGeolocationOverride': Command
  'Emulation.setDeviceMetricsOverride': Command<DeviceMetrics>
  'Emulation.setGeolocationOverride': Command<{ latitude: number; longitude: number; accuracy: number }>
  'Emulation.setLocaleOverride': Command<{ locale: string }>
  'Emulation.setTimezoneOverride': Command<{ timezoneId: string }>
  'Fetch.continueRequest': Command<{ requestId: string; headers?: { name: string; value: string }[] }>
  'Input.dispatchKeyEvent': Command<KeyInput>
  'Input.dispatchMouseEvent': Command<MouseInput>
  'Input.imeSetComposition': Command<{ text: string; selectionStart: number; selectionEnd: number }>
  'Input.insertText': Command<{ text: string }>
  'Log.enable': Command
  'Network.enable': Command<{ maxTotalBufferSize: number }>
  'Network.setCacheDisabled': Command<{ cacheDisabled: boolean }>
  'Page.captureScreenshot': Command<
    {
      format: 'png' | 'jpeg'
      optimizeForSpeed?: boolean
      captureBeyondViewport?: boolean
      /**
       * The scale multiplies the size of the picture: an area of 800 by 600 at 0.5 gives 400 by
       * 300 pixels on a display of scale 1.
       */
      clip?: Area & { scale: number }
    },
    { data: string }
  >
  'Page.getFrameTree': Command<object, { frameTree: FrameTree }>
  'Page.getLayoutMetrics': Command<object, { cssContentSize: Area }>
  'Page.getNavigationHistory': Command<object, { currentIndex: number; entries: { id: number; url: string }[] }>
  'Page.navigateToHistoryEntry': Command<{ entryId: number }>
  'Page.printToPDF': Command<
    { landscape: boolean; printBackground: boolean; paperWidth: number; paperHeight: number },
    { data: string }
  >
  'Page.screencastFrameAck': Command<{ sessionId: number }>
  'Page.setInterceptFileChooserDialog': Command<{ enabled: boolean }>
  'Page.startScreencast': Command<{ format: 'jpeg'; quality: number; sendLastFrame: true; maxFramesInFlight: number }>
  'Page.stopLoading': Command
  'Page.stopScreencast': Command
  'Runtime.getProperties': Command<{ objectId: string; ownProperties: true }, { result: { value?: RemoteValue }[] }>
  'Runtime.terminateExecution': Command
  'Storage.getCookies': Command<object, { cookies: Cookie[] }>
  'Storage.setCookies': Command<{ cookies: NewCookie[] }>
  'Target.createTarget': Command<
    { url: string; newWindow?: boolean; hidden?: boolean; background?: boolean },
    { targetId: string }
  >
}

/**
 * Each key is an event's name and each entry the type of what it carries. A bare `object` marks an
 * event of which only the occurrence counts.
 */
export interface ViewEvents {
  'Browser.downloadProgress': {
    /**
     * It joins the progress to its `Browser.downloadWillBegin`. Under `allowAndName` the file on
     * disk also bears this name, so the suggested one has to be applied separately.
     */
    guid: string
    state: 'inProgress' | 'completed' | 'canceled'
    receivedBytes: number
    totalBytes: number
  }
  'Browser.downloadWillBegin': { guid: string; url: string; suggestedFilename: string }
  'Log.entryAdded': { entry: { level: string; text: string; url?: string; lineNumber?: number } }
  'Network.loadingFailed': { requestId: string; errorText: string; type: string; canceled?: boolean }
  'Network.loadingFinished': { requestId: string }
  'Network.requestWillBeSent': {
    /**
     * A redirect keeps the id: the event comes again with the new address, so one id may be
     * announced several times. For the request that loads a document it equals `loaderId`.
     */
    requestId: string
    loaderId: string
    frameId?: string
    request: { url: string; method: string }
    type?: string
    /**
     * Present only on the repeat after a redirect. It holds the answer of the previous hop, which
     * gets no `Network.responseReceived` of its own.
     */
    redirectResponse?: Response
  }
  'Network.responseReceived': { requestId: string; response: Response }
  'Page.domContentEventFired': object
  'Page.fileChooserOpened': { mode: 'selectSingle' | 'selectMultiple'; backendNodeId?: number }
  'Page.frameNavigated': { frame: FrameInfo }
  'Page.frameRequestedNavigation': { url: string; disposition: string }
  'Page.frameStartedLoading': { frameId: string }
  'Page.frameStoppedLoading': { frameId: string }
  'Page.javascriptDialogClosed': object
  'Page.navigatedWithinDocument': { frameId: string; url: string }
  'Page.screencastFrame': { data: string; sessionId: number; metadata: { deviceWidth: number; deviceHeight: number } }
  'Page.windowOpen': { url: string }
  'Runtime.consoleAPICalled': {
    type: string
    args: RemoteValue[]
    /**
     * The innermost call comes first, and lines count from 0, so an editor's line is this number
     * plus 1.
     */
    stackTrace?: { callFrames: { url: string; lineNumber: number }[] }
  }
  'Runtime.executionContextDestroyed': { executionContextId: number }
}
