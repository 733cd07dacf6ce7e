// The page's end of the channels to the main process. It belongs into a bridge script's closure, out of the page's reach.

import { CALL_BINDING, DELIVER_FUNCTION, type Delivery, ORIGIN, PATHS_EVENT } from '../wire.ts'

export interface HostLink {
  request(channel: string, payload?: unknown): Promise<unknown>
  /** One way: neither an answer nor a failure comes back. */
  send(channel: string, payload?: unknown): void
  listen(channel: string, listener: (payload: unknown) => void): () => void
  /** Of a file that was dropped or chosen; '' for any other. */
  getPathForFile(file: File): string
}

// Taken before the page's scripts can replace them.
const { parse, stringify } = JSON

/** Null in a frame and on any page but our own; the way to the host is then closed for good. */
export function connectToHost(): HostLink | null {
  const call: ((text: string) => void) | undefined = Reflect.get(globalThis, CALL_BINDING)
  Reflect.deleteProperty(globalThis, CALL_BINDING)
  if (!call || window !== top || location.origin !== ORIGIN) return null

  const waiting = new Map<number, PromiseWithResolvers<unknown>>()
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  let lastId = 0

  // Number and channel stand outside the JSON text, where a `toJSON` of the page's can't replace them.
  const post = (id: number, channel: string, payload: unknown) => call(`${id} ${channel} ${stringify(payload) ?? ''}`)

  function deliver(delivery: Delivery) {
    if ('channel' in delivery) {
      for (const listener of [...(listeners.get(delivery.channel) ?? [])]) {
        try {
          listener(delivery.payload)
        } catch (error) {
          reportError(error)
        }
      }
      return
    }
    const caller = waiting.get(delivery.id)
    waiting.delete(delivery.id)
    if (delivery.error) caller?.reject(Object.assign(new Error(delivery.error.message), delivery.error))
    else caller?.resolve(delivery.value)
  }

  let earlierPieces = ''
  function takePiece(piece: string, moreFollow: boolean) {
    const text = earlierPieces + piece
    earlierPieces = moreFollow ? text : ''
    if (!moreFollow) deliver(parse(text))
  }
  Object.defineProperty(globalThis, DELIVER_FUNCTION, { value: takePiece })

  return {
    async request(channel, payload) {
      const id = ++lastId
      post(id, channel, payload)
      const answer = Promise.withResolvers<unknown>()
      waiting.set(id, answer)
      return answer.promise
    },
    send: (channel, payload) => post(0, channel, payload),
    listen(channel, listener) {
      const own = (payload: unknown) => listener(payload)
      const all = listeners.get(channel) ?? new Set()
      listeners.set(channel, all.add(own))
      return () => {
        if (all.delete(own) && !all.size) listeners.delete(channel)
      }
    },
    getPathForFile: watchFilePaths(),
  }
}

/** The shell's own world learns the paths of dropped and chosen files, and tells them before the page sees the files. */
function watchFilePaths() {
  const paths = new WeakMap<File, string>()
  addEventListener(PATHS_EVENT, (event) => {
    if (!(event instanceof DragEvent) || !event.dataTransfer) return
    const told: string[] = parse(event.dataTransfer.getData('text/plain'))
    for (const [index, file] of [...event.dataTransfer.files].entries()) paths.set(file, told[index] ?? '')
  })
  return (file: File) => paths.get(file) ?? ''
}
