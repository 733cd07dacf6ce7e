// Whether a field has taken what was typed into it. A page may write it its own way, and that stands: the text written
// again, past what the page allows, would be sent though no user could have entered it.
import { textOf } from '../../../foundation/base/unknown-value.ts'
import type { TypeArgs } from '../engine.ts'
import { takesTypedText } from '../in-page/interactions.ts'
import type { Field } from '../in-page/reports.ts'

export const isTextField = ({ tag }: Field) => tag === 'input' || tag === 'textarea'

/** With the line ends that a page's fields have. */
export const textToType = ({ text }: TypeArgs) => textOf(text).replace(/\r\n?/g, '\n')

const withoutBlanks = (text: string) => text.replace(/\s/g, '')

/** An editable area holds its lines as blocks, and some blanks as hard ones. */
const isSame = (field: Field, expected: string) =>
  isTextField(field) ? field.value === expected : withoutBlanks(field.value) === withoutBlanks(expected)

/** One that empties itself, as a field for tags does, has taken the text too, if it could: below a dialog none can. */
export function hasTaken(before: Field, after: Field, expected: string): boolean {
  const emptiesItself = after.value === '' && after.hasFocus && after.type !== 'number' && takesTypedText(after)
  return isSame(after, expected) || after.value !== before.value || emptiesItself
}

/**
 * For the answer: what the field holds, unless that is just what was typed. `start` is what it held and was to keep. A
 * password is nobody's to see.
 */
export function takenAs(after: Field | null, expected: string, start = '') {
  if (!after) return { matched: undefined }
  const matched = isSame(after, expected)
  if (matched && !(start && isTextField(after))) return { matched }
  return { matched, value: after.type === 'password' ? undefined : after.value.slice(0, 300) }
}
