// The form of one channel. A stored secret never comes here: an empty field leaves it as it is.

import type { ChannelRow, ChannelsReply } from '../../../bridge/channels/chat-channels.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { onClickOnce, setStatusLine } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'

/** Without an id it is a new channel. A new record at each opening: what a test of another form has found is not said here. */
let editing: { id?: string } = {}

const input = (name: string) => $<HTMLInputElement>(`channels-${name}`)
const hint = (text = '', ok?: boolean) => setStatusLine($('channels-editor-hint'), text, ok)

export function showChannelsEditor(channel?: ChannelRow) {
  editing = { id: channel?.id }
  $('channels-editor').hidden = false
  $('channels-editor-title').textContent = channel ? t('channels_edit_title', channel.name) : t('channels_add')
  input('name').value = channel?.name ?? ''
  input('bot-id').value = channel?.botId ?? ''
  input('secret').value = ''
  input('workspace').value = channel?.workspacePath ?? ''
  input('welcome').value = channel?.welcomeText ?? ''
  $('channels-secret-stored').hidden = !channel?.hasSecret
  hint()
  input('name').focus({ preventScroll: true })
  $('channels-editor').scrollIntoView({ block: 'nearest', behavior: 'smooth' })
}

function hideChannelsEditor() {
  editing = {}
  input('secret').value = ''
  $('channels-editor').hidden = true
}

export function closeEditorOf(id: string) {
  if (editing.id === id) hideChannelsEditor()
}

function channelsFormPayload() {
  const typed = (name: string) => input(name).value.trim()
  return {
    name: typed('name'),
    botId: typed('bot-id'),
    secret: typed('secret') || undefined,
    workspacePath: typed('workspace'),
    welcomeText: typed('welcome'),
  }
}

function complain(name: string, label: LabelKey) {
  hint(t(label), false)
  input(name).focus()
}

async function saveChannelForm(onSaved: (reply: ChannelsReply) => void) {
  const { id } = editing
  const fields = channelsFormPayload()
  if (!fields.name) return complain('name', 'channels_name_required')
  if (!fields.botId) return complain('bot-id', 'channels_bot_id_required')
  if (!fields.secret && !id) return complain('secret', 'channels_secret_required')
  hint(t('channels_saving'))
  const reply = await (id ? bridge.channelsUpdate!({ ...fields, id }) : bridge.channelsCreate!(fields))
  if (!reply.ok) return hint(reply.error, false)
  hideChannelsEditor()
  onSaved(reply)
}

async function testChannelForm() {
  const tested = editing
  const { botId, secret } = channelsFormPayload()
  hint(t('channels_testing'))
  const { ok, note, errmsg, error } = await bridge.channelsTest!({ ...tested, botId, secret })
  if (editing !== tested) return
  if (ok) hint(note || t('channels_test_passed'), true)
  else hint(t('channels_test_failed', errmsg || error || t('channels_unknown_reason')), false)
}

async function pickChannelWorkspace() {
  try {
    input('workspace').value = (await bridge.pickFolder!()) ?? input('workspace').value
  } catch (error) {
    hint(t('channels_pick_failed', messageOf(error)), false)
  }
}

export function initChannelEditor(onSaved: (reply: ChannelsReply) => void) {
  onClickOnce($('channels-save'), () => saveChannelForm(onSaved))
  onClickOnce($('channels-test'), testChannelForm)
  onClickOnce($('channels-pick'), pickChannelWorkspace)
  $('channels-cancel').addEventListener('click', hideChannelsEditor)
}
