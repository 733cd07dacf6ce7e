// Cuts a text into snippets that begin where a reader would begin: after a blank line, as far left as possible.
import { hash } from 'node:crypto'
import { distinctTerms, sliceText } from '../../store/terms.ts'

const MIN_LINES = 10
const MAX_LINES = 48
const MAX_CHARS = 2400

/** Names that a line seems to define, in any language. They weigh more than names that are only used. */
const DEFINED_NAME = new RegExp(
  [
    /^[ \t]*(?:[a-z]+(?:\(\w+\))? ){0,4}(?:function\*?|class|interface|struct|enum|trait|type|def|fn|func(?: \([^)\n]*\))?) +([\w$]+)/,
    /^(?:export |pub )?(?:const|static) ([\w$]+)(?!.*\brequire\b)/,
    /^[ \t]*(?:[\w<>[\]*&:]+ +){0,5}[*#]?(?!(?:if|for|while|switch|catch|function)\b)([\w$]+) ?\([^()\n]*\)[^()\n;=]*\{[ \t]*$/,
    /^#{1,6} +(.{1,80})/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'gm',
)

export interface Snippet {
  startLine: number
  endLine: number
  text: string
}

export const linesOf = (text: string): string[] => text.split(text.includes('\r') ? /\r?\n/ : '\n')

export function cutSnippets(text: string): Snippet[] {
  const lines = linesOf(text)
  const snippets: Snippet[] = []
  for (let start = 0; start < lines.length; ) {
    if (isBlank(lines[start]!)) start++
    else {
      let end = endOfSnippet(lines, start)
      while (isBlank(lines[end - 1]!)) end--
      snippets.push(snippetAt(lines, start + 1, end))
      start = end
    }
  }
  return snippets
}

export const snippetAt = (lines: readonly string[], startLine: number, endLine: number): Snippet => ({
  startLine,
  endLine,
  text: sliceText(lines.slice(startLine - 1, endLine).join('\n'), 0, 2 * MAX_CHARS),
})

export const definedNames = (text: string): string[] =>
  Array.from(text.matchAll(DEFINED_NAME), (found) => found.slice(1).find(Boolean)!)

/** As many bits as a number holds. */
export const hashOfText = (text: string) => Number.parseInt(hash('sha1', text).slice(0, 13), 16)

/** What a query for a defined name asks for: the same term, marked. */
export const DEFINED = '·'

/** Of a text, of its path, and once more those of the names that it defines. */
export function termsOfSnippet(text: string, pathTerms: string): string {
  const names = distinctTerms(definedNames(text).join('\n')).replace(/\S+/g, `${DEFINED}$&`)
  return `${distinctTerms(text)} ${pathTerms} ${names}`
}

const isBlank = (line: string) => !/\S/.test(line)

/** The index of the first line that no longer belongs to it. */
function endOfSnippet(lines: readonly string[], start: number): number {
  let best: { at: number; indent: number } | undefined
  let chars = lines[start]!.length
  for (let at = start + 1; at < lines.length; at++) {
    const line = lines[at]!
    const indent = line.search(/\S/)
    if (at - start >= MIN_LINES && indent >= 0 && isBlank(lines[at - 1]!)) {
      if (indent === 0) return at
      if (!best || indent < best.indent) best = { at, indent }
    }
    chars += line.length + 1
    if (at - start >= MAX_LINES || chars > MAX_CHARS) return best?.at ?? at
  }
  return lines.length
}
