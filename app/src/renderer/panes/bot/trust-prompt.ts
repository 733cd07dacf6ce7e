// Asks the user once about each machine that writes for the first time, one after another, wherever the user is. The
// question never takes the focus: a stranger could make typing impossible with it.

import type { PendingTrustItem } from '../../../services/peer/events.ts'
import { digitsOf } from '../../../services/peer/peer-id.ts'
import type { TrustStatus } from '../../../services/peer/store.ts'
import { bridge } from '../../core/bridge.ts'
import { onPageEvent } from '../../core/page-events.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { answerOf, reasonOf, showFailure } from './peer-calls.ts'
import { refreshPeerPanel } from './peer-pane.ts'
import { peerLastStatus, peerNameForId } from './peer-state.ts'

type PeerTrustRequest = Pick<PendingTrustItem, 'peerId' | 'name' | 'preview'>

/** The card shows the first. */
const peerTrustQueue = new Map<string, PeerTrustRequest>()
const asked = new Set<string>()

const card = () => $('peer-trust-overlay')
const peerTrustCurrent = () => peerTrustQueue.values().next().value

function renderPeerTrustPrompt() {
  const request = peerTrustCurrent()
  if (!request) return card().hidePopover()
  $('peer-trust-lead').textContent = t('peer_trust_lead', request.name || request.peerId)
  $('peer-trust-preview').textContent = request.preview
  $('peer-trust-preview').hidden = !request.preview
  const digits = digitsOf(request.peerId)
  $('peer-trust-proof').textContent = digits ? t('peer_trust_digits', digits) : t('peer_trust_unproved')
  $('peer-trust-auto-turn').hidden = peerLastStatus?.autoTurn === false // it is on unless the user has switched it off
  card().showPopover()
}

export function enqueuePeerTrustRequest(request: PeerTrustRequest) {
  const queued = peerTrustQueue.get(request.peerId)
  if (!queued && asked.has(request.peerId)) return
  asked.add(request.peerId)
  peerTrustQueue.set(request.peerId, { ...request, preview: request.preview || queued?.preview || '' })
  if (!queued) renderPeerTrustPrompt()
}

function dropRequest(peerId: string) {
  const hadFocus = card().contains(document.activeElement)
  peerTrustQueue.delete(peerId)
  renderPeerTrustPrompt()
  if (hadFocus) $('peer-trust-close').focus() // a key that is pressed once too often must not allow the next machine
}

/** The machine stays at the top of the list, and can be decided there. */
function dismissPeerTrustPrompt() {
  dropRequest(peerTrustCurrent()?.peerId ?? '')
  void refreshPeerPanel()
}

export async function decidePeerTrust(peerId: string, decision: TrustStatus) {
  const answer = await answerOf(bridge.peerTrust(peerId, decision))
  if (!answer.ok && !answer.error) return showFailure('peer_toast_action_failed', reasonOf(answer))
  dropRequest(peerId)
  if (!answer.ok) showFailure('peer_toast_save_failed', reasonOf(answer))
  else if (decision === 'allow') {
    const hint = answer.flushed ? t('peer_toast_allowed_flushed', answer.flushed) : t('peer_toast_allowed_hint')
    showAgentToast(t('peer_toast_allowed'), hint)
  }
  await refreshPeerPanel()
}

/** From the list. What it means to allow a machine that can't prove who it is stands only in the question. */
export function allowPeer(peerId: string) {
  if (digitsOf(peerId)) return decidePeerTrust(peerId, 'allow')
  asked.delete(peerId)
  const pending = peerLastStatus?.pendingTrust.find((request) => request.peerId === peerId)
  enqueuePeerTrustRequest(pending ?? { peerId, name: peerNameForId(peerId), preview: '' })
}

export async function clearPeerTrust(peerId: string) {
  const answer = await answerOf(bridge.peerUntrust(peerId))
  if (!answer.ok) return showFailure('peer_toast_revoke_failed', reasonOf(answer))
  asked.delete(peerId)
  await refreshPeerPanel()
  showAgentToast(t('peer_toast_revoked'), t('peer_toast_revoked_hint'))
}

export function initPeerTrustPrompt() {
  for (const decision of ['allow', 'deny'] as const)
    $(`peer-trust-${decision}`).addEventListener('click', ({ detail: clicks }) => {
      const request = peerTrustCurrent()
      if (request && clicks < 2) void decidePeerTrust(request.peerId, decision) // a double click decides about one machine
    })
  $('peer-trust-close').addEventListener('click', dismissPeerTrustPrompt)
  card().addEventListener('keydown', (event) => {
    event.stopPropagation() // Escape closes nothing else, and stops no turn
    if (event.key !== 'Escape') return
    event.preventDefault()
    dismissPeerTrustPrompt()
  })
  onPageEvent('zolvar:language-change', renderPeerTrustPrompt)
}
