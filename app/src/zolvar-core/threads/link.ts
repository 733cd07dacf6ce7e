// Calls between two threads, in both directions.
import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf, fieldsOf, messageOf } from '../../foundation/base/unknown-value.ts'

export type Operations = Record<string, (...args: never[]) => unknown>

export type CallOf<Other extends Operations> = <Name extends keyof Other & string>(
  name: Name,
  ...args: Parameters<Other[Name]>
) => Promise<Awaited<ReturnType<Other[Name]>>>

/** Either end: a worker, or the port to its parent. */
export interface Port {
  postMessage(message: unknown): void
  on(event: 'message', listener: (message: Message) => void): unknown
}

/**
 * The key that is present tells the three apart, so `result` must survive even when it is
 * undefined, as it does in a structured clone but not in JSON.
 */
export type Message =
  | { id: number; name: string; args: never[] }
  | { id: number; result: unknown }
  | { id: number; failure: { code: string; message: string; errcode: unknown } }

/**
 * `getOwn` is asked at each call that arrives, so an end may make its operations from the link's
 * own `call`. Both ends count ids from 1 without clashing: a message with `name` is a call from
 * the other end, the rest answer one of ours.
 */
export function createLink<Other extends Operations>(port: Port, getOwn: () => Operations) {
  const waiting = new Map<number, PromiseWithResolvers<unknown>>()
  let lastId = 0
  const send = (message: Message) => port.postMessage(message)

  // An unknown name throws inside the `try`, so the caller gets a failure and does not wait for
  // ever.
  async function answer(id: number, name: string, args: never[]) {
    try {
      send({ id, result: await getOwn()[name]!(...args) })
    } catch (error) {
      // `errcode` is SQLite's, and tells a damaged file from other failures.
      send({ id, failure: { code: codeOf(error), message: messageOf(error), errcode: fieldsOf(error).errcode } })
    }
  }

  port.on('message', (message: Message) => {
    if ('name' in message) return void answer(message.id, message.name, message.args)
    const call = waiting.get(message.id)
    waiting.delete(message.id)
    if ('result' in message) return call?.resolve(message.result)
    const { code, message: text, errcode } = message.failure
    call?.reject(codedError(code, text, { errcode }))
  })

  function call(name: string, ...args: never[]) {
    const outcome = Promise.withResolvers()
    waiting.set(++lastId, outcome)
    send({ id: lastId, name, args })
    return outcome.promise
  }

  return {
    call: call as CallOf<Other>,
    // An answer that still arrives after this finds no entry and is dropped.
    failOpenCalls(error: unknown) {
      for (const { reject } of waiting.values()) reject(error)
      waiting.clear()
    },
  }
}
