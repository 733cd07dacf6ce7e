// What a research sub-agent is told, and the bounded summary that its coordinator gets back.
import { listOf, trimmed } from '../../foundation/base/unknown-value.ts'
import type { LoopResult } from '../run/loop-runner.ts'
import { textsBefore } from '../turn/turn-account.ts'
import { toolCallMarkupIndex } from '../turn/turn-delivery.ts'
import { buildTraceFactsDigest } from '../turn/turn-synthesis.ts'

const MAX_HINTS = 12

/**
 * Without a usable hint nothing is added, not even the title. The first empty string puts a blank
 * line before the title.
 */
function hintLines(title: string, hints: unknown): string[] {
  // Blank hints go before the cut, so they don't use up the 12 places.
  const lines = listOf(hints).map(trimmed).filter(Boolean).slice(0, MAX_HINTS)
  return lines.length ? ['', title, ...lines.map((hint) => `- ${hint}`)] : []
}

export function buildSubagentPrompt(task: string, hints: unknown): string {
  return [
    '你是只读调研子 Agent。只做调研，不改工作区，不要尝试任何写操作或执行副作用命令。',
    '',
    `调研任务：${task}`,
    ...hintLines('已知线索/起点：', hints),
    '',
    '要求：',
    '- 用最小够用的工具调用拿到事实；能一次带足 context 就别反复读同一处。',
    '- 结论先行，紧跟着列证据路径（形如 path:line），再按需补充细节。',
    '- 查不到就明确说「未找到」，并说明查过哪些范围；不要猜测、不要编造路径。',
    '- 不要输出与任务无关的探索过程，不要复述这个任务本身。',
  ].join('\n')
}

/**
 * Shorter than the first prompt, because `research` puts it after the earlier conversation and
 * only the new question has to be stated.
 */
export function buildFollowupPrompt(priorTask: string, task: string, hints: unknown): string {
  return [
    `这是对同一调研的追问（原任务：${priorTask}）。上文里你已查明的事实直接复用，不要重查。`,
    '',
    `追问：${task}`,
    ...hintLines('补充线索：', hints),
  ].join('\n')
}

const SUMMARY_HEAD_TRUNCATED_WITH_CONTENT = '（子 Agent 达到轮次/工具预算被截断，以下内容可能不完整）'
const SUMMARY_HEAD_TRUNCATED_WITH_TRACE =
  '（子 Agent 达到轮次/工具预算被截断，未给出正式结论；以下是它已完成的工具调用记录）'
const SUMMARY_HEAD_NO_CONCLUSION_WITH_TRACE = '（子 Agent 未给出结论；以下是它已完成的工具调用记录）'
const SUMMARY_HEAD_OVERFLOW_WITH_CONTENT = '（子 Agent 的上下文已满，本轮被截断，以下内容可能不完整）'
const SUMMARY_HEAD_OVERFLOW_WITH_TRACE = '（子 Agent 的上下文已满，没给出结论；以下是它已完成的工具调用记录）'
const SUMMARY_HEAD_TOOL_MARKUP_WITH_CONTENT =
  '（子 Agent 这一轮把工具调用写成了文本、并未真正执行（上游未返回结构化 tool_calls）；以下是标记之前的正文，可能不完整）'
const SUMMARY_HEAD_TOOL_MARKUP_WITH_TRACE =
  '（子 Agent 这一轮把工具调用写成了文本、并未真正执行（上游未返回结构化 tool_calls），因此没有结论；以下是它已完成的工具调用记录）'
const SUMMARY_TRUNCATED_NO_EVIDENCE =
  '（子 Agent 达到轮次/工具预算被截断，且未留下任何工具调用记录；建议缩小问题范围，或提高 subagentMaxRounds/subagentMaxToolCalls 后重派）'
const SUMMARY_NO_CONCLUSION = '（子 Agent 未产出结论，也没有留下任何工具调用记录）'
/**
 * Added after the cut, so a cut summary is longer than `maxChars` by this text.
 */
const SUMMARY_CUT_SUFFIX = '\n…（摘要已截断，完整内容见对话中该子 Agent 的折叠卡片）'

/** By the way in which the loop ended: its reason, and what is said before a conclusion, before mere facts, or alone. */
const ENDINGS = {
  markup: [
    'tool-markup',
    SUMMARY_HEAD_TOOL_MARKUP_WITH_CONTENT,
    SUMMARY_HEAD_TOOL_MARKUP_WITH_TRACE,
    SUMMARY_HEAD_TOOL_MARKUP_WITH_TRACE,
  ],
  budget: [
    'limit',
    SUMMARY_HEAD_TRUNCATED_WITH_CONTENT,
    SUMMARY_HEAD_TRUNCATED_WITH_TRACE,
    SUMMARY_TRUNCATED_NO_EVIDENCE,
  ],
  overflow: [
    'limit',
    SUMMARY_HEAD_OVERFLOW_WITH_CONTENT,
    SUMMARY_HEAD_OVERFLOW_WITH_TRACE,
    SUMMARY_TRUNCATED_NO_EVIDENCE,
  ],
  plain: ['empty', '', SUMMARY_HEAD_NO_CONCLUSION_WITH_TRACE, SUMMARY_NO_CONCLUSION],
} as const

export interface SubagentSummary {
  summary: string
  /**
   * Tells only that the summary text was cut to length; a loop that ran out of budget shows in
   * `reason`.
   */
  truncated: boolean
  /** Tells the coordinator what to try next: a narrower question, another wording, another endpoint. */
  reason: 'ok' | 'limit' | 'empty' | 'tool-markup'
}

/**
 * Prefers a conclusion, then facts from the trace, then a fixed sentence, so the summary is never
 * blank before the cut.
 */
export function summarizeSubagent(child: LoopResult, maxChars: number): SubagentSummary {
  // Negative when there is no markup. Otherwise only the text before it counts as the conclusion,
  // which may be empty.
  const markupAt = toolCallMarkupIndex(child.content)
  const content = (markupAt < 0 ? child.content : child.content.slice(0, markupAt)).trim()
  // The round limit wins when both flags are set, and markup, chosen on the next line, wins over
  // both.
  const cutBy = child.hitRoundLimit ? 'budget' : child.overflowStopped ? 'overflow' : 'plain'
  const [reason, beforeContent, beforeFacts, alone] = ENDINGS[markupAt < 0 ? cutBy : 'markup']
  // The trace is read only when there is no conclusion, since its facts would not be used
  // otherwise.
  const facts = content
    ? ''
    : [textsBefore('', child.trace), buildTraceFactsDigest(child.trace)].filter(Boolean).join('\n\n')
  // A plain ending has an empty head, which would leave a line break in front: `trimStart` turns
  // "\nFound it" into "Found it".
  const text = content ? `${beforeContent}\n${content}`.trimStart() : facts ? `${beforeFacts}\n${facts}` : alone
  // The limit covers the head as well as the body. The cut may split a surrogate pair, and
  // `toWellFormed` replaces the half that is left.
  const truncated = text.length > maxChars
  // Only 'empty' turns into 'ok' when there is a conclusion. A loop stopped by its budget keeps
  // 'limit' even with one, so the coordinator knows it may be incomplete.
  return {
    summary: truncated ? text.slice(0, maxChars).toWellFormed() + SUMMARY_CUT_SUFFIX : text,
    truncated,
    reason: content && reason === 'empty' ? 'ok' : reason,
  }
}
