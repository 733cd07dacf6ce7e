// Receipts of changes that the agent makes to its own set-up, and the audit file that keeps them for the user.
import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { getRotatingLog } from '../logs/rotating-log.ts'

const SELF_CHANGES_FILE = 'self-changes.jsonl'
const HASH_DIGITS = 12

/** Stands for a state whose text is kept elsewhere. */
export interface Fingerprint {
  hash: string
  chars: number
}

export interface ChangeReceipt {
  /** Mostly `<kind>:<identity>`. */
  target: string
  /** Null: there was nothing, or nobody looked. */
  before: Fingerprint | null
  after: Fingerprint | null
  /** `immediate`, `next-round`, `user-accept` or `next-wake`. */
  effectiveFrom: string
  /** How to confirm the change, mostly a tool call. */
  verifyWith: string
  at: string
}

export type ChangeFields = Pick<ChangeReceipt, 'target'> & Partial<Omit<ChangeReceipt, 'at'>>

export function fingerprintText(text: string | null | undefined): Fingerprint | null {
  if (text === null || text === undefined) return null
  const hash = createHash('sha1').update(text).digest('hex').slice(0, HASH_DIGITS)
  return { hash, chars: text.length }
}

export function fingerprintJson(value: unknown): Fingerprint | null {
  try {
    return fingerprintText(JSON.stringify(value ?? null))
  } catch {
    return null // a circle has no JSON
  }
}

function makeReceipt({ target, before, after, effectiveFrom, verifyWith }: ChangeFields): ChangeReceipt {
  const name = String(target ?? '').trim()
  if (!name) throw new Error('change receipt 需要 target')
  return {
    target: name,
    before: before || null,
    after: after || null,
    effectiveFrom: String(effectiveFrom || 'immediate'),
    verifyWith: String(verifyWith || ''),
    at: new Date().toISOString(),
  }
}

export function selfChangesPath(userDataPath: string | null | undefined): string {
  return join(userDataPath || '', SELF_CHANGES_FILE)
}

/** Whether the line was written. Such changes are rare, so each is on disk before its tool answers. */
export function recordSelfChange(userDataPath: string | null | undefined, receipt: ChangeReceipt | null): boolean {
  if (!userDataPath || !receipt?.target) return false
  try {
    const log = getRotatingLog(selfChangesPath(userDataPath))
    if (!log) return false
    const { size } = log.stats()
    log.write(`${JSON.stringify({ ts: Date.now(), ...receipt })}\n`)
    log.flushSync()
    return log.stats().size !== size // the log keeps its failures to itself
  } catch {
    return false // the change itself has happened and stays a success
  }
}

/** What a tool attaches to its answer as `change`. */
export function changeReceipt(userDataPath: string | null | undefined, fields: ChangeFields): ChangeReceipt | null {
  let receipt: ChangeReceipt
  try {
    receipt = makeReceipt(fields)
  } catch {
    return null
  }
  recordSelfChange(userDataPath, receipt)
  return receipt
}
