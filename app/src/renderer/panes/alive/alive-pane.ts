// The heartbeat's pane, the tooltip of its rail button, and what the window does when a wake turn has ended.
import { bridge } from '../../core/bridge.ts'
import { onPageEvent } from '../../core/page-events.ts'
import { isPaneVisible, railButtonOf } from '../../frame/side-panel.ts'
import { refreshSessionAfterBackgroundTurn } from '../../sessions/load-session.ts'
import { switchSession } from '../../sessions/switch-session.ts'
import { bindArrowKeys } from '../../ui/arrow-keys.ts'
import { onDataClick } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { alivePageVisible, refreshAlive, startAlivePoll, stopAlivePoll } from './readings.ts'
import { phaseText } from './status-texts.ts'
import { initAliveTrend } from './trend.ts'

const BADGE_POLL_MS = 30_000

let badgeTimer: number | undefined

/** It asks again only while the heartbeat is on; the switch calls it too. */
export async function refreshAliveBadge() {
  const answer = await bridge.aliveBadge!().catch(() => null)
  const phase = answer?.ok && answer.phase
  railButtonOf('alive').title =
    t('alive_rail') + (phase ? t('alive_rail_phase', phaseText(phase)) : t('alive_rail_stopped'))
  clearTimeout(badgeTimer)
  if (phase) badgeTimer = window.setTimeout(refreshAliveBadge, BADGE_POLL_MS)
}

/** Each shell keeps its own choice between events and drawer, in nothing but its elements. */
export function bindAliveTabs(shell: HTMLElement) {
  bindArrowKeys(shell.querySelector('[role="tablist"]')!)
  onDataClick(shell, 'alive-tab', (tab) => {
    for (const button of shell.querySelectorAll<HTMLElement>('[data-alive-tab]'))
      button.ariaSelected = String(button.classList.toggle('active', button.dataset.aliveTab === tab))
    for (const area of shell.querySelectorAll<HTMLElement>('[data-alive-pane], [data-alive-meta]'))
      area.hidden = (area.dataset.alivePane ?? area.dataset.aliveMeta) !== tab
  })
}

export function onAlivePanelShown() {
  if (!isPaneVisible('alive')) return
  void refreshAlive()
  startAlivePoll()
}

export function onAlivePanelHidden() {
  if (!alivePageVisible()) stopAlivePoll()
}

export function initAlivePane() {
  if (!bridge.onAliveRan) return
  bindAliveTabs($('alive-pane'))
  initAliveTrend()
  const wakeLine = $<HTMLButtonElement>('alive-pane-wake')
  wakeLine.addEventListener('click', () => switchSession(wakeLine.value))
  bridge.onAliveRan(({ sessionId }) => {
    void refreshAliveBadge()
    void refreshSessionAfterBackgroundTurn(sessionId)
  })
  onPageEvent('zolvar:language-change', () => {
    void refreshAliveBadge()
    onAlivePanelShown()
  })
  void refreshAliveBadge()
}
