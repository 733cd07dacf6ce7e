// Gives the garbage of a long run back to the system. By itself the runtime lets a busy heap grow to many times what it
// holds; its options against that would make it refuse the compiled code with which it starts quickly.

/** By then the round's request has gone out, and the core only waits for the model. */
const DELAY_MS = 50
const SLACK_BYTES = 24 * 2 ** 20

function heldBytes(): number {
  const { heapTotal, external } = process.memoryUsage()
  return heapTotal + external
}

async function collectGarbage(): Promise<void> {
  const { Session } = await import('node:inspector/promises')
  const session = new Session() // within this process: it opens no port
  session.connect()
  await session.post('HeapProfiler.collectGarbage').finally(() => session.disconnect())
}

/** Call the given function with each round. */
export function createHeapTrim(): () => void {
  let needed = 0
  let isPlanned = false

  async function trim() {
    needed = Math.min(needed || Number.POSITIVE_INFINITY, heldBytes())
    if (heldBytes() > needed * 1.25 + SLACK_BYTES) {
      await collectGarbage().catch(() => {}) // a runtime without an inspector keeps its garbage a while longer
      needed = heldBytes()
    }
    isPlanned = false
  }

  return () => {
    if (isPlanned) return
    isPlanned = true
    setTimeout(trim, DELAY_MS).unref()
  }
}
