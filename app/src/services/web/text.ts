// Turns markup into plain text without parsing it, and cleans and clips the texts of the web tools.
import { clampCount } from '../../foundation/base/clamp.ts'
import { oneLine } from '../../foundation/base/unknown-value.ts'

const ENTITY_MAP = new Map(
  Object.entries({
    ...{ nbsp: ' ', amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" },
    ...{ ldquo: '“', rdquo: '”', lsquo: '‘', rsquo: '’' },
    ...{ hellip: '…', mdash: '—', ndash: '–', middot: '·', times: '×' },
  }),
)

export const clampMaxChars = (value: unknown) => clampCount(value, 500, 32_000, 12_000)

/** In one pass, so that what a reference stands for is never read as a reference again. */
function decodeHtmlEntities(text: string): string {
  return text.replace(/&(?:([a-z]+)|#(\d+)|#x([\da-f]+));/gi, (written, name?: string, decimal?: string, hex = '') => {
    if (name) return ENTITY_MAP.get(name.toLowerCase()) ?? written
    const point = decimal ? Number(decimal) : Number.parseInt(hex, 16)
    return point === 0 || point > 0x10ffff || (point >= 0xd800 && point <= 0xdfff) ? '' : String.fromCodePoint(point)
  })
}

export function collapseWhitespace(text: string): string {
  return text
    .replace(/[ \t\f\v]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** What is never closed reaches to the end: looking for its end from every start would take quadratic time. */
export function htmlToText(html: string): string {
  const text = html
    .replace(/<(script|style|noscript|template|svg|canvas)\b.*?(?:<\/\1\s*>|$)/gis, ' ')
    .replace(/<!--.*?(?:-->|$)/gs, ' ')
    .replace(/<br\s*\/?>|<\/(?:p|div|h[1-6]|li|tr|section|article|header|footer|blockquote|pre)>/gi, '\n')
    .replace(/<[^<>]*>/g, ' ')
  return collapseWhitespace(decodeHtmlEntities(text))
}

export const cleanInline = (text: string) => oneLine(decodeHtmlEntities(text))
