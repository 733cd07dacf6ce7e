// How the bytes of a file travel as text: as the window that a reader asked for, and exact to the byte for undo.
import { isUtf8 } from 'node:buffer'
import { codedError } from '../../foundation/base/coded-error.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'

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

const UNREADABLE = '\ufffd'

export const BY_SCRIPT =
  '用 host_exec 运行脚本，按原编码读写（如 Python：open(path, encoding="gbk", newline="")，西欧文字多为 cp1252）'

/** What an agent must know of a text that it has read as UTF-8; null when it was. A window may cut its first and last character. */
export const noteOnEncoding = ({ data, encoding }: { data: string; encoding: string }) =>
  encoding === 'utf8' && data.slice(3, -3).includes(UNREADABLE)
    ? `这个文件不是 UTF-8 编码，${UNREADABLE} 处的字符没有读出来：${BY_SCRIPT}`
    : null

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
