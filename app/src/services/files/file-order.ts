// Lets the changes of one file follow each other, so that none works on a text that another one is replacing.

const lastOf = new Map<string, Promise<unknown>>()

/** `file` names the machine as well as the path. Handler tables come and go, so the order is kept for the process. */
export async function inFileOrder<T>(file: string, change: () => Promise<T>): Promise<T> {
  const result = (lastOf.get(file) ?? Promise.resolve()).then(change)
  const settled = result.catch(() => {}) // its own caller hears of the failure
  lastOf.set(file, settled)
  try {
    return await result
  } finally {
    if (lastOf.get(file) === settled) lastOf.delete(file)
  }
}
