// Puts the signs that tell which boxes of a form are ticked at their labels, in place of what is drawn there.
import type { Glyph } from './pdfium.ts'
import { isVisible, WORD_GAP } from './pieces.ts'

const BOX_OR_TICK = /[\p{So}\p{Sk}\p{Co}×√]/u
const TICK = /[✓-✘●■]/u
/** A label stands in the line of its box, however near the next line is. */
const ACROSS_LINES = 10

/** Where it stands on a page that is turned by the angle, so that lines run level. */
function turn(sign: Glyph, angle: number): Glyph {
  const [cos, sin] = [Math.cos((angle * Math.PI) / 180), Math.sin((angle * Math.PI) / 180)]
  const top = sign.baseline + sign.size
  const [x, otherX] = [sign.left * cos + sign.baseline * sin, sign.right * cos + top * sin]
  const [y, otherY] = [sign.baseline * cos - sign.left * sin, top * cos - sign.right * sin]
  const [left, right, size] = [Math.min(x, otherX), Math.max(x, otherX), Math.abs(otherY - y)]
  return { ...sign, angle, left, right, baseline: (y + otherY) / 2 - size / 3, size }
}

const gapTo = (sign: Glyph, { left, right }: Glyph) => Math.max(0, left - sign.right, sign.left - right)
const middleOf = ({ baseline, size }: Glyph) => baseline + size / 3
const offsetTo = (sign: Glyph, glyph: Glyph) => Math.abs(middleOf(glyph) - middleOf(sign))
const distanceTo = (sign: Glyph, glyph: Glyph) => gapTo(sign, glyph) + offsetTo(sign, glyph)
const isBeside = (sign: Glyph, glyph: Glyph) =>
  glyph.angle === sign.angle && offsetTo(sign, glyph) < Math.max(glyph.size, sign.size) / 2
const distanceInLine = (sign: Glyph, glyph: Glyph) =>
  glyph.angle === sign.angle ? gapTo(sign, glyph) + ACROSS_LINES * offsetTo(sign, glyph) : Infinity

/** Before or behind the nearest letter, so that both are read together. One upon or below a word goes behind that. */
function placeOf(sign: Glyph, glyphs: Glyph[]) {
  const distances = glyphs.map((glyph) => (isVisible(glyph) ? distanceInLine(sign, glyph) : Infinity))
  const least = distances.reduce((a, b) => Math.min(a, b))
  const nearest = distances.indexOf(least)
  const letter = glyphs[nearest]!
  const isInLine = isBeside(sign, letter)
  const { baseline, size } = isInLine ? letter : sign
  const wordEnd = isInLine ? /[\s/|()\p{Pd}\p{So}\p{Co}\p{Lo}]/u : /\s/ // of Yes/No, 1-2-3, □a□b or 是否, it marks one
  const isWithinWord = ([before, next]: Glyph[]) =>
    next && distanceTo(before!, next) < WORD_GAP * next.size && !wordEnd.test(before!.text + next.text)
  let at = letter.left < sign.left ? nearest + 1 : nearest
  while (isWithinWord(glyphs.slice(at - 1, at + 1))) at++
  return { at, nearest, least, drawn: sign, sign: { ...sign, baseline, size } }
}

type Place = ReturnType<typeof placeOf>

export function withSigns(glyphs: Glyph[], boxes: Glyph[]): Glyph[] {
  const byAngle = Map.groupBy(glyphs.filter(isVisible), ({ angle }) => angle)
  const [angle] = [...byAngle].toSorted(([, some], [, others]) => others.length - some.length)[0] ?? [0]
  const signs = boxes.map((box) => turn(box, angle))
  const isIn = (sign: Glyph, glyph: Glyph) => !gapTo(sign, glyph) && offsetTo(sign, glyph) < sign.size / 2
  const written = glyphs.filter((glyph) => !BOX_OR_TICK.test(glyph.text) || !signs.some((sign) => isIn(sign, glyph)))
  if (!written.some(isVisible)) return [] // a scan
  // Where the fields of a form were made a part of its page, the ticks were written behind all labels.
  const isApart = (glyph: Glyph, before: Glyph) => distanceTo(glyph, before) > glyph.size
  const ticks = written.filter((glyph, at) => at && TICK.test(glyph.text) && isApart(glyph, written[at - 1]!))
  const labels = written.filter((glyph) => !ticks.includes(glyph))
  const rows: Place[][] = []
  for (const drawn of [...signs, ...ticks]) {
    const place = placeOf(drawn, labels)
    const row = rows.find(([first]) => offsetTo(drawn, first!.drawn) < drawn.size / 4) ?? []
    if (!row.length) rows.push(row)
    // The ticks of a table's row stay together, though the text beside them may be nearer than its label.
    const nearer = (a: Place, b: Place) => (distanceInLine(drawn, b.drawn) < distanceInLine(drawn, a.drawn) ? b : a)
    const other = row.length ? row.reduce(nearer) : place
    const isBetween = (glyph: Glyph) =>
      isVisible(glyph) && isBeside(drawn, glyph) && drawn.left < glyph.left !== other.drawn.left < glyph.left
    const isOfRow = distanceInLine(drawn, other.drawn) < place.least && !labels.some(isBetween)
    const { at, nearest, sign } = isOfRow ? other : place
    row.push({ ...place, at, nearest, sign: { ...drawn, baseline: sign.baseline, size: sign.size } })
  }
  const inOrder = rows.flat().toSorted((a, b) => a.at - b.at || a.nearest - b.nearest || a.sign.left - b.sign.left)
  for (const { at, sign } of inOrder.toReversed()) labels.splice(at, 0, sign)
  return labels
}
