// Writes what a page logs, requests and sees happen into the journals of its chat session, and saves its downloads.
import { textOf } from '../../../foundation/base/unknown-value.ts'
import type { Session } from '../../shell/browser/link.ts'
import type { RemoteValue } from '../../shell/browser/view-protocol.ts'
import type { Download } from '../../shell/views/view-browser.ts'
import { ENGINE_BROWSERVIEW as engine } from '../engine-target.ts'
import { buildConsoleErrorHookScript, buildTimelineRecorderScript } from '../in-page/observation.ts'
import { classifyConsoleEntry } from '../journals/console-journal.ts'
import type { JournalScope } from '../journals/journal-scope.ts'
import { TIMELINE_BINDING } from '../journals/marks.ts'
import type { DownloadList } from '../shared/download-list.ts'
import type { PageState } from './view-page.ts'

/**
 * Turns the protocol events of a page into rows of the network, console and timeline journals of
 * one chat session. createCaptures answers a function that installs the listeners on a protocol
 * session; whatever sessions it is given share one map of pending requests. A request enters that
 * map when it is sent, gains its response there, and leaves it as a journal row when it finishes,
 * fails or is redirected. Downloads take a path of their own: a row in the download list that is
 * updated while the bytes arrive.
 */
interface PendingRequest {
  method: string
  url: string
  resourceType: string
  startedAt: number
  response?: { status: number; statusText: string }
}

function textOfArgument(argument: RemoteValue): string {
  const { type, description, preview } = argument
  // Asks whether the key is there, not whether the value is truthy, so 0, false, null and an empty
  // string are logged as they are.
  if ('value' in argument) return String(argument.value)
  if (preview?.subtype === 'array') return `[${preview.properties.map(({ value }) => value).join(', ')}]`
  // Only plain objects are spelt out, as `{a: 1}`. An Error or an instance of a class has another
  // description and is logged by that; `undefined` has none and is logged by its type.
  if (preview && description === 'Object')
    return `{${preview.properties.map(({ name, value }) => `${name}: ${textOf(value)}`).join(', ')}}`
  return description ?? type
}

export function createCaptures(journals: JournalScope, sessionId: string | null, state: PageState) {
  /** For the whole page: the request for a frame's document begins in one session and ends in another. */
  const pending = new Map<string, PendingRequest>()

  // Writes at most one row for each entry of `pending`: the entry is taken out first, so a second
  // end, or the end of a request that was never entered, writes nothing.
  function finishRequest(requestId: string, error?: string) {
    journals.network(sessionId).unanswered.delete(requestId)
    const request = pending.get(requestId)
    if (!request) return
    pending.delete(requestId)
    const { startedAt, response, ...facts } = request
    // An answer that breaks off has failed; one that the page or a download broke off has not.
    const isAnswered = response && (!error || error === 'net::ERR_ABORTED')
    // A 200 whose body is cut off by a navigation (net::ERR_ABORTED) is still logged as 200. A 200
    // that ends in a connection reset is logged with its error alone, and so is an abort before
    // any response.
    const outcome = isAnswered ? { status: response.status, statusText: response.statusText } : { error }
    journals.network(sessionId).add({ engine, ...facts, ...outcome, durationMs: Date.now() - startedAt })
  }

  function takeResponse(requestId: string, response: PendingRequest['response']) {
    journals.network(sessionId).unanswered.delete(requestId)
    const request = pending.get(requestId)
    if (request) request.response = response
  }

  function installNetworkCapture(session: Session) {
    session.on('Network.requestWillBeSent', ({ requestId, request: { method, url }, type = '', redirectResponse }) => {
      // A redirect keeps the request id. The hop before must get its answer and be closed before
      // the new one is entered under the same key: a 302 from /a to /b gives two rows. For a first
      // sending both calls find nothing in `pending`.
      takeResponse(requestId, redirectResponse)
      finishRequest(requestId)
      journals.network(sessionId).sends(requestId, method, type)
      // Requests for data: and blob: addresses get no row of their own.
      if (/^https?:/.test(url))
        pending.set(requestId, { method, url, resourceType: type.toLowerCase(), startedAt: Date.now() })
    })
    session.on('Network.responseReceived', ({ requestId, response }) => takeResponse(requestId, response))
    session.on('Network.loadingFinished', ({ requestId }) => finishRequest(requestId))
    session.on('Network.loadingFailed', ({ requestId, errorText }) => finishRequest(requestId, errorText))
    // The browser tells no end of what the page before had sent.
    session.on('Page.frameNavigated', ({ frame }) => !frame.parentId && journals.network(sessionId).unanswered.clear())
    // The browser need not keep response bodies for the protocol, as the capture reads none.
    session.tell('Network.enable', { maxTotalBufferSize: 0 })
  }

  function addMessage(level: string, text: string, { url, lineNumber }: { url?: string; lineNumber?: number } = {}) {
    // The protocol counts lines from 0, the journal from 1.
    const line = lineNumber === undefined ? undefined : lineNumber + 1
    journals.console(sessionId).add({ engine, ...classifyConsoleEntry(level, text), url: url || state.url, line })
  }

  function installConsoleCapture(session: Session) {
    session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) =>
      addMessage(type === 'assert' ? 'error' : type, args.map(textOfArgument).join(' '), stackTrace?.callFrames[0]),
    )
    session.on('Log.entryAdded', ({ entry }) => addMessage(entry.level, entry.text, entry))
    session.tell('Log.enable')
    session.tell('Page.addScriptToEvaluateOnNewDocument', { source: buildConsoleErrorHookScript() })
  }

  function installTimelineCapture(session: Session) {
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === TIMELINE_BINDING) journals.timeline(sessionId).addBindingPayload(payload, engine)
    })
    // The binding is asked for before the recorder script that reports through it.
    session.tell('Runtime.addBinding', { name: TIMELINE_BINDING })
    session.tell('Page.addScriptToEvaluateOnNewDocument', { source: buildTimelineRecorderScript() })
  }

  return (session: Session) => {
    installNetworkCapture(session)
    installConsoleCapture(session)
    installTimelineCapture(session)
  }
}

export function recordDownload(downloads: DownloadList, download: Download) {
  const { promise: finished, resolve } = Promise.withResolvers<string | null>()
  download.on('ended', resolve)
  // Object.assign answers the very row that the list gave, so each progress event changes that
  // object and not a copy.
  const row = Object.assign(downloads.add('bv', download.url, download.suggestedName, finished), {
    receivedBytes: 0,
    totalBytes: 0,
  })
  download.on('progress', (bytes) => Object.assign(row, bytes))
}
