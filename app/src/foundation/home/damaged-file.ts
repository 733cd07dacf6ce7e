// Keeps a damaged file of the user's for a rescue by hand.
import { readdirSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { atomicCopyFileSync } from '../base/atomic-file.ts'
import { fileStamp } from '../base/file-stamp.ts'
import { isDamagedRecord, readJsonFile } from '../base/json-file.ts'
import { isRecord } from '../base/unknown-value.ts'
import { noteFileMistake } from './hand-written-file.ts'

const MARK = '.corrupt-'

export const damagedCopyPath = (file: string) => `${file}${MARK}${fileStamp()}`

/** Answers where the copy lies. A later start finds the one that has been made already. */
export function keepDamagedCopy(file: string): string {
  const folder = dirname(file)
  const { size } = statSync(file)
  const copies = readdirSync(folder).filter((name) => name.startsWith(basename(file) + MARK))
  const made = copies.map((name) => join(folder, name)).find((copy) => statSync(copy).size === size)
  if (made) return made
  const copy = damagedCopyPath(file)
  atomicCopyFileSync(copy, file)
  return copy
}

/** Null for a file that is missing or damaged. Of a damaged one a copy outlives the next write, and the user is told. */
export function readOwnRecord(file: string, parse?: (text: string) => unknown): Record<string, unknown> | null {
  const stored = readJsonFile(file, null, parse)
  if (isRecord(stored)) return stored
  try {
    if (isDamagedRecord(file)) noteFileMistake(file, `没有生效，不是有效的 JSON；副本在 ${keepDamagedCopy(file)}`)
  } catch {
    // what can't be read can't be copied either
  }
  return null
}
