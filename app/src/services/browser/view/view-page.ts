// The page of one tab: where it is, whether it loads, and how it is asked without ever being waited for without end.
import { EventEmitter } from 'node:events'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { codeOf } from '../../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import type { Session } from '../../shell/browser/link.ts'
import type { Partition } from '../../shell/views/partition.ts'
import type { View } from '../../shell/views/view.ts'
import { FORM_PENDING } from '../engine.ts'
import { TIMELINE_BINDING } from '../journals/marks.ts'
import { DIALOG_NOTE, type PageDialogs } from '../shared/page-dialogs.ts'
import { createPageNews } from '../shared/page-news.ts'
import { isPlaceholderPageUrl } from '../url-policy.ts'

const PING_WAIT_MS = 4000

export interface LoadError {
  errorCode: string
  errorDescription: string
  url: string
}

export interface PageState {
  /** '' while it shows no real page. */
  url: string
  title: string
  loading: boolean
  loadError: LoadError | null
}

export interface ViewPageDeps {
  partition: Partition
  dialogs: PageDialogs
  /** Answers what sets up each session of the page. */
  equipper(state: PageState): (session: Session) => void
  onChange(): void
  onPopup(url: string): void
}

export type ViewPage = Awaited<ReturnType<typeof openViewPage>>

const normalizePageUrl = (url: string) => (isPlaceholderPageUrl(url) ? '' : url)

/**
 * Counts the `loads` that calls have begun and the page's `documents`, of which the last came at `documentAt`; `parsed`
 * is that count when it was parsed. `answersForm`: to load the document again would send a form again. `sendsForm`: the
 * server has not answered yet.
 */
function followLoading({ id, session }: View, state: PageState, update: (change: Partial<PageState>) => void) {
  const progress = { loads: 0, documents: 0, documentAt: 0, parsed: 0, answersForm: false, sendsForm: false }
  /** The loads that send a form. One that the site leads on to another address no longer does. */
  const sending = new Set<string>()
  let failure = ''
  session.on('Page.frameStartedLoading', ({ frameId }) => frameId === id && update({ loading: true }))
  session.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId !== id) return
    progress.sendsForm = false
    update({ loading: false })
  })
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => frameId === id && update({ url }))
  session.on('Network.requestWillBeSent', ({ type, frameId, loaderId, request }) => {
    if (type !== 'Document' || frameId !== id) return
    progress.sendsForm = request.method !== 'GET'
    if (progress.sendsForm) sending.add(loaderId)
    else sending.delete(loaderId)
  })
  session.on('Network.loadingFailed', ({ type, errorText, canceled }) => {
    if (type === 'Document' && !canceled) failure = errorText.replace('net::', '')
  })
  session.on('Page.frameNavigated', ({ frame: { id: frameId, loaderId, url, urlFragment = '', unreachableUrl } }) => {
    if (frameId !== id) return
    progress.documents++
    progress.documentAt = performance.now()
    progress.answersForm = sending.has(loaderId)
    progress.sendsForm = false
    const loadError = unreachableUrl ? { errorCode: failure, errorDescription: failure, url: unreachableUrl } : null
    update({ url: unreachableUrl ?? normalizePageUrl(url + urlFragment), title: '', loadError })
  })
  session.on('Page.domContentEventFired', () => {
    progress.parsed = progress.documents
    update(state)
  })
  return progress
}

