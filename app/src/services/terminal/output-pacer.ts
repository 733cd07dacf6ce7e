// Hands a shell's output on at a pace that a page can follow, however fast it is printed.

const BEAT_MS = 16
/** Of a flood only the end of each beat goes on: the rest would have scrolled out of the pane before its next paint. */
const MAX_CHARS_PER_BEAT = 512 * 1024

/** After a silence, output goes on at once. */
export function createOutputPacer(deliver: (text: string) => void) {
  let held = ''
  let beat: NodeJS.Timeout | undefined

  function flush() {
    clearTimeout(beat)
    beat = undefined
    if (!held) return
    deliver(held.slice(-MAX_CHARS_PER_BEAT).toWellFormed())
    held = ''
    beat = setTimeout(flush, BEAT_MS)
  }

  function write(text: string) {
    held += text
    if (!beat) flush()
  }

  return { write, flush }
}
