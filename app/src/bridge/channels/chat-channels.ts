// The bots through which a chat reaches the agent. No reply holds a secret.
import type { ChannelStatusEntry } from '../../entrances/channels/channel-runtime.ts'
import type { ChannelPatch, ChannelView } from '../../entrances/channels/channel-store.ts'
import type { ChannelSessionChange } from '../../entrances/channels/channel-turn.ts'
import type { ProbeResult, WecomCredentials } from '../../entrances/channels/wecom/frames.ts'
import { type IpcReply, push, request, shaped } from '../channel.ts'

export interface ChannelRow extends ChannelView, Pick<ChannelStatusEntry, 'lastError' | 'busyConversations'> {
  status: ChannelStatusEntry['state']
}

export type ChannelsReply = IpcReply<{ channels: ChannelRow[]; canEncrypt: boolean }>
export type ChannelTest = Partial<WecomCredentials> & { id?: string }
export type ChannelTestReply = ProbeResult & { reused?: true; note?: string; errorCode?: string }

export const CHAT_CHANNEL_CHANNELS = {
  channelsList: request<void, ChannelsReply>()('channels:list'),
  channelsCreate: request<ChannelPatch, ChannelsReply>()('channels:create'),
  channelsUpdate: request<ChannelPatch & { id: string }, ChannelsReply>()('channels:update'),
  channelsDelete: shaped(request<{ id: string }, ChannelsReply>()('channels:delete'), (id: string) => ({ id })),
  channelsSetEnabled: shaped(
    request<{ id: string; enabled: boolean }, ChannelsReply>()('channels:set-enabled'),
    (id: string, enabled: boolean) => ({ id, enabled }),
  ),
  channelsTest: request<ChannelTest, ChannelTestReply>()('channels:test'),
  channelsTestPush: request<
    { id: string; conversationKey: string; text?: string },
    IpcReply<{ ack: string; note: string }>
  >()('channels:test-push'),
  onChannelsSessionsChanged: push<ChannelSessionChange>()('channels:sessions-changed'),
}
