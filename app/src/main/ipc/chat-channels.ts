// Answers the settings page of the chat channels, and lets the connections follow what it stores.
import type { Handlers } from '../../bridge/channel.ts'
import type {
  CHAT_CHANNEL_CHANNELS,
  ChannelRow,
  ChannelTest,
  ChannelTestReply,
} from '../../bridge/channels/chat-channels.ts'
import type { Channels } from '../../entrances/channels/boot.ts'
import type { ChannelPatch, ChannelView } from '../../entrances/channels/channel-store.ts'
import { probeWecomCredentials } from '../../entrances/channels/wecom/socket.ts'
import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf, messageOf, trimmed } from '../../foundation/base/unknown-value.ts'
import type { Log } from '../../foundation/logs/log.ts'

export function createChatChannelHandlers({
  channelStore: store,
  channelRuntime: runtime,
  log,
}: Channels & { log: Log }) {
  async function replyOf<Fields extends object>(act: () => Fields | Promise<Fields>) {
    try {
      return { ok: true as const, ...(await act()) }
    } catch (error) {
      log.warn(`[channels] IPC 失败：${messageOf(error)}`)
      return { ok: false as const, error: messageOf(error), errorCode: codeOf(error) || undefined }
    }
  }

  function rowOf(channel: ChannelView): ChannelRow {
    const live = runtime.statusOf(channel.id)
    if (live)
      return { ...channel, status: live.state, lastError: live.lastError, busyConversations: live.busyConversations }
    const isUnreadable = channel.enabled && !store.getChannelSecrets(channel.id)?.secret
    const lastError = isUnreadable ? '读不出已保存的 Secret，请编辑频道并重新填写' : ''
    return { ...channel, status: 'stopped', lastError, busyConversations: 0 }
  }

  const snapshotAfter = (change?: () => void) =>
    replyOf(() => {
      change?.()
      return { channels: store.listChannels().map(rowOf), canEncrypt: store.canEncrypt() }
    })

  /** A new name, welcome or workspace never cuts a turn in progress. */
  function update(id: string, patch: ChannelPatch) {
    const before = store.getChannel(id)
    const after = store.updateChannel(id, patch)
    if (patch.secret || after.botId !== before?.botId || !after.enabled) runtime.stopChannel(id)
    runtime.startChannel(id)
  }

  /** A probe would displace the bot's own connection, which therefore vouches for itself or pauses meanwhile. */
  async function testCredentials({ id, ...typed }: ChannelTest): Promise<ChannelTestReply> {
    const stored = id ? store.getChannelSecrets(id) : null
    const botId = trimmed(typed.botId) || (stored?.botId ?? '')
    const secret = trimmed(typed.secret) || (stored?.secret ?? '')
    const holder = store.listChannels().find((channel) => channel.botId === botId)
    const live = holder && runtime.statusOf(holder.id)
    if (!live) return probeWecomCredentials({ botId, secret })

    if (live.connected && secret === store.getChannelSecrets(holder.id)?.secret)
      return {
        ok: true,
        reused: true,
        errcode: 0,
        note: '该频道当前在线，凭据已在用（复用现有长连接，未另开探测连接）',
      }
    if (live.busyConversations)
      throw codedError('CHANNEL_BUSY', '该频道正在处理消息，等这一轮跑完再测连接（现在就测会打断它）')
    runtime.stopChannel(holder.id)
    return probeWecomCredentials({ botId, secret }).finally(() => resumeAfterProbe(holder.id))
  }

  function resumeAfterProbe(id: string) {
    try {
      runtime.startChannel(id)
    } catch (error) {
      log.warn(`[channels] 探测后恢复连接失败：${messageOf(error)}`)
    }
  }

  return {
    'channels:list': () => snapshotAfter(),
    'channels:create': (_page, fields) => snapshotAfter(() => runtime.startChannel(store.createChannel(fields).id)),
    'channels:update': (_page, { id, ...patch }) => snapshotAfter(() => update(id, patch)),
    'channels:set-enabled': (_page, { id, enabled }) => snapshotAfter(() => update(id, { enabled })),
    'channels:delete': (_page, { id }) =>
      snapshotAfter(() => {
        runtime.stopChannel(id)
        store.deleteChannel(id)
      }),
    'channels:test': (_page, test) => replyOf(() => testCredentials(test)),
    'channels:test-push': (_page, { id, conversationKey, text }) =>
      replyOf(() => {
        if (!conversationKey.trim())
          throw codedError('INVALID_PARAMS', '请填写推送目标（群 chatid 或 single:<userid>）')
        return runtime.pushText(id, conversationKey.trim(), text || 'Zolvar Agent 推送测试')
      }),
  } satisfies Handlers<typeof CHAT_CHANNEL_CHANNELS>
}
