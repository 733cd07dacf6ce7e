// One language server process: requests to it and their answers, what it sends unasked, and its end.
import { fieldsOf, isRecord, textOf } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import type { LspServerSpec } from './language-registry.ts'
import { createFrameReader, frameOf, MESSAGE_MAX_BYTES } from './protocol.ts'
import { endTool, startTool } from './tool-process.ts'

/**
 * Runs a language server as a child process and exchanges framed JSON-RPC messages with it over
 * its standard streams. A request gets a fresh id, is written to stdin and waits in a map until a
 * message with that id arrives on stdout; messages that carry a method go to the callbacks
 * instead. A failed start, an exit, a write error and the owner's own call all end in `close`,
 * which rejects whatever still waits. A closed connection stays closed.
 */
export interface ServerConnectionOptions {
  spec: LspServerSpec
  cwd: string
  log(line: string): void
  onNotification(method: string, params: Record<string, unknown>): void
  /** Answers a request of the server. */
  onRequest(method: string, params: Record<string, unknown>): unknown
  onClosed(reason: Error): void
}
export type ServerConnection = ReturnType<typeof connectToServer>

export function connectToServer({ spec, cwd, log, onNotification, onRequest, onClosed }: ServerConnectionOptions) {
  const child = startTool(spec, spec.cwd ?? cwd)
  const pending = new Map<unknown, PromiseWithResolvers<unknown>>()
  let nextId = 1
  let isClosed = false

  function close(message: string) {
    // Ending the child brings on its exit event, which calls this again. Only the first reason
    // reaches the waiting requests and `onClosed`.
    if (isClosed) return
    isClosed = true
    endTool(child)
    const reason = new Error(message)
    for (const { reject } of pending.values()) reject(reason)
    onClosed(reason)
  }

  function write(message: object) {
    // `close` sets the flag that the next line tests, so the caller whose message met the full
    // buffer gets an error as well.
    if (child.stdin.writableLength > MESSAGE_MAX_BYTES) close('language server write failed') // it reads nothing
    if (isClosed) throw new Error('language server not running')
    child.stdin.write(frameOf(message))
  }

  /** A late answer is ignored. */
  async function request(method: string, params: unknown, timeoutMs: number, timeoutMessage: string) {
    const id = nextId++
    // On a closed connection this throws before anything is put in `pending`, and the async
    // function makes it a rejection. Registering after the write loses no answer, because stdout
    // is read in a later event.
    write({ id, method, params })
    const answer = Promise.withResolvers<unknown>()
    pending.set(id, answer)
    return withTimeout(answer.promise, timeoutMs, { message: timeoutMessage }).finally(() => pending.delete(id))
  }

  function answerRequest(id: unknown, result: unknown) {
    // This runs inside the handler of stdout, where an error from `write` would have no caller to
    // catch it.
    try {
      write({ id, result })
    } catch (error) {
      log(`[lsp] 回包丢弃（server 已退出）id=${textOf(id)}: ${textOf(fieldsOf(error).message)}`)
    }
  }

  function dispatch({ id, method, params, result, error }: Record<string, unknown>) {
    // A method marks a message that the server began: with an id it wants an answer, without one
    // it is a notification. Anything else settles the request of that id, and a missing result
    // becomes null.
    if (typeof method === 'string') {
      if (id === undefined) onNotification(method, fieldsOf(params))
      else answerRequest(id, onRequest(method, fieldsOf(params)))
    } else if (isRecord(error)) pending.get(id)?.reject(new Error(textOf(error.message) || JSON.stringify(error)))
    else pending.get(id)?.resolve(result ?? null)
  }

  // A command that can't be started reports it here. In Node an `error` event without a listener
  // is thrown, which is also why stdin has one of its own.
  child.on('error', ({ message }) => {
    log(`[lsp] spawn error: ${message}`)
    close(`language server unavailable: ${message}`)
  })
  child.on('exit', (code, signal) => {
    log(`[lsp] exited code=${code} signal=${signal ?? ''}`)
    close('language server exited')
  })
  child.stdin.on('error', ({ message }) => {
    log(`[lsp] stdin error: ${message}`)
    close('language server write failed')
  })
  child.stdout.on('data', createFrameReader(dispatch))
  child.stderr.on('data', (chunk: Buffer) => {
    const text = chunk.toString().trim()
    if (text) log(`[lsp stderr] ${text.slice(0, 400)}`)
  })

  return { request, notify: (method: string, params: unknown) => write({ method, params }), close }
}
