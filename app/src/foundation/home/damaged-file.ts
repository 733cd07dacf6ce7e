// Keeps a damaged file of the user's for a rescue by hand.
import { readdirSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { atomicCopyFileSync } from '../base/atomic-file.ts'
import { fileStamp } from '../base/file-stamp.ts'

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
