// Keeps recent answers for a while, so that neighbouring rounds of a turn don't repeat a request.

const MAX_ENTRIES = 80
const TIME_TO_LIVE_MS = 600_000

export function createCache<Value>() {
  /** The one used longest ago comes first. */
  const entries = new Map<string, { value: Value; expiresAt: number }>()

  function get(key: string): Value | null {
    const entry = entries.get(key)
    entries.delete(key)
    if (!entry || entry.expiresAt <= Date.now()) return null
    entries.set(key, entry)
    return entry.value
  }

  function set(key: string, value: Value) {
    entries.delete(key)
    entries.set(key, { value, expiresAt: Date.now() + TIME_TO_LIVE_MS })
    for (const oldest of entries.keys().take(Math.max(0, entries.size - MAX_ENTRIES))) entries.delete(oldest)
  }

  return { get, set }
}
