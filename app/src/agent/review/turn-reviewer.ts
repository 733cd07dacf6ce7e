// The optional second judgement of a turn: another model reads the user's goal and the diffs, not the conversation.
// It only advises; whatever goes wrong with it leaves the verdict of the evidence as it is.
import { listOf, messageOf, oneLine } from '../../foundation/base/unknown-value.ts'
import type { ChatMessage } from '../../foundation/core-client/core-protocol.ts'
import { completeOnce } from '../../foundation/llm/llm-complete.ts'
import type { ApiConfig, ModelSettingsInput } from '../../foundation/settings/model-api-config.ts'
import { truncateText } from '../context/completion-fold.ts'
import { compactPlainText } from '../context/recall.ts'
import type { Trace } from '../turn/turn-delivery.ts'
import type { BrowserEvidence, DiagnosticsEvidence, ReadinessReason, ReadinessVerdict } from '../turn/turn-readiness.ts'
import { collectReviewerFileDiffs, type ReviewerFileEntry } from './reviewer-file-diffs.ts'
import { extractReviewerJson, type ReviewerAnswer } from './reviewer-json.ts'

/** For all requests of one review together. */
const REVIEWER_TIMEOUT_MS = 60_000
const REVIEW_MAX_TOKENS = 1600
const REPAIR_MAX_TOKENS = 1200
/**
 * Serves as the verdict's reason and as the entry that mergeReviewerIntoReadiness adds to
 * `reasons`; the types take it through `typeof`, so they follow a change made here.
 */
const REFUSED = 'reviewer_validation_failed'

/**
 * The keys of the answer are those that judgeReviewerOutcome reads and inferReviewerFromPartial
 * rebuilds, and consoleErrors, networkFailures and lastAssertion are those that describeBrowser
 * writes. A key renamed in one place must be renamed in the others.
 */
const REVIEWER_SYSTEM_PROMPT =
  '你是 Zolvar Agent 的独立 Reviewer。请根据用户目标和文件 diff 判断目标是否已经达成，不要依据聊天过程或模型自称已完成。' +
  '只输出一个合法的 JSON 对象，不要 Markdown，格式固定为：' +
  '{"accepted":true,"acceptancePlan":["验收项"],"reason":"一句话原因","missing":[],"nextAction":""}。' +
  '目标未达成时把 accepted 设为 false，并填写 missing 和 nextAction。不要要求不必要的额外工作；diff 已覆盖用户目标就应通过。' +
  '额外：如果 browser 证据显示与本次改动相关的页面运行时错误（consoleErrors 或 networkFailures 大于 0），' +
  '或最后一次断言未通过（lastAssertion 为 "failed"），不得通过，并在 missing 和 nextAction 里写明；' +
  '证据为空或明显与任务无关时不扣分。'

/**
 * When the text shows no verdict, the model is told to put `accepted` to true, so that trouble
 * with the form alone does not become a refusal.
 */
const REVIEWER_REPAIR_SYSTEM_PROMPT =
  '把输入改写成一个合法的 JSON 对象，只输出 JSON，不要 Markdown。固定字段：' +
  'accepted（布尔）、acceptancePlan（字符串列表）、reason（字符串）、missing（字符串列表）、nextAction（字符串）。' +
  '如果从原文无法判断是否通过，accepted 填 true，reason 填“Reviewer 格式修复无法可靠判断，跳过验收”。'

export interface ReviewerFacts {
  userTask: string
  trace: Trace
  diagnostics?: DiagnosticsEvidence | null
  browser?: BrowserEvidence | null
  planSummary?: string
}

export interface TurnReviewerOptions {
  settings: ModelSettingsInput
  facts: ReviewerFacts
  signal: AbortSignal
  log(line: string): void
}

export type ReviewerSkip = `reviewer_${'disabled' | 'no_diff' | 'aborted' | 'error' | 'no_json'}`
/**
 * `ok` is false for a refusal only. A skip shares `ok: true` with an acceptance, so whoever must
 * tell them apart has to look at `skipped` or `reason`.
 */
