// One row of the session list. It is kept across redraws, so that its spinner turns on and a busy button stays busy.

import { triggerIconSvg } from '../../chat/bubbles/trigger-notice.ts'
import { bridge } from '../../core/bridge.ts'
import { peerLinkForSession, peerNameForId, sessionIsPeerChat } from '../../panes/bot/peer-state.ts'
import { setTextIfChanged } from '../../ui/dom.ts'
import { fmtRelShort } from '../../ui/format.ts'
import type { LabelKey } from '../../ui/i18n.ts'
import { labelButton, t } from '../../ui/i18n.ts'
import { elementOf, html } from '../../ui/markup.ts'
import { currentSessionId, isSessionSending } from '../chat-state.ts'
import { generateHandoffForSession } from '../handoff.ts'
import { archiveSession, deleteSession } from '../remove-session.ts'
import { switchSession } from '../switch-session.ts'
import type { ListedSession } from './history-folders.ts'
import { sessionListTitle, UNTITLED_SESSION } from './session-title.ts'

/**
 * Builds the element of one session's row, with its handlers bound to the session id, and returns
 * it with update and showState. The folder calls update at each redraw for the texts and the
 * workspace path, and update ends in showState. That one also runs alone when the user switches
 * sessions, so the active mark moves without new data. The row shows either its action buttons or
 * a status while the session is sending.
 */
export type SessionRowView = ReturnType<typeof createSessionRow>

/**
 * Empty for a session that is no peer's chat, so the result serves both as the id and as the test
 * for one.
 */
const peerOfChat = (sessionId: string) => (sessionIsPeerChat(sessionId) ? peerLinkForSession(sessionId) : '')

export function historyRowTitle(session: ListedSession) {
  const stored = sessionListTitle(session)
  // The untitled marker is a fixed string, not a translated one, so it is compared here and
  // swapped for the label in the current language.
  const title = stored === UNTITLED_SESSION ? t('history_untitled') : stored
  const peerId = peerOfChat(session.id)
  const peerName = peerNameForId(peerId)
  // A name equal to the id adds nothing to the title, and one already in the title isn't repeated.
  // With the name "Lab", "Build log" becomes "Lab · Build log", while "Lab results" stays as it
  // is.
  return peerName === peerId || title.includes(peerName) ? title : `${peerName} · ${title}`
}

/**
 * The handler is given its own button, which the handoff action passes on to the generator.
 */
function actionButton(sign: string, className: string, label: LabelKey, act: (button: HTMLButtonElement) => unknown) {
  const button = elementOf<HTMLButtonElement>(html`<button type="button" class="${className}">${sign}</button>`)
  labelButton(button, label)
  button.addEventListener('click', () => act(button))
  return button
}

/** Its icon is drawn once: how a session began does not change, and a peer's chat has a folder, and so a row, of its own. */
export function createSessionRow({ id, triggerKind }: ListedSession) {
  const peerId = peerOfChat(id)
  const element = elementOf(html`
    <div class="history-row${peerId && ' is-peer-session'}" data-session-id="${id}">
      <button type="button" class="history-item-main">
        <span class="history-item-icon">${triggerIconSvg(peerId ? 'peer' : (triggerKind ?? ''))}</span>
        <span class="history-item-title"></span>
        <span class="history-item-meta"></span>
      </button>
      <div class="history-actions"></div>
    </div>`)
  const part = (className: string) => element.querySelector<HTMLElement>(`.${className}`)!
  const actionSlot = part('history-actions')
  // Created once and put in and out of the slot, so redraws during a run leave the same node in
  // place.
  const status = elementOf(html`<span class="history-thinking" role="status"></span>`)
  const handoff = actionButton('⇄', 'history-act history-act-handoff', 'history_handoff', (button) =>
    generateHandoffForSession(id, button),
  )
  // The handoff button is left out where the bridge has no generator for it. The first entry then
  // is the archive button, which showState compares with.
  const actions = [
    ...(bridge.sessionHandoffGenerate ? [handoff] : []),
    actionButton('⊟', 'history-act', 'history_archive', () => archiveSession(id, true)),
    actionButton('×', 'history-act history-act-danger', 'history_delete', () => deleteSession(id)),
  ]
  if (peerId) element.dataset.peerId = peerId
  part('history-item-main').addEventListener('click', () => switchSession(id))

  function showState(active: boolean) {
    const thinking = isSessionSending(id)
    element.classList.toggle('active', active)
    element.classList.toggle('thinking', thinking)
    // Sending in a session other than the one in view counts as a background run.
    element.classList.toggle('background-run', thinking && !active)
    part('history-item-main').ariaCurrent = active ? 'true' : null
    // Labelled again at each call, because the session can come into view or leave it while the
    // same status stays up.
    if (thinking) labelButton(status, active ? 'history_thinking' : 'history_background_run')
    const shown = thinking ? [status] : actions
    // The first child is enough to tell which of the two sets is in place. Replacing an unchanged
    // set would take its buttons out of the document and lose the keyboard focus on them.
    if (actionSlot.firstChild !== shown[0]) actionSlot.replaceChildren(...shown)
  }

  function update(session: ListedSession) {
    element.dataset.workspacePath = session.workspacePath ?? ''
    const title = historyRowTitle(session)
    setTextIfChanged(part('history-item-title'), title)
    setTextIfChanged(part('history-item-meta'), fmtRelShort(session.updatedAt))
    part('history-item-main').title = peerId ? t('history_peer_hover', peerNameForId(peerId)) : title
    // Takes the session in view from the shared state, so a redraw sets the active mark without
    // being told.
    showState(id === currentSessionId)
  }

  return { element, update, showState }
}
