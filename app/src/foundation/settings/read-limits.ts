// How many bytes one read may return, and the one rule that bounds a caller's wishes.
import { readLimits } from './shared-constants.ts'

export const DEFAULT_READ_MAX_BYTES = readLimits.defaultMaxBytes
export const ABSOLUTE_READ_MAX_BYTES = readLimits.absoluteMaxBytes
export const INDEX_FILE_MAX_BYTES = readLimits.indexFileMaxBytes

export function normalizeReadParams({ offset, maxBytes }: { offset?: unknown; maxBytes?: unknown } = {}) {
  const wanted = Number(maxBytes)
  return {
    offset: Math.max(Number(offset) || 0, 0),
    maxBytes:
      Number.isFinite(wanted) && wanted > 0
        ? Math.min(Math.max(Math.floor(wanted), 1), ABSOLUTE_READ_MAX_BYTES)
        : DEFAULT_READ_MAX_BYTES,
  }
}
