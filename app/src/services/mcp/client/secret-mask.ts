// Takes a server's own secrets out of what it says: servers print their connection strings and echo their environment.
import { existsSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import { isRecord } from '../../../foundation/base/unknown-value.ts'

const MASK = '***'
/** A shorter value is a switch or a port, and stands in any text by chance. */
const SECRET_MIN_CHARS = 6
const PASSWORD_IN_ADDRESS_RE = /:\/\/[^:@/]*:([^@]+)@/g

/** As it stands in plain text, in JSON and in an address; and by themselves its password and its word after a scheme. */
function formsOf(secret: string): string[] {
  const passwords = [...secret.matchAll(PASSWORD_IN_ADDRESS_RE)].map((match) => match[1]!)
  const whole = [secret.trim(), secret.trim().replace(/^(Bearer|Basic|Token) +/i, ''), ...passwords]
  return whole
    .filter((text) => text.length >= SECRET_MIN_CHARS)
    .flatMap((text) => [text, JSON.stringify(text).slice(1, -1), encodeURIComponent(text.toWellFormed())])
}

/** A folder or site that a server works with. */
const isPlace = (value: string) =>
  URL.parse(value)?.origin === value.replace(/\/$/, '') || (isAbsolute(value) && existsSync(value))

const SECRET_NAME_RE = /key(?!word)|token(?!s)|secret|pass|pw|cred|cookie|auth(?!or(_|$))|conn.*str/i
/** Letters and digits without a break: a generated key, whatever it is called. */
const GENERATED_RE = /(?=[\w+=-]*\d)(?=[\w+=-]*[a-z])[\w+=-]{16,}/i
const EMAIL_RE = /^[^\s@:/]+@[^\s@:/]+$/

function isSecret(name: string, value: string): boolean {
  if (isPlace(value)) return false
  if (SECRET_NAME_RE.test(name) || value.search(PASSWORD_IN_ADDRESS_RE) >= 0) return true
  return GENERATED_RE.test(value) && !EMAIL_RE.test(value) && !/id$/i.test(name)
}

/**
 * Many a variable says only for whom or with what a server works. Masked in a draft that is sent or written back, the
 * user's own address would be lost.
 */
export const secretsAmong = (variables: Record<string, string>) =>
  Object.entries(variables).flatMap(([name, value]) => (isSecret(name, value.trim()) ? value : []))

export type SecretMask = ReturnType<typeof createSecretMask>

export function createSecretMask(secrets: readonly string[]) {
  const forms = [...new Set(secrets.flatMap(formsOf))].sort((a, b) => b.length - a.length)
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
