// Shows which boxes of a form are ticked: each has a sign at its label, in place of what is drawn there.
import type { Glyph } from './pdfium.ts'

/** Of a check box or radio button. */
export interface Box {
  left: number
  right: number
  bottom: number
  top: number
  isTicked: boolean
}

const BOX_OR_TICK = /[\p{So}\p{Sk}\p{Co}×√]/u
/** In heights of a letter or box. */
const SAME_LINE = 0.65
/** A label stands in the line of its box, however near the next line is. */
const ACROSS_LINES = 10

const isVisible = ({ text }: Glyph) => Boolean(text.trim())
const middleOf = ({ left, right, baseline, size }: Glyph) => ({ x: (left + right) / 2, y: baseline + size / 3 })

/** Where it lies on a page that is turned by the angle, so that lines run level. */
function turn(box: Box, angle: number): Box {
  const [cos, sin] = [Math.cos((angle * Math.PI) / 180), Math.sin((angle * Math.PI) / 180)]
  const sides = [box.left * cos + box.bottom * sin, box.right * cos + box.top * sin]
  const edges = [box.bottom * cos - box.left * sin, box.top * cos - box.right * sin]
  return {
    ...box,
    left: Math.min(...sides),
    right: Math.max(...sides),
    bottom: Math.min(...edges),
    top: Math.max(...edges),
  }
}

function isDrawnIn({ left, right, bottom, top }: Box, glyph: Glyph) {
  const { x, y } = middleOf(glyph)
  return BOX_OR_TICK.test(glyph.text) && left < x && x < right && bottom < y && y < top
}

/** Puts the sign before or after the nearest letter, so that both are read together. */
function addSign(glyphs: Glyph[], { left, right, bottom, top, isTicked }: Box, angle: number) {
  const offsetOf = (glyph: Glyph) => Math.abs(middleOf(glyph).y - (bottom + top) / 2)
  const distances = glyphs.map((glyph) => {
    const gap = Math.max(0, glyph.left - right, left - glyph.right)
    return isVisible(glyph) && glyph.angle === angle ? gap + ACROSS_LINES * offsetOf(glyph) : Infinity
  })
  const least = distances.reduce((a, b) => Math.min(a, b))
  const [first, last] = [distances.indexOf(least), distances.lastIndexOf(least)] // the letters of a ligature lie together
  const nearest = glyphs[first]!
  const isInLine = offsetOf(nearest) < SAME_LINE * Math.max(nearest.size, top - bottom)
  const { baseline, size } = isInLine ? nearest : { baseline: bottom, size: top - bottom }
  const sign = { text: isTicked ? '☑' : '☐', angle, left, right, baseline, size }
  glyphs.splice(nearest.left < left ? last + 1 : first, 0, sign)
}

export function withSigns(glyphs: Glyph[], boxes: Box[]): Glyph[] {
  const byAngle = Map.groupBy(glyphs.filter(isVisible), ({ angle }) => angle)
  const [angle] = [...byAngle].toSorted(([, some], [, others]) => others.length - some.length)[0] ?? [0]
  const level = boxes.map((box) => turn(box, angle))
  const signed = glyphs.filter((glyph) => !level.some((box) => isDrawnIn(box, glyph)))
  if (!signed.some(isVisible)) return [] // a scan
  for (const box of level) addSign(signed, box, angle)
  return signed
}
