// How far an agent has seen the files that one answer of a tool can't hold, so that a chapter isn't replaced by its first
// half.
import { codedError } from '../../foundation/base/coded-error.ts'
import { isRecord } from '../../foundation/base/unknown-value.ts'
import { byteLengthIn } from './file-content.ts'
import { turnOfSession } from './session-turn.ts'

const SESSIONS_KEPT = 200
/** Of one conversation. */
const PATHS_KEPT = 1000

interface SeenPart {
  /** A later run no longer has before it what this one has read, but maybe an answer that was made from it. */
  runId: string
  /** The bytes seen from the start on, without a gap. Infinity: nothing is left to see. */
  to: number
  /** The turn that was refused and may write now. */
  refusedIn?: string
}

/** By conversation and path. Several runs of one may be at work at a time, such as the workers of a plan. */
const sessions = new Map<string, Map<string, SeenPart>>()

export const pathsSeenInPart = (sessionId: string): string[] =>
  [...(sessions.get(sessionId) ?? [])].filter(([, { to }]) => to !== Number.POSITIVE_INFINITY).map(([path]) => path)

function partsOf(sessionId: string) {
  const parts = sessions.get(sessionId) ?? new Map<string, SeenPart>()
  sessions.delete(sessionId)
  sessions.set(sessionId, parts)
  if (sessions.size > SESSIONS_KEPT) sessions.delete(sessions.keys().next().value!)
  return parts
}

/** In an earlier start of the program. */
export function noteSeenInPart(sessionId: string, paths: readonly string[]) {
  for (const path of paths) partsOf(sessionId).set(path, { runId: '', to: 0 })
}

/** `result` is a tool's as the model gets it. Only one of a text file that was read counts. */
export function noteShownToAgent(sessionId: string, runId: string, result: unknown) {
  if (!isRecord(result)) return
  const { path, data, encoding, offset, size, nextOffset } = result
  if (typeof path !== 'string' || typeof data !== 'string' || typeof encoding !== 'string' || encoding === 'base64')
    return
  if (typeof offset !== 'number' || typeof size !== 'number') return
  const parts = partsOf(sessionId)
  const earlier = parts.get(path)
  const end = typeof nextOffset === 'number' ? nextOffset : offset + byteLengthIn(data, encoding)
  const before = earlier?.runId === runId ? earlier.to : 0
  const seen = offset <= before ? Math.max(before, end) : before
  parts.delete(path)
  parts.set(path, { runId, to: seen >= size ? Number.POSITIVE_INFINITY : seen })
  if (parts.size > PATHS_KEPT) parts.delete(parts.keys().next().value!)
}

/** Refuses once a turn: whoever writes again in it knows what he does. */
export function assertSeenToItsEnd(sessionId: string, path: string) {
  const part = sessions.get(sessionId)?.get(path)
  if (!part || part.to === Number.POSITIVE_INFINITY) return
  const seen = part.to
  if (part.refusedIn === turnOfSession(sessionId)) {
    part.to = Number.POSITIVE_INFINITY
    return
  }
  part.refusedIn = turnOfSession(sessionId)
  throw codedError('FILE_SEEN_IN_PART', `这个文件你只读了一部分，整篇写入会丢掉没读到的内容，所以没有覆盖：${path}`, {
    retryable: false,
    suggestedFix: `用 fs_read_file 从 offset=${seen} 读到末尾再写（前面的内容已不在对话里，就从头读），或用 fs_edit 只改要改的地方；确实要整篇换掉，就再写一次`,
  })
}
