// Gives the garbage of a long run back to the system. By itself the runtime lets a busy heap grow to many times what it
// holds; its options against that would make it refuse the compiled code with which it starts quickly.

const EVERY_ROUNDS = 8
/** By then the round's request has gone out, and the core only waits for the model. */
const DELAY_MS = 20
const SLACK_BYTES = 20 * 2 ** 20

async function collectGarbage(): Promise<void> {
  const { Session } = await import('node:inspector/promises')
  const session = new Session() // within this process: it opens no port
  session.connect()
  await session.post('HeapProfiler.collectGarbage').finally(() => session.disconnect())
}

/** Call the given function with each round. */
export function createHeapTrim(): () => void {
  let least = Number.POSITIVE_INFINITY
  let rounds = 0

  async function trim() {
    const held = process.memoryUsage.rss()
    least = Math.min(least, held)
    if (held < least + SLACK_BYTES) return
    await collectGarbage().catch(() => {}) // a runtime without an inspector keeps its garbage a while longer
    least = process.memoryUsage.rss()
  }

  return () => {
    if (++rounds % EVERY_ROUNDS === 0) setTimeout(trim, DELAY_MS).unref()
  }
}
