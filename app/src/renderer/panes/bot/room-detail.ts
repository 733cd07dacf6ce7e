// One room: what was said in it, and the box that writes to all of its members. The box is never redrawn.
import { unpackMessageMeta } from '../../../foundation/messages/message-meta.ts'
import { peerWordsIn } from '../../../services/peer/letters.ts'
import type { RoomTimelineRow } from '../../../services/peer/rooms.ts'
import { isChatNearBottom } from '../../chat/scroll/position.ts'
import { bridge } from '../../core/bridge.ts'
import { $, setLineText, setTextIfChanged } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { type HtmlValue, html, setHtmlIfChanged } from '../../ui/markup.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { answerOf, reasonOf, showFailure } from './peer-calls.ts'
import { peerFormatAge } from './peer-list.ts'
import { refreshPeerPanel } from './peer-pane.ts'
import { peerLastStatus } from './peer-state.ts'

/**
 * Asked for before copies are dropped, so 120 rows can show as fewer messages.
 */
const TIMELINE_ROWS = 120
/**
 * Cuts each message on its own when it is drawn; the stored text is not touched.
 */
const MESSAGE_CHARS = 2000
/** The longest that a delivery takes. */
const COPIES_WITHIN_MS = 40_000
/**
 * Failures with a text of their own. The sender passes a general text along with them for other
 * codes.
 */
const WHY_NOT_SENT = { ROOM_CLOSED: 'bot_room_err_closed', ROOM_NOT_FOUND: 'bot_room_err_notfound' } as const

/** Empty while the list of rooms is shown. */
let botRoomOpenId = ''
/** By room. */
const unsent = new Map<string, string>()
/**
 * Counts the loads, so that an answer can tell whether a later load has begun since it was asked
 * for.
 */
let newestLoad = 0

const textBox = () => $<HTMLTextAreaElement>('bot-room-text')
const notice = (text: string) => html`<p class="artifacts-empty">${text}</p>`

export const roomStateText = (active: boolean) => t(active ? 'bot_room_state_open' : 'bot_room_state_closed')

export function renderRoomDetail() {
  $('bot-rooms').hidden = botRoomOpenId !== ''
  $('bot-room-detail').hidden = botRoomOpenId === ''
  // Nothing is found while the list is shown, before the first status, or when the room is gone.
  // The title then falls back, and the composer, the close button and the closed note are all
  // hidden; the note needs a room that is known to be closed.
  const room = peerLastStatus?.rooms.find(({ roomId }) => roomId === botRoomOpenId)
  const active = room?.active ?? false
  setLineText($('bot-room-detail-title'), room?.title ?? t('bot_room_title_fallback'))
  setTextIfChanged($('bot-room-detail-state'), roomStateText(active))
  $('bot-room-detail-close').hidden = !active
  $('bot-room-composer').hidden = !active
  $('bot-room-closed-note').hidden = !room || active
}

/** A member's words are stored as the user's too: the head of their letter tells them apart. */
function messageHtml({ peerName, peerRole, role, content, at }: RoomTimelineRow) {
  const text = unpackMessageMeta(content).content
  // Null means that the text has no peer's letter head. A row whose role is not 'user' gets null
  // too, so this machine's answers are drawn on the user's own side.
  const peerWords = role === 'user' ? peerWordsIn(text) : null
  const author = peerWords === null ? t('bot_room_me') : peerName + (peerRole && t('bot_room_role_suffix', peerRole))
  return html`
    <div class="bot-message ${peerWords === null && 'is-own'}">
      <span class="bot-note">${author} · ${peerFormatAge(at)}</span>
      <p class="bot-message-text">${(peerWords ?? text).slice(0, MESSAGE_CHARS)}</p>
    </div>`
}

/** A text to all is stored in each member's session, and was said once. */
function withoutCopies(rows: RoomTimelineRow[]) {
  // Sent to A at 1,000 ms and stored for B at 9,000 ms, the same text is 8,000 ms apart and shown
  // once; at 50,000 ms it would count as said again. The same text twice to one peer stays twice.
  // The test counts on rows that come oldest first.
  const isCopy = (row: RoomTimelineRow, first: RoomTimelineRow) =>
    row.content === first.content && row.peerId !== first.peerId && row.at - first.at < COPIES_WITHIN_MS
  const shown: RoomTimelineRow[] = []
  for (const row of rows) {
    const isOwnText = row.role === 'user' && peerWordsIn(row.content) === null
    // Rows with another role than 'user' are kept without comparing, so two equal answers both
    // show.
    if (!isOwnText || !shown.some((first) => isCopy(row, first))) shown.push(row)
  }
  return shown
}

