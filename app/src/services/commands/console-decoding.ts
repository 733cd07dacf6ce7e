// How the bytes that console programs write become text: strict UTF-8 first, and where that fails code page 936 (GBK), or
// on a system in a language of Western Europe its 1252. Each line is judged by itself: one command may print files of both
// kinds, and a stray byte must not garble what is around it.

const strictUtf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })
const lenientUtf8 = new TextDecoder('utf-8', { ignoreBOM: true })
let codePage: TextDecoder | undefined
export const codePageOfSystem = () => (codePage ??= createCodePageDecoder()) // a process needs 15 ms to learn its language

function createCodePageDecoder(): TextDecoder {
  const isWestern = /^(?:da|de|es|fi|fr|is|it|nb|nl|no|pt|sv)\b/.test(Intl.DateTimeFormat().resolvedOptions().locale)
  try {
    return new TextDecoder(isWestern ? 'windows-1252' : 'gbk')
  } catch {
    return lenientUtf8
  }
}

const decodeByCodePage = (bytes: Uint8Array) => codePageOfSystem().decode(bytes)

function decodeStrictly(bytes: Uint8Array): string | null {
  try {
    return strictUtf8.decode(bytes)
  } catch {
    return null
  }
}

const isContinuation = (byte: number) => byte >= 0x80 && byte <= 0xbf
const isGbkLead = (byte: number) => byte >= 0x81 && byte <= 0xfe

/** How many bytes at the end are the start of a UTF-8 character that goes on in the next chunk. */
export function utf8IncompleteTailLen(bytes: Uint8Array): number {
  for (let length = 1; length <= Math.min(4, bytes.length); length++) {
    const byte = bytes[bytes.length - length]!
    if (isContinuation(byte)) continue
    const needed = byte < 0xc0 || byte > 0xf7 ? 0 : byte < 0xe0 ? 2 : byte < 0xf0 ? 3 : 4
    return length < needed ? length : 0
  }
  return 0
}

/**
 * 1 when the last byte is the first half of a GBK character. The second half may look like a first one, so the whole
 * run of such bytes counts: they pair up from its start.
 */
export function gbkIncompleteTailLen(bytes: Uint8Array): number {
  let start = bytes.length
  while (start > 0 && isGbkLead(bytes[start - 1]!)) start--
  return (bytes.length - start) % 2
}

/**
 * The decoder of one stream: takes the next chunk and returns the text that is complete. It never throws, since it runs
 * in the output callbacks of the main process.
 */
export function createOutputStreamDecoder(): (chunk: Uint8Array | null | undefined) => string {
  let carry: Uint8Array = new Uint8Array()
  let carryIsGbk = false

  function keep(bytes: Uint8Array, tail: number, isGbk: boolean): Uint8Array {
    const end = bytes.length - tail
    carry = Uint8Array.from(bytes.subarray(end)) // a view would keep the whole chunk
    carryIsGbk = isGbk && tail > 0
    return bytes.subarray(0, end)
  }

  return (chunk) => {
    if (!chunk?.length) return ''
    const bytes = carry.length ? Buffer.concat([carry, chunk]) : chunk
    if (!carryIsGbk) {
      const tail = utf8IncompleteTailLen(bytes)
      const text = decodeStrictly(bytes.subarray(0, bytes.length - tail))
      if (text !== null) {
        keep(bytes, tail, false)
        return text
      }
    }
    const lastLine = bytes.lastIndexOf(LINE_FEED) + 1
    const lines = decodeLines(bytes.subarray(0, lastLine), carryIsGbk)
    const rest = bytes.subarray(lastLine)
    if (lastLine > 0 || !carryIsGbk) {
      const tail = utf8IncompleteTailLen(rest)
      const text = decodeStrictly(rest.subarray(0, rest.length - tail))
      if (text !== null) {
        keep(rest, tail, false)
        return lines + text
      }
    }
    const tail = codePageOfSystem().encoding === 'gbk' ? gbkIncompleteTailLen(rest) : 0
    return lines + decodeByCodePage(keep(rest, tail, true))
  }
}

const LINE_FEED = 0x0a

/** Whole lines. In neither encoding is a line feed a part of another character. */
function decodeLines(bytes: Uint8Array, startsInGbk = false): string {
  const texts: string[] = []
  for (let start = 0; start < bytes.length; ) {
    const end = bytes.indexOf(LINE_FEED, start) + 1 || bytes.length
    const line = bytes.subarray(start, end)
    texts.push((startsInGbk && start === 0 ? null : decodeStrictly(line)) ?? decodeByCodePage(line))
    start = end
  }
  return texts.join('')
}

/** Decodes a stretch of output, such as the end of a log file, which may begin and end inside a character. */
export function decodeConsoleBytes(bytes: Uint8Array): string {
  const text = decodeStrictly(bytes)
  if (text !== null) return text
  const firstLine = bytes.indexOf(LINE_FEED) + 1 || bytes.length
  const lastLine = Math.max(firstLine, bytes.lastIndexOf(LINE_FEED) + 1)
  return (
    decodeCutLine(bytes.subarray(0, firstLine)) +
    decodeLines(bytes.subarray(firstLine, lastLine)) +
    decodeCutLine(bytes.subarray(lastLine))
  )
}

function decodeCutLine(bytes: Uint8Array): string {
  const whole = bytes.subarray(utf8DanglingHeadLen(bytes), bytes.length - utf8IncompleteTailLen(bytes))
  return decodeStrictly(whole) ?? decodeByCodePage(bytes)
}

/** A lead byte must follow: GBK characters may also begin with a byte that continues one in UTF-8. */
function utf8DanglingHeadLen(bytes: Uint8Array): number {
  let length = 0
  while (length < Math.min(4, bytes.length) && isContinuation(bytes[length]!)) length++
  const next = bytes[length]
  return length > 0 && next !== undefined && next >= 0xc2 && next <= 0xf4 ? length : 0
}
