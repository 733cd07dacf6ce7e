// Reads the reviewer's answer, also when it is fenced, wrapped in prose or cut off by the token limit.

import { closeTruncatedJson } from '../../foundation/base/model-json.ts'
import { parseJsonOrUndefined } from '../../foundation/base/unknown-value.ts'

/** What the model is asked for; it may have written anything. */
export type ReviewerAnswer = Partial<
  Record<'accepted' | 'acceptancePlan' | 'reason' | 'note' | 'missing' | 'nextAction', unknown>
>

function objectIn(text: string): ReviewerAnswer | null {
  const value = parseJsonOrUndefined(text)
  return typeof value === 'object' ? value : null
}

/** Null when the text ends before its verdict. */
function inferReviewerFromPartial(text: string): ReviewerAnswer | null {
  const verdict = /"accepted"\s*:\s*(true|false)/i.exec(text)?.[1]
  if (!verdict) return null
  const accepted = verdict.toLowerCase() === 'true'
  const written = /"reason"\s*:\s*"((?:[^"\\]|\\.)*)/s.exec(text)?.[1] ?? ''
  const reason = parseJsonOrUndefined(`"${written}"`) ?? written
  return {
    accepted,
    acceptancePlan: [],
    reason: reason || (accepted ? 'Reviewer JSON 不完整，按已通过处理' : 'Reviewer JSON 被截断，按未通过处理'),
    missing: accepted ? [] : ['Reviewer 输出不完整'],
    nextAction: accepted ? '' : '请针对用户问题给出完整答复并补齐证据',
  }
}

export function extractReviewerJson(answer: string): ReviewerAnswer | null {
  const text = (/```(?:json)?(.*?)```/is.exec(answer)?.[1] ?? answer).trim()
  const fromBrace = text.slice(Math.max(0, text.indexOf('{')))
  return (
    objectIn(text) ??
    objectIn(fromBrace.slice(0, fromBrace.lastIndexOf('}') + 1)) ??
    objectIn(closeTruncatedJson(fromBrace)) ??
    inferReviewerFromPartial(fromBrace)
  )
}
