// Takes a server's own secrets out of what it says: servers print their connection strings and echo their environment.
import { existsSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import { isRecord } from '../../../foundation/base/unknown-value.ts'

const MASK = '***'
/** A shorter value is a switch or a port, and stands in any text by chance. */
const SECRET_MIN_CHARS = 6

/** As it stands in plain text, in JSON and in an address; and by themselves its password and its word after a scheme. */
function formsOf(secret: string): string[] {
  const passwords = [...secret.matchAll(/:\/\/[^:@/]*:([^@]+)@/g)].map((match) => match[1]!)
  const whole = [secret.trim(), secret.trim().replace(/^(Bearer|Basic|Token) +/i, ''), ...passwords]
  return whole
    .filter((text) => text.length >= SECRET_MIN_CHARS)
    .flatMap((text) => [text, JSON.stringify(text).slice(1, -1), encodeURIComponent(text.toWellFormed())])
}

/** The folder or site that a server works with is set like a key. Masked in a note that is written back, it would be lost. */
const isPlace = (value: string) =>
  URL.parse(value)?.origin === value.replace(/\/$/, '') || (isAbsolute(value) && existsSync(value))

export type SecretMask = ReturnType<typeof createSecretMask>

export function createSecretMask(secrets: readonly string[]) {
  const real = secrets.filter((secret) => !isPlace(secret.trim()))
  const forms = [...new Set(real.flatMap(formsOf))].sort((a, b) => b.length - a.length)
  const inText = (text: string) => forms.reduce((masked, form) => masked.replaceAll(form, MASK), text)

  function walk(value: unknown): unknown {
    if (typeof value === 'string') return inText(value)
    if (Array.isArray(value)) return value.map(walk)
    if (!isRecord(value)) return value
    return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, walk(field)]))
  }

  return {
    inText,
    inJson: <T>(value: T) => (forms.length ? (walk(value) as T) : value),
    longest: forms[0]?.length ?? 0,
  }
}
