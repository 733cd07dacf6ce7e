// What can be said of a value whose type nobody vouches for: a model's argument, a stored record, a caught error.

/** '' for none. */
export function textOf(value: unknown): string {
  if (typeof value === 'string') return value
  if (value === undefined || value === null) return ''
  try {
    return String(value)
  } catch {
    return '' // an object whose own toString field is no function has no text
  }
}

export const trimmed = (value: unknown) => textOf(value).trim()

/** '' for anything that is no text to begin with. */
export const trimmedString = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

/** Line breaks and runs of blanks become one blank. */
export const oneLine = (value: unknown) => textOf(value).replace(/\s+/g, ' ').trim()

export const isGiven = (value: unknown) => value !== undefined && value !== null

export const textIfGiven = (value: unknown) => (isGiven(value) ? textOf(value) : undefined)

/** Given, and not as an empty text. */
export const isFilled = (value: unknown) => isGiven(value) && value !== ''

/** An object that is no list. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** None for anything but a record. */
export const fieldsOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {})

/** Empty for anything but a list. */
export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])

export function parseJsonOrUndefined(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Empty for a failure without a code. */
export const codeOf = (error: unknown) => textOf((error as { code?: unknown } | null)?.code)

export function messageOf(error: unknown): string {
  return textOf((error as { message?: unknown } | null | undefined)?.message || error)
}

export const stackOf = (error: unknown) => (error instanceof Error ? (error.stack ?? error.message) : String(error))
