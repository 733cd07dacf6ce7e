// How the bytes of a file travel as text: as the window that a reader asked for, and exact to the byte for undo.
import { isUtf8 } from 'node:buffer'

/** `encoding` of the answer names what `data` holds. Unknown encodings count as UTF-8. */
export function encodeWindow(bytes: Buffer, encoding?: string | null): { data: string; encoding: BufferEncoding } {
  const used = encoding && Buffer.isEncoding(encoding) ? encoding : 'utf8'
  return { data: bytes.toString(used), encoding: used }
}

/** The bytes that a write is to store. */
export function decodeWriteData(data: string, encoding?: string | null): Buffer {
  return Buffer.from(data, encoding === 'base64' ? 'base64' : 'utf8')
}

export interface ExactContent {
  text: string
  encoding: 'utf8' | 'base64'
}

/** Decoded as UTF-8, a GBK source would lose every other character for good. With a NUL byte it is no text either. */
export function encodeExactly(bytes: Buffer): ExactContent {
  const encoding = isUtf8(bytes) && !bytes.includes(0) ? 'utf8' : 'base64'
  return { text: bytes.toString(encoding), encoding }
}
