// Thinking that a server has left in the text: between marks, at the very start of an answer.

const START = '<think>'
const END = '</think>'

type Parts = [text: string, thinking: string]

/** Sorts the text of an answer piece by piece. What may be the beginning of a mark is held back, for a stream cuts anywhere. */
export function createThinkingSplitter() {
  let place: 'start' | 'thinking' | 'text' = 'start'
  let held = ''

  function split(piece: string): Parts {
    if (place === 'text') return [piece, '']
    held += piece
    if (place === 'start') {
      const beginning = held.trimStart()
      if (START.startsWith(beginning.trimEnd())) return ['', ''] // a model that is not to think leaves an empty block
      place = beginning.startsWith(START) ? 'thinking' : 'text'
      if (place === 'text') return [held, '']
      held = beginning.slice(START.length).trimStart()
    }
    const end = held.indexOf(END)
    if (end >= 0) {
      place = 'text'
      return [held.slice(end + END.length), held.slice(0, end)]
    }
    const mark = held.lastIndexOf('<')
    const known = mark >= 0 && END.startsWith(held.slice(mark)) ? held.slice(0, mark) : held
    held = held.slice(known.length)
    return ['', known]
  }

  /** At the end of the answer: what was held back and has become no mark. */
  const rest = (): Parts => (place === 'start' ? [held, ''] : ['', place === 'thinking' ? held : ''])

  return { split, rest }
}

const countFences = (text: string) => text.match(/^ *(?:```|~~~)/gm)?.length ?? 0

/** Within one line. Three begin or end a block. */
const CODE_SPAN = /(?<!`)(``?)(?!`).*?(?<!`)\1(?!`)/g

/** What is quoted there is no mark: in a block that ends behind it, or in a span. */
const isInCode = (text: string, at: number) =>
  (countFences(text.slice(0, at)) % 2 > 0 && countFences(text.slice(at)) > 0) ||
  text.matchAll(CODE_SPAN).some(({ 0: span, index }) => index < at && at < index + span.length)

/**
 * A template may have written the first mark for the model. That the text was thinking shows only at its end, and it was none
 * where the thinking has come by itself.
 */
export function splitAtLoneEnd(text: string, hasThought: boolean): Parts {
  for (const { 0: mark, index } of text.matchAll(/<\/?think>/g)) {
    if (isInCode(text, index)) continue
    const [before, after] = [text.slice(0, index), text.slice(index + mark.length)]
    const isText = mark === START || (hasThought && before.trim() !== '')
    return isText ? [text, ''] : [after.trimStart(), before.trimEnd()]
  }
  return [text, '']
}
