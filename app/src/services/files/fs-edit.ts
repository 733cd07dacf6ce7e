// String-replace edits of a text file: which text is meant, and what the file becomes. It touches no file itself.
// The agent daemon on SSH hosts carries this module.

import { codedError } from '../../foundation/base/coded-error.ts'
import { textOf } from '../../foundation/base/unknown-value.ts'
import { ABSOLUTE_READ_MAX_BYTES } from '../../foundation/settings/read-limits.ts'
import { findCommonLines } from './common-lines.ts'
import { BY_SCRIPT, isExact, textOfFile } from './file-content.ts'
import { foldLine, keepOwnCharacters } from './own-characters.ts'

export interface EditItem {
  oldText: string
  newText: string
  /** Honoured only when the request holds no other edit. */
  replaceAll?: boolean
}

/** The model can correct its arguments; nothing was written. */
export interface RefusedEdit {
  ok: false
  errorCode: string
  error: string
  suggestedFix?: string
  occurrences?: number
}

/** As models send them, under any of their names. */
export interface EditArgs {
  filePath?: unknown
  oldString?: unknown
  newString?: unknown
  replaceAll?: unknown
  edits?: unknown
  [alias: string]: unknown
}

/** Offsets into the file's text with LF line ends. */
interface EditSpan {
  start: number
  end: number
  oldText: string
  newText: string
}

/** Where the file now reads otherwise, with a little around it. */
export interface ChangedPlace {
  /** Of the first line shown. */
  line: number
  text: string
}

interface EditedText {
  ok: true
  text: string
  replacements: number
  changes: ChangedPlace[]
}

const refused = (errorCode: string, error: string, more?: Partial<RefusedEdit>): RefusedEdit => ({
  ok: false,
  errorCode,
  error,
  ...more,
})

// ---- Arguments -------------------------------------------------------------------------------------------------

export function normalizeEditArgs(args: EditArgs): EditArgs {
  return {
    ...args,
    filePath: args.filePath || args.path || args.file || args.filename,
    oldString: args.oldString ?? args.old_string,
    newString: args.newString ?? args.new_string,
    replaceAll: isReplaceAllFlag(args.replaceAll ?? args.replace_all),
    edits: args.edits ?? args.replacements,
  }
}

const isReplaceAllFlag = (value: unknown) => value === true || value === 'true' || value === 1

export function collectFileEdits(args: EditArgs): { ok: true; filePath: unknown; edits: EditItem[] } | RefusedEdit {
  const { filePath, oldString, newString, replaceAll, edits: field } = normalizeEditArgs(args)
  const edits = parseEditsField(field)
  if (!Array.isArray(edits)) return edits
  if (oldString && typeof oldString === 'string' && typeof newString === 'string')
    edits.push({ oldText: oldString, newText: newString, replaceAll: replaceAll === true })
  if (edits.length > 0) return { ok: true, filePath, edits }
  return refused('FS_EDIT_EMPTY_OLD', '缺少 oldString / edits。请从最近一次 fs_read_file 原文复制要替换的片段', {
    suggestedFix: '提供 oldString+newString，或 edits[{oldText,newText}]',
  })
}

/** As the user reads them. */
export function describeEdits(args: EditArgs): string {
  const collected = collectFileEdits(args)
  if (!collected.ok) return ''
  const marked = (sign: string, text: unknown) => textOf(text).replace(/^/gm, `${sign} `) // none was checked yet
  return collected.edits.map(({ oldText, newText }) => `${marked('-', oldText)}\n${marked('+', newText)}`).join('\n\n')
}

function parseEditsField(field: unknown): EditItem[] | RefusedEdit {
  let value = field
  if (typeof field === 'string' && field) {
    try {
      value = JSON.parse(field)
    } catch {
      return refused('FS_EDIT_BAD_EDITS', 'edits 不是合法 JSON', {
        suggestedFix: 'edits 须为数组，每项含 oldText/newText（或 oldString/newString）',
      })
    }
  }
  if (value === undefined || value === null || value === '') return []
  if (typeof value !== 'object')
    return refused('FS_EDIT_BAD_EDITS', 'edits 必须是数组', {
      suggestedFix: '多个不相交改动放在 edits[]，均对原文件匹配',
    })
  const items: (Record<string, unknown> | null)[] = Array.isArray(value) ? value : [value]
  return items.flatMap((item) => {
    if (typeof item !== 'object' || item === null) return []
    // `applyFileEdits` refuses what is no text.
    const oldText = (item.oldText ?? item.oldString ?? item.old_string) as string
    const newText = (item.newText ?? item.newString ?? item.new_string) as string
    return { oldText, newText, replaceAll: isReplaceAllFlag(item.replaceAll ?? item.replace_all) }
  })
}

