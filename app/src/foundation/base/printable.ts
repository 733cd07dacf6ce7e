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
