// All that a command writes, in a file, for when it is more than memory keeps.

import { randomUUID } from 'node:crypto'
import { appendFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { stripVTControlCharacters } from 'node:util'
import { privateTempDir } from '../../foundation/base/private-temp-dir.ts'

/** Of more than that no file is kept. */
const MAX_CHARS = 128 * 1024 * 1024

/** `soFar` gives what was written up to the first part, that part included. */
export function createOutputFile(soFar: () => string) {
  let path: string | null | undefined
  let length = 0

  function drop() {
    if (path) rmSync(path, { force: true })
    path = null
  }

  return {
    append(part: string) {
      if (path === null) return
      const text = stripVTControlCharacters(path ? part : soFar())
      length += text.length
      if (length > MAX_CHARS) return drop()
      try {
        path ??= join(privateTempDir('zolvar-host-proc'), `output-${randomUUID()}.log`)
        appendFileSync(path, text, { mode: 0o600 }) // it may hold secrets
      } catch {
        drop() // the disk may be full, and a part must not pass for the whole
      }
    },

    /** Nothing is added any more. Null when there is no file that has it all. */
    take() {
      const taken = path ?? null
      path = null
      return taken
    },

    drop,
  }
}
