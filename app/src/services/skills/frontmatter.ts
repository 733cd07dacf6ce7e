// The head of a `SKILL.md`, a small subset of YAML: every value is a text, and what is nested is passed over.
import { oneLine } from '../../foundation/base/unknown-value.ts'

const HEAD = /^\ufeff?---\r?\n(?:(.*?)\r?\n)??---/s
const BLURB_FROM_BODY_CHARS = 280

export type SkillMeta = Partial<Record<string, string>>

/** Each begins at a key and holds the indented lines below it. */
const entriesOf = (head: string) => head.split(/\r?\n(?=[\w-]+:)/)

function readValue(written: string): string {
  const [first = '', ...below] = written.split(/\r?\n/)
  const value = first.trim()
  return /^[|>][+-]?$/.test(value) ? below.join('\n').trim() : value.replace(/^(["'])(.*)\1$/, '$2')
}

export function parseFrontmatter(text: string): { meta: SkillMeta; body: string } {
  const [whole = '', head = ''] = HEAD.exec(text) ?? []
  const pairs = entriesOf(head).flatMap((entry) => {
    const [, key, written = ''] = /^([\w-]+):(.*)/s.exec(entry) ?? []
    return key ? [[key, readValue(written)]] : []
  })
  return { meta: Object.fromEntries(pairs), body: text.slice(whole.length).trim() }
}

/** With other values for some keys, and perhaps another body. Every other entry stays as it was written. */
export function rewriteSkillFile(text: string, values: SkillMeta, body = parseFrontmatter(text).body): string {
  const entries = entriesOf(HEAD.exec(text)?.[1] ?? '').filter(Boolean)
  for (const [key, value] of Object.entries(values)) {
    if (value === undefined) continue
    const line = value.replace(/\s*[\r\n]\s*/g, ' ').trim()
    const at = entries.findLastIndex((entry) => entry.startsWith(`${key}:`))
    entries[at < 0 ? entries.length : at] = `${key}: ${line}`.trim()
  }
  return `---\n${entries.join('\n')}\n---\n\n${body.trim()}\n`.replaceAll('\r\n', '\n')
}

/** Every other byte stays as it was. */
export function withoutSkillKey(text: string): string {
  const [whole = ''] = HEAD.exec(text) ?? []
  return whole.replace(/(^|\r?\n)skillKey:.*?(?=\r?\n([\w-]+:|---$))/gs, '') + text.slice(whole.length)
}

export const pickDescriptionZh = (meta: SkillMeta) =>
  (meta.description_zh || meta.descriptionZh || meta['description-zh'] || '').trim()

/** Without `maxLen` it is not cut. */
export function formatBilingualBlurb(meta: SkillMeta, body: string, maxLen?: number): string {
  const described = [pickDescriptionZh(meta), (meta.description || meta.description_en)?.trim()].filter(Boolean)
  const text = described.join('\n') || oneLine(body).slice(0, maxLen ?? BLURB_FROM_BODY_CHARS) || '暂无简介'
  return maxLen && text.length > maxLen ? `${text.slice(0, maxLen).trim()}…` : text
}
