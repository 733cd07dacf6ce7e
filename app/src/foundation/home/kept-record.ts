// Keeps what the agent removes of the user's plans: to take its turn back does not bring that back.
import { join } from 'node:path'
import { atomicWriteFileSync } from '../base/atomic-file.ts'
import { fileNameOf } from '../base/file-name.ts'
import { fileStamp } from '../base/file-stamp.ts'
import { zolvarHome } from './agent-home.ts'

/** Answers where it lies. */
export function keepRecord(id: string, record: object): string {
  const path = join(zolvarHome(), 'backup', 'plans', `${fileNameOf(id)}-${fileStamp()}.json`)
  atomicWriteFileSync(path, JSON.stringify(record, null, 2), { mode: 0o600 })
  return path
}
