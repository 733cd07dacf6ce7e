// Windows replaces no file that another program has open, and scanners open every new file for a moment.
import { codeOf } from './unknown-value.ts'

const PAUSES_MS = [10, 30, 60, 100, 200, 400]

/** Or not allowed: the system has no other word for either. */
export const isInUse = (error: unknown) => ['EPERM', 'EACCES', 'EBUSY'].includes(codeOf(error))

export function retryWhileInUse(replace: () => void) {
  for (const pause of process.platform === 'win32' ? PAUSES_MS : []) {
    try {
      return replace()
    } catch (error) {
      if (!isInUse(error)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause)
    }
  }
  replace()
}
