// The cards by which the sandbox asks for consent. A card outlives the wait for it, for a late "allow" is still remembered,
// but not the turn that is stopped.

import type {
  ApprovalDelivery,
  SandboxDecisionAnswer,
  SandboxQuestion,
} from '../../../agent/tool-calls/renderer-tool-delegate.ts'
import type { TurnAsker } from '../../../agent/turn/session-turns.ts'
import { unmasked } from '../../../foundation/base/printable.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { chatList } from '../../sessions/chat-state.ts'
import { sessionListTitle } from '../../sessions/list/session-title.ts'
import { $ } from '../../ui/dom.ts'
import { type LabelKey, shownReport, t } from '../../ui/i18n.ts'
import { elementOf, html } from '../../ui/markup.ts'
import { showAgentToast, showTrayBalloon, speakNotice } from '../../ui/toast.ts'

const DETAIL_MAX_CHARS = 4000
const FEEDBACK_MS = 6000

const SANDBOX_CATEGORY_LABEL = new Map<string, LabelKey>([
  ['write', 'approval_category_write'],
  ['network', 'approval_category_network'],
  ['read', 'approval_category_read'],
  ['dangerous', 'approval_category_dangerous'],
  ['os-control', 'approval_category_os_control'],
])

const SANDBOX_MODE_LABEL = new Map<string, LabelKey>([
  ['read-only', 'approval_mode_read_only'],
  ['workspace-write', 'approval_mode_workspace_write'],
  ['danger-full-access', 'approval_mode_full_access'],
])

const sandboxApprovalHost = () => $('sandbox-approval-host')

/** Requests whose turn was stopped before their card was up. */
const withdrawn = new Set<string>()

function labelIn(table: Map<string, LabelKey>, name: string) {
  const key = table.get(name)
  return key && t(key)
}

/** Also over another conversation the user must see whose wish this is. */
function askerText({ kind, name = '', sender = '' }: TurnAsker, conversation: string) {
  if (kind === 'user' || kind === 'phone') return conversation && t('approval_asker_user', conversation)
  if (kind === 'channel') return t('approval_asker_channel', name, sender || '?')
  return t(`approval_asker_${kind}`, name)
}

function buildSandboxApprovalCard(request: Partial<SandboxQuestion>, conversation: string) {
  const { tool, reason, holdsFor, asker = { kind: 'user' } } = request
  const detail = unmasked(request.act || request.detail || '')
  const path = unmasked(request.path ?? '')
  const covers = request.covers?.map(unmasked) ?? []
  const mode = request.mode || 'workspace-write'
  const category = request.category || 'write'
  const categoryLabel = labelIn(SANDBOX_CATEGORY_LABEL, category)
  const title = t('approval_title', categoryLabel ?? t('approval_category_other'))
  const who = unmasked(askerText(asker, conversation))
  const facts = [t('approval_mode', labelIn(SANDBOX_MODE_LABEL, mode) ?? mode), tool && t('approval_tool', tool)]
  // Nobody should allow a command believing that they have seen all of it.
  const cut = detail.length - DETAIL_MAX_CHARS
  const allowed = category === 'write' ? t('approval_covers_write') : (categoryLabel ?? category)
  return elementOf(html`<section
    class="sandbox-approval-card"
    role="alertdialog"
    aria-label="${title}"
    data-request="${request.requestId}"
  >
    <h3 class="sandbox-approval-title">${title}</h3>
    ${who && html`<p class="sandbox-approval-asker">${who}</p>`}
    <p class="sandbox-approval-meta">${facts.filter(Boolean).join(' · ')}</p>
    ${reason && html`<p class="sandbox-approval-reason">${shownReport(reason)}</p>`}
    ${detail && html`<pre class="sandbox-approval-detail">${detail.slice(0, DETAIL_MAX_CHARS)}${cut > 0 && '…'}</pre>`}
    ${cut > 0 && html`<p class="sandbox-approval-cut">${t('approval_cut', cut)}</p>`}
    ${path && html`<p class="sandbox-approval-path">${t('approval_path')}<code>${path}</code></p>`}
    ${covers.length > 0 && html`<p class="sandbox-approval-path">${t('approval_place')}${covers.map((folder) => html`<code>${folder}</code> `)}</p>`}
    ${holdsFor === 'turn' && html`<p class="sandbox-approval-path">${t('approval_holds_turn')}</p>`}
    <p class="sandbox-approval-note">${holdsFor ? t('approval_note_once') : t('approval_note', allowed)}</p>
    <div class="sandbox-approval-actions">
      <button type="button" class="btn" data-decision="deny">${t('approval_deny')}</button>
      <button type="button" class="btn btn-primary" data-decision="allow">${t(holdsFor ? 'approval_allow_once' : 'approval_allow')}</button>
    </div>
  </section>`)
}

