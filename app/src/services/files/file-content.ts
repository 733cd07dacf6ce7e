// How the bytes of a file travel as text: as the window that a reader asked for, and exact to the byte for undo.
import { isUtf8 } from 'node:buffer'
import { codedError } from '../../foundation/base/coded-error.ts'
import type { CoreFileRead } from '../../foundation/core-client/core-protocol.ts'
import { codePageOfSystem } from '../commands/console-decoding.ts'

/** `encoding` of the answer names what `data` holds. Unknown encodings count as UTF-8. */
export function encodeWindow(bytes: Buffer, encoding?: string | null): { data: string; encoding: BufferEncoding } {
  const used = encoding && Buffer.isEncoding(encoding) ? encoding : 'utf8'
  return { data: bytes.toString(used), encoding: used }
}

const UNREADABLE = '\ufffd'
const MARK = '\ufeff'

type TextRead = Pick<CoreFileRead, 'data' | 'encoding' | 'offset' | 'truncated'>

/** A window may cut its first and last character. */
const isNotUtf8 = ({ data, encoding, offset, truncated }: TextRead) =>
  encoding === 'utf8' && data.slice(offset > 0 ? 3 : 0, truncated ? -3 : undefined).includes(UNREADABLE)

/**
 * Excel still saves many a table in the encoding of its Windows. A text that is not UTF-8 is read once more, in the
 * encoding that was asked for or in its own.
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
  const decoder = decoderOf(bytes, wanted)
  if (!decoder) return read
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

/** Null for UTF-8, also with a stray byte, and for what is no text. */
const decoderOf = (bytes: Buffer, wanted?: string) =>
  bytes.includes(0) || isUtf8(bytes) ? null : (decoderFor(wanted) ?? codePageOf(bytes))

/** A table may be large. */
const SAMPLE_BYTES = 256 * 1024

/**
 * Chinese characters stand side by side, accents alone or, as in `ção`, in pairs whose two bytes only a rare character
 * has. A text that has only other pairs is in the language of the system.
 */
function codePageOf(bytes: Buffer): TextDecoder | null {
  const start = bytes.findIndex((byte) => byte > 0x7f)
  const sample = bytes.subarray(start, start + SAMPLE_BYTES)
  const asUtf8 = sample.toString().replace(/[\0-\x7f]+/g, '')
  const readable = asUtf8.replaceAll(UNREADABLE, '').length / asUtf8.length
  if (readable > 2 / 3) return null
  let accents = 0
  let inRows = 0
  for (const run of sample.toString('latin1').match(/[\x80-\xff]+/g) ?? []) {
    if (/^(?:.|[ß-ÿ]{2})$/.test(run)) accents++
    if (run.length > 2) inRows += run.length
  }
  if (!accents && !inRows) return codePageOfSystem()
  if (accents <= inRows) return decoderFor('gbk')
  // Chinese characters may pass for UTF-8, accents hardly ever.
  return readable < 1 / 2 ? decoderFor('windows-1252') : null
}

/** A whole text as its readers see it. */
export interface FileText {
  text: string
  encoding: string
}

/** Null for what is no text, or one that can't be read. */
export function textOfFile(bytes: Buffer, wanted?: string): FileText | null {
  if (isUtf8(bytes)) return { text: bytes.toString(), encoding: 'utf8' }
  const utf16 = decodeUtf16(bytes)
  if (utf16) return { text: utf16, encoding: 'utf16le' }
  const decoder = decoderOf(bytes, wanted)
  const text = decoder?.decode(bytes) ?? UNREADABLE
  return decoder && !text.includes(UNREADABLE) ? { text, encoding: decoder.encoding } : null
}

/** Whether the text gives back every byte: not where a character has two codes, or one of four bytes. */
export function isExact({ text, encoding }: FileText, bytes: Buffer): boolean {
  try {
    return encoding === 'utf8' || decodeWriteData(text, encoding).equals(bytes)
  } catch {
    return false
  }
}