// ---- Replacing -------------------------------------------------------------------------------------------------

const BYTE_ORDER_MARK = '\uFEFF'
const toLf = (text: string) => text.replace(/\r\n?/g, '\n')

/**
 * Every edit is matched against the text as it was given, never against the result of an earlier one, and whatever the
 * line ends are. Nothing but the edited lines changes.
 */
function applyFileEdits(text: string, edits: readonly EditItem[]): EditedText | RefusedEdit {
  if (edits.length === 0) return emptyOldText()
  const mark = text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : ''
  // A read shows the mark, and whoever copies the first line may or may not have it.
  const given = (part: string) => (mark && part.startsWith(mark) ? part.slice(1) : part)
  const own = text.slice(mark.length)
  const source = toLf(own)
  const findFuzzySpans = createFuzzyFinder(source)

  const spans: EditSpan[] = []
  for (const [index, edit] of edits.entries()) {
    if (!edit.oldText || typeof edit.oldText !== 'string') return emptyOldText()
    if (typeof edit.newText !== 'string') return refused('FS_EDIT_INVALID_NEW', 'newString 必须是字符串')
    const oldText = toLf(given(edit.oldText))
    const newText = given(edit.newText)
    if (!oldText) return emptyOldText()
    if (oldText === toLf(newText)) return refused('FS_EDIT_NO_CHANGE', 'oldString 与 newString 相同')

    let found = findExactSpans(source, oldText)
    if (found.length === 0) found = findFuzzySpans(oldText)
    if (found.length === 0)
      return refused(
        'FS_EDIT_NOT_FOUND',
        `第 ${index + 1} 处 oldText 在文件中未找到。各 edits 均对原文件匹配，不要依赖前一处改动。`,
        {
          suggestedFix:
            '从最近一次 fs_read_file 原样复制；oldText 尽量短但须唯一，不要垫大段未改区域。可用轻度模糊（引号/破折号/行尾空白）',
        },
      )
    if (found.length > 1 && !(edit.replaceAll && edits.length === 1))
      return refused(
        'FS_EDIT_NOT_UNIQUE',
        `第 ${index + 1} 处 oldText 匹配 ${found.length} 处。请扩大上下文使替换唯一，或单处改动时设 replaceAll=true。`,
        {
          suggestedFix: '加入前后若干行使 oldText 唯一；同一文件多处不相交改动放入一次 fs_edit 的 edits[]',
          occurrences: found.length,
        },
      )
    for (const [start, end] of found) {
      const own = source.slice(start, end)
      const isExact = own === oldText
      spans.push({
        start,
        end,
        oldText: own,
        newText: isExact ? newText : keepOwnCharacters(own, oldText, toLf(newText)),
      })
    }
  }

  spans.sort((a, b) => a.start - b.start || a.end - b.end)
  const inOwn = createOffsetMap(own, source)
  const edited = createChangedText(mark)
  let at = 0
  let last = 0
  for (const { start, end, oldText, newText } of spans) {
    if (start < last)
      return refused(
        'FS_EDIT_OVERLAP',
        'edits 存在重叠或嵌套。每条 oldText 对原文件匹配且不得重叠；邻近改动请合并为一条。',
        { suggestedFix: '把同一块的改动合成一个 oldText/newText' },
      )
    last = end
    const [from, to] = [inOwn(start), inOwn(end)]
    edited.keep(own.slice(at, from))
    const former = own.slice(from, to)
    edited.change(former, rewriteLines(former, oldText, newText, lineEndAt(own, from)))
    at = to
  }
  edited.keep(own.slice(at))
  return { ok: true, ...edited.finish(), replacements: spans.length }
}

