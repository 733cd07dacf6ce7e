// Troubleshooting capture of raw model responses into the file that ZOLVAR_LLM_RAW_LOG names; off without it.
import { resolve } from 'node:path'
import { getRotatingLog } from '../logs/rotating-log.ts'

/** Longest raw text of one record. */
export const MAX_CAPTURE_CHARS = 512 * 1024
const MAX_FILE_BYTES = 8 * 1024 * 1024
// The writer drops the oldest text when its buffer overflows: with less room, a large record would lose its head line.
const MAX_BUFFER_CHARS = MAX_CAPTURE_CHARS + 256 * 1024
const OFF_VALUES = new Set(['', '0', 'off', 'false', 'no', 'null', 'undefined'])
const SMALLEST_CAP = 1024

export interface LlmRawEntry {
  /** What to find the record by. Never headers or a request body: they hold keys and images. */
  tag?: object
  mode?: string
  url?: string
  raw?: string
  note?: string
}

/** Absolute path of the capture file, or the empty text when capture is off. */
export function llmRawTapFile(): string {
  const value = (process.env.ZOLVAR_LLM_RAW_LOG ?? '').trim()
  return OFF_VALUES.has(value.toLowerCase()) ? '' : resolve(value)
}

export const llmRawTapEnabled = () => llmRawTapFile() !== ''

/** Some providers take the key in the query, so it is never written. */
export function safeUrl(url: string): string {
  const parsed = URL.parse(url)
  return parsed?.host ? `${parsed.protocol}//${parsed.host}${parsed.pathname}` : url.replace(/[?#].*$/s, '')
}

/** The head and the tail of a text: what one looks for may stand in the first piece or in the last. */
function keepEnds(text: string, cap: number, omitted: number) {
  const head = Math.floor(cap / 2)
  return `${text.slice(0, head)}\n…（中段省略 ${omitted} 字符）…\n${text.slice(head - cap)}`
}

/** Writes one record and says whether it did; a failure never reaches the request that is observed. */
export function captureLlmRaw(entry: LlmRawEntry): boolean {
  try {
    // Flushed at every record: two large ones would not fit into the buffer together.
    const options = { maxBytes: MAX_FILE_BYTES, maxBufferChars: MAX_BUFFER_CHARS, flushIntervalMs: 0 }
    const log = getRotatingLog(llmRawTapFile(), options)
    if (!log) return false
    const raw = String(entry.raw ?? '')
    const omitted = Math.max(0, raw.length - MAX_CAPTURE_CHARS)
    const lines = [
      '',
      `===== LLM RAW ${new Date().toISOString()} =====`,
      `mode: ${entry.mode || 'unknown'}`,
      `url: ${safeUrl(String(entry.url ?? ''))}`,
      `tag: ${JSON.stringify(entry.tag ?? {})}`,
      `rawChars: ${raw.length} truncated: ${omitted > 0}`,
      ...(entry.note ? [`note: ${entry.note}`] : []),
      '--- raw ---',
      omitted ? keepEnds(raw, MAX_CAPTURE_CHARS, omitted) : raw,
      '--- end ---',
      '',
    ]
    log.write(lines.join('\n'))
    return true
  } catch {
    return false
  }
}

/** Collects a streamed body within the cap of one record. */
export function createRawAccumulator(limit?: number) {
  const cap = Math.max(SMALLEST_CAP, limit && limit > 0 ? Math.floor(limit) : MAX_CAPTURE_CHARS)
  let collected = ''
  let received = 0
  let dropped = 0
  return {
    push(chunk: unknown) {
      const text = String(chunk ?? '')
      received += text.length
      collected += text
      // A margin, so that the text is not rebuilt on every chunk.
      if (collected.length <= cap * 1.25) return
      dropped = received - cap
      collected = keepEnds(collected, cap, dropped)
    },
    text: () => collected,
    droppedChars: () => dropped,
  }
}