export type ReviewerVerdict =
  | { ok: true; skipped: true; reason: ReviewerSkip }
  | { ok: true; accepted: true; reason: 'reviewer_accepted'; reviewer: ReviewerAnswer }
  | { ok: false; reason: typeof REFUSED; note: string; reviewer: ReviewerAnswer }

/** The verdict of the evidence, with the reviewer's refusal when there is one. */
export interface TurnReadiness extends Omit<ReadinessVerdict, 'reason'> {
  reason: ReadinessReason | typeof REFUSED | null
  reasons?: string[]
  reviewer?: ReviewerAnswer
}

const skipped = (reason: ReviewerSkip): ReviewerVerdict => ({ ok: true, skipped: true, reason })

/** Null unless the reviewer is switched on and has a model and an address. */
function resolveReviewerConfig(settings: ModelSettingsInput): ApiConfig | null {
  const model = settings?.reviewerModel?.trim()
  const baseUrl = settings?.reviewerBaseUrl?.trim()
  // Nothing but a literal `true` switches it on, and a model or address of mere blanks counts as
  // missing. The key may be absent: it becomes an empty string and the review still goes ahead.
  if (settings?.reviewerEnabled !== true || !model || !baseUrl) return null
  return { model, baseUrl, apiKey: settings.reviewerApiKey?.trim() ?? '' }
}

// ---- What the reviewer reads ---------------------------------------------------------------------------------------

function describeDiagnostics({ hasErrors, errorCount, samples }: DiagnosticsEvidence) {
  // The given count wins over the number of samples: 7 errors with 3 samples read as 7, followed
  // by the three texts, while a count of 0 with 2 samples reads as 2. Without samples the text is
  // empty, and `hasErrors` alone can tell of errors.
  const text = samples.length ? `error ${errorCount || samples.length} 处：${samples.join('；')}` : ''
  return { hasErrors, text: compactPlainText(text, 800) }
}

function describeBrowser({
  consoleErrorCount,
  networkErrorCount,
  errors,
  lastAssertion,
  assertionSummary,
}: BrowserEvidence) {
  // Spreading a falsy value adds no key, so samples and assertion are absent from the JSON when
  // there are none. A summary goes along only with the assertion it explains.
  return {
    consoleErrors: consoleErrorCount,
    networkFailures: networkErrorCount,
    ...(errors.length > 0 && { errorSamples: errors.slice(0, 3).map((error) => compactPlainText(error, 160)) }),
    ...(lastAssertion && { lastAssertion }),
    ...(lastAssertion && assertionSummary && { assertionSummary: compactPlainText(assertionSummary, 160) }),
  }
}

/**
 * collectReviewerFileDiffs gives at most 12 files of about 3500 characters each, so the diffs come
 * to some 42,000 characters before JSON escapes them.
 */
function buildReviewerMessages(facts: ReviewerFacts, files: ReviewerFileEntry[]): ChatMessage[] {
  const payload = {
    userTask: truncateText(oneLine(facts.userTask), 1800, true), // what is asked for may stand at the end
    files,
    diagnostics: facts.diagnostics ? describeDiagnostics(facts.diagnostics) : null,
    planSummary: compactPlainText(facts.planSummary, 600),
    browser: facts.browser ? describeBrowser(facts.browser) : null,
  }
  return [
    { role: 'system', content: REVIEWER_SYSTEM_PROMPT },
    { role: 'user', content: `请审查以下变更是否满足用户目标：\n\n${JSON.stringify(payload, null, 2)}` },
  ]
}

/** Only the form is repaired: no new judgement is asked for. */
const buildRepairMessages = (answer: string): ChatMessage[] => [
  { role: 'system', content: REVIEWER_REPAIR_SYSTEM_PROMPT },
  { role: 'user', content: compactPlainText(answer, 2400) },
]

// ---- The review ----------------------------------------------------------------------------------------------------

const isJsonModeUnsupported = (error: unknown) =>
  /response_format|json_object|unsupported parameter/i.test(messageOf(error))

/**
 * Makes one to three requests: the review in JSON mode, the same without it if the service refuses
 * that mode, and a repair if no object can be read from the answer. Null when the repaired text
 * can't be read either.
 */
