// A window of our own, on a thread of its own: an open menu holds its thread until it closes, and a thread that waits
// for messages costs nothing. This is the main thread's end; own-window.ts is the other.
import { Worker } from 'node:worker_threads'
import { loadWindows, WM } from './user32.ts'

const EXIT_WAIT_MS = 1000

/** The places in the memory that both ends share. A window's handle fits 32 bits. */
export const SHARED = { window: 0, closing: 1, exiting: 2, ended: 3 } as const

export interface ThreadData {
  title: string
  shared: Int32Array
}

export function openWindowThread<Order, News>(entry: URL, title: string, onNews: (news: News) => void) {
  const shared = new Int32Array(new SharedArrayBuffer(4 * Object.keys(SHARED).length))
  const worker = new Worker(entry, { workerData: { title, shared } satisfies ThreadData })
  const opened = Promise.withResolvers<void>()

  /** A thread that has no window yet looks by itself once it has one. */
  function wake() {
    const window = Atomics.load(shared, SHARED.window)
    if (window) loadWindows().PostMessageW(window, WM.ORDERS, 0, 0)
  }

  function close() {
    Atomics.store(shared, SHARED.closing, 1)
    wake()
  }

  /** The runtime waits for its threads as it exits, and can't interrupt one that waits for a message. */
  function closeBeforeExit() {
    Atomics.store(shared, SHARED.exiting, 1)
    Atomics.notify(shared, SHARED.exiting)
    close()
    if (Atomics.load(shared, SHARED.window)) Atomics.wait(shared, SHARED.ended, 0, EXIT_WAIT_MS)
  }

  process.once('exit', closeBeforeExit)
  worker.once('exit', () => process.off('exit', closeBeforeExit)).once('error', opened.reject)
  worker.on('message', (news: News | null) => {
    if (news !== null) return void (Atomics.load(shared, SHARED.closing) || onNews(news))
    worker.off('error', opened.reject) // a later failure is an uncaught one, and is logged as such
    opened.resolve()
  })

  return {
    opened: opened.promise,
    tell(order: Order) {
      worker.postMessage(order)
      wake()
    },
    close,
  }
}
