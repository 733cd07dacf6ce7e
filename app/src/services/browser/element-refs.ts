// The handle by which the model names an element: `ref-3@s1` is the fourth element of the snapshot s1.
// Page scripts import it too, so it needs no Node.js.
import { fieldsOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'

export const REF_ATTRIBUTE = 'data-zolvar-ref'
export const REF_FORMAT_HINT = 'ref-0@s1'
const REF_RE = /^ref-(\d{1,6})@(s[0-9a-z]{1,12})$/
const SNAPSHOT_ID_RE = /^s[0-9a-z]{1,12}$/

export const REF_FAILURE = {
  MALFORMED: 'REF_MALFORMED',
  NO_SNAPSHOT: 'REF_NO_SNAPSHOT',
  EXPIRED: 'REF_EXPIRED',
} as const
const REF_FAILURE_CODES: readonly unknown[] = Object.values(REF_FAILURE)
const REF_FAILURE_FIX =
  'ref 属于产生它的那次 snapshot：页面跳转或再次 snapshot 后即失效。请重新 browser_snapshot 取新 ref，或改用 CSS selector。'

export type RefFailure = {
  ok: false
  reason: 'malformed' | 'no_snapshot' | 'expired'
  errorCode: (typeof REF_FAILURE)[keyof typeof REF_FAILURE]
  /** As it was received. */
  ref: string
  snapshotId?: string
  currentSnapshotId?: string
  error: string
}

/** One count for the whole process, so that the ids of two sessions never meet. */
let snapshotCount = 0

export const mintSnapshotId = () => `s${(++snapshotCount).toString(36)}`

export function normalizeSnapshotId(value: unknown): string | null {
  const id = trimmed(value)
  return SNAPSHOT_ID_RE.test(id) ? id : null
}

export const formatRef = (seq: number, snapshotId: string) => `ref-${seq}@${snapshotId}`

export function parseRef(value: unknown): { seq: number; snapshotId: string } | null {
  const [, seq, snapshotId] = REF_RE.exec(trimmed(value)) ?? []
  return snapshotId ? { seq: Number(seq), snapshotId } : null
}

/** Null for what is no ref, so no other text ever becomes part of a selector. */
export const refSelector = (ref: unknown) => (parseRef(ref) ? `[${REF_ATTRIBUTE}="${trimmed(ref)}"]` : null)

export function checkRefOrigin(
  given: unknown,
  current: unknown,
): { ok: true; seq: number; snapshotId: string } | RefFailure {
  const ref = textOf(given)
  const parsed = parseRef(ref)
  if (!parsed) {
    const error = `ref 格式非法："${ref}"；应直接使用 browser_snapshot 返回的 ref（形如 ${REF_FORMAT_HINT}）`
    return { ok: false, reason: 'malformed', errorCode: REF_FAILURE.MALFORMED, ref, error }
  }
  const { snapshotId } = parsed
  const currentSnapshotId = normalizeSnapshotId(current)
  if (!currentSnapshotId) {
    const error = `本会话尚无有效的 snapshot（ref 来自 ${snapshotId} 已不可用）；请先调用 browser_snapshot 再操作 ref`
    return { ok: false, reason: 'no_snapshot', errorCode: REF_FAILURE.NO_SNAPSHOT, ref, snapshotId, error }
  }
  if (snapshotId === currentSnapshotId) return { ok: true, ...parsed }
  const error = `ref 已失效：它来自 snapshot ${snapshotId}，当前已是 ${currentSnapshotId}；请重新 browser_snapshot 取新 ref，或改用 CSS selector`
  return { ok: false, reason: 'expired', errorCode: REF_FAILURE.EXPIRED, ref, snapshotId, currentSnapshotId, error }
}

export const isRefFailureError = (result: { errorCode?: unknown }) => REF_FAILURE_CODES.includes(result.errorCode)

/** What the service knows of the session in which a ref failed. */
export interface RefFailureContext {
  engine: string
  instanceId: string
  url?: string
  refEpoch?: number
  navigatedSinceSnapshot: boolean
}

/** Any other result comes back as it is. A ref failure is final: no other engine or attempt could do better. */
export function enrichRefFailure<Result extends Record<string, unknown>>(
  result: Result,
  context: RefFailureContext,
): Result {
  if (!isRefFailureError(result)) return result
  const prior = fieldsOf(result.diagnostics)
  const facts = {
    engine: result.engine ?? context.engine,
    instanceId: context.instanceId,
    url: result.url || prior.url || context.url || '',
    refEpoch: context.refEpoch ?? result.refEpoch ?? prior.refEpoch,
    navigatedSinceSnapshot: context.navigatedSinceSnapshot,
  }
  return {
    ...result,
    ...facts,
    retryable: false,
    suggestedFix: result.suggestedFix || REF_FAILURE_FIX,
    diagnostics: {
      ...prior,
      ...facts,
      snapshotId: result.snapshotId ?? prior.snapshotId,
      currentSnapshotId: result.currentSnapshotId ?? prior.currentSnapshotId,
    },
  }
}

export const refLifecycleNote = ({ example = REF_FORMAT_HINT } = {}) =>
  `ref 自带 origin 身份（形如 ${example}），只对产生它的那次 snapshot 有效：页面跳转后旧 ref 报 REF_NO_SNAPSHOT（新文档里没有 snapshot 印章），同一文档内再次 snapshot 后旧 ref 报 REF_EXPIRED（origin 已不是当前 snapshot）；两种情况都请重新 browser_snapshot 取新 ref`
