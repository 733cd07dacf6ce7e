// Between a file's text and the text that is edited, which has no byte order mark and only line feeds.

const BOM = '\uFEFF'

interface Line {
  text: string
  /** Empty for the last line. */
  end: string
}

const withoutBom = (text: string) => (text.startsWith(BOM) ? text.slice(1) : text)

export const toEditorText = (fileText: string) => withoutBom(fileText).replace(/\r\n?/g, '\n')

/** How many lines are equal at the start of two texts, and how many of the others at their end. */
export function sharedLines(one: readonly string[], other: readonly string[]) {
  const most = Math.min(one.length, other.length)
  let leading = 0
  while (leading < most && one[leading] === other[leading]) leading++
  let trailing = 0
  while (leading + trailing < most && one.at(-1 - trailing) === other.at(-1 - trailing)) trailing++
  return { leading, trailing }
}

function linesOf(text: string): Line[] {
  const ends = text.match(/\r\n?|\n/g) ?? []
  return text.split(/\r\n?|\n/).map((line, at) => ({ text: line, end: ends[at] ?? '' }))
}

function usualEnd(lines: readonly Line[]) {
  const count = (wanted: string) => lines.filter(({ end }) => end === wanted).length
  return ['\n', '\r\n', '\r'].reduce((usual, end) => (count(end) > count(usual) ? end : usual))
}

/** For each edited line, the line of the file that it still is. */
function keptLines(edited: readonly string[], original: readonly Line[]) {
  const { leading, trailing } = sharedLines(
    edited,
    original.map(({ text }) => text),
  )
  const between = Map.groupBy(original.slice(leading, original.length - trailing).reverse(), ({ text }) => text)
  return edited.map((text, at) => {
    if (at < leading) return original[at]
    return at < edited.length - trailing ? between.get(text)?.pop() : original.at(at - edited.length)
  })
}

/** Lines that were not touched keep their own end, also where a file mixes them; the others get the usual one. */
export function toFileText(editorText: string, originalFileText: string) {
  const bom = originalFileText.startsWith(BOM) ? BOM : ''
  if (!originalFileText.includes('\r')) return bom + editorText
  const original = linesOf(withoutBom(originalFileText))
  const usual = usualEnd(original)
  const lines = editorText.split('\n')
  const ends = keptLines(lines, original).map((kept) => kept?.end || usual)
  ends[lines.length - 1] = ''
  // A carriage return and the line feed of an empty line after it would read as one line end.
  for (let at = 1; at < lines.length; at++)
    if (!lines[at] && ends[at - 1] === '\r' && ends[at] === '\n') ends[at] = '\r'
  return bom + lines.map((line, at) => line + ends[at]).join('')
}
