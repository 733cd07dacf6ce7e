// Folders of this program in the temporary directory, which all users of the machine may share.

import { chmodSync, lstatSync, mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { codedError } from './coded-error.ts'

/** Makes the folder. Where somebody else was first, or a link leads away, the user's number is added to the name. */
export function privateTempDir(name: string): string {
  const dir = join(tmpdir(), name)
  const user = process.geteuid?.()
  if (user === undefined) {
    mkdirSync(dir, { recursive: true }) // each user of Windows has a temporary directory
    return dir
  }
  const own = [dir, `${dir}-${user}`].find((candidate) => makeOwn(candidate, user))
  if (!own) throw codedError('EACCES', `${dir} 不属于当前用户`)
  return own
}

function makeOwn(dir: string, user: number): boolean {
  try {
    mkdirSync(dir, { recursive: true, mode: 0o700 })
    const stat = lstatSync(dir)
    if (!stat.isDirectory() || stat.uid !== user) return false
    if (stat.mode & 0o077) chmodSync(dir, 0o700)
    return true
  } catch {
    return false // a file or a broken link has the name, or nothing can be made here
  }
}
