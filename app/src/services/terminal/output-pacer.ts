// Hands a shell's output on at a pace that a page can follow, however fast it is printed.

const BEAT_MS = 16
const CHARS_PER_BEAT = 64 * 1024
/** Of a flood only the end waits: the rest would have scrolled out of the pane anyway. */
const MAX_HELD_CHARS = 512 * 1024

/** After a silence, output goes on at once. */
export function createOutputPacer(deliver: (text: string) => void) {
  let held = ''
  let beat: NodeJS.Timeout | undefined

  function handOn(maxChars: number) {
    clearTimeout(beat)
    beat = undefined
    if (!held) return
    const waiting = held.slice(-MAX_HELD_CHARS)
    held = waiting.slice(maxChars)
    beat = setTimeout(handOn, BEAT_MS, CHARS_PER_BEAT)
    deliver(waiting.slice(0, maxChars))
  }

  return {
    write(text: string) {
      held += text
      if (!beat) handOn(CHARS_PER_BEAT)
    },
    /** Before something that must not overtake the output. */
    flush: () => handOn(MAX_HELD_CHARS),
  }
}
