// The list of the chat channels with the state of their connections, and the test of a push.

import type { ChannelRow, ChannelsReply } from '../../../bridge/channels/chat-channels.ts'
import { bridge } from '../../core/bridge.ts'
import { onDataClick, setStatusLine } from '../../ui/controls.ts'
import { confirmDialog } from '../../ui/dialogs.ts'
import { $ } from '../../ui/dom.ts'
import { type LabelKey, shownReport, t } from '../../ui/i18n.ts'
import { html, setHtml } from '../../ui/markup.ts'
import { ensureSelectMenu } from '../../ui/select-menu.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { closeEditorOf, initChannelEditor, showChannelsEditor } from './channel-editor.ts'

const STATUS_BADGES: Record<ChannelRow['status'], [LabelKey, tone?: string]> = {
  online: ['channels_online', 'is-ok'],
  subscribed: ['channels_connecting', 'is-warn'],
  connecting: ['channels_connecting', 'is-warn'],
  error: ['channels_error', 'is-bad'],
  disconnected: ['channels_disconnected', 'is-bad'],
  stopped: ['channels_stopped'],
}

let channels: ChannelRow[] = []

const channelsHint = (text = '', ok?: boolean) => setStatusLine($('channels-hint'), text, ok)
const pushMenu = () => ensureSelectMenu('channels-push-channel', { fieldLabelEl: $('channels-push-channel-name') })!

function rowHtml({ id, name, enabled, botId, workspacePath, conversationCount, ...live }: ChannelRow) {
  const [status, tone] = STATUS_BADGES[live.status]
  const facts = [
    `Bot ${botId || '—'}`,
    t('channels_in_workspace', workspacePath ?? t('channels_workspace')),
    conversationCount ? t('channels_conversations', conversationCount) : t('channels_no_conversations'),
  ]
  return html`
    <div class="setting-row channel-row">
      <div>
        ${name || t('channels_unnamed')}<span class="tag ${tone}">${t(status)}</span>
        ${!enabled && html`<span class="tag">${t('channels_disabled')}</span>`}
        ${live.busyConversations > 0 && html`<span class="tag is-warn">${t('channels_busy', live.busyConversations)}</span>`}
        <p class="settings-note selectable">${facts.join(' · ')}</p>
        ${live.lastError && html`<p class="settings-note selectable is-bad">${shownReport(live.lastError)}</p>`}
      </div>
      <div class="control-line">
        <button type="button" class="btn btn-small" data-toggle="${id}">${t(enabled ? 'channels_disable' : 'channels_enable')}</button>
        <button type="button" class="btn btn-small" data-edit="${id}">${t('channels_edit')}</button>
        <button type="button" class="btn btn-small" data-delete="${id}">${t('channels_delete')}</button>
      </div>
    </div>`
}

function syncChannelsPushOptions() {
  const menu = pushMenu()
  const options = channels.map(({ id, name, enabled }) => ({
    key: id,
    label: enabled ? name || id : t('channels_push_disabled', name || id),
  }))
  menu.setOptions([{ key: '', label: t(channels.length ? 'channels_push_choose' : 'channels_push_none') }, ...options])
  menu.setValue(channels.find(({ id }) => id === menu.getValue())?.id)
}

function renderChannelsList(rows: ChannelRow[]) {
  channels = rows
  setHtml(
    $('channels-list'),
    rows.length ? html`${rows.map(rowHtml)}` : html`<div class="settings-empty">${t('channels_none')}</div>`,
  )
  syncChannelsPushOptions()
}

export async function loadChannels() {
  setStatusLine($('channels-push-hint'))
  const reply = await bridge.channelsList!()
  if (!reply.ok) return channelsHint(reply.error, false)
  renderChannelsList(reply.channels)
  if (reply.canEncrypt) channelsHint()
  else channelsHint(t('channels_no_encryption'), false)
}

function applyChannelsResult(reply: ChannelsReply, success: LabelKey) {
  if (reply.ok) renderChannelsList(reply.channels)
  const words = reply.ok ? t(success) : reply.error
  channelsHint(words, reply.ok)
  showAgentToast(words, '', { variant: reply.ok ? 'success' : 'error' })
}

async function toggleChannel({ id, enabled }: ChannelRow) {
  applyChannelsResult(
    await bridge.channelsSetEnabled!(id, !enabled),
    enabled ? 'channels_disabled' : 'channels_enabled',
  )
  $('channels-list')
    .querySelector<HTMLElement>(`[data-toggle="${CSS.escape(id)}"]`)
    ?.focus()
}

async function deleteChannel({ id, name }: ChannelRow) {
  if (!(await confirmDialog(t('channels_delete_confirm', name)))) return
  const reply = await bridge.channelsDelete!(id)
  closeEditorOf(id)
  applyChannelsResult(reply, 'channels_deleted')
}

async function sendChannelTestPush(event: Event) {
  event.preventDefault()
  const line = $('channels-push-hint')
  const id = pushMenu().getValue()
  const conversationKey = $<HTMLInputElement>('channels-push-target').value.trim()
  if (!id || !conversationKey) return setStatusLine(line, t('channels_push_incomplete'), false)
  setStatusLine(line, t('channels_pushing'))
  const reply = await bridge.channelsTestPush!({ id, conversationKey })
  setStatusLine(line, reply.ok ? reply.note || t('channels_pushed') : t('channels_push_failed', reply.error), reply.ok)
}

export function initChannelsSettings() {
  const actions = { toggle: toggleChannel, edit: showChannelsEditor, delete: deleteChannel }
  for (const [name, act] of Object.entries(actions))
    onDataClick($('channels-list'), name, (id) => act(channels.find((channel) => channel.id === id)!))
  $('channels-add').addEventListener('click', () => showChannelsEditor())
  $('channels-refresh').addEventListener('click', loadChannels)
  $('channels-push').addEventListener('submit', sendChannelTestPush)
  initChannelEditor((reply) => applyChannelsResult(reply, 'channels_saved'))
}
