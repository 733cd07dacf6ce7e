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
  const begun = new WeakSet<FileChannel>()
  channel.push = function (data) {
    if (!data || this.server || begun.has(this)) return push.call(this, data)
    const start = data.indexOf(0)
    if (start < 0) return true
    begun.add(this)
    return push.call(this, data.subarray(start))
  }
}
