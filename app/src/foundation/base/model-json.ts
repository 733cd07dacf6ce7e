// Finds the JSON in what a model has written: between fences or prose, with small slips, or cut off by its token limit.
import { isRecord, parseJsonOrUndefined } from './unknown-value.ts'

const STRING = String.raw`"(?:[^"\\]|\\.)*`
const STRING_OR_BRACKET_RE = new RegExp(String.raw`${STRING}(?:"|\\?$)|[{}[\]]`, 'gs')
const STRING_OR_LAST_COMMA_RE = new RegExp(String.raw`${STRING}"|,(?=\s*[}\]])`, 'gs')
const OBJECT_START_RE = /\{\s*"/g
/** Each try reads on to the end of its object, so a text of nothing but openings would cost its square. */
const MAX_OBJECTS = 200
const MAX_CUTS = 8

/** Closes an open string and open brackets. A dangling key or comma stays as it is. */
export function closeTruncatedJson(text: string): string {
  const given = text.trim()
  const owed: string[] = []
  let inString = false
  for (let at = 0; at < given.length; at++) {
    const sign = given[at]
    if (sign === '"') inString = !inString
    else if (inString) at += sign === '\\' ? 1 : 0
    else if (sign === '{' || sign === '[') owed.push(sign === '{' ? '}' : ']')
    else if (sign === '}' || sign === ']') owed.pop()
  }
  return given + (inString ? '"' : '') + owed.reverse().join('')
}

/** Forgives line breaks inside strings and a comma before a closing bracket. */
function parseLeniently(text: string): unknown {
  const escapeBreaks = (token: string) => token.replace(/[\n\r\t]/g, (sign) => JSON.stringify(sign).slice(1, -1))
  return parseJsonOrUndefined(
    text.replace(STRING_OR_LAST_COMMA_RE, (token) => (token === ',' ? '' : escapeBreaks(token))),
  )
}

/** Gives up members from the end until the rest can be closed. */
function parseCutOff(text: string): unknown {
  let rest = text
  for (let cuts = 0; rest && cuts < MAX_CUTS; cuts++) {
    const value = parseLeniently(closeTruncatedJson(rest))
    if (value !== undefined) return value
    rest = rest.slice(0, Math.max(0, rest.lastIndexOf(',')))
  }
  return undefined
}

/** Of the object with which the text begins; 0 when it never closes. */
function objectLength(text: string): number {
  let depth = 0
  for (const { 0: token, index } of text.matchAll(STRING_OR_BRACKET_RE)) {
    if (token === '{' || token === '[') depth++
    else if ((token === '}' || token === ']') && --depth === 0) return index + 1
  }
  return 0
}

/** The last object with this key, however deep it stands: a model may repeat the form, or a draft, before its answer. */
export function findJsonObject(text: string, key: string): Record<string, unknown> | null {
  let found: Record<string, unknown> | null = null
  let readUpTo = 0
  for (const { index } of text.matchAll(OBJECT_START_RE).take(MAX_OBJECTS)) {
    if (index < readUpTo) continue
    const rest = text.slice(index)
    const length = objectLength(rest)
    const value = length ? parseLeniently(rest.slice(0, length)) : parseCutOff(rest)
    if (!isRecord(value) || !(key in value)) continue
    found = value
    readUpTo = index + (length || rest.length)
  }
  return found
}
