// The one form of a failure that callers tell apart: an ordinary `Error` with a stable code.

/** `cause` among the fields becomes the error's own cause; every other field becomes a property. */
export function codedError<Fields extends object = object>(code: string, message: string, fields?: Fields) {
  const { cause, ...rest } = (fields ?? {}) as { cause?: unknown }
  const error = new Error(message, cause === undefined ? undefined : { cause })
  return Object.assign(error, { code }, rest as Fields)
}
