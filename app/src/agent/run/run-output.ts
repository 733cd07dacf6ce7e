// Collects what the model streams during a run, round by round.
import type { CoreEvent, LlmUsage } from '../../foundation/core-client/core-protocol.ts'
import { recordLlmUsage } from '../../foundation/llm/llm-complete.ts'
import { replyHasToolCallMarkup } from '../turn/turn-delivery.ts'
import type { RunSetup } from './run-setup.ts'

/** What the core has sent of the present round. */
interface HeardRound {
  content: string
  reasoning: string
  usage: LlmUsage | null
  model: string
}
const nothingHeard = (): HeardRound => ({ content: '', reasoning: '', usage: null, model: '' })

export type RunOutput = ReturnType<typeof createRunOutput>

export function createRunOutput(
  { runId, model, contentChannel, watchdog, emit, log }: RunSetup,
  currentRound: () => number,
) {
  // Replaced as a whole when a round begins, never emptied in place, so an object that heard()
  // gave out earlier keeps the text of its own round.
  let heard = nothingHeard()
  let runUsage: LlmUsage | null = null

  function onCoreEvent(event: CoreEvent): void {
    // One core serves all runs of the process, so events of other runs pass by here as well.
    if (event.runId !== runId) return
    if (event.type === 'agent.usage') {
      const usage = event.usage ?? null
      // Unlike the round's record, this outlives beginRound. A usage event that carries no usage
      // sets both back to null.
      runUsage = usage
      heard.usage = usage
      heard.model = usage ? event.model : ''
      if (usage) recordLlmUsage(usage, event.model || model)
    } else if (event.type === 'agent.delta') {
      heard.content += event.content ?? ''
      heard.reasoning += event.reasoning ?? ''
      watchdog.note('llm_delta')
      // The event carries the whole text of the round so far, not the new piece: after deltas "ab"
      // and "c", listeners get "abc".
      const { content, reasoning } = heard
      emit('llm_delta', { runId, round: currentRound(), content, reasoning, contentChannel, hasToolCalls: false })
    }
  }

  /** A model's call that did not arrive as one looks like an answer; the log is where that can be found out. */
  function reportLostToolCalls(): void {
    const { content, reasoning } = heard
    if (replyHasToolCallMarkup(content))
      log(
        '本轮正文里含残留工具调用标记（上游把 tool_call 写成了文本，如 <| |DSML| | invoke>）' +
          ' —— 那条工具没有执行；换能正常回结构化 tool_calls 的端点/中转后重跑',
      )
    // Either spelling of the field is read. With no usage at all this is NaN, which fails the
    // comparison below, so nothing is logged. A count of 42 with only blank content and reasoning
    // is logged as an empty reply.
    const tokens = Number(runUsage?.completion_tokens ?? runUsage?.completionTokens)
    if (tokens > 0 && !content.trim() && !reasoning.trim())
      log(
        `本轮上游返回空回复（无正文 / 无思考 / 无工具调用，completion_tokens=${tokens}）` +
          ' —— 常见于中转把 tool_calls 吞掉（DSML→tool_calls 翻译失败）',
      )
  }

  return {
    onCoreEvent,
    reportLostToolCalls,
    beginRound() {
      heard = nothingHeard()
    },
    heard: () => heard,
    // A usage report counts as output too, even without any text. The start request relies on this
    // to decide whether it may be sent once more.
    isSilent: () => !heard.content && !heard.reasoning && !runUsage,
  }
}
