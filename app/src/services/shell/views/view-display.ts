// Shows a view in the window: its pictures go to the window's canvas, and what the user does there comes back.

import { setTimeout as sleep } from 'node:timers/promises'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import type { Session } from '../browser/link.ts'
import type { Commands, Events } from '../browser/protocol.ts'
import type { DeviceMetrics } from '../browser/view-protocol.ts'
import type { AppWindow, Off, Rect, Size, ViewInput } from '../shell.ts'
import type { FrameContext } from './view.ts'

const FIRST_SIZE: Size = { width: 1280, height: 800 }
/** The page is laid out anew only when its place has come to rest: a pane that slides open would squeeze it. */
const RESIZE_REST_MS = 100
const RETRY_MS = 100
/** While nobody can see the window. */
const UNSEEN_PICTURE_MS = 1000
const JPEG_QUALITY = 85
/** A capture that never comes, as while a dialog is open, holds up the next no longer. */
const CAPTURE_WAIT_MS = 2000
/** The same for one of a whole long page. */
const LONG_CAPTURE_WAIT_MS = 60_000
/** A page that asks for a file later than this after the user's last input does not ask for the user. */
const GESTURE_MS = 2000
/** A cut that goes ahead without its copy loses the text, so a busy page is given time. */
const SELECTION_WAIT_MS = 5000
const SELECTED_TEXT = "document.hasFocus() && !document.activeElement?.contentWindow ? String(getSelection()) : ''"

const changesText = (input: ViewInput) =>
  'key' in input ? Boolean(input.key.text) || /^(Backspace|Delete)$/.test(input.key.key ?? '') : !('mouse' in input)

export interface ViewDisplayDeps {
  session: Session
  contexts: ReadonlyMap<string, FrameContext>
  window: AppWindow | undefined
  gone: AbortSignal
}

export type ViewDisplay = ReturnType<typeof createViewDisplay>

