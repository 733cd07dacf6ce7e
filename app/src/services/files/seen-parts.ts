// How far an agent has seen the files that one answer of a tool can't hold, so that a chapter isn't replaced by its first
// half.
import { codedError } from '../../foundation/base/coded-error.ts'
import { isRecord } from '../../foundation/base/unknown-value.ts'

const SESSIONS_KEPT = 200
/** Of one conversation. */
const PATHS_STORED = 200

interface SeenParts {
  /** A later run no longer has before it what an earlier one has read, but maybe an answer that was made from it. */
  runId: string
  /** By path: the bytes seen from the start on, without a gap. Infinity: nothing is left to see. */
  seenTo: Map<string, number>
}

const sessions = new Map<string, SeenParts>()

export const pathsSeenInPart = (sessionId: string): string[] =>
  [...(sessions.get(sessionId)?.seenTo ?? [])]
    .filter(([, seen]) => seen !== Number.POSITIVE_INFINITY)
    .map(([path]) => path)
    .slice(-PATHS_STORED)

/** Begins to count anew. */
export function noteSeenInPart(sessionId: string, runId: string, paths: readonly string[]): SeenParts {
  const parts = { runId, seenTo: new Map(paths.map((path) => [path, 0])) }
  sessions.delete(sessionId)
  sessions.set(sessionId, parts)
  if (sessions.size > SESSIONS_KEPT) sessions.delete(sessions.keys().next().value!)
  return parts
}

/** `result` is a tool's as the model gets it. Only one of a text file that was read counts. */
export function noteShownToAgent(sessionId: string, runId: string, result: unknown) {
  if (!isRecord(result)) return
  const { path, data, encoding, offset, size, nextOffset } = result
  if (typeof path !== 'string' || typeof data !== 'string' || encoding !== 'utf8') return
  if (typeof offset !== 'number' || typeof size !== 'number') return
  let parts = sessions.get(sessionId)
  if (parts?.runId !== runId) parts = noteSeenInPart(sessionId, runId, pathsSeenInPart(sessionId))
  const end = typeof nextOffset === 'number' ? nextOffset : offset + Buffer.byteLength(data)
  const before = parts.seenTo.get(path) ?? 0
  const seen = offset <= before ? Math.max(before, end) : before
  parts.seenTo.set(path, seen >= size ? Number.POSITIVE_INFINITY : seen)
}

/** Refuses once: whoever writes again after that knows what he does. */
export function assertSeenToItsEnd(sessionId: string, path: string) {
  const seenTo = sessions.get(sessionId)?.seenTo
  const seen = seenTo?.get(path) ?? Number.POSITIVE_INFINITY
  if (seen === Number.POSITIVE_INFINITY) return
  seenTo!.set(path, Number.POSITIVE_INFINITY)
  throw codedError('FILE_SEEN_IN_PART', `这个文件你只读了一部分，整篇写入会丢掉没读到的内容，所以没有覆盖：${path}`, {
    retryable: false,
    suggestedFix: `用 fs_read_file 从 offset=${seen} 读到末尾再写，或用 fs_edit 只改要改的地方；确实要整篇换掉，就再写一次`,
  })
}
