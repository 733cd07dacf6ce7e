// Others' text for a terminal, which obeys control codes: they set its title and its clipboard.

const PICTURES = 0x2400
const DELETE = 0x7f

/** Line ends and tabs stay. Every other control code is seen instead of obeyed, escape for instance as ␛. */
export const printable = (text: string) =>
  text.replace(/\r+(?=\n|$)|(?![\n\t])\p{Cc}/gu, (code) => {
    const point = code.charCodeAt(0)
    if (code.startsWith('\r')) return ''
    return point < DELETE ? String.fromCharCode(PICTURES + point) : '\u{FFFD}'
  })

const BLANK_LINES = /\n(?:[^\S\n]*\n){2,}/g
/** Also the letters that look like nothing. */
const WIDE_GAP = /(?:[^\S\n]|[\u115F\u1160\u2800\u3164\uFFA0]){40,}/g

/**
 * For what the user is to decide about. Marks that are not seen can turn the order of a line around, and make a command
 * read as a comment: here they are seen instead of obeyed. Nor does a gap push the rest of the command out of view.
 */
export const unmasked = (text: string) =>
  printable(text)
    .replace(/\p{Cf}/gu, (mark) => `\\u{${mark.codePointAt(0)!.toString(16)}}`)
    .replace(BLANK_LINES, '\n⋮\n')
    .replace(WIDE_GAP, ' ⋯ ')