export function createViewDisplay({ session, contexts, window, gone }: ViewDisplayDeps) {
  let size = FIRST_SIZE
  let emulated: DeviceMetrics | null = null
  let resize: { to: Size; timer: NodeJS.Timeout; done: PromiseWithResolvers<void> } | null = null
  /** Set while the view is seen. */
  let stopListening: Off | undefined
  let lastPicture: string | undefined
  let lastCapture: Promise<unknown> = Promise.resolve()
  let lastGestureAt = Number.NEGATIVE_INFINITY
  /** The last click, key or text, on the same clock. */
  let lastInputAt = Number.NEGATIVE_INFINITY
  /** The last text, or key that changes one: scrolling and copying don't count. */
  let lastTypedAt = Number.NEGATIVE_INFINITY

  const metricsNow = (): DeviceMetrics => emulated ?? { ...size, deviceScaleFactor: 0, mobile: false }
  const applyMetrics = () => session.send('Emulation.setDeviceMetricsOverride', metricsNow())

  function resizeAtRest(to: Size) {
    const wanted = resize?.to ?? size
    if (to.width === wanted.width && to.height === wanted.height) return
    clearTimeout(resize?.timer)
    const done = resize?.done ?? Promise.withResolvers()
    const timer = setTimeout(() => {
      size = to
      resize = null
      applyMetrics().catch(() => {}) // the view has gone
      done.resolve()
    }, RESIZE_REST_MS)
    resize = { to, timer, done }
  }

  function cancelResize() {
    clearTimeout(resize?.timer)
    resize?.done.resolve()
    resize = null
  }

  /** After a picture of all that a page holds, only a size that differs brings back its scrollbar, and so its layout. */
  function putBackSize(hasLostScrollbar = false) {
    const metrics = metricsNow()
    if (hasLostScrollbar) session.tell('Emulation.setDeviceMetricsOverride', { ...metrics, height: metrics.height + 1 })
    return applyMetrics()
  }

  /**
   * A capture ends by putting back the size that it found, also over one that was set meanwhile. Over that of another
   * capture it would leave the top of the page, repeated: so they follow each other.
   */
  function capture(options: Commands['Page.captureScreenshot'][0]) {
    const taken = lastCapture.then(() => session.send('Page.captureScreenshot', options))
    const ended = taken.finally(() => putBackSize(options.captureBeyondViewport))
    const wait = options.captureBeyondViewport ? LONG_CAPTURE_WAIT_MS : CAPTURE_WAIT_MS
    lastCapture = withTimeout(ended, wait, { mode: 'null', unref: true })
    return taken.then(({ data }) => data)
  }

  async function copySelection() {
    const asked = contexts.values().map(({ session: own, contextId }) => {
      const answer = own.send('Runtime.evaluate', { expression: SELECTED_TEXT, contextId })
      return withTimeout(answer, SELECTION_WAIT_MS, { mode: 'null' })
    })
    const text = (await Promise.all(asked)).map((answer) => answer?.result.value).find(Boolean)
    if (typeof text === 'string') window?.viewScreen.writeClipboard(text)
  }

  function forward(input: ViewInput) {
    if (!('mouse' in input) || input.mouse.clickCount) lastInputAt = performance.now()
    if (changesText(input)) lastTypedAt = lastInputAt
    if ('text' in input) return session.tell('Input.insertText', input)
    if ('composing' in input) {
      const { length } = input.composing
      return session.tell('Input.imeSetComposition', {
        text: input.composing,
        selectionStart: length,
        selectionEnd: length,
      })
    }
    if ('mouse' in input) {
      if (input.mouse.clickCount) lastGestureAt = performance.now()
      return session.tell('Input.dispatchMouseEvent', input.mouse)
    }
    lastGestureAt = performance.now()
    const press = () => session.tell('Input.dispatchKeyEvent', input.key)
    // The partition's browser has a clipboard of its own. A cut takes the selection away, so that is read first.
    if (input.copies) void copySelection().then(press)
    else press()
  }

  /** The browser refuses while the page is between two documents. */
  function startPictures() {
    if (!stopListening) return
    session
      .send('Page.startScreencast', {
        format: 'jpeg',
        quality: JPEG_QUALITY,
        sendLastFrame: true,
        maxFramesInFlight: 1,
      })
      .catch(() => setTimeout(startPictures, RETRY_MS).unref())
  }

  /** Null hides it; it keeps its size. */
  function place(at: Rect | null) {
    if (!window || (!at && !stopListening)) return
    window.viewScreen.place(at)
    if (at) {
      resizeAtRest({ width: at.width, height: at.height })
      if (stopListening) return
      stopListening = window.on('viewInput', forward)
      startPictures()
    } else {
      cancelResize()
      stopListening?.()
      stopListening = lastPicture = undefined
      session.tell('Page.stopScreencast')
    }
  }

  async function chooseFiles(own: Session, { mode, backendNodeId }: Events['Page.fileChooserOpened']) {
    if (!backendNodeId || performance.now() - lastGestureAt > GESTURE_MS) return
    const files = await window?.pick({ many: mode === 'selectMultiple' }).catch(() => [])
    if (files?.length) own.tell('DOM.setFileInputFiles', { backendNodeId, files })
  }

  /** The browser's own dialog would be seen by nobody. */
  function offerFileChoice(own: Session) {
    own.tell('Page.setInterceptFileChooserDialog', { enabled: true })
    own.on('Page.fileChooserOpened', (asked) => void chooseFiles(own, asked))
  }

  /** The next picture comes only when this one is drawn, so a slow window skips pictures and never falls behind. */
  async function paint({ data, sessionId, metadata }: Events['Page.screencastFrame']) {
    if (stopListening) {
      lastPicture = data
      await window?.viewScreen.paint({ data, width: metadata.deviceWidth, height: metadata.deviceHeight })
    }
    if (!window?.state.shown || window.state.minimised) await sleep(UNSEEN_PICTURE_MS, undefined, { ref: false })
    session.tell('Page.screencastFrameAck', { sessionId })
  }

  session.on('Page.screencastFrame', (frame) => void paint(frame))
  session.on('Page.frameNavigated', ({ frame }) => {
    if (!frame.parentId) lastPicture = undefined
  })
  gone.addEventListener('abort', () => place(null))
  applyMetrics().catch(() => {}) // the view has gone

  return {
    place,
    offerFileChoice,
    capture,
    /** What the window shows of the present document, as JPEG in Base64. */
    lastPicture: () => lastPicture,
    lastInputAt: () => lastInputAt,
    lastTypedAt: () => lastTypedAt,
    /** Settles when the page has been told the size of its place. */
    atRest: async () => resize?.done.promise,
    /** A size of its own, whatever its place; null ends that. */
    emulate(metrics: DeviceMetrics | null) {
      emulated = metrics
      return applyMetrics()
    },
    setCursor: (cursor: string) => stopListening && window?.viewScreen.setCursor(cursor),
  }
}
