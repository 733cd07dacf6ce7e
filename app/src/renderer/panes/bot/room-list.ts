// The list of rooms, and the form that makes one.
import type { PeerStatus } from '../../../services/peer/events.ts'
import { bridge } from '../../core/bridge.ts'
import { onDataClick } from '../../ui/controls.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { html, setHtmlIfChanged } from '../../ui/markup.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { answerOf, reasonOf, showFailure } from './peer-calls.ts'
import { offlineTag, redrawRows, roleTag, tag } from './peer-list.ts'
import { refreshPeerPanel } from './peer-pane.ts'
import { peerRowsFor } from './peer-rows.ts'
import { peerLastStatus, peerNameForId } from './peer-state.ts'
import { closeRoom, openRoomDetail, roomStateText } from './room-detail.ts'

/**
 * Codes that get their own explanation when a room can't be made; createRoom gives a general text
 * for the others.
 */
const WHY_NOT_CREATED = {
  ROOM_LIMIT: 'bot_room_err_limit',
  ROOM_TOO_MANY_MEMBERS: 'bot_room_err_too_many',
  PEER_NOT_TRUSTED: 'bot_room_err_untrusted',
} as const

const form = () => $<HTMLFormElement>('bot-room-form')

function roomHtml({ roomId, title, members, active }: PeerStatus['rooms'][number]) {
  // A member without a cached name shows as its peer id, and a room without members as a dash.
  const names = members.map(peerNameForId).join('、') || '-'
  // The row's id stands in data attributes, which the click listeners on the list read, so rows
  // can be redrawn without binding anything again.
  return html`
    <div class="bot-row ${!active && 'is-closed'}" data-row="${roomId}">
      <button type="button" class="bot-row-main" data-room-open="${roomId}">
        <span class="bot-line"><strong>${title}</strong>${tag(roomStateText(active))}</span>
        <span class="bot-note bot-fill" title="${names}">${t('bot_room_members', members.length, names)}</span>
      </button>
      ${active && html`<button type="button" class="btn btn-small" data-room-close="${roomId}">${t('bot_room_close')}</button>`}
    </div>`
}

export function renderRoomList({ rooms }: PeerStatus) {
  // Closed rooms stay in the list, so the line above it gives both numbers: three rooms with one
  // closed read as 2 and 3.
  const open = rooms.filter(({ active }) => active).length
  setTextIfChanged($('bot-room-meta'), rooms.length ? t('bot_room_meta', open, rooms.length) : t('bot_room_meta_idle'))
  const hint = html`<div class="artifacts-empty">${t('bot_room_empty')}<small>${t('bot_room_empty_hint')}</small></div>`
  redrawRows($('bot-room-list'), rooms.length ? rooms.map(roomHtml) : hint)
  // The picker is skipped while the form is hidden, because opening the form draws it anyway.
  if (!form().hidden) renderRoomMemberPicker()
}

/** Agents are allowed, and come and go, while the form is open. */
function renderRoomMemberPicker() {
  const picker = $('bot-room-members')
  // Read before the markup is replaced, since new boxes start without a tick.
  const ticked = new FormData(form()).getAll('member')
  // Each allowed machine gives one row, whether it is online or not. Before the first status there
  // are none, and the note below stands in their place.
  const allowed = peerLastStatus ? peerRowsFor(peerLastStatus).filter(({ trust }) => trust === 'allow') : []
  const boxes = allowed.map(
    (row) => html`
      <label class="bot-check">
        <input type="checkbox" name="member" value="${row.peerId}">${row.name}${roleTag(row)}${offlineTag(row)}
      </label>`,
  )
  setHtmlIfChanged(picker, boxes.length ? boxes : html`<p class="bot-note">${t('bot_room_no_member')}</p>`)
  // Ticks are put back by peer id. A machine that is no longer allowed has no box now, so it also
  // drops out of the members that createRoom reads.
  for (const box of picker.querySelectorAll('input')) box.checked = ticked.includes(box.value)
}

function showRoomForm(shown: boolean) {
  // Moved before the form is hidden, as a hidden element can't keep the focus and the keyboard
  // user would lose their place.
  if (form().contains(document.activeElement)) $('bot-room-new').focus()
  form().hidden = !shown
  $('bot-room-new').ariaExpanded = String(shown)
  if (!shown) return
  renderRoomMemberPicker()
  $('bot-room-title').focus()
}

async function createRoom(event: SubmitEvent) {
  event.preventDefault()
  // Form data holds just the ticked boxes. Its entries are typed as text or file, hence the
  // conversion.
  const members = new FormData(form()).getAll('member').map(String)
  if (!members.length)
    return showAgentToast(t('bot_room_need_member'), t('bot_room_need_member_hint'), { variant: 'warn' })
  const title = $<HTMLInputElement>('bot-room-title').value.trim()
  const answer = await answerOf(bridge.peerRoomCreate({ title, members }))
  // The form stays open with its title and ticks, so the user can correct it and try again.
  if (!answer.ok) return showFailure('bot_room_err_title', reasonOf(answer, WHY_NOT_CREATED, 'bot_room_err_create'))
  // Without the reset the next opening would find the old ticks and restore them. Cancelling does
  // not reset, so a half-filled form comes back as it was left.
  form().reset()
  showRoomForm(false)
  await refreshPeerPanel()
  showAgentToast(t('bot_room_created'), t('bot_room_created_hint'))
}

export function initRoomList() {
  // Shows the form if it is hidden and hides it otherwise. The property can also hold a string, so
  // it is made a boolean first.
  $('bot-room-new').addEventListener('click', () => showRoomForm(!!form().hidden))
  $('bot-room-cancel').addEventListener('click', () => showRoomForm(false))
  form().addEventListener('submit', createRoom)
  onDataClick($('bot-room-list'), 'room-close', closeRoom)
  onDataClick($('bot-room-list'), 'room-open', (roomId) => {
    // Closing the form may move the focus to the button for a new room, so it comes before the
    // room is opened, which puts the focus on its back button.
    showRoomForm(false)
    openRoomDetail(roomId)
  })
}