/** Of a stylesheet, or of a script in one of its first two lines. */
const IN_CODE = /^(?:@charset "|(?:.*\r?\n)?[ \t\f]*#.*?coding[:=][ \t]*)([-\w.]+)/
/** The first that is there holds: a server page may have the second for how it is sent, and an old page the third as well. */
const IN_MARKUP = [
  /<%@[^>]*\b(?:pageEncoding|codepage)\s*=\s*["']?([-\w]+)/i,
  /<(?:%@|meta\b)[^>]*\bcharset\s*=\s*["']?([-\w]+)/i,
  /^<\?xml\s(?:[^>]*\bencoding\s*=\s*["']([-\w]+))?/,
]

/** What the platform calls them otherwise than Windows, Python and old pages do. */
const PLATFORM_NAMES = new Map([
  ['cp932', 'shift_jis'],
  ['cp936', 'gbk'],
  ['cp949', 'euc-kr'],
  ['cp950', 'big5'],
  ['cp65001', 'utf-8'],
  ['utf8', 'utf-8'],
  ['latin-1', 'latin1'],
  ['gb-2312', 'gbk'],
  ['ks-c-5601-1987', 'euc-kr'],
])

/** What a text says of its own encoding. Where it names none, '' if that means UTF-8, undefined for a page. */
function declaredEncoding(text: string): string | undefined {
  const start = text.trimStart()
  const found = start.startsWith('<')
    ? IN_MARKUP.map((declaration) => declaration.exec(start)).find(Boolean)
    : (IN_CODE.exec(start) ?? [])
  if (!found) return undefined
  const name = (found[1] ?? '')
    .toLowerCase()
    .replaceAll('_', '-')
    .replace(/^(?=\d)/, 'cp')
  return PLATFORM_NAMES.get(name) ?? name
}

/**
 * A file's first text is stored as it says itself to its readers. Any later one is stored as the old one was, unless it
 * says that it is UTF-8, by a mark or in words, and the old one did not.
 */
export function encodingToKeep(old: FileText | null | undefined, text: string, path: string): string {
  if (text.startsWith(MARK) && !old?.text.startsWith(MARK)) return 'utf8'
  const now = declaredEncoding(text)
  if (!old?.text) {
    // In other files a comment that names an encoding may speak of those that they work with.
    const isHeeded = /^\s*[<@]/.test(text) || /\.(?:pyw?|rb)$/i.test(path)
    return (isHeeded && decoderFor(now)?.encoding) || 'utf8'
  }
  const before = declaredEncoding(old.text)
  const isUtf8 = now ? now.startsWith('utf-8') : now === '' && before
  return isUtf8 && now !== before ? 'utf8' : old.encoding
}

const codeTables = new Map<string, Map<string, number>>()

/** The bytes of each character, as one number: the platform only decodes. */
function codesIn(decoder: TextDecoder): Map<string, number> {
  return codeTables.getOrInsertComputed(decoder.encoding, () => {
    const codes = new Map<string, number>()
    const add = (...bytes: number[]) => {
      const [character = '', ...more] = decoder.decode(Uint8Array.from(bytes))
      // Of a sign that has two codes Windows writes the first, of an ideograph the last.
      if (!more.length && (!codes.has(character) || /\p{Script=Han}/u.test(character)))
        codes.set(
          character,
          bytes.reduce((code, byte) => code * 256 + byte),
        )
    }
    for (let byte = 0; byte < 256; byte++) add(byte)
    for (let lead = 0x81; lead < 0xff; lead++) for (let trail = 0x40; trail < 0xff; trail++) add(lead, trail)
    codes.delete(UNREADABLE)
    return codes
  })
}

function encodeBy(decoder: TextDecoder, text: string): Buffer {
  const codes = codesIn(decoder)
  const bytes = Buffer.allocUnsafe(text.length * 2)
  const lacking = new Set<string>()
  let length = 0
  for (const character of text) {
    const code = codes.get(character)
    if (code === undefined) lacking.add(character)
    else if (code < 256) length = bytes.writeUInt8(code, length)
    else length = bytes.writeUInt16BE(code, length)
  }
  if (!lacking.size) return bytes.subarray(0, length)
  const message = `这个文件的编码是 ${decoder.encoding}，存不了这些字符，没有写入：${[...lacking].slice(0, 20).join(' ')}`
  throw codedError('FS_WRITE_NOT_IN_ENCODING', message, {
    retryable: false,
    suggestedFix:
      '换成这个编码里有的字符，网页里用实体，如 &copy;。用户要 UTF-8，就用 fs_write_file 整篇重写，并设 toUtf8=true，文中声明了编码的也改成 UTF-8',
  })
}

/** How many bytes of its file a text takes that was read in this encoding. */
export function byteLengthIn(text: string, encoding: string): number {
  if (Buffer.isEncoding(encoding)) return Buffer.byteLength(text, encoding)
  const isOneByte = /^(?:windows|iso-8859|koi8|ibm|macintosh|x-mac)/.test(encoding)
  return text.length + (isOneByte ? 0 : text.replace(/[\0-\x7f]/g, '').length)
}

/** The bytes that a write is to store. Throws for a text that its encoding can't hold. */
export function decodeWriteData(data: string, encoding?: string | null): Buffer {
  if (encoding === 'base64') return Buffer.from(data, encoding)
  // Without its mark nobody would know it.
  if (/^utf-?16le$/.test(encoding ?? '')) return Buffer.from(data.startsWith(MARK) ? data : MARK + data, 'utf16le')
  const decoder = decoderFor(encoding ?? undefined)
  return decoder ? encodeBy(decoder, data) : Buffer.from(data)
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
  const note = `这个文件不是 UTF-8 编码，已按 ${read.encoding} 读出，写入时也按它存。用户或读它的程序要 UTF-8，就用 fs_write_file 整篇重写，并设 toUtf8=true`
  return /^utf/.test(read.encoding) ? note : `${note}。读出来是乱码，就用 encoding 指定编码重读`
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

/** An agent that writes back what it could not read would replace those characters for good. `old`: null if unreadable. */
export function assertTextWasReadable(old: FileText | null | undefined, data: string, path: string) {
  if (old !== null || !data.includes(UNREADABLE)) return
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
