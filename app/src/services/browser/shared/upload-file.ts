// A file of this machine as a page takes it.
import { readFile } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { trimmed } from '../../../foundation/base/unknown-value.ts'
import type { UploadArgs } from '../engine.ts'

/**
 * Turns the path a tool call names into what a page needs to receive a file: name, MIME type and
 * base64 content.
 */
const MIME_TYPES = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.pdf', 'application/pdf'],
  ['.txt', 'text/plain'],
  ['.md', 'text/plain'],
  ['.csv', 'text/csv'],
  ['.json', 'application/json'],
])

/**
 * `Photo.PNG` gives image/png, since the extension is lower-cased first. A name without a listed
 * extension, such as `notes`, gives application/octet-stream.
 */
const guessMime = (path: string) => MIME_TYPES.get(extname(path).toLowerCase()) ?? 'application/octet-stream'

/**
 * An empty path ends here with FILE_REQUIRED, before the disk is touched.
 */
export function uploadPathOf(args: UploadArgs): string {
  const path = trimmed(args.filePath)
  if (!path) throw codedError('FILE_REQUIRED', 'browser_upload_file 需要 filePath')
  return path
}

export async function readUploadFile(args: UploadArgs) {
  const path = uploadPathOf(args)
  const base64 = await readFile(path, 'base64')
  // A type given by the caller wins over the guess.
  return { fileName: basename(path), mime: trimmed(args.mime) || guessMime(path), base64 }
}
