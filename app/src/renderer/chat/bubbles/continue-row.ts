// The row that offers to go on with a turn that ran out of its budget or lost the network.

import { chatList, currentSessionId } from '../../sessions/chat-state.ts'
import { getAgentContinueState, hasAgentContinueCheckpoint } from '../../turn/continue-state.ts'
import { requestResumeInterruptedTurn, resumeAgentToolLoop } from '../../turn/resume.ts'
import type { AgentContinueState } from '../../turn/turn-state.ts'
import { t } from '../../ui/i18n.ts'
import { elementOf, html } from '../../ui/markup.ts'

/**
 * Puts a row at the end of a bubble that offers to go on with a stopped turn, and words its hint.
 * Appending needs a checkpoint; without one the bubble stays as it is. With a continue state the
 * hint tells why the turn stopped and the click resumes the tool loop. With a checkpoint alone,
 * the plan text is shown and the click asks to resume the interrupted turn.
 */
export function formatAgentContinueHint({ reason, limitInfo }: Pick<AgentContinueState, 'reason' | 'limitInfo'>) {
  if (reason === 'network') return t('chat_continue_network')
  // Limits that are missing count as 0 and are left out; with neither, the hint gets an empty
  // detail.
  const { toolCallsUsed, maxToolCalls = 0, maxRounds = 0 } = limitInfo ?? {}
  const details: string[] = []
  // The used count is capped at the limit: 27 calls under a limit of 25 read as 25 of 25.
  if (maxToolCalls > 0)
    details.push(
      toolCallsUsed === undefined
        ? t('chat_continue_tool_limit', maxToolCalls)
        : t('chat_continue_tools_used', Math.min(toolCallsUsed, maxToolCalls), maxToolCalls),
    )
  if (maxRounds > 0) details.push(t('chat_continue_rounds', maxRounds))
  return t('chat_continue_budget', details.length ? t('chat_continue_details', details.join(t('chat_comma'))) : '')
}

/** Without a bubble, those of the whole chat. */
export function dismissAgentContinueRows(bubble?: Element | null) {
  const rows = bubble
    ? bubble.querySelectorAll(':scope > .msg-continue-row')
    : chatList.querySelectorAll('.msg-continue-row')
  for (const row of rows) row.remove()
}

export function appendAgentContinueRow(bubble: Element) {
  const state = getAgentContinueState(currentSessionId)
  if (!hasAgentContinueCheckpoint()) return
  // Clearing first keeps a repeated call from stacking rows in one bubble.
  dismissAgentContinueRows(bubble)
  const row = elementOf(html`<div class="msg-continue-row">
    <button type="button" class="btn btn-small" title="${t('chat_continue_hint')}">${t('chat_continue')}</button>
    <span>${state ? formatAgentContinueHint(state) : t('chat_continue_plan')}</span>
  </div>`)
  // The click follows the state read when the row was built, so it does what the hint beside it
  // says.
  row
    .querySelector('button')!
    .addEventListener('click', () => (state ? void resumeAgentToolLoop() : requestResumeInterruptedTurn()))
  bubble.append(row)
}
