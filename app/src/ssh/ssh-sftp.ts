// File operations of an SSH session over its SFTP channel.
import type { SftpEntry } from './ssh-session-manager.ts'

const FILE_TYPE = 0o170000
const DIRECTORY = 0o040000

/** Servers that send no mode show the type in the first letter of the long listing. */
export function sftpEntryIsDirectory({ attrs, longname }: SftpEntry): boolean {
  if (attrs?.mode > 0) return (attrs.mode & FILE_TYPE) === DIRECTORY
  return String(longname ?? '').startsWith('d')
}
