// Windows replaces no file that another program has open, and scanners open every new file for a moment.
import { fieldsOf } from './unknown-value.ts'

const PAUSES_MS = [10, 30, 60, 100, 200, 400]
const IN_USE: readonly unknown[] = ['EPERM', 'EACCES', 'EBUSY']

export function retryWhileInUse(replace: () => void) {
  for (const pause of process.platform === 'win32' ? PAUSES_MS : []) {
    try {
      return replace()
    } catch (error) {
      if (!IN_USE.includes(fieldsOf(error).code)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause)
    }
  }
  replace()
}
