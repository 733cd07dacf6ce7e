// Keeps a remark such as "// ... rest of the code unchanged" from replacing the text that it stands for.
import { codedError } from '../../foundation/base/coded-error.ts'
import { turnOfSession } from './session-turn.ts'

const SIGN = String.raw`(?://|#|--|%|;|\{?/\*|<!--)`
/** Before a name or a bracket they are code. */
const DOTS = String.raw`(?:\.{3}|…+)(?![\w.…$({[])`
const WORDS = [
  '不变',
  '保持原样',
  '省略(?!号)',
  '未[修更]?改',
  '(?:其余|剩余|原有|现有)的?(?:代码|内容|部分)',
  'unchanged',
  'omitted',
  'as before',
  '(?:stays?|remains?) the same',
  '(?:existing|remaining|previous|other) code',
  'rest of',
  String.raw`(?:其[余他它]|剩余|原有|现有|\b(?:existing|remaining|previous|other)\b).*(?:\.{3}|…|相同)`,
].join('|')
/**
 * A short comment of its own line that begins with dots, or speaks of what is left out or stays the same. In a document it
 * stands in brackets or after dots.
 */
const REMARK_RE = new RegExp(
  String.raw`^[ \t]*(?=.{1,60}$)(?:${SIGN}\s*${DOTS}|(?:${SIGN}|${DOTS}|(?=[[(（【].*[\])）】]$)).*(?:${WORDS})).*$`,
  'gim',
)
const FILES_KEPT = 1000

/** By conversation and path: the turn that was refused and may write now. */
const refusedIn = new Map<string, string>()

/** Refuses once a turn: whoever writes again in it means what he writes. */
export function assertRestWritten(sessionId: string, path: string, before: string, after: string) {
  const remark = after.length < before.length && after.match(REMARK_RE)?.find((line) => !before.includes(line.trim()))
  const place = `${sessionId}\n${path}`
  const turn = turnOfSession(sessionId)
  if (!remark || refusedIn.get(place) === turn) return
  refusedIn.delete(place)
  refusedIn.set(place, turn)
  if (refusedIn.size > FILES_KEPT) refusedIn.delete(refusedIn.keys().next().value!)
  throw codedError('REST_LEFT_OUT', `「${remark.trim()}」会代替文件里其余的内容，所以没有写入：${path}`, {
    retryable: false,
    suggestedFix: '用 fs_edit 只改要改的地方，或写出完整的内容；这一行确实是文件的内容，就再写一次',
  })
}
