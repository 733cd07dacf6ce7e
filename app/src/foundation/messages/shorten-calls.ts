// Old tool calls with their long texts cut. The calls themselves must stay in sight: a model does again what it no longer
// knows it has done.
import { isRecord, parseJsonOrUndefined } from '../base/unknown-value.ts'
import type { ChatToolCall } from '../core-client/core-protocol.ts'

/** The note costs more than a small cut brings. */
const SMALLEST_CUT_CHARS = 60

/** The model must not take the cut for what it wrote, or write such notes itself. */
const noteOf = (omitted: number) => `\n…（历史记录里省略 ${omitted} 字符，执行时是完整的）…\n`

function shorten(value: unknown, maxChars: number): unknown {
  if (typeof value === 'string') {
    const omitted = value.length - maxChars
    if (omitted < SMALLEST_CUT_CHARS) return value
    const half = maxChars / 2
    return value.slice(0, half).toWellFormed() + noteOf(omitted) + value.slice(-half).toWellFormed()
  }
  if (Array.isArray(value)) return value.map((item) => shorten(item, maxChars))
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, shorten(inner, maxChars)]))
}

/** The very same list when there is nothing to cut. */
export function shortenCalls(calls: ChatToolCall[], maxChars: number): ChatToolCall[] {
  const shortened = calls.map((call) => {
    const { arguments: text } = call.function
    if (text.length - maxChars < SMALLEST_CUT_CHARS) return call
    const args = JSON.stringify(shorten(parseJsonOrUndefined(text), maxChars)) ?? text
    return args.length < text.length ? { ...call, function: { ...call.function, arguments: args } } : call
  })
  return shortened.some((call, i) => call !== calls[i]) ? shortened : calls
}
