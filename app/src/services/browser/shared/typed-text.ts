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

const APPENDED = '文本接在控件原有的内容后面；如果本来要替换，用 clear=true 重新输入'

/** For the answer: a password is nobody's to see. `start` is what the field held and was to keep. */
export function takenAs(after: Field | null, expected: string, start = '') {
  if (!after) return { matched: undefined }
  const value = after.type === 'password' ? undefined : after.value.slice(0, 300)
  if (!isSame(after, expected))
    return { matched: false, value, note: '页面没有照原样保留输入：控件现在的内容见 value，请核对' }
  return start && isTextField(after) ? { matched: true, value, note: APPENDED } : { matched: true }
}
