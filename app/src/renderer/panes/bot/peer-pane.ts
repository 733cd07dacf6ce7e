// The pane of the other agents on the network, and where each of their events goes. It decides nothing, and never polls.

import type { PeerEvent, PeerStatus } from '../../../services/peer/events.ts'
import { digitsOf } from '../../../services/peer/peer-id.ts'
import { bridge } from '../../core/bridge.ts'
import { onPageEvent } from '../../core/page-events.ts'
import { activeConnectTabId, isConnectModalOpen, openConnectModal } from '../../dialogs/connect/connect-dialog.ts'
import { isPaneVisible } from '../../frame/side-panel.ts'
import { refreshHistoryList } from '../../sessions/list/session-list.ts'
import { bindArrowKeys } from '../../ui/arrow-keys.ts'
import { onDataClick } from '../../ui/controls.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { answerOf, reasonOf } from './peer-calls.ts'
import { renderPeerSessionRow, showStoredPeerMessage, unlinkViewedSession } from './peer-chat.ts'
import { initPeerList, renderPeerList } from './peer-list.ts'
import { initPeerSettings, renderPeerSettings } from './peer-settings.ts'
import { applyPeerBindings, peerApplyStatus, sessionsOfPeers } from './peer-state.ts'
import { initRoomDetail, loadRoomTimeline, renderRoomDetail } from './room-detail.ts'
import { initRoomList, renderRoomList } from './room-list.ts'
import { enqueuePeerTrustRequest, initPeerTrustPrompt } from './trust-prompt.ts'

/**
 * An inbound text of 300 characters shows its first 120 in the toast, with no mark of the cut; a
 * shorter one shows whole.
 */
const TOAST_CHARS = 120
/** A stranger can cause events as fast as it likes. */
const RELOAD_GAP_MS = 100

/**
 * True from the event that starts the timer until the timer fires, so that a burst of events costs
 * one status call.
 */
let isReloadDue = false

/**
 * The trusted list holds denied machines too, so only those with 'allow' are counted. A port of 0
 * shows as a dash.
 */
function statusText({ enabled, port, trusted, peerId }: PeerStatus) {
  const allowed = trusted.filter(({ status }) => status === 'allow').length
  return enabled ? t('peer_status_on', port || '-', allowed, digitsOf(peerId)) : t('peer_status_off')
}

/**
 * Redraws the whole pane from one status. The status goes into the page's cache before anything is
 * drawn, since the room detail takes no argument and reads it there, and the room list looks up
 * its members' names there. After a failed call the rows stay as they were and just the status
 * line tells of it.
 */
export async function refreshPeerPanel() {
  const answer = await answerOf(bridge.peerStatus())
  if (!answer.ok) return setTextIfChanged($('peer-status'), t('peer_load_failed', reasonOf(answer)))
  const { status } = answer
  peerApplyStatus(status)
  setTextIfChanged($('peer-status'), statusText(status))
  $('peer-status').classList.toggle('is-on', status.enabled)
  renderPeerSettings(status)
  renderPeerList(status)
  renderRoomList(status)
  renderRoomDetail()
  renderPeerSessionRow()
}

/**
 * The peer tab of the connect dialog shows the same status while the pane itself may be closed.
 */
const peerPanelVisible = () => isPaneVisible('bot') || (isConnectModalOpen() && activeConnectTabId() === 'peer')

function reloadWhenVisible() {
  // Visibility is tested when the event comes, not when the timer fires. Events at 0, 30 and 90 ms
  // give one refresh at 100 ms.
  if (isReloadDue || !peerPanelVisible()) return
  isReloadDue = true
  setTimeout(() => {
    // Cleared before the call starts, so an event that comes while the status is being read books
    // another refresh and its change is not missed.
    isReloadDue = false
    void refreshPeerPanel()
  }, RELOAD_GAP_MS)
}

