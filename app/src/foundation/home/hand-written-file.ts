// Files that people write by hand. A mistake costs no start, but its author is told which file can't be read.

import { existsSync, readFileSync } from 'node:fs'
import { throwIfOutOfHandles } from '../base/json-file.ts'
import { isRecord, messageOf } from '../base/unknown-value.ts'

const told = new Set<string>()
const untold: string[] = []
let tell: ((mistake: string) => void) | undefined

/** Hears also of what was found before. */
export function onFileMistake(listener: (mistake: string) => void) {
  tell = listener
  for (const mistake of untold.splice(0)) listener(mistake)
}

/** Once for each mistake: the file is read again and again. */
export function noteFileMistake(path: string, mistake: string) {
  const text = `${path}：${mistake}`
  if (told.has(text)) return
  told.add(text)
  if (tell) tell(text)
  else untold.push(text)
}

/** Null for a file that is missing or holds no record. */
export function readHandWrittenFile(path: string): Record<string, unknown> | null {
  if (!existsSync(path)) return null
  try {
    const value: unknown = JSON.parse(readFileSync(path, 'utf8').replace(/^\uFEFF/, ''))
    return isRecord(value) ? value : null
  } catch (error) {
    throwIfOutOfHandles(error)
    noteFileMistake(path, `没有生效：${messageOf(error)}`)
    return null
  }
}
