// Loads the SSH library at the first connection: most starts of the program never need it.
import { createRequire } from 'node:module'
import type * as Ssh2 from 'ssh2'

export const sshLibrary = (): typeof Ssh2 => createRequire(import.meta.url)('ssh2')
