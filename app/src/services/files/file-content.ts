// How the bytes of a file travel as text: as the window that a reader asked for, and exact to the byte for undo.
import { isUtf8 } from 'node:buffer'
import { codedError } from '../../foundation/base/coded-error.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { CoreFileRead } from '../../foundation/core-client/core-protocol.ts'
import { codePageOfSystem } from '../commands/console-decoding.ts'

/** `encoding` of the answer names what `data` holds. Unknown encodings count as UTF-8. */
export function encodeWindow(bytes: Buffer, encoding?: string | null): { data: string; encoding: BufferEncoding } {
  const used = encoding && Buffer.isEncoding(encoding) ? encoding : 'utf8'
  return { data: bytes.toString(used), encoding: used }
}

const UNREADABLE = '\ufffd'

type TextRead = Pick<CoreFileRead, 'data' | 'encoding' | 'offset' | 'truncated'>

/** A window may cut its first and last character. */
const isNotUtf8 = ({ data, encoding, offset, truncated }: TextRead) =>
  encoding === 'utf8' && data.slice(offset > 0 ? 3 : 0, truncated ? -3 : undefined).includes(UNREADABLE)

/**
 * Excel still saves many a table in the encoding of its Windows. A text that is not UTF-8 is read once more, in the
 * encoding that was asked for or in that of the system.
 */
export async function inOwnEncoding<Read extends TextRead>(
  read: Read,
  wanted: string | undefined,
  readBytes: () => Promise<{ data: string }>,
): Promise<Read> {
  if (!isNotUtf8(read)) return read
  const bytes = Buffer.from((await readBytes()).data, 'base64')
  const utf16 = read.offset === 0 && decodeUtf16(bytes)
  if (utf16) return { ...read, data: utf16, encoding: 'utf16le' }
  if (bytes.includes(0) || isUtf8(bytes)) return read
  const decoder = decoderFor(wanted) ?? codePageOfSystem()
  for (const cut of read.offset > 0 ? [0, 1] : [0]) {
    const text = decoder.decode(bytes.subarray(cut))
    if (!text.slice(0, -1).includes(UNREADABLE))
      return { ...read, data: UNREADABLE.repeat(cut) + text, encoding: decoder.encoding }
  }
  return read
}

/** What Notepad and Excel save as Unicode; null for any other text. */
export const decodeUtf16 = (bytes: Buffer) =>
  bytes[0] === 0xff && bytes[1] === 0xfe ? bytes.toString('utf16le') : null

function decoderFor(label = 'utf8') {
  try {
    const decoder = new TextDecoder(label)
    return decoder.encoding === 'utf-8' ? null : decoder
  } catch {
    return null // no such encoding
  }
}

/** How many bytes of its file a text takes that was read in this encoding. */
export function byteLengthIn(text: string, encoding: string): number {
  if (Buffer.isEncoding(encoding)) return Buffer.byteLength(text, encoding)
  const isOneByte = /^(?:windows|iso-8859|koi8|ibm|macintosh|x-mac)/.test(encoding)
  return text.length + (isOneByte ? 0 : text.replace(/[\0-\x7f]/g, '').length)
}

/** The bytes that a write is to store. */
export function decodeWriteData(data: string, encoding?: string | null): Buffer {
  return Buffer.from(data, encoding === 'base64' ? 'base64' : 'utf8')
}

export interface ExactContent {
  text: string
  encoding: 'utf8' | 'base64'
}

export const BY_SCRIPT =
  '用 host_exec 运行脚本，按原编码读写（如 Python：open(path, encoding="gbk", newline="")，西欧文字多为 cp1252）'

/** What an agent must know of a text that it has read; null when it is UTF-8, or no text. */
export function noteOnEncoding(read: TextRead) {
  if (isNotUtf8(read)) return `这个文件不是 UTF-8 编码，${UNREADABLE} 处的字符没有读出来：${BY_SCRIPT}`
  if (Buffer.isEncoding(read.encoding) && !/^utf-?16/i.test(read.encoding)) return null
  return `这个文件不是 UTF-8 编码，已按 ${read.encoding} 读出。写入工具只存 UTF-8；要保留原编码，就${BY_SCRIPT}`
}

/** Programs that take a text for one in the system's own encoding, until its beginning says otherwise. */
const NEEDS_MARK: readonly (readonly [path: RegExp, mark: RegExp, note: string])[] = [
  [/\.csv$/i, /^\ufeff/, '这个 CSV 没有 UTF-8 BOM，Excel 会显示成乱码：用户要用 Excel 打开时，以 \\ufeff 开头重写一次'],
  [
    /\.ps1$/i,
    /^\ufeff/,
    '这个脚本没有 UTF-8 BOM，Windows 自带的 PowerShell 会把中文读成乱码：在 Windows 上运行前，以 \\ufeff 开头重写一次',
  ],
  [/\.(bat|cmd)$/i, /^@?chcp 65001\b/im, 'cmd.exe 会把这个脚本里的中文读成乱码：第一行加上 @chcp 65001 >nul，重写一次'],
]

/** What an agent must know of a file that it has written; null when every program can read it. */
export function noteOnMark(path: string, data: string): string | null {
  if (!/[^\0-\x7f]/.test(data)) return null
  return NEEDS_MARK.find(([name, mark]) => name.test(path) && !mark.test(data))?.[2] ?? null
}

/**
 * A cell's quotes and line ends are escaped in a notebook, and one that an agent forgets keeps Jupyter from opening it.
 * `before` is the text that an edit changes: what was broken already may be mended step by step.
 */
export function assertNotebookOpens(path: string, data: string, before = '{}') {
  if (!/\.ipynb$/i.test(path) || !data.trim()) return
  const problem = jsonProblem(data)
  if (!problem || jsonProblem(before)) return
  const message = `这样改后笔记本不是有效的 JSON，没有写入：${path}（${problem}）`
  throw codedError('FS_WRITE_BROKEN_NOTEBOOK', message, { retryable: false })
}

function jsonProblem(text: string): string | null {
  try {
    JSON.parse(text)
    return null
  } catch (error) {
    return messageOf(error)
  }
}

/** An agent that writes back what it could not read would replace those characters for good. */
export function assertTextWasReadable(before: ExactContent | null | undefined, data: string, path: string) {
  if (before?.encoding !== 'base64' || !data.includes(UNREADABLE)) return
  const message = `文件不是 UTF-8 编码，新内容里的 ${UNREADABLE} 会毁掉没读出来的字符，没有写入：${path}`
  throw codedError('FS_WRITE_NOT_UTF8', message, {
    retryable: false,
    suggestedFix: BY_SCRIPT,
  })
}

/** Decoded as UTF-8, a GBK source would lose every other character for good. With a NUL byte it is no text either. */
export function encodeExactly(bytes: Buffer): ExactContent {
  const encoding = isUtf8(bytes) && !bytes.includes(0) ? 'utf8' : 'base64'
  return { text: bytes.toString(encoding), encoding }
}
