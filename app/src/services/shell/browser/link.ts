// Speaks the debugging protocol over the two pipes that a browser has inherited: JSON texts, each ended by a zero byte.

import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import { codedError } from '../../../foundation/base/coded-error.ts'
import type { Commands, Events } from './protocol.ts'

/** The browser itself, or one of its pages. */
export interface Session {
  send<M extends keyof Commands>(method: M, params?: Commands[M][0]): Promise<Commands[M][1]>
  /** Sends without waiting. The command fails only when its page has gone, and that is heard elsewhere. */
  tell<M extends keyof Commands>(method: M, params?: Commands[M][0]): void
  on<E extends keyof Events>(event: E, listener: (details: Events[E]) => void): void
}

/**
 * With an `id` it answers a command, by `result` or `error`; without one it is an event. No
 * `sessionId` means the browser itself rather than a page.
 */
interface Message {
  id?: number
  sessionId?: string
  method?: string
  params?: unknown
  result?: unknown
  error?: { message: string }
}

export function createLink(toBrowser: Writable, fromBrowser: Readable) {
  const events = new EventEmitter()
  const waiting = new Map<number, { method: string; sessionId?: string } & PromiseWithResolvers<unknown>>()
  // Counted over all sessions, as their answers come through the same pipe and `take` tells them
  // apart by this number alone.
  let lastId = 0

  const gone = () => codedError('BROWSER_GONE', '浏览器窗口已关闭')

  function take(message: Message) {
    if (message.id === undefined) {
      events.emit(`${message.sessionId ?? ''} ${message.method}`, message.params)
      if (message.method === 'Target.detachedFromTarget') forget(message.params as Events['Target.detachedFromTarget'])
      return
    }
    // `forget` may have dropped the call already; a late answer then finds none and is ignored.
    const call = waiting.get(message.id)
    waiting.delete(message.id)
    if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`))
    else call?.resolve(message.result)
  }

  // The bytes of a message whose end hasn't come. They are decoded only when whole, so a character
  // cut in two survives. After `{"id":1`, then `}`, a zero byte and `{"me`, the text `{"id":1}` is
  // taken and `{"me` waits here.
  let pieces: Buffer[] = []
  fromBrowser.on('data', (bytes: Buffer) => {
    let start = 0
    for (let end = bytes.indexOf(0); end >= 0; end = bytes.indexOf(0, start)) {
      const text = Buffer.concat([...pieces, bytes.subarray(start, end)]).toString()
      pieces = []
      start = end + 1
      take(JSON.parse(text))
    }
    pieces.push(bytes.subarray(start))
  })
  for (const pipe of [toBrowser, fromBrowser]) pipe.on('error', () => {}) // its close follows

  const closed = new Promise<void>((resolve) =>
    fromBrowser.once('close', () => {
      for (const call of waiting.values()) call.reject(gone())
      waiting.clear()
      resolve()
    }),
  )

  function session(sessionId?: string): Session {
    function send<M extends keyof Commands>(method: M, params?: Commands[M][0]) {
      // Once the pipe has closed, `waiting` is not swept again, so a call added then would never
      // settle.
      if (fromBrowser.destroyed) return Promise.reject(gone())
      const answer = Promise.withResolvers<unknown>()
      waiting.set(++lastId, { method, sessionId, ...answer })
      toBrowser.write(`${JSON.stringify({ id: lastId, method, params, sessionId })}\0`)
      return answer.promise as Promise<Commands[M][1]>
    }
    return {
      send,
      tell: (method, params) => void send(method, params).catch(() => {}),
      on: (event, listener) => void events.on(`${sessionId ?? ''} ${event}`, listener),
    }
  }

  /** A page that is closed answers nothing more, and tells nothing more. */
  function forget({ sessionId }: Events['Target.detachedFromTarget']) {
    for (const [id, call] of waiting) if (call.sessionId === sessionId && waiting.delete(id)) call.reject(gone())
    // The space matters: without it, forgetting session `A1` would also remove the listeners of
    // `A12`. The browser's own names begin with the space, and stay.
    for (const name of events.eventNames())
      if (String(name).startsWith(`${sessionId} `)) events.removeAllListeners(name)
  }

  return { session, closed }
}
