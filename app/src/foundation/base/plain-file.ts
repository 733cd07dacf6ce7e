// Reads a file that a stranger may have put there: opening a pipe would wait for its other end, and a device never ends.
import { closeSync, constants, fstatSync, openSync, readFileSync } from 'node:fs'
import { codedError } from './coded-error.ts'

/** Far more than any file has that people write by hand. */
const HAND_WRITTEN_MAX_BYTES = 8 * 1024 * 1024

/** Throws for what is missing, unreadable, no file or too large. */
export function readPlainText(path: string, maxBytes = HAND_WRITTEN_MAX_BYTES): string {
  const file = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
  try {
    const facts = fstatSync(file)
    if (!facts.isFile() || facts.size > maxBytes) throw codedError('EFTYPE', `不是普通文件，或文件过大：${path}`)
    return readFileSync(file, 'utf8')
  } finally {
    closeSync(file)
  }
}

/** Empty for whatever can't be read. */
export function plainTextOrEmpty(path: string): string {
  try {
    return readPlainText(path)
  } catch {
    return ''
  }
}
