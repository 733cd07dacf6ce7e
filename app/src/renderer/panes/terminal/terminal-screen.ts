// Turns a shell's output into plain lines. Of the control sequences only the moves within the last line are followed:
// guessing at the others would erase real output.

const TERMINAL_SCREEN_MAX_LINES = 4000
/** How far the cursor may stand beyond the end of its line. */
const TERMINAL_SCREEN_MAX_COLS = 4096
const TERMINAL_SCREEN_MAX_PENDING = 8192
/** A line is laid out as a whole at each paint, so output without line breaks goes on in a new one here. */
export const TERMINAL_SCREEN_MAX_LINE_CHARS = 16_384
const TERMINAL_SCREEN_MAX_CHARS = 4 * 1024 * 1024

export const TERMINAL_ESC = '\x1b'
const TERMINAL_BEL = '\x07'

/** Tabs, and everything that is no control character. */
const TEXT = /[\t -~\x80-\uffff]+/y
const CSI_BODY = /([ -?]*)([@-~]?)/y
const UNFINISHED = -1

export type TerminalScreen = ReturnType<typeof createTerminalScreen>

export function createTerminalScreen({ maxLines }: { maxLines?: number } = {}) {
  const limit = Math.max(1, maxLines || TERMINAL_SCREEN_MAX_LINES)
  /** The lines above the cursor's. They never change. */
  let finished: string[] = []
  let finishedChars = 0
  /** How many lines have left at the top. */
  let dropped = 0
  let line = ''
  let column = 0
  let pending = ''

  function clear() {
    dropped += finished.length
    finished = []
    finishedChars = 0
    line = ''
    column = 0
    pending = ''
  }

  function feedLine() {
    finished.push(line)
    finishedChars += line.length
    line = ''
    column = 0
    for (; finished.length >= limit || finishedChars > TERMINAL_SCREEN_MAX_CHARS; dropped++)
      finishedChars -= finished.shift()!.length
  }

  function print(text: string) {
    for (let at = 0; at < text.length; ) {
      if (column >= TERMINAL_SCREEN_MAX_LINE_CHARS) feedLine()
      let end = at + TERMINAL_SCREEN_MAX_LINE_CHARS - column
      if ((text.codePointAt(end - 1) ?? 0) > 0xffff) end++
      const piece = text.slice(at, end)
      line = line.slice(0, column).padEnd(column) + piece + line.slice(column + piece.length)
      column += piece.length
      at = end
    }
  }

  function moveTo(wanted: number) {
    column = Math.max(0, Math.min(wanted, line.length + TERMINAL_SCREEN_MAX_COLS))
  }

  function erase(mode: number) {
    if (mode === 1) line = ' '.repeat(column + 1) + line.slice(column + 1)
    else line = mode === 2 ? '' : line.slice(0, column)
  }

  function actOnCsi(final: string, count: number) {
    if (final === 'J' && count === 2) clear()
    else if (final === 'K' || final === 'J') erase(count)
    else if (final === 'C') moveTo(column + Math.min(count || 1, TERMINAL_SCREEN_MAX_COLS))
    else if (final === 'D') moveTo(column - (count || 1))
    else if (final === 'G') moveTo(Math.min(count - 1, TERMINAL_SCREEN_MAX_COLS))
  }

  /** `at` is behind the ESC. Answers where the sequence ends. */
  function readSequence(input: string, at: number): number {
    const kind = input[at]
    if (!kind) return UNFINISHED
    if (kind === ']') return endOfOsc(input, at)
    if ('()*+'.includes(kind)) return at + 2 <= input.length ? at + 2 : UNFINISHED
    if (kind !== '[') return at + 1
    CSI_BODY.lastIndex = at + 1
    const [, parameters = '', final] = CSI_BODY.exec(input)!
    if (final) actOnCsi(final, Number(/^\d*/.exec(parameters)![0]))
    return final || CSI_BODY.lastIndex < input.length ? CSI_BODY.lastIndex : UNFINISHED
  }

  function write(text: string) {
    const input = pending + text
    pending = ''
    for (let at = 0; at < input.length; ) {
      TEXT.lastIndex = at
      if (TEXT.test(input)) {
        print(input.slice(at, TEXT.lastIndex))
        at = TEXT.lastIndex
        continue
      }
      const control = input[at++]
      if (control === '\n') feedLine()
      else if (control === '\r') column = 0
      else if (control === '\b') moveTo(column - 1)
      else if (control === TERMINAL_ESC) {
        const end = readSequence(input, at)
        if (end === UNFINISHED) return keepUnfinished(input.slice(at - 1))
        at = end
      }
    }
  }

  function keepUnfinished(sequence: string) {
    if (sequence.length <= TERMINAL_SCREEN_MAX_PENDING) pending = sequence
  }

  return {
    write,
    clear,
    text: () => [...finished, line].join('\n'),
    cursorOffset: () => finishedChars + finished.length + Math.min(column, line.length),
    /** For a painter that draws only what is new: the first finished line has the number `dropped`. */
    state: () => ({ finished: finished as readonly string[], dropped, line, column: Math.min(column, line.length) }),
  }
}

function endOfOsc(input: string, from: number) {
  for (let at = from; at < input.length; at++) {
    if (input[at] === TERMINAL_BEL) return at + 1
    if (input[at] === TERMINAL_ESC && input[at + 1] === '\\') return at + 2
  }
  return UNFINISHED
}
