// Whether a path leads to a file that can be used.
import { statSync } from 'node:fs'

export function isFile(path: string): boolean {
  try {
    return statSync(path).isFile()
  } catch {
    return false // not there, or not to be looked at
  }
}
