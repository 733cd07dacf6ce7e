// What plain text tells about the symbols of source code, where no parser or language server is at hand.

export const CODE_KEYWORDS: ReadonlySet<string> = new Set(
  (
    'export default async await function class interface struct enum trait impl type namespace module package public ' +
    'private protected internal static final abstract const let var def fn func sub return import from use mod pub ' +
    'declare override virtual template typename using'
  ).split(' '),
)

export const DEFLIKE_RE =
  /(?<![\w$])(?:function|class|interface|struct|enum|trait|impl|def|fn|func|sub|const|let|var|type|module|namespace|export|public|private|protected|static)\b/

export const KIND_BY_KEYWORD: Readonly<Record<string, string>> = {
  function: 'function',
  func: 'function',
  fn: 'function',
  def: 'function',
  class: 'class',
  interface: 'interface',
  struct: 'struct',
  enum: 'enum',
  trait: 'interface',
  impl: 'class',
  const: 'constant',
  let: 'variable',
  var: 'variable',
  type: 'typeParameter',
  namespace: 'namespace',
  module: 'module',
}

const DEF_KEYWORDS = Object.keys(KIND_BY_KEYWORD)
/** A basic regular expression, for grep. */
export const DEF_KEYWORD_BRE = String.raw`\(${DEF_KEYWORDS.join('\\|')}\)[[:space:]]\+[A-Za-z_$]`
/** Yields the keyword and the name. */
export const DEF_NAME_RE = new RegExp(String.raw`\b(${DEF_KEYWORDS.join('|')})\s+([A-Za-z_$][\w$]*)`)

/** For a search: `escaped` is the name as a pattern. No word begins or ends at a "$". */
export const asWholeName = (name: string, escaped: string) =>
  `${/^\w/.test(name) ? '\\b' : ''}${escaped}${/\w$/.test(name) ? '\\b' : ''}`

const WORD_RE = /[\w$]+/g

export const breEscape = (text: string) => text.replace(/[.*^$[\]\\]/g, '\\$&')

/** Counted from 1; empty beyond the end. */
export const lineOf = (text: string, line: number) => text.split(/\r?\n/)[line - 1] ?? ''

/** The line without its strings and its `//` comment. */
const stripCodeNoise = (line: string) => line.replace(/(['"`])(?:\\.?|(?!\1)[^\\])*\1?|\/\/.*/g, '')

/** The first that is no keyword, or ''. */
export function firstIdentifier(line: string): string {
  const words = stripCodeNoise(line).match(WORD_RE) ?? []
  return words.find((word) => !/^\d/.test(word) && !CODE_KEYWORDS.has(word)) ?? ''
}

/** The column counts from 0. Keywords count; beside every word, the line's first identifier does. */
export function identifierAt(line: string, column: number): string {
  const at = Math.max(0, Math.min(column, line.length - 1))
  for (const { 0: word, index } of line.matchAll(WORD_RE))
    if (index <= at && at <= index + word.length) return /^\d+$/.test(word) ? '' : word
  return firstIdentifier(line)
}

/** Where the name stands as a word of its own, at or behind `from`; else -1. The `t` of "export" is none. */
export function indexOfIdentifier(line: string, name: string, from = 0): number {
  for (const { 0: word, index } of line.matchAll(WORD_RE)) if (word === name && index >= from) return index
  return -1
}

/** The last line of the block that begins at `startLine`, both from 1: by braces, and without any by indentation. */
export function inferBlockEnd(lines: readonly string[], startLine: number, cap: number): number {
  const scanned = lines.slice(startLine - 1, startLine - 1 + Math.max(1, cap || 400))
  const indentOf = (line: string) => line.search(/[^ \t]|$/)
  const base = indentOf(scanned[0] ?? '')
  let depth = 0
  let hasBraces = false
  let lastFilled = 0
  for (const [index, line] of scanned.entries()) {
    const code = stripCodeNoise(line)
    hasBraces ||= code.includes('{')
    depth += code.split('{').length - code.split('}').length
    if (hasBraces && depth <= 0) return startLine + index
    if (hasBraces || index === 0 || !line.trim()) continue
    if (indentOf(line) <= base) return startLine + lastFilled
    lastFilled = index
  }
  return startLine + Math.max(0, scanned.length - 1)
}
