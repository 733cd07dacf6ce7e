// Keeps a remark such as "// ... rest of the code unchanged" from replacing the text that it stands for.
import { codedError } from '../../foundation/base/coded-error.ts'
import { turnOfSession } from './session-turn.ts'

/**
 * A comment of its own line that speaks of the rest and says that it is left out, or the same. In a document it stands in
 * brackets or after dots.
 */
const REMARK_RE = new RegExp(
  String.raw`^[ \t]*(?://|#|--|%|;|\{?/\*|<!--|(?=\.{3}|…|\[.*\]$|\(.*\)$))` +
    String.raw`(?=.*(?:\b(?:rest of|remaining|existing|(?:other|previous) (?:code|functions|methods|content))\b|其余|其他|其它|剩余|原有|现有))` +
    String.raw`(?=.*(?:\.{3}|…|\b(?:unchanged|same|as before|omitted)\b|不变|省略|相同)).{1,100}$`,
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
