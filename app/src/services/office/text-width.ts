// How much room texts take, without the font at hand.

/** Chinese as soon as more than a name is. */
export const isChineseText = (text: string) => (text.match(/\p{Script=Han}/gu)?.length ?? 0) > text.length / 20

/** A Chinese character is one wide, and keeps a little space to a letter beside it. */
export const textWidth = (text: string) =>
  [...text].reduce((sum, sign) => sum + (sign > '\u2e80' ? 1 : 0.55), 0) +
  0.25 * (text.match(/\p{Script=Han}(?=\w)|\w(?=\p{Script=Han})/gu)?.length ?? 0)

/** A column of Chinese text gets no narrower, though a line may end behind each character. */
const LEAST_CHARACTERS = 6

const sumOf = (numbers: number[]) => numbers.reduce((left, right) => left + right, 0)
const mostOf = (numbers: number[]) => numbers.reduce((left, right) => Math.max(left, right), 0)

/** Each column gets what its longest word or number needs, and the short texts get their line before the long ones. */
export function fitColumns(rows: string[][], available: number, perCharacter: number, padding: number) {
  const columns = rows[0]!.map((_, at) => {
    const texts = rows.map((row) => row[at] ?? '')
    const longest = (separator: RegExp) =>
      mostOf(texts.flatMap((text) => text.split(separator)).map(textWidth)) * perCharacter + padding
    const wanted = longest(/\n/)
    const word = longest(/\s|(?=[\u2e80-\uffff])|(?<=[\u2e80-\uffff])/)
    const least = Math.min(wanted, Math.max(word, LEAST_CHARACTERS * perCharacter + padding))
    return { width: least, missing: wanted - least }
  })
  const least = sumOf(columns.map(({ width }) => width))
  let left = Math.max(0, available - least)
  const byNeed = columns.toSorted((one, other) => one.missing - other.missing)
  for (const [at, column] of byNeed.entries()) {
    const more = Math.min(column.missing, left / (columns.length - at))
    column.width += more
    left -= more
  }
  const scale = available / sumOf(columns.map(({ width }) => width))
  return { widths: columns.map(({ width }) => width * scale), isDense: least > available }
}