async function askReviewer(llm: ApiConfig, messages: ChatMessage[], signal: AbortSignal) {
  async function ask(body: object) {
    return (await completeOnce({ llm, signal, body: { model: llm.model, temperature: 0, ...body } })).content
  }
  const review = { max_tokens: REVIEW_MAX_TOKENS, messages }
  const answer = await ask({ ...review, response_format: { type: 'json_object' } }).catch((error) => {
    // `review` differs from the first request only in lacking `response_format`. Other errors, a
    // timeout among them, go up to runTurnReviewer, which turns them into a skip.
    if (isJsonModeUnsupported(error)) return ask(review)
    throw error
  })
  // The repair is a request of its own and is reached only when the first extraction gives null;
  // an answer cut off after its verdict is still read without it.
  return (
    extractReviewerJson(answer) ??
    extractReviewerJson(await ask({ max_tokens: REPAIR_MAX_TOKENS, messages: buildRepairMessages(answer) }))
  )
}

function judgeReviewerOutcome(reviewer: ReviewerAnswer | null): ReviewerVerdict {
  if (!reviewer) return skipped('reviewer_no_json')
  // The comparison is strict: a missing `accepted` or the string "true" counts as a refusal,
  // whereas an answer that could not be read at all was skipped above.
  if (reviewer.accepted === true) return { ok: true, accepted: true, reason: 'reviewer_accepted', reviewer }
  const reason = compactPlainText(reviewer.reason || reviewer.note || 'Reviewer 判定目标尚未可靠完成。', 500)
  const missing = listOf(reviewer.missing).map(oneLine).filter(Boolean).join('；')
  const nextAction = compactPlainText(reviewer.nextAction, 500)
  const lines = [
    `Reviewer 目标验收未通过：${reason}`,
    missing && `缺失项：${missing}`,
    nextAction && `下一步：${nextAction}`,
  ]
  return { ok: false, reason: REFUSED, note: lines.filter(Boolean).join('\n'), reviewer }
}

/** Never rejects. */
export async function runTurnReviewer({ settings, facts, signal, log }: TurnReviewerOptions): Promise<ReviewerVerdict> {
  const llm = resolveReviewerConfig(settings)
  if (!llm) return skipped('reviewer_disabled')
  const files = collectReviewerFileDiffs(facts.trace)
  if (!files.length) {
    log('[zolvar:reviewer] 跳过验收：本轮没有可用的文件 diff')
    return skipped('reviewer_no_diff')
  }
  // A stop that came before the first request has its own reason. One that makes a request fail
  // later ends in the catch below, as `reviewer_error`.
  if (signal.aborted) return skipped('reviewer_aborted')
  try {
    // One signal for the whole exchange: if the first answer takes 45 seconds, a repair has 15
    // left.
    const limit = AbortSignal.any([signal, AbortSignal.timeout(REVIEWER_TIMEOUT_MS)])
    // The `await` has to stand inside the `try`; a promise returned without it would reject past
    // the catch.
    return judgeReviewerOutcome(await askReviewer(llm, buildReviewerMessages(facts, files), limit))
  } catch (error) {
    log(`[zolvar:reviewer] 跳过验收：${messageOf(error)}`)
    return skipped('reviewer_error')
  }
}

/** A refusal overrides evidence that passed: a change that was made and checked may still be the wrong one. */
export function mergeReviewerIntoReadiness(base: ReadinessVerdict, verdict: ReviewerVerdict): TurnReadiness {
  // Skips and acceptances leave here alike, with the very object that came in.
  if (verdict.ok) return base
  const refused = { ...base, ok: false, skipped: false, surfaceToUser: true, reviewer: verdict.reviewer }
  // With no earlier reason the refusal supplies reason and note by itself. Otherwise `reason`
  // stays that of the evidence, through the spread, and the refusal comes second in `reasons` and
  // in the note.
  if (!base.reason) return { ...refused, reason: REFUSED, reasons: [REFUSED], note: verdict.note }
  return { ...refused, reasons: [base.reason, REFUSED], note: `${base.note}\n${verdict.note}` }
}
