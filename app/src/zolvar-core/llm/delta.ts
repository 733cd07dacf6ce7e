// The text and the thinking in one piece of an answer, in whichever of the usual forms a service gives them.
import { fieldsOf, isGiven, listOf } from '../../foundation/base/unknown-value.ts'
import { REASONING_KEY_CANDIDATES } from '../../foundation/llm/llm-channel.ts'

type Fields = Record<string, unknown>

/** The field in which each kind of reasoning detail has its words. */
const DETAIL_TEXT_FIELDS = ['text', 'summary']

export const stringOf = (value: unknown) => (typeof value === 'string' ? value : '')

/** Of a plain text, or of a list of parts. */
function wordsOf(content: unknown): string {
  if (!Array.isArray(content)) return stringOf(content)
  return content
    .map((part) => stringOf(part) || (fieldsOf(part).type === 'thinking' ? '' : stringOf(fieldsOf(part).text)))
    .join('')
}

const detailWords = (detail: unknown) => DETAIL_TEXT_FIELDS.map((field) => stringOf(fieldsOf(detail)[field])).join('')

/** A refusal is what the model says in place of an answer. */
export const answerTextOf = (delta: Fields) => wordsOf(delta.content) + stringOf(delta.refusal)

/** A service may give the same thinking in two places: the first that has any counts. */
export function thinkingOf(delta: Fields): string {
  return (
    REASONING_KEY_CANDIDATES.map((key) => stringOf(delta[key])).find(Boolean) ||
    listOf(delta.content)
      .map((part) => wordsOf(fieldsOf(part).thinking))
      .join('') ||
    listOf(delta.reasoning_details).map(detailWords).join('')
  )
}

/** A stream cuts one detail into many, with its signature in the last. It is only valid whole. */
export function addReasoningDetails(details: Fields[], pieces: unknown): void {
  for (const piece of listOf(pieces).map(fieldsOf)) {
    const last = details.at(-1)
    const field = DETAIL_TEXT_FIELDS.find((name) => piece.type === `reasoning.${name}`)
    if (!field || !last || last.signature || last.type !== piece.type || last.index !== piece.index) {
      details.push({ ...piece })
      continue
    }
    const words = stringOf(last[field]) + stringOf(piece[field])
    for (const [name, value] of Object.entries(piece)) if (isGiven(value)) last[name] = value
    last[field] = words
  }
}
