// Takes a server's own secrets out of what it says: servers print their connection strings and echo their environment.
import { existsSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import { isRecord } from '../../../foundation/base/unknown-value.ts'

const MASK = '***'
/** A shorter value is a switch or a port, and stands in any text by chance. */
const SECRET_MIN_CHARS = 6
const PASSWORD_IN_ADDRESS_RE = /(?:^|:\/\/)([^:@/]*):([^@]+)@/g

/** As it stands in plain text, in JSON and in an address; and by themselves its password and its word after a scheme. */
function formsOf(secret: string): string[] {
  const logins = [...secret.matchAll(PASSWORD_IN_ADDRESS_RE)]
  const passwords = logins.flatMap(([, user, password = '']) => (password === user ? [] : password))
  const whole = [secret.trim(), secret.trim().replace(/^(Bearer|Basic|Token) +/i, ''), ...passwords]
  return whole
    .filter((text) => text.length >= SECRET_MIN_CHARS)
    .flatMap((text) => [text, JSON.stringify(text).slice(1, -1), encodeURIComponent(text.toWellFormed())])
}

/** A folder or site that a server works with. */
const isPlace = (value: string) =>
  URL.parse(value)?.origin === value.replace(/\/$/, '') || (isAbsolute(value) && existsSync(value))

const SECRET_NAME_RE = /key(?!word)|token(?!s)|secret|pass|pw|cred|cookie|auth(?!or(_|$))|conn.*str/i
const NAMED_PASSWORD_RE = /(password|pwd)=/i
/** Says who, or how, also where it is called SMTP_AUTH_USER. */
const PLAIN_NAME_RE = /(user|user_?name|mail|type|method|mode)$/i
/** Letters and digits without a break: a generated key, whatever it is called. The parts of "customers-2025-copy" are words. */
const GENERATED_RE = /(?=[a-z]*\d)(?=\d*[a-z])[a-z\d]{16,}/i
const EMAIL_RE = /^[^\s@:/]+@[^\s@:/]+$/

function isSecret(name: string, value: string): boolean {
  if (isPlace(value)) return false
  if (value.search(PASSWORD_IN_ADDRESS_RE) >= 0 || NAMED_PASSWORD_RE.test(value)) return true
  if (SECRET_NAME_RE.test(name) && !PLAIN_NAME_RE.test(name)) return true
  return GENERATED_RE.test(value) && !EMAIL_RE.test(value) && !/id$/i.test(name)
}

/**
 * Many a variable says only for whom or with what a server works. Masked in a draft that is sent or written back, the
 * user's own address would be lost; and so would the word "postgres", where it is both the user and his password.
 */
export function secretsAmong(variables: Record<string, string>): string[] {
  const shown = Object.entries(variables).flatMap(([name, value]) => (isSecret(name, value.trim()) ? [] : value))
  return Object.values(variables).filter((value) => !shown.includes(value))
}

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
