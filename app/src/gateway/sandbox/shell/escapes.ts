// Texts that are spelt in codes: `$'…'`, and what `printf` makes of its arguments.

const PLACE_RE = /%[-+ #0-9.*]*[a-z]/gi

/** A null character ends a text, as the end of a line does. */
export function decodeCharacters(text: string): string {
  return text.replace(/\\(?:x([\da-f]{1,2})|u([\da-f]{1,4})|([0-7]{1,3})|(.))/gis, (_, hex, unicode, octal, other) => {
    if (other !== undefined) return { n: '\n', t: '\t' }[other as string] ?? other
    return String.fromCharCode((octal ? Number.parseInt(octal, 8) : Number.parseInt(hex ?? unicode, 16)) || 10)
  })
}

/** The format is used again as long as there are values. */
export function formatText([format = '', ...values]: string[], spend: (characters: number) => void): string {
  const text = decodeCharacters(format)
  const places = text.match(PLACE_RE)?.length
  const rounds = places ? Math.ceil(values.length / places) || 1 : 1
  spend(text.length * rounds)
  let at = 0
  return text.repeat(rounds).replace(PLACE_RE, (place) => {
    const value = values[at++] ?? ''
    return place.endsWith('b') ? decodeCharacters(value) : value
  })
}
