// Keeps a remark such as "// ... rest of the code unchanged" from replacing the text that it stands for.
import { codedError } from '../../foundation/base/coded-error.ts'
import { findCommonLines } from './common-lines.ts'
import { turnOfSession } from './session-turn.ts'

const SIGN = String.raw`(?://|#|--|%|;|\{?/\*|<!--)`
/** Before a name or a bracket they are code. */
const DOTS = String.raw`(?:\.{3}|…+)(?![\w.…$({[])`
const WORDS = [
  '不变',
  '原样',
  '同[上前原]',
  '省略(?!号)',
  '未[修更]?改',
  '没有?[改变]',
  '(?:其[余他它]|剩余|[剩余]下|以下|[原现]有|与原).*(?:代码|函数|方法|内容|部分|相同|一[样致]|…)',
  'no changes',
  String.raw`\b(?:unchanged|untouched|omitted)\b(?!,)`,
  String.raw`\b(?:rest|remaining|existing|previous|original|other|else)\b.*\b(?:code|file|functions|methods|content|chapter|here|the same|as (?:before|it|they|is))\b`,
].join('|')
/**
 * A comment of its own line that begins with dots, or speaks of what is left out or stays the same. In a document it stands
 * in brackets or after dots.
 */
const REMARK_RE = new RegExp(
  String.raw`^(?:${SIGN}\s*${DOTS}|(?:${SIGN}|${DOTS}|(?=[*_]*[[(（【].*[\])）】][*_]*$)).*(?:${WORDS}))`,
  'i',
)
/** In code a remark in any language, unless new code follows: it then speaks of that. */
const ENDS_IN_DOTS_RE = new RegExp(String.raw`^${SIGN}.*(?:\.{3}|…)\s*(?:\*/\}?|-->)?$`)
/** There it may be a heading, or what somebody says. */
const TEXT_RE = /\.(?:md|markdown|txt)$/i
/** Nothing else looks like it, so it stands for the rest also where more is new than gone. Dots alone may be an example's. */
const SURE_RE = new RegExp(`${DOTS}.*(?:${WORDS})`, 'i')
const FILES_KEPT = 1000

/** By conversation and path: the turn that was refused and may write now. */
const refusedIn = new Map<string, string>()

/** What is only indented anew is kept. */
const rowsOf = (text: string) => text.split(/\r\n?|\n/).map((row) => row.trim())
/** Blank lines and lone brackets stand anywhere. */
const linesOf = (text: string) => rowsOf(text).filter((row) => /[\p{L}\p{N}…]|\.{3}/u.test(row))

/** A remark is new, and between the lines around it that were kept stood more than now. */
function findRemarkForRest(path: string, before: string, after: string): string | undefined {
  const rows = rowsOf(after)
  const isCode = !TEXT_RE.test(path)
  const isRemark = (row: string, next = '') =>
    REMARK_RE.test(row) || (isCode && ENDS_IN_DOTS_RE.test(row) && before.includes(next))
  const remarks = new Set(rows.filter((row, i) => isRemark(row, rows[i + 1]) && !before.includes(row)))
  if (!remarks.size) return undefined
  const [old, lines] = [linesOf(before), linesOf(after)]
  let [oldAt, at] = [-1, -1]
  for (const [nextOld, next] of [...findCommonLines(old, lines), [old.length, lines.length] as const]) {
    const isForRest = (line: string) => remarks.has(line) && nextOld - oldAt > (SURE_RE.test(line) ? 1 : next - at)
    const remark = lines.slice(at + 1, next).find(isForRest)
    if (remark) return remark
    ;[oldAt, at] = [nextOld, next]
  }
  return undefined
}

/** Refuses once a turn: whoever writes again in it means what he writes. */
export function assertRestWritten(sessionId: string, path: string, before: string, after: string) {
  const remark = findRemarkForRest(path, before, after)
  const place = `${sessionId}\n${path}`
  const turn = turnOfSession(sessionId)
  if (!remark || refusedIn.get(place) === turn) return
  refusedIn.delete(place)
  refusedIn.set(place, turn)
  if (refusedIn.size > FILES_KEPT) refusedIn.delete(refusedIn.keys().next().value!)
  throw codedError('REST_LEFT_OUT', `「${remark}」会代替文件里其余的内容，所以没有写入：${path}`, {
    retryable: false,
    suggestedFix: '用 fs_edit 只改要改的地方，或写出完整的内容；这一行确实是文件的内容，就再写一次',
  })
}