function removeCard(card: Element) {
  const host = sandboxApprovalHost()
  card.remove()
  host.hidden = !host.childElementCount
}

/** Shows one card until a button of it is pressed. It does not take the focus: the user may be typing. */
function askSandboxApproval(request: Partial<SandboxQuestion>, conversation: string) {
  const host = sandboxApprovalHost()
  const card = buildSandboxApprovalCard(request, conversation)
  host.prepend(card) // the host grows upwards: no card moves away from under the pointer, with a new one in its place
  host.hidden = false
  const title = card.ariaLabel ?? ''
  speakNotice(t('chat_asks', title))
  if (!document.hasFocus()) void showTrayBalloon(title, conversation, 'warn') // silence is a refusal
  return new Promise<boolean>((resolve) => {
    for (const button of card.querySelectorAll('button'))
      button.addEventListener('click', ({ detail: clicks }) => {
        if (clicks > 1) return // a double click decides about one card, not about the one that takes its place
        removeCard(card)
        resolve(button.dataset.decision === 'allow')
      })
  })
}

function reportLateAnswer({ delivered, ok, granted, reason }: ApprovalDelivery) {
  const toast = (title: LabelKey, body: string, variant: 'success' | 'warn') =>
    showAgentToast(t(title), body, { variant, duration: FEEDBACK_MS })
  if (delivered === 'late' && granted) toast('approval_remembered', t('approval_remembered_body'), 'success')
  else if (delivered === 'late' && ok) toast('approval_denied', t('approval_denied_body'), 'warn')
  else toast('approval_expired', reason || t('approval_expired_body'), 'warn')
}

/** Also that of the one in view: the card stays when the user opens another. */
async function conversationOf({ sessionId }: SandboxQuestion): Promise<string> {
  const row = sessionId && (await gatewayCall('memory.session_get', { sessionId }).catch(() => null))
  return row ? sessionListTitle(row) : ''
}

async function showSandboxApproval(request: SandboxQuestion) {
  const conversation = await conversationOf(request)
  if (withdrawn.delete(request.requestId)) return
  const granted = await askSandboxApproval(request, conversation)
  const decision: SandboxDecisionAnswer = granted ? { granted } : { granted, reason: '用户拒绝' }
  try {
    const delivery = await bridge.sandboxApprovalResult?.({ requestId: request.requestId, decision })
    if (delivery && delivery.delivered !== 'live') reportLateAnswer(delivery)
  } catch (error) {
    showAgentToast(t('approval_failed'), t('approval_failed_body', messageOf(error)), { variant: 'error' })
  }
}

export function initSandboxApprovalUI() {
  const host = sandboxApprovalHost()
  bridge.onSandboxApproval?.((request) => void showSandboxApproval(request))
  bridge.onSandboxApprovalWithdrawn?.(({ requestId }) => {
    const card = host.querySelector(`[data-request="${CSS.escape(requestId)}"]`)
    if (card) removeCard(card)
    else withdrawn.add(requestId)
  })
  // The end of the chat can be scrolled clear of the cards that stand over it.
  new ResizeObserver(() => {
    chatList.style.paddingBottom = host.hidden ? '' : `${host.offsetHeight + 28}px`
  }).observe(host)
}
