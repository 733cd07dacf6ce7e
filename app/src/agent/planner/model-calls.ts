// The planner's own questions to the model, each a single request, and what of a reply goes back to the core.
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { PlannerLlmBody } from '../../foundation/core-client/planner-protocol.ts'
import { completeOnce } from '../../foundation/llm/llm-complete.ts'
import { type LlmReconnectWait, runWithLlmReconnectRetry } from '../../foundation/llm/llm-reconnect-retry.ts'
import { buildLlmHeadersFromConfig } from '../../foundation/llm/llm-request.ts'
import { estimateLlmRoundUsage } from '../../foundation/llm/llm-usage-stats.ts'
import { stripToolCallMarkup } from '../catalog/tool-call-fallback.ts'
import { currentEndpoint, resolveChatUrl } from '../run/run-setup.ts'
import { replyHasToolCallMarkup } from '../turn/turn-delivery.ts'
import type { PlannerRun } from './planner-run.ts'

/**
 * Sends the planner's questions as single chat completions and turns each reply into the text that
 * its step reports. fetchReview and fetchSynthesis both go through fetchChatCompletion, which
 * waits out lost connections and books the token usage on the run. They differ in how they treat
 * odd content: a review is returned untouched, while a synthesis that holds tool-call markup
 * becomes an empty string. Such replies are only logged through run.warn; a request that fails for
 * good rejects to the caller.
 */
const QUOTED_CHARS = 200

const quoted = (reply: string) => `原始前 200 字：${JSON.stringify(reply.slice(0, QUOTED_CHARS))}`

function announceWait(run: PlannerRun, { attempt, waitMs, error }: LlmReconnectWait) {
  // The log shows at least one second: 400 ms rounds to 0 and is lifted to 1, and 2600 ms shows as
  // 3. The event below carries the exact waitMs.
  run.warn(`模型接口连接中断，${Math.max(1, Math.round(waitMs / 1000))}s 后自动重试（第 ${attempt} 次）`)
  run.emit({ phase: 'llm_reconnect_wait', data: { runId: run.runId, attempt, waitMs, error: messageOf(error) } })
}

export async function fetchChatCompletion(run: PlannerRun, body: PlannerLlmBody) {
  const { signal, loopSpec } = run
  const { coreBridge } = run.loopOptions
  // Passed on as a function, so a further attempt works out endpoint, URL and headers again.
  function ask() {
    const llm = currentEndpoint(run.loopOptions, body.model)
    const request = { url: resolveChatUrl(llm.baseUrl), llm: { ...llm, headers: buildLlmHeadersFromConfig(llm) } }
    return completeOnce({ ...request, body, signal, coreBridge })
  }
  const answer = await runWithLlmReconnectRetry(ask, {
    signal,
    baseDelayMs: loopSpec.llmRetryBaseMs,
    maxDelayMs: loopSpec.llmMaxRetryDelayMs,
    maxWaitMs: loopSpec.llmReconnectMaxWaitMs,
    onWait: (wait) => announceWait(run, wait),
  })
  // Only a missing usage is replaced by an estimate; a reported one is booked as it came.
  const usage = answer.usage ?? estimateLlmRoundUsage(body, answer)
  if (usage) run.addPlannerUsage(usage, body.model)
  return { content: answer.content, reasoning: answer.reasoning ?? '' }
}

/** As it came, even when empty: whatever stood in for it would be read as the verdict. */
export async function fetchReview(run: PlannerRun, body: PlannerLlmBody): Promise<string> {
  const { content, reasoning } = await fetchChatCompletion(run, body)
  // The two branches differ in the log line alone. Markup beside an "accepted" key stays silent,
  // because a verdict can still be read there.
  if (!content.trim() && reasoning.trim())
    run.warn('验收轮上游只回了思考（content 为空），本轮判定按「未给出结论」处理')
  else if (replyHasToolCallMarkup(content) && !/"accepted"\s*:/.test(content))
    run.warn(`验收轮正文含工具调用标记（没有 accepted 判定）。${quoted(content)}`)
  return content
}

/** Empty when the user could not be shown it; the core then asks again. */
export async function fetchSynthesis(run: PlannerRun, body: PlannerLlmBody): Promise<string> {
  const { content, reasoning } = await fetchChatCompletion(run, body)
  // Tested before the stripping below, which would also remove the markup that this test looks
  // for.
  if (replyHasToolCallMarkup(content)) {
    run.warn(`汇总轮正文含残留工具调用标记（剥除后会吃掉整段），按空正文交给 core 重问。${quoted(content)}`)
    return ''
  }
  const text = stripToolCallMarkup(content)
  if (!text.trim())
    run.warn(`汇总轮没有可用正文（${reasoning.trim() ? '只有思考通道' : '既无正文也无思考'}），按空正文交给 core 重问`)
  return text
}
