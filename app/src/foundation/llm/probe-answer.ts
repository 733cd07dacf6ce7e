// What an endpoint answered to a test request, and its own words when it refused.
import { fieldsOf, parseJsonOrUndefined, trimmedString } from '../base/unknown-value.ts'

const QUOTED_BODY_CHARS = 200

export interface ProbeAnswer {
  status: number
  ok: boolean
  /** The body, unparsed. */
  text: string
}

/** Undefined for a body that is no JSON. */
export const parseProbeBody = ({ text }: ProbeAnswer) => parseJsonOrUndefined(text)

/** Empty when the request was served. Some services refuse with status 200 and an `error` field. */
export function probeRefusalOf(answer: ProbeAnswer): string {
  const { error, message } = fieldsOf(parseProbeBody(answer))
  if (answer.ok && !error) return ''
  return (
    trimmedString(fieldsOf(error).message) ||
    trimmedString(message) ||
    answer.text.slice(0, QUOTED_BODY_CHARS) ||
    `HTTP ${answer.status}`
  )
}
