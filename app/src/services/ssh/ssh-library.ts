// Loads the SSH library at the first connection: most starts of the program never need it.
import { createRequire } from 'node:module'
import type * as Ssh2 from 'ssh2'

const require = createRequire(import.meta.url)
let library: typeof Ssh2 | undefined

export function sshLibrary(): typeof Ssh2 {
  if (!library) skipGreetingsOfFileChannels()
  library ??= require('ssh2') as typeof Ssh2
  return library
}

const GREETING_MAX_BYTES = 64 * 1024

interface FileChannel {
  server: boolean
  push(data: Buffer | null): unknown
}

/**
 * Many hosts start their file server in the account's own shell, so what its start-up files print comes first and would
 * be read as the length of a packet. Text holds no zero byte, and the first packet begins with one.
 */
function skipGreetingsOfFileChannels() {
  const channel: FileChannel = require('ssh2/lib/protocol/SFTP.js').SFTP.prototype
  const { push } = channel
  const greetingLeft = new WeakMap<FileChannel, number>()
  channel.push = function (data) {
    const left = greetingLeft.get(this) ?? GREETING_MAX_BYTES
    if (!data || this.server || left <= 0) return push.call(this, data)
    const start = data.indexOf(0)
    greetingLeft.set(this, start < 0 ? left - data.length : 0)
    return start < 0 || push.call(this, data.subarray(start))
  }
}
