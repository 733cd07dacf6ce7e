// Reads pages without holding up the program: a stranger's markup can take the parser many seconds.
import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import { type PageSource, type PageText, pageTextOf } from './page-text.ts'

/** It takes no longer than a thread takes to start. */
const SMALL_PAGE_CHARS = 64 * 1024
const READ_TIMEOUT_MS = 10_000
const THREAD_HEAP_MB = 512

/** A page that the parser can't master gives its text without it. */
export async function readPage(source: PageSource): Promise<PageText | null> {
  if (source.isPlain || source.body.length <= SMALL_PAGE_CHARS) return pageTextOf(source)
  const thread = new Worker(new URL('./page-thread.ts', import.meta.url), {
    workerData: source,
    resourceLimits: { maxOldGenerationSizeMb: THREAD_HEAP_MB },
  })
  thread.on('error', () => {}) // one that comes after the time-out would end the program
  try {
    const [text] = await once(thread, 'message', { signal: AbortSignal.timeout(READ_TIMEOUT_MS) })
    return text
  } catch {
    return pageTextOf({ ...source, isPlain: true })
  } finally {
    void thread.terminate()
  }
}