/** Offsets into the text with LF line ends as offsets into the text itself. They must be asked for in rising order. */
function createOffsetMap(own: string, source: string) {
  let seen = 0
  let dropped = 0
  return (offset: number) => {
    if (own.length === source.length) return offset
    for (; seen < offset; seen++) if (own[seen + dropped] === '\r' && own[seen + dropped + 1] === '\n') dropped++
    return offset + dropped
  }
}

/** What a new line at this place ends with: the same as its neighbours. */
function lineEndAt(text: string, at: number): string {
  const next = text.indexOf('\n', at)
  const feed = next < 0 ? text.lastIndexOf('\n', at) : next
  if (feed < 0) return text.includes('\r') ? '\r' : '\n'
  return text[feed - 1] === '\r' ? '\r\n' : '\n'
}

/**
 * Lines that the edit only repeats stay as they stand in the file, down to their ends and to the quotes or blanks in
 * which `oldText` differs from them.
 */
function rewriteLines(own: string, oldText: string, newText: string, lineEnd: string): string {
  const [ownParts = [], newParts = []] = [own, newText].map((text) => text.split(/(\r\n?|\n)/)) // line, end, line, …
  const newLines = newParts.filter((_, at) => at % 2 === 0)
  const kept = new Map(findCommonLines(oldText.split('\n'), newLines).map(([before, after]) => [after, before]))
  return newParts
    .map((part, at) => {
      const isEnd = at % 2
      const before = kept.get((at - isEnd) / 2)
      const unchanged = before === undefined ? undefined : ownParts[2 * before + isEnd]
      return unchanged ?? (isEnd && part !== '\r' ? lineEnd : part)
    })
    .join('')
}

// ---- What has changed ------------------------------------------------------------------------------------------

const LINES_AROUND = 2
/** The model has just written the new text, so of a long one it sees the two ends. */
const SHOWN_LINES = 12
const SHOWN_PLACES = 8
const SHOWN_LINE_CHARS = 200

/** Puts the new text together, and notes which lines of it are new. */
function createChangedText(start: string) {
  const parts = [start]
  const places: [first: number, last: number][] = []
  let line = 0
  const add = (part: string) => {
    parts.push(part)
    for (let feed = part.indexOf('\n'); feed >= 0; feed = part.indexOf('\n', feed + 1)) line++
  }
  return {
    keep: add,
    change(former: string, part: string) {
      const shorter = Math.min(former.length, part.length)
      let start = 0
      while (start < shorter && former[start] === part[start]) start++
      let end = 0
      while (end < shorter - start && former.at(-1 - end) === part.at(-1 - end)) end++
      add(part.slice(0, start))
      const first = line
      add(part.slice(start, part.length - end))
      const before = places.at(-1)
      if (before && first - before[1] <= 2 * LINES_AROUND) before[1] = line
      else places.push([first, line])
      add(part.slice(part.length - end))
    },
    finish() {
      const text = parts.join('')
      const lines = text.split(/\r?\n/)
      const changes = places.slice(0, SHOWN_PLACES).map(([first, last]): ChangedPlace => {
        const from = Math.max(0, first - LINES_AROUND)
        const shown = lines
          .slice(from, last + LINES_AROUND + 1)
          .map((row) => row.slice(0, SHOWN_LINE_CHARS).toWellFormed())
        const hidden = shown.length - SHOWN_LINES
        if (hidden > 1) shown.splice(SHOWN_LINES / 2, hidden, `…（${hidden} 行）`)
        return { line: from + 1, text: shown.join('\n') }
      })
      return { text, changes }
    },
  }
}

const emptyOldText = () =>
  refused('FS_EDIT_EMPTY_OLD', 'oldString 不能为空', {
    suggestedFix: '从最近一次 fs_read_file 原文复制要替换的片段；多处改动用 edits[]，每条 oldText 尽量短但须唯一',
  })

type Range = [start: number, end: number]

function findExactSpans(source: string, needle: string): Range[] {
  const found: Range[] = []
  for (let at = source.indexOf(needle); at >= 0; at = source.indexOf(needle, at + needle.length))
    found.push([at, at + needle.length])
  return found
}

