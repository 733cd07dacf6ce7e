// The list of machines, and what can be done with each.
import type { PeerStatus } from '../../../services/peer/events.ts'
import { digitsOf } from '../../../services/peer/peer-id.ts'
import type { PeerListEntry } from '../../../services/peer/peer-list.ts'
import { onDataClick } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { type HtmlValue, html, setHtmlIfChanged } from '../../ui/markup.ts'
import { openPeerChat } from './peer-chat.ts'
import { type PeerPanelRow, peerAge, peerRowsFor } from './peer-rows.ts'
import { allowPeer, clearPeerTrust, decidePeerTrust } from './trust-prompt.ts'

/**
 * Draws a row for each machine with its tags, digits, address, a second line and the buttons that
 * fit its state of trust. The small functions each return markup or something falsy where nothing
 * applies, and rowHtml puts them together. redrawRows then swaps the rows and brings the keyboard
 * focus back. Buttons carry their action and peer id in a data attribute, which the handlers set
 * up in initPeerList act on.
 */
const PREVIEW_CHARS = 120

export function peerFormatAge(at: number) {
  const [label, count] = peerAge(Date.now() - at)
  return t(label, count)
}

export const tag = (text: string) => html`<span class="tag">${text}</span>`
export const roleTag = ({ online }: PeerPanelRow) => online?.role && tag(t('peer_role_chip', online.role))
export const offlineTag = ({ online }: PeerPanelRow) => !online && tag(t('peer_badge_offline'))

/** For a list of rows with `data-row`: the keyboard stays in its row, though the buttons are new. */
export function redrawRows(list: HTMLElement, rows: HtmlValue) {
  const focusedRow = document.activeElement?.closest<HTMLElement>('[data-row]')
  // Notes which button of the row has the focus, before the redraw. It is -1 if the focus is in
  // the row but on no button.
  const place = [...(focusedRow?.querySelectorAll('button') ?? [])].findIndex((button) => button.matches(':focus'))
  setHtmlIfChanged(list, rows)
  // A row still in the page was not replaced and needs no help with its focus.
  if (!focusedRow || focusedRow.isConnected) return
  // The id is escaped because it goes into a selector. If the second button had the focus and the
  // new row has only one, buttons[1] is undefined and the first takes it; a row that is gone has
  // no buttons, so nothing is focused.
  const buttons = list.querySelectorAll<HTMLElement>(`[data-row="${CSS.escape(focusedRow.dataset.row!)}"] button`)
  ;(buttons[place] ?? buttons[0])?.focus({ preventScroll: true })
}

/**
 * A waiting request goes before the stored trust, and an allowed peer gets no tag.
 */
function trustTag({ pending, trust }: PeerPanelRow) {
  if (pending) return tag(t('peer_badge_pending', pending.count))
  return trust !== 'allow' && tag(t(trust === 'deny' ? 'peer_badge_denied' : 'peer_badge_unknown'))
}

function addressLine({ host, port, lastSeenAt }: PeerListEntry) {
  // An unknown host is worded, and a port that is missing or 0 is left out together with its
  // colon.
  const address = `${host || t('peer_addr_unknown')}${port ? `:${port}` : ''}`
  return html`<span class="bot-note">${address} · ${peerFormatAge(lastSeenAt)}</span>`
}

const digitsLine = ({ peerId }: PeerPanelRow) =>
  digitsOf(peerId) ? html`<span class="bot-note selectable">${digitsOf(peerId)}</span>` : tag(t('peer_badge_unproved'))

function secondLine({ pending, trust, online }: PeerPanelRow) {
  // The preview of a waiting request takes the line, cut to 120 characters. Otherwise the tasks
  // and files that a peer claims are shown, but only for an allowed one.
  if (pending?.preview) return html`<span class="bot-line">${pending.preview.slice(0, PREVIEW_CHARS)}</span>`
  const claims = trust === 'allow' ? (online?.claims ?? []) : []
  const chips = claims.map(({ kind, key }) =>
    tag(`${t(kind === 'task' ? 'peer_claim_task' : 'peer_claim_file')} · ${key}`),
  )
  return chips.length > 0 && html`<span class="bot-line">${chips}</span>`
}

function buttonsOf({ peerId, pending, trust, online }: PeerPanelRow) {
  const button = (action: string, label: LabelKey) =>
    html`<button type="button" class="btn btn-small" data-peer-${action}="${peerId}">${t(label)}</button>`
  // Falsy for a peer that is offline, so the button to open a chat is offered only while it is
  // online, and not while a request is waiting.
  const open = online && button('open', 'peer_btn_open')
  if (pending) return [button('deny', 'peer_btn_deny'), button('allow', 'peer_btn_allow')]
  if (trust === 'allow') return [open, button('revoke', 'peer_btn_revoke')]
  // A denied peer has the same revoke action as an allowed one, only under another label, so both
  // end in clearPeerTrust.
  return trust === 'deny' ? button('revoke', 'peer_btn_revoke_deny') : [button('allow', 'peer_btn_allow'), open]
}

const rowHtml = (row: PeerPanelRow) => html`
  <div class="bot-row ${row.pending && 'is-pending'}" data-row="${row.peerId}">
    <div class="bot-row-main">
      <span class="bot-line">
        <strong>${row.name}</strong>
        ${[row.online?.sameWorkspace && tag(t('peer_badge_same')), trustTag(row), offlineTag(row), roleTag(row)]}
        ${digitsLine(row)}
        ${row.online && addressLine(row.online)}
      </span>
      ${secondLine(row)}
    </div>
    <div class="bot-buttons">${buttonsOf(row)}</div>
  </div>`

export function renderPeerList(status: PeerStatus) {
  const rows = peerRowsFor(status)
  const hint = html`<p class="artifacts-empty">${t(status.enabled ? 'peer_empty_online' : 'peer_empty_disabled')}</p>`
  // Without rows the hint takes their place, worded by whether the feature is on. It has no
  // data-row, so redrawRows finds nothing to focus there.
  redrawRows($('peer-list'), rows.length ? rows.map(rowHtml) : hint)
}

export function initPeerList() {
  // The handlers are set on the list and not on the buttons, which a redraw replaces.
  const list = $('peer-list')
  onDataClick(list, 'peer-allow', allowPeer)
  onDataClick(list, 'peer-deny', (peerId) => decidePeerTrust(peerId, 'deny'))
  onDataClick(list, 'peer-revoke', clearPeerTrust)
  onDataClick(list, 'peer-open', openPeerChat)
}
