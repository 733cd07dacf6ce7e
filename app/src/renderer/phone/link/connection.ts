// The socket to the computer: pairing, calls, and the way back after it was lost.
import type { PhoneCalls } from '../../../entrances/mobile/phone-calls.ts'
import type { FrameToBridge, FrameToPhone, PhoneEvent, ServiceInfo } from '../../../entrances/mobile/protocol.ts'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { randomSuffix } from '../../../foundation/base/random-suffix.ts'
import { hideToast, showToast } from '../frame/toast.ts'
import { t } from '../language.ts'
import { forget, store, stored } from '../stored.ts'
import { answerRequest, capabilities } from './camera.ts'
import { askApp } from './phone-app.ts'

const RECONNECT_MS = 3000
/**
 * Attempts come about every 3 s, so the toast shows at the loss, stays away at 3 s and 6 s, and
 * shows again at about 9 s.
 */
const RECONNECT_TOAST_EVERY_MS = 8000
const PROBE_EVERY_MS = 20_000
/**
 * Has to stay below PROBE_EVERY_MS: each probe starts this limit again, so a longer one would be
 * put off by the next probe before it ran out.
 */
const PROBE_LIMIT_MS = 6000
const LOGIN_LIMIT_MS = 10_000

export interface ConnectionListeners {
  onPaired(info: ServiceInfo): void
  onEvent(event: PhoneEvent): void
  /** The user is back, and the connection may have lasted. */
  onReturn(): void
}

export type AnswerOf<Method extends keyof PhoneCalls> = Awaited<ReturnType<PhoneCalls[Method]>>

let listeners: ConnectionListeners
let ws: WebSocket | null = null
/**
 * True from auth_ok until the next teardown. An open socket alone isn't enough for a call.
 */
let authed = false
let reconnectTimer: number | undefined
let probeTimer: number | undefined
let lastReconnectToastAt = 0
const pending = new Map<unknown, PromiseWithResolvers<unknown>>()

/**
 * A frame is dropped silently when the socket isn't open, such as the response for a photo that
 * was finished after the loss.
 */
function send(frame: FrameToBridge) {
  if (ws?.readyState === WebSocket.OPEN) ws.send(JSON.stringify(frame))
}

/** Has no time limit: it fails when the connection is lost. */
export async function call<Method extends keyof PhoneCalls>(method: Method, params: Parameters<PhoneCalls[Method]>[0]) {
  if (!authed) throw new Error(t('not_connected'))
  const id = `${Date.now()}-${randomSuffix()}`
  const result = Promise.withResolvers<unknown>()
  // Three things can end the wait: a result frame, an error in one, or teardown. Whichever it is,
  // the call removes its own entry.
  pending.set(id, result)
  send({ type: 'call', id, method, params })
  return (await result.promise.finally(() => pending.delete(id))) as AnswerOf<Method>
}

function teardown() {
  clearTimeout(reconnectTimer)
  clearTimeout(probeTimer)
  // The handlers go before the close. Otherwise onclose would still run reconnectLater for a
  // socket that was given up on purpose, and tear down its successor.
  if (ws) Object.assign(ws, { onopen: null, onmessage: null, onerror: null, onclose: null }).close()
  ws = null
  authed = false
  for (const { reject } of pending.values()) reject(new Error(t('disconnected')))
}

function reconnectLater() {
  // Also clears an earlier reconnectTimer, so no two attempts wait side by side.
  teardown()
  reconnectTimer = setTimeout(connect, RECONNECT_MS)
  if (Date.now() - lastReconnectToastAt < RECONNECT_TOAST_EVERY_MS) return
  lastReconnectToastAt = Date.now()
  showToast(t('reconnecting'))
}

/**
 * Starts no new attempt, unlike reconnectLater: the same token would only be refused again.
 */
function unpair(reason: 'auth_failed' | 'scan_again') {
  teardown()
  forget('token')
  showToast(t(reason))
}

function receive(frame: FrameToPhone) {
  // One timer serves both the login limit and the probe limit, and any frame at all stops it.
  clearTimeout(probeTimer)
  switch (frame.type) {
    case 'auth_ok':
      authed = true
      if (lastReconnectToastAt) hideToast()
      askApp('pageReady')
      return listeners.onPaired(frame.data)
    case 'error':
      return frame.error === 'AUTH_FAILED' && unpair('auth_failed')
    case 'event':
      return listeners.onEvent(frame.event)
    case 'request':
      // Not awaited by the socket, so other frames are handled while a photo is taken. The id
      // tells the computer which request is answered.
      return answerRequest(frame.method, frame.params).then((outcome) =>
        send({ type: 'response', id: frame.id, ...outcome }),
      )
    case 'result':
      // An id that is no longer pending is ignored.
      if (frame.ok) return pending.get(frame.id)?.resolve(frame.data)
      return pending.get(frame.id)?.reject(codedError(frame.error.code, frame.error.message || t('request_failed')))
  }
}

const tokenIn = (part: string) => new URLSearchParams(part.slice(1)).get('token')

function connect() {
  // A token in the address wins over the stored one, so a newly scanned code replaces the old
  // pairing. It is then stored for an opening without it.
  const token = tokenIn(location.hash) || tokenIn(location.search) || stored('token')
  if (!token) return showToast(t('missing_token'))
  store('token', token)
  teardown()
  // A page loaded over https may not open a plain ws socket, so the scheme follows the page's.
  ws = new WebSocket(`${location.protocol === 'https:' ? 'wss' : 'ws'}://${location.host}/ws`)
  ws.onopen = () => send({ type: 'auth', token, capabilities: capabilities() })
  ws.onmessage = ({ data }) => receive(JSON.parse(data))
  ws.onerror = () => showToast(t(location.protocol === 'https:' ? 'secure_connection_failed' : 'connection_failed'))
  ws.onclose = reconnectLater
  probeTimer = setTimeout(reconnectLater, LOGIN_LIMIT_MS) // something may take the connection and never answer
}

/** A socket that died while the phone slept, or with its network, looks open. Any frame shows that it is. */
function probe() {
  // Before login the timer holds the login limit, which a probe must not replace.
  if (!authed || ws?.bufferedAmount) return // an answer would wait behind a recording or a photo
  clearTimeout(probeTimer)
  probeTimer = setTimeout(reconnectLater, PROBE_LIMIT_MS)
  // The answer itself is of no interest, since receive stops the timer for any frame. The empty
  // catch takes the rejection that teardown causes.
  call('service.info', {}).catch(() => {})
}

export function reconnect() {
  if (!askApp('reconnect')) location.reload()
}

export function changeComputer() {
  teardown()
  if (!askApp('changeComputer')) unpair('scan_again')
}

function onReturn() {
  // The visibility event also fires when the page is left, hence the check. Without a login there
  // is nothing to probe, and onPaired will bring the news.
  if (document.hidden || !authed) return
  probe()
  listeners.onReturn()
}

export function initConnection(given: ConnectionListeners) {
  // Must be set before connect, because receive calls the listeners without a check.
  listeners = given
  document.addEventListener('visibilitychange', onReturn)
  addEventListener('focus', onReturn)
  addEventListener('pageshow', onReturn)
  addEventListener('hashchange', connect) // a new code was scanned, and the browser kept the page
  setInterval(() => !document.hidden && probe(), PROBE_EVERY_MS)
  askApp('pageReady')
  connect()
}
