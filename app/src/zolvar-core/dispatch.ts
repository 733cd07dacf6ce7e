// Turns lines into method calls and their outcomes into answers; sends events, and asks the host and waits for its reply.

import { codedError } from '../foundation/base/coded-error.ts'
import type {
  CoreCall,
  CoreCalls,
  CoreErrorData,
  CoreEvent,
  CoreMessage,
} from '../foundation/core-client/core-protocol.ts'
import { rpc } from '../foundation/settings/shared-constants.ts'

/** One request while it is open. */
export interface OpenRequest {
  /**
   * Comes with the request and goes back in its answer, which is how the other side matches the
   * two.
   */
  id: number
  /** Set by a method that can be stopped on its way. */
  cancel?: () => void
}

/**
 * With `never` as its parameter type, handlers that each take their own kind of params fit in one
 * table; `run` casts when it calls. The result may be a plain value or a promise.
 */
export type MethodHandler = (params: never, request: OpenRequest) => unknown
export type MethodTable = Record<string, MethodHandler>

export type EmitEvent = (event: CoreEvent) => void
export type CallHost = <C extends CoreCall>(
  method: C,
  params: Parameters<CoreCalls[C]>[0],
  options: { timeoutMs: number; signal: AbortSignal },
) => Promise<ReturnType<CoreCalls[C]>>

interface DispatchDeps {
  findMethod: (method: string) => MethodHandler | undefined
  write: (line: string) => void
  log: (line: string) => void
}

/**
 * Anything can be thrown, so both fields are checked. A thrown string 'x' has neither and becomes
 * CORE_ERROR with the message 'x'; null or undefined gets the fixed text.
 */
function errorDataOf(error: unknown): CoreErrorData {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown }
  return {
    code: typeof code === 'string' && code ? code : 'CORE_ERROR',
    message: typeof message === 'string' && message ? message : String(error ?? 'zolvar-core 内部错误'),
  }
}

export function createDispatch({ findMethod, write, log }: DispatchDeps) {
  const open = new Map<number, OpenRequest>()
  const hostCalls = new Map<number, { resolve: (result: never) => void; reject: (error: unknown) => void }>()
  let lastCallId = 0
  let onIdle: (() => void) | null = null

  // JSON escapes line breaks inside strings, so each message stays on one line.
  const send = (message: CoreMessage) => write(`${JSON.stringify(message)}\n`)

  async function run(request: OpenRequest, method: string, params: object): Promise<void> {
    const startedAt = Date.now() // the exact clock is a module to load before the first answer
    // Entered before the handler starts, so that a `cancel` which the handler sets on this object
    // can be found by `cancelRequests`.
    open.set(request.id, request)
    try {
      const handler = findMethod(method)
      if (!handler) throw codedError('UNKNOWN_METHOD', `unknown method: ${method}`)
      const result = await handler(params as never, request)
      // JSON drops undefined fields, so without the null a method that returns nothing would be
      // answered with neither result nor error. A result that cannot be serialised throws here
      // before anything is written, and the catch answers instead.
      send({ id: request.id, result: result ?? null })
    } catch (error) {
      send({ id: request.id, error: errorDataOf(error) })
    }
    // Only after the answer has gone to `write`, so `idle` does not complete ahead of it.
    open.delete(request.id)
    const elapsed = Date.now() - startedAt
    if (elapsed >= rpc.slowLogMs) log(`RPC_SLOW ${method} ${elapsed}ms (id=${request.id})`)
    if (!open.size) onIdle?.()
  }

  // Reply, timeout and abort all end here. The first removes the entry; a later one finds none and
  // does nothing.
  function settleHostCall(id: number, result: unknown, error: CoreErrorData | undefined): void {
    const call = hostCalls.get(id)
    hostCalls.delete(id)
    if (error) call?.reject(codedError(error.code, error.message))
    else call?.resolve(result as never)
  }

  // Does not wait for the method, so requests overlap and answers go out in the order in which
  // they finish.
  function receive(line: string): void {
    if (!line.trim()) return
    let message: Record<string, unknown> | null
    try {
      message = JSON.parse(line)
    } catch {
      log(`无效 JSON 行（${line.length} 字符）`)
      return
    }
    if (!message || typeof message !== 'object') return
    const { type, id, method, params, result, error } = message
    if (type === 'reply') settleHostCall(Number(id), result, error as CoreErrorData | undefined)
    else if (typeof method === 'string')
      void run({ id: id as number }, method, params && typeof params === 'object' ? params : {})
  }

  const callHost: CallHost = (method, params, { timeoutMs, signal }) => {
    const id = ++lastCallId
    const { promise, resolve, reject } = Promise.withResolvers<never>()
    const giveUp = () =>
      settleHostCall(id, undefined, { code: 'HOST_CALL_ABANDONED', message: `宿主没有回答 ${method}` })
    const timer = setTimeout(giveUp, timeoutMs)
    signal.addEventListener('abort', giveUp, { once: true })
    hostCalls.set(id, { resolve, reject })
    // A signal that has already aborted fires no event, so it is checked by hand, after the entry
    // exists for `giveUp` to reject. The host is then never asked.
    if (signal.aborted) giveUp()
    else send({ type: 'call', id, method, params })
    return promise.finally(() => {
      clearTimeout(timer)
      signal.removeEventListener('abort', giveUp)
    })
  }

  return {
    receive,
    callHost,
    emit: ((event) => send({ type: 'event', event })) as EmitEvent,
    cancelRequests(ids: readonly number[]) {
      // The request stays open until its handler settles, and is still answered.
      for (const id of ids) open.get(id)?.cancel?.()
    },
    /** Completes when no request is open. */
    idle(): Promise<void> {
      if (!open.size) return Promise.resolve()
      return new Promise((resolve) => {
        onIdle = resolve
      })
    },
  }
}
