// Keeps other users out of a folder or a socket.
import { chmodSync } from 'node:fs'

export function restrictAccess(path: string, mode: number) {
  try {
    chmodSync(path, mode)
  } catch {
    // it belongs to somebody else, and listening there is going to say so
  }
}