/** Finds whole lines that differ only in kinds of quotes, dashes and spaces, or in blanks at their ends. */
function createFuzzyFinder(source: string) {
  let lines: { start: number; end: number; folded: string }[] | undefined

  return (needle: string): Range[] => {
    const wanted = normalizeForFuzzyMatch(needle)
    if (!wanted) return []
    if (!lines) {
      let start = 0
      lines = source.split('\n').map((line) => {
        const row = { start, end: start + line.length, folded: foldLine(line) }
        start = row.end + 1
        return row
      })
    }
    const wantedLines = wanted.split('\n')
    const found: Range[] = []
    for (let first = 0; first + wantedLines.length <= lines.length; first++)
      if (wantedLines.every((line, offset) => lines![first + offset]!.folded === line))
        found.push([lines[first]!.start, lines[first + wantedLines.length - 1]!.end])
    return found
  }
}

function normalizeForFuzzyMatch(text: string): string {
  return text.split('\n').map(foldLine).join('\n')
}

// ---- Editing a file --------------------------------------------------------------------------------------------

export interface EditableText {
  /** Null: there is nothing to read. */
  data: string | null
  /** Only the beginning of the file. */
  truncated: boolean
  /** Null: `data` would not give back every byte of the file and must never be written to it. */
  encoding: string | null
}

/**
 * From a read in base64. Text that was decoded on the way no longer shows in which encoding the file was; `wanted` is the
 * one in which its agent has read it.
 */
export function toEditableText(
  read: { data?: string | null; truncated?: boolean } | null | undefined,
  wanted?: string,
): EditableText {
  const truncated = read?.truncated === true
  if (typeof read?.data !== 'string') return { data: null, truncated, encoding: null }
  const bytes = Buffer.from(read.data, 'base64')
  const file = truncated ? null : textOfFile(bytes, wanted)
  return { data: file?.text ?? '', truncated, encoding: file && isExact(file, bytes) ? file.encoding : null }
}

export interface EditFileOps<Written extends object> {
  readUtf8(filePath: string, maxBytes: number): Promise<EditableText>
  /** With the text just read, so that the write needn't read it again. */
  writeUtf8(
    filePath: string,
    data: string,
    writeOpts: { undoBeforeText: string; encodingRead: string },
  ): Promise<Written>
  /** Added to every refusal. */
  extra?: object
}

/** Reading and writing are two steps: the caller keeps other writes of the file away meanwhile. */
export async function runEditFile<Written extends object>(raw: EditArgs, ops: EditFileOps<Written>) {
  const args = normalizeEditArgs(raw)
  const filePath = String(args.filePath ?? '')
  if (!filePath.trim()) throw codedError('FS_EDIT_MISSING_PATH', 'fs.edit_file 缺少 filePath')
  const refuse = (refusal: RefusedEdit) => ({ ...refusal, ...ops.extra })

  let read: EditableText
  try {
    read = await ops.readUtf8(filePath, ABSOLUTE_READ_MAX_BYTES)
  } catch (error) {
    return refuse(missingFile(error))
  }
  const { data, truncated, encoding } = read
  if (data === null) return refuse(missingFile(null))
  if (truncated)
    return refuse(
      refused('FS_EDIT_TOO_LARGE', '文件超过可编辑大小上限', {
        suggestedFix: '对该文件改用 fs_write_file，或先缩小文件',
      }),
    )
  if (!encoding)
    return refuse(
      refused(
        'FS_EDIT_NOT_UTF8',
        '文件不是 UTF-8 编码（可能是 GBK 等编码或二进制文件），按文本替换会损坏文件里的其它字符，已放弃本次编辑',
        {
          suggestedFix: BY_SCRIPT,
        },
      ),
    )

  const edited = applyEditFromArgs(data, args)
  if (!edited.ok) return refuse(edited)
  const written = await ops.writeUtf8(filePath, edited.text, { undoBeforeText: data, encodingRead: encoding })
  const { replacements, changes } = edited
  return { ...written, replacements, operation: 'edit' as const, changes }
}

function missingFile(error: unknown): RefusedEdit {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: string }
  return refused(String(code || 'FS_EDIT_MISSING_FILE'), message || '文件不存在或无法读取', {
    suggestedFix: '确认路径存在；新建文件请用 fs_write_file',
  })
}

export function applyEditFromArgs(text: string, args: EditArgs) {
  const collected = collectFileEdits(args)
  return collected.ok ? applyFileEdits(text, collected.edits) : collected
}
