// The text of one file as the index takes it, or the reason why it does not.
import { hash } from 'node:crypto'
import { closeSync, constants, fstatSync, openSync, readFileSync } from 'node:fs'
import type { SkipReason } from '../../foundation/core-client/core-protocol.ts'
import { INDEX_FILE_MAX_BYTES } from '../../foundation/settings/read-limits.ts'

/** 96 bits */
const HASH_LENGTH = 16
const SNIFF_BYTES = 8000
const MINIFIED_FROM_BYTES = 2000
const MINIFIED_LINE_BYTES = 300
const MINIFIED_NAME = /\.min\.\w+$/
/** A paragraph is one line there. */
const PROSE_FILE = /\.(md|mdx|txt|rst|adoc)$/i

export type SourceText = { text: string; hash: string } | { skipped: SkipReason }

export function readSourceText(path: string): SourceText {
  let bytes: Buffer | null
  try {
    bytes = readUnlessHuge(path)
  } catch {
    return { skipped: 'unreadable' }
  }
  if (!bytes) return { skipped: 'huge' }
  if (bytes.subarray(0, SNIFF_BYTES).includes(0)) return { skipped: 'binary' }
  if (MINIFIED_NAME.test(path) || (!PROSE_FILE.test(path) && hasOverlongLines(bytes))) return { skipped: 'minified' }
  return { text: bytes.toString().replace(/^\uFEFF/, ''), hash: hash('sha1', bytes, 'base64').slice(0, HASH_LENGTH) }
}

function readUnlessHuge(path: string): Buffer | null {
  // Since the walk saw a plain file here, it may have become a link or a pipe.
  const file = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK)
  try {
    return fstatSync(file).size > INDEX_FILE_MAX_BYTES ? null : readFileSync(file)
  } finally {
    closeSync(file)
  }
}

function hasOverlongLines(bytes: Buffer): boolean {
  if (bytes.length < MINIFIED_FROM_BYTES) return false
  let linesWanted = bytes.length / MINIFIED_LINE_BYTES
  for (let at = bytes.indexOf(10); at >= 0 && linesWanted > 1; at = bytes.indexOf(10, at + 1)) linesWanted--
  return linesWanted > 1
}