function showTimeline(content: HtmlValue) {
  const timeline = $('bot-room-timeline')
  // Measured before the content changes, because new rows make the timeline higher and a reader at
  // the bottom would no longer seem to be there. One who has scrolled up is left in place.
  const follows = isChatNearBottom(timeline)
  setHtmlIfChanged(timeline, content)
  if (follows) timeline.scrollTop = timeline.scrollHeight
}

export async function loadRoomTimeline() {
  // If load 4 is for one room and the user opens another, that is load 5; the first answer then
  // finds 4 against 5 and is dropped instead of being drawn in the wrong room.
  const load = ++newestLoad
  if (!botRoomOpenId) return
  const answer = await answerOf(bridge.peerRoomTimeline({ roomId: botRoomOpenId, limit: TIMELINE_ROWS }))
  if (load !== newestLoad) return
  if (answer.ok)
    return showTimeline(
      answer.messages.length ? withoutCopies(answer.messages).map(messageHtml) : notice(t('bot_room_no_msg')),
    )
  // Other failures leave the room open with the reason in place of its messages, and a later load
  // can replace it.
  if (answer.error !== 'ROOM_NOT_FOUND') return showTimeline(notice(t('peer_load_failed', reasonOf(answer))))
  closeRoomDetail()
  showAgentToast(t('bot_room_err_notfound'), t('bot_room_gone_hint'), { variant: 'warn' })
}

/** What was typed for the room that is left waits for the user's return. */
function showRoom(roomId: string) {
  // The text is put away under the old id, so this must come before the id changes.
  unsent.set(botRoomOpenId, textBox().value)
  botRoomOpenId = roomId
  textBox().value = unsent.get(roomId) ?? ''
}

export function openRoomDetail(roomId: string) {
  showRoom(roomId)
  // The detail has to be visible before the back button can take the focus. The loading notice
  // then replaces the messages of the room shown before.
  renderRoomDetail()
  showTimeline(notice(t('bot_room_loading')))
  $('bot-room-back').focus()
  void loadRoomTimeline()
}

function closeRoomDetail() {
  showRoom('')
  renderRoomDetail()
  // The control that had the focus has just been hidden with the detail, so the focus is moved to
  // one in the list.
  $('bot-room-new').focus()
  void refreshPeerPanel()
}

export async function closeRoom(roomId: string) {
  const answer = await answerOf(bridge.peerRoomClose(roomId))
  if (!answer.ok) return showFailure('bot_room_err_close', reasonOf(answer))
  // The status carries whether the room is still active. The timeline matters if a room is open,
  // as this is called from the list too.
  await Promise.all([refreshPeerPanel(), loadRoomTimeline()])
  showAgentToast(t('bot_room_closed'), t('bot_room_closed_hint'))
}

async function sendRoomBroadcast(event: SubmitEvent) {
  event.preventDefault()
  // Taken before the call, since the user can go to another room while it runs.
  const roomId = botRoomOpenId
  const text = textBox().value.trim()
  if (!text) return
  const button = $<HTMLButtonElement>('bot-room-send')
  button.disabled = true
  const answer = await answerOf(bridge.peerRoomSend({ roomId, text }))
  // Enabled again before the outcome is looked at, so that a failed text, which stays in the box,
  // can be sent once more.
  button.disabled = false
  if (!answer.ok) return showFailure('bot_room_err_send_title', reasonOf(answer, WHY_NOT_SENT, 'bot_room_err_send'))
  // Unless the user has written on meanwhile.
  if (unsent.get(roomId)?.trim() === text) unsent.delete(roomId)
  // The lines above deal with a text put away by leaving the room, this one with a text still in
  // view. If "hello" was sent and the box now says "hello you", it stays.
  if (botRoomOpenId === roomId && textBox().value.trim() === text) textBox().value = ''
  // Empty if every delivery worked, which also picks the success variant and leaves the toast
  // without a second line.
  const missed = answer.failed.map(({ name }) => name).join('、')
  const variant = missed ? 'warn' : 'success'
  showAgentToast(t('bot_room_sent', answer.delivered.length), missed && t('bot_room_sent_partial', missed), { variant })
}

export function initRoomDetail() {
  $('bot-room-back').addEventListener('click', closeRoomDetail)
  $('bot-room-detail-close').addEventListener('click', () => closeRoom(botRoomOpenId))
  $<HTMLFormElement>('bot-room-composer').addEventListener('submit', sendRoomBroadcast)
}
