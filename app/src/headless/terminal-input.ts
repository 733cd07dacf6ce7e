// What somebody types into the chat, line by line. A pasted text is one message, however many lines it has.

import { createInterface } from 'node:readline'
import { Transform } from 'node:stream'
import { stdout } from './output.ts'

const PASTE_MODE = '\x1b[?2004'
const PASTE_BEGINS = '\x1b[200~'
const PASTE_ENDS = '\x1b[201~'
/** Stands for the line breaks of a pasted text: the reader edits one line. */
const BREAK_SIGN = '␤'

export const textOfLine = (line: string) => line.replaceAll(BREAK_SIGN, '\n').trim()

/** A terminal that is asked to puts marks around what is pasted. */
function createPasteFolder() {
  const sign = Buffer.from(BREAK_SIGN).toString('latin1')
  let isPasting = false
  let cutMark = ''
  return (bytes: Buffer): Buffer => {
    let rest = cutMark + bytes.toString('latin1') // byte by byte: a character may be cut as well
    let folded = ''
    cutMark = ''
    while (rest) {
      const mark = isPasting ? PASTE_ENDS : PASTE_BEGINS
      const at = rest.indexOf(mark)
      let part = at < 0 ? rest : rest.slice(0, at)
      if (isPasting && at < 0) {
        const start = part.lastIndexOf('\x1b')
        if (start >= 0 && mark.startsWith(part.slice(start)))
          [cutMark, part] = [part.slice(start), part.slice(0, start)]
      }
      folded += isPasting ? part.replace(/\r\n?|\n/g, sign) : part
      if (at < 0) break
      isPasting = !isPasting
      rest = rest.slice(at + mark.length)
    }
    return Buffer.from(folded, 'latin1')
  }
}

export function createLineReader(prompt: string) {
  const { stdin } = process
  if (!stdin.isTTY || !stdout.isTTY) return createInterface({ input: stdin, output: stdout, prompt })
  const fold = createPasteFolder()
  const input = Object.assign(
    new Transform({ transform: (chunk: Buffer, _encoding, done) => done(null, fold(chunk)) }),
    { setRawMode: (isRaw: boolean) => stdin.setRawMode(isRaw) },
  )
  const reader = createInterface({ input: stdin.pipe(input), output: stdout, prompt, terminal: true })
  const markPastes = (isOn: boolean) => void stdout.write(PASTE_MODE + (isOn ? 'h' : 'l'))
  markPastes(true)
  reader.on('close', () => markPastes(false))
  stdin.on('error', () => input.end()) // the terminal is gone
  // Back from the shell, which has set the terminal up anew.
  reader.on('SIGCONT', () => {
    markPastes(true)
    reader.resume()
  })
  return reader
}
