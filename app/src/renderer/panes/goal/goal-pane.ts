// The goal tab. It reads the viewed session's goal for as long as it is on screen, and lets the user steer it.

import type { GoalPanelView } from '../../../agent/goals/goal-view.ts'
import type { SessionGoalRequest } from '../../../bridge/channels/plans.ts'
import { bridge } from '../../core/bridge.ts'
import { onPageEvent } from '../../core/page-events.ts'
import { isPaneVisible } from '../../frame/side-panel.ts'
import { currentSessionId, isSessionSending, LEGACY_SESSION } from '../../sessions/chat-state.ts'
import { startGoalTurn } from '../../turn/run-turn.ts'
import { stopAgentRun } from '../../turn/stop.ts'
import { $, setLineText } from '../../ui/dom.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { html, setHtmlIfChanged } from '../../ui/markup.ts'
import { goalBodyHtml, goalMetaText } from './goal-markup.ts'

const GOAL_PANEL_POLL_MS = 2000

let poll: ReturnType<typeof setTimeout> | undefined
let readSeq = 0

/** Null when it has failed; the next read shows the true state. */
async function askGoal(sessionId: string, action?: SessionGoalRequest['action']) {
  const reply = await bridge.sessionGoalPanel?.({ sessionId, action }).catch(() => null)
  return reply?.ok ? reply : null
}

export const sessionGoalPanelView = async (sessionId: string) => (await askGoal(sessionId))?.goal ?? null

export const pauseSessionGoal = (sessionId: string) => askGoal(sessionId, 'pause')

/** For a question that is taken back: the next turn would go on with the goal that came of it. */
export async function takeBackSessionGoal(sessionId: string, askedAt: number) {
  const goal = await sessionGoalPanelView(sessionId)
  if (goal && Date.parse(goal.startedAt) >= askedAt) await askGoal(sessionId, 'clear')
}

function renderGoalPanel(view: GoalPanelView | null, emptyText: LabelKey) {
  const isRunning = isSessionSending(currentSessionId)
  $('goal-continue').hidden = !view || isRunning || view.outcome !== null
  $('goal-stop').hidden = !view || !isRunning
  $('goal-clear').hidden = !view
  setLineText($('goal-meta'), view ? goalMetaText(view) : t('goal_none'))
  setHtmlIfChanged($('goal-body'), view ? goalBodyHtml(view) : html`<p class="artifacts-empty">${t(emptyText)}</p>`)
}

/** Only the newest read is drawn, and it arms the next. */
export async function refreshGoalPanelIfVisible(): Promise<void> {
  clearTimeout(poll)
  if (!isPaneVisible('goal')) return
  const seq = ++readSeq
  const sessionId = currentSessionId
  const reply = await askGoal(sessionId)
  if (seq !== readSeq) return
  if (sessionId !== currentSessionId) return refreshGoalPanelIfVisible()
  const emptyText = sessionId === LEGACY_SESSION ? 'goal_no_session' : reply ? 'goal_none_body' : 'goal_read_failed'
  renderGoalPanel(reply?.goal ?? null, emptyText)
  poll = setTimeout(refreshGoalPanelIfVisible, GOAL_PANEL_POLL_MS)
}

async function continueSessionGoal(sessionId: string) {
  if (await askGoal(sessionId, 'resume')) void startGoalTurn(sessionId)
}

export function initGoalPanel() {
  onPageEvent('zolvar:language-change', () => void refreshGoalPanelIfVisible())
  const bind = (name: string, action?: (sessionId: string) => unknown) =>
    $(`goal-${name}`).addEventListener('click', async () => {
      await action?.(currentSessionId)
      await refreshGoalPanelIfVisible()
    })
  bind('continue', continueSessionGoal)
  bind('stop', stopAgentRun)
  bind('refresh')
  bind('clear', (sessionId) => askGoal(sessionId, 'clear'))
}
