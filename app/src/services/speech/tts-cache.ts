// Keeps finished audio in memory for the next replay. It is bounded by bytes too: a long text is some 3 MB.
import { createHash } from 'node:crypto'

/** Each of the five changes the sound. */
export const ttsCacheKey = (baseUrl: string, model: string, voice: string, format: string, text: string) =>
  createHash('sha256').update([baseUrl, model, voice, format, text].join('\0')).digest('hex')

export function createTtsCache<Value>({ maxBytes = 32 * 1024 * 1024, maxEntries = 40 } = {}) {
  /** The least recently used comes first. */
  const entries = new Map<string, { value: Value; bytes: number }>()
  let totalBytes = 0

  function drop(key: string) {
    totalBytes -= entries.get(key)?.bytes ?? 0
    entries.delete(key)
  }

  function set(key: string, value: Value, bytes: number) {
    if (bytes > maxBytes) return
    drop(key)
    entries.set(key, { value, bytes })
    totalBytes += bytes
    for (const oldest of entries.keys()) {
      if (totalBytes <= maxBytes && entries.size <= maxEntries) break
      drop(oldest)
    }
  }

  function get(key: string) {
    const entry = entries.get(key)
    if (entry) set(key, entry.value, entry.bytes)
    return entry?.value
  }

  return { get, set }
}