export async function openViewPage({ partition, dialogs, equipper, onChange, onPopup }: ViewPageDeps) {
  const state: PageState = { url: '', title: '', loading: false, loadError: null }
  const changes = new EventEmitter<{ change: [] }>().setMaxListeners(0)
  const news = createPageNews()
  let dialog: { forget(): void; held: boolean } | null = null
  /** The document in which a script had to be ended. */
  let hungDocument = -1
  let revival: Promise<void> | undefined

  function update(change: Partial<PageState>) {
    Object.assign(state, change)
    changes.emit('change')
    onChange()
  }

  const view = await partition.newView({
    equip: equipper(state),
    onTitle: (title) => title !== state.title && update({ title }),
    onPopup,
  })
  const { session, gone } = view
  const progress = followLoading(view, state, update)
  view.session.on('Runtime.bindingCalled', ({ name, payload }) => name === TIMELINE_BINDING && news.follow(payload))

  function forgetDialog() {
    dialog?.forget()
    dialog = null
  }

  session.on('Page.javascriptDialogClosed', forgetDialog)
  session.on('Page.javascriptDialogOpening', ({ type, message, defaultPrompt = '', url }) => {
    const answer = (accept: boolean, promptText?: string) =>
      session.send('Page.handleJavaScriptDialog', { accept, promptText })
    const forget = dialogs.opened({ type, message, defaultPrompt, url }, answer, news.add)
    dialog = { forget, held: dialogs.waitsForAgent() }
    update({})
  })
  gone.addEventListener('abort', () => {
    forgetDialog()
    const crash = { errorCode: 'PAGE_CRASHED', errorDescription: '页面已崩溃', url: state.url }
    update({ loading: false, ...(gone.reason === 'crashed' && { loadError: crash }) })
  })

  function obstacle(): Error | undefined {
    if (gone.reason === 'crashed') return codedError('PAGE_CRASHED', '页面已崩溃；请用 browser_navigate 重新打开')
    if (gone.aborted) return codedError('BROWSER_GONE', '浏览器视图不可用')
    return dialog?.held ? codedError('DIALOG_PENDING', DIALOG_NOTE) : undefined
  }

  /** Ends early when the page goes away or a dialog holds it, since it then answers nothing. */
  async function wait<T>(work: Promise<T> | (() => boolean), ms: number, late: { code: string; message: string }) {
    const { promise, resolve, reject } = Promise.withResolvers<T | undefined>()
    function look() {
      const reason = obstacle()
      if (reason) reject(reason)
      else if (typeof work === 'function' && work()) resolve(undefined)
    }
    if (typeof work !== 'function') work.then(resolve, (error) => reject(obstacle() ?? error))
    changes.on('change', look)
    look()
    return withTimeout(promise, ms, late).finally(() => changes.off('change', look)) as Promise<T>
  }

  async function formIsAnswered(ms: number): Promise<boolean> {
    if (!progress.sendsForm) return true
    const late = { code: FORM_PENDING.errorCode, message: FORM_PENDING.error }
    try {
      await wait(() => !progress.sendsForm, ms, late)
      await wait(() => !state.loading || progress.parsed === progress.documents, ms, late)
    } catch (error) {
      if (codeOf(error) !== late.code) throw error
    }
    return !progress.sendsForm
  }

  const answers = async (own = session) =>
    (await withTimeout(own.send('Runtime.evaluate', { expression: '1' }), PING_WAIT_MS, { mode: 'null' })) !== null

  /** A load that gets no answer holds every command back, and so does a script that never ends. */
  async function revive(own: Session) {
    session.tell('Page.stopLoading')
    if (await answers(own)) return
    if (hungDocument !== progress.documents) {
      hungDocument = progress.documents
      own.tell('Runtime.terminateExecution')
      if (await answers(own)) return
    }
    view.close()
  }

  /** For the answer to a command. A page that gives none in time is brought back or closed before the next call. */
  function ask<T>(answer: Promise<T>, ms: number, own = session): Promise<T> {
    const late = { code: 'PAGE_TIMEOUT', message: `页面无响应（${ms}ms）；可重试，或用 browser_navigate 重新打开` }
    return wait(answer, ms, late).catch((error) => {
      if (codeOf(error) === late.code && progress.sendsForm)
        throw codedError(FORM_PENDING.errorCode, FORM_PENDING.error)
      if (codeOf(error) === late.code)
        revival ??= revive(own).finally(() => {
          revival = undefined
        })
      throw error
    })
  }

  /** Before a navigation, which a hung page would hold up: such a page is closed. */
  async function prepareToLeave() {
    if (dialog) session.tell('Page.handleJavaScriptDialog', { accept: false })
    forgetDialog()
    if (state.loading) session.tell('Page.stopLoading')
    if (revival || hungDocument === progress.documents || !(await answers())) view.close()
  }

  return {
    view,
    state: state as Readonly<PageState>,
    news,
    progress,
    update,
    wait,
    ask,
    formIsAnswered,
    answers,
    prepareToLeave,
    revived: async () => revival,
    isAlive: () => !gone.aborted,
    isHeld: () => Boolean(dialog?.held),
  }
}
