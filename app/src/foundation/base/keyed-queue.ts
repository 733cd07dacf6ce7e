// Lets tasks with the same key follow each other; tasks with different keys never wait for each other.

export function createKeyedQueue() {
  const lastOf = new Map<string, Promise<unknown>>()

  /** A task that fails holds nobody up. */
  return async function inOrder<T>(key: string, task: () => Promise<T>): Promise<T> {
    const result = (lastOf.get(key) ?? Promise.resolve()).then(task)
    const settled = result.catch(() => {}) // its own caller hears of the failure
    lastOf.set(key, settled)
    try {
      return await result
    } finally {
      if (lastOf.get(key) === settled) lastOf.delete(key)
    }
  }
}