/** For the session list and the composer, which need bindings and names while the pane is closed. */
async function readStatusSilently() {
  // A failure gives undefined and leaves the cached names and bindings as they are. The caller at
  // startup has to allow for that.
  const answer = await answerOf(bridge.peerStatus())
  if (!answer.ok) return
  peerApplyStatus(answer.status)
  renderPeerSessionRow()
  if (answer.status.chatSessions.length) void refreshHistoryList()
  return answer.status
}

function routePeerEvent(event: PeerEvent) {
  switch (event.kind) {
    case 'links-changed':
      // The event brings the new bindings with it, so the session row and the history are redrawn
      // from them without waiting for the status call below.
      applyPeerBindings(event)
      renderPeerSessionRow()
      void refreshHistoryList()
      return readStatusSilently() // a machine that has just written for the first time has no name here yet
    case 'inbound': {
      const title = t('peer_inbound_from', event.peerName || t('peer_inbound_default'))
      return showAgentToast(title, event.text.slice(0, TOAST_CHARS), { variant: 'info' })
    }
    case 'inbound-stored':
    case 'reply-stored':
      // The same message can belong to the chat in view and to the open room, so both are told.
      // The timeline load returns at once if no room is open.
      showStoredPeerMessage(event.sessionId)
      return loadRoomTimeline()
    case 'reply-sent':
      if (!bridge.onAgentServiceSubmitTask) showStoredPeerMessage(event.sessionId) // the turn ran without this page
      return loadRoomTimeline()
    case 'sent':
      return readStatusSilently() // the model's message has bound its session
    case 'room-sent':
      // The event names peers, not sessions, so the cached links are searched for each session
      // bound to one of them.
      for (const sessionId of sessionsOfPeers(event.peerIds)) showStoredPeerMessage(sessionId)
      reloadWhenVisible()
      return loadRoomTimeline()
    case 'trust-request':
      // The queue wants the field as name, where the event has peerName. The question is queued
      // even if the pane is hidden, unlike the reload after it.
      enqueuePeerTrustRequest({ ...event, name: event.peerName })
      return reloadWhenVisible()
    default:
      return reloadWhenVisible()
  }
}

function showLayer(layer: string) {
  for (const button of $('bot-layers').querySelectorAll('button')) {
    // With a second argument, toggle returns the state it has set, so this one value drives the
    // class, the ARIA state and the panel. Each button needs an element whose id is bot-layer- and
    // its data-layer.
    const isShown = button.classList.toggle('active', button.dataset.layer === layer)
    button.ariaSelected = String(isShown)
    $(`bot-layer-${button.dataset.layer}`).hidden = !isShown
  }
}

/**
 * Also run on a change of language, because the texts are made while drawing and have to be drawn
 * again.
 */
export function onPeerPaneShown() {
  void refreshPeerPanel()
  void loadRoomTimeline()
}

export function initPeerPane() {
  $('peer-status').textContent = t('peer_reading')
  initPeerList()
  initPeerSettings()
  initPeerTrustPrompt()
  initRoomList()
  initRoomDetail()
  onDataClick($('bot-layers'), 'layer', showLayer)
  bindArrowKeys($('bot-layers'))
  $('bot-settings').addEventListener('click', () => openConnectModal('peer'))
  // The answer is not looked at: the pane is read again after a failed refresh as well.
  $('bot-refresh').addEventListener('click', () => answerOf(bridge.peerRefresh()).then(onPeerPaneShown))
  $('peer-session-unlink').addEventListener('click', unlinkViewedSession)
  onPageEvent('zolvar:language-change', onPeerPaneShown)
  // Bound before the first read, so that a request which arrives during it is heard. One that
  // comes by both ways is asked once, as the queue goes by peer id.
  bridge.onPeerEvent(routePeerEvent)
  void readStatusSilently().then((status) => status?.pendingTrust.forEach(enqueuePeerTrustRequest))
}
