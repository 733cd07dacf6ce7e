// The one form of a failure that callers tell apart: an ordinary `Error` with a stable code.
import { codeOf, fieldsOf, messageOf, textOf } from './unknown-value.ts'

/** `cause` among the fields becomes the error's own cause; every other field becomes a property. */
export function codedError<Fields extends object = object>(code: string, message: string, fields?: Fields) {
  const { cause, ...rest } = (fields ?? {}) as { cause?: unknown }
  const error = new Error(message, cause === undefined ? undefined : { cause })
  return Object.assign(error, { code }, rest as Fields)
}

/** A failure as plain data, on its way to another process. */
export interface Failure {
  code: string
  message: string
  retryable?: boolean
  suggestedFix?: string
}

export function failureOf(error: unknown): Failure {
  const { retryable, suggestedFix } = fieldsOf(error)
  return {
    code: codeOf(error) || 'EXEC_ERROR',
    message: messageOf(error),
    ...(typeof retryable === 'boolean' && { retryable }),
    ...(!!suggestedFix && { suggestedFix: textOf(suggestedFix) }),
  }
}
