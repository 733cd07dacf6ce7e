// The sidebar's "+": a new chat at once, or a menu when there is a handoff to continue from.

import { gwState } from '../../core/gateway.ts'
import { $ } from '../../ui/dom.ts'
import { fmtRelShort } from '../../ui/format.ts'
import { t } from '../../ui/i18n.ts'
import { bindPickerMenu } from '../../ui/picker-menu.ts'
import { continueFromHandoff, fetchLatestHandoff, type OfferedHandoff } from '../handoff.ts'
import { startNewChat } from '../new-session.ts'

let newChatMenuHandoff: OfferedHandoff | null = null
let newChatMenuBusy = false

export function initNewChatMenu() {
  bindPickerMenu($('chat-new'), $('history-new-menu'), chooseNewChat, offerHandoff)
}

function chooseNewChat({ dataset }: HTMLElement) {
  if (dataset.historyNew === 'continue' && newChatMenuHandoff) void continueFromHandoff(newChatMenuHandoff)
  else void startNewChat(null)
}

/** Whether there is a choice to make; without one the new chat is made at once. */
async function offerHandoff() {
  if (!gwState.authed || newChatMenuBusy) return false
  newChatMenuBusy = true
  newChatMenuHandoff = await fetchLatestHandoff()
  if (newChatMenuHandoff) renderNewChatHandoffItem(newChatMenuHandoff)
  else await startNewChat(null)
  newChatMenuBusy = false
  return newChatMenuHandoff !== null
}

function renderNewChatHandoffItem({ title, createdAt }: OfferedHandoff) {
  const item = $('history-continue-item')
  const from = title.trim() && t('continue_last_from', title.trim())
  item.querySelector('.history-continue-sub')!.textContent = [from, fmtRelShort(createdAt)].filter(Boolean).join(' · ')
  item.hidden = false
}
