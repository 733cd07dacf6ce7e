// The JSON object in a model's answer, which may stand in a fence or between sentences. An answer that was cut off
// is not mended, as the planner's are: half a section must never replace a whole one.
import { fieldsOf } from '../../foundation/base/unknown-value.ts'

/** Without fields when there is none. The whole text is tried too: a fence may lie inside one of the values. */
export function objectInAnswer(answer: string): Record<string, unknown> {
  const inFence = /```(?:json)?(.*?)```/is.exec(answer)?.[1] ?? ''
  for (const text of [answer, inFence]) {
    try {
      return fieldsOf(JSON.parse(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)))
    } catch {
      // the next place may hold it
    }
  }
  return {}
}
