// Whether a disk takes any more.
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { codeOf } from './unknown-value.ts'

const LITTLE_BYTES = 100_000

/** Found out by writing: free blocks say nothing of a quota. */
export function hasRoom(folder: string): boolean {
  const file = join(folder, `.room-${process.pid}`)
  try {
    writeFileSync(file, Buffer.alloc(LITTLE_BYTES, 'room'))
    return true
  } catch (error) {
    return !['ENOSPC', 'EDQUOT'].includes(codeOf(error))
  } finally {
    rmSync(file, { force: true })
  }
}
