// JSON files that can be rebuilt: caches and configuration. What must not be lost goes through atomic-file.ts.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { readPlainText } from './plain-file.ts'
import { codeOf, isRecord, parseJsonOrUndefined } from './unknown-value.ts'

/** The process or the system has no file handle left, which says nothing about the file. */
export function throwIfOutOfHandles(error: unknown) {
  if (['EMFILE', 'ENFILE'].includes(codeOf(error))) throw error
}

/** The parsed value, or `fallback` for a file that is missing, unreadable or damaged. Throws when nothing can be read now. */
export function readJsonFile(
  filePath: string,
  fallback: unknown = null,
  parse: (text: string) => unknown = JSON.parse,
): unknown {
  try {
    return parse(readPlainText(filePath, Number.POSITIVE_INFINITY).replace(/^\uFEFF/, ''))
  } catch (error) {
    throwIfOutOfHandles(error)
    return fallback
  }
}

export function writeJsonFile(filePath: string, data: unknown) {
  mkdirSync(dirname(filePath), { recursive: true })
  writeFileSync(filePath, JSON.stringify(data, null, 2))
}

/** Whether the file holds something that is no record, and that a write would destroy. Throws when that can't be told. */
export function isDamagedRecord(filePath: string): boolean {
  let text: string
  try {
    text = readFileSync(filePath, 'utf8').replace(/^\uFEFF/, '')
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return false
    throw error
  }
  return text.trim() !== '' && !isRecord(parseJsonOrUndefined(text))
}
