// Keeps the connection of every enabled channel, and runs the turns of each conversation one after another.
import { codedError } from '../../foundation/base/coded-error.ts'
import { createKeyedQueue } from '../../foundation/base/keyed-queue.ts'
import { fieldsOf, messageOf } from '../../foundation/base/unknown-value.ts'
import type { FetchedAttachment, Inbox } from './attachments.ts'
import type { ChannelStore } from './channel-store.ts'
import { CHANNEL_ABORTED_NOTE, type ChannelTurnContext } from './channel-turn.ts'
import { openReply } from './reply.ts'
import { type InboundMessage, startWecomChannelClient, type WecomClient, type WecomState } from './wecom/client.ts'
import type { ChannelAttachment } from './wecom/frames.ts'

/** The whole group reads it, so it tells no paths or details. */
const GENERAL_FAILURE = '处理失败，原因已记入电脑端的日志。'

/** Of the messages that wait. Anybody in a chat can send any number, and the disk is the user's: others come at their turn. */
const FETCHED_AHEAD_MAX = 20

export interface ChannelStatusEntry {
  channelId: string
  state: WecomState
  lastError: string
  connected: boolean
  busyConversations: number
}

export interface ChannelRuntimeDeps {
  store: ChannelStore
  log(line: string): void
  /** Never fails. */
  fetchAttachments(
    attachments: readonly ChannelAttachment[],
    inbox: Omit<Inbox, 'userDataPath'>,
  ): Promise<FetchedAttachment[]>
  runTurn(context: ChannelTurnContext): Promise<string>
}

interface RunningChannel {
  id: string
  client: WecomClient
  stop: AbortController
  busyConversations: Set<string>
}

export function createChannelRuntime({ store, log, fetchAttachments, runTurn }: ChannelRuntimeDeps) {
  const running = new Map<string, RunningChannel>()
  /** It outlives a restart of a channel, whose aborted turn may still be ending. */
  const inOrder = createKeyedQueue()
  const arriving = createKeyedQueue()
  let fetchedAhead = 0
  const unfinished = new Set<Promise<void>>()
  let hasEnded = false

  async function answerOf(context: ChannelTurnContext) {
    try {
      return await runTurn(context)
    } catch (error) {
      log(`[channels] ${context.channelId} 处理消息失败：${messageOf(error)}`)
      return fieldsOf(error).userSafe ? messageOf(error) : GENERAL_FAILURE
    }
  }

  async function answer(channel: RunningChannel, message: InboundMessage) {
    const { id: channelId, client, stop, busyConversations } = channel
    const { conversationKey } = message
    const reply = openReply(client, message)
    const breakOff = () => reply.breakOff(CHANNEL_ABORTED_NOTE)
    stop.signal.addEventListener('abort', breakOff)
    const key = `${channelId} ${conversationKey}`
    const fetch = () => fetchAttachments(message.attachments, { channelId, signal: stop.signal, log })
    const ahead = fetchedAhead < FETCHED_AHEAD_MAX ? message.attachments.length : 0
    fetchedAhead += ahead
    const arrival = ahead > 0 && arriving(key, fetch)
    await inOrder(key, async () => {
      fetchedAhead -= ahead
      if (stop.signal.aborted) return
      busyConversations.add(conversationKey)
      try {
        const attachments = await (arrival || fetch())
        const text = await answerOf({ ...message, attachments, channelId, sink: reply, signal: stop.signal })
        if (!(await reply.finish(text))) log(`[channels] ${channelId} 回复未能送达，全文在电脑端的会话里`)
        store.touchConversation(channelId, conversationKey)
      } catch (error) {
        log(`[channels] ${channelId} 记录会话失败：${messageOf(error)}`)
        reply.breakOff(GENERAL_FAILURE)
      } finally {
        busyConversations.delete(conversationKey)
        stop.signal.removeEventListener('abort', breakOff)
      }
    })
  }

  /** Does nothing for a channel that is gone, switched off or without a secret. */
  function startChannel(id: string) {
    const stored = store.getChannelSecrets(id)
    if (hasEnded || running.has(id) || !stored?.enabled || !stored.secret) return
    const client = startWecomChannelClient({
      ...stored,
      channelId: id,
      log,
      onMessage(message) {
        const turn = answer(channel, message).finally(() => unfinished.delete(turn))
        unfinished.add(turn)
      },
      onEvent({ eventtype, welcomeReply }) {
        const welcome = eventtype === 'enter_chat' && store.getChannel(id)?.welcomeText
        if (welcome) welcomeReply(welcome)
      },
    })
    const channel: RunningChannel = { id, client, stop: new AbortController(), busyConversations: new Set() }
    running.set(id, channel)
  }

  function stopChannel(id: string) {
    running.get(id)?.stop.abort()
    running.get(id)?.client.stop()
    running.delete(id)
  }

  return {
    startChannel,
    stopChannel,

    statusOf(id: string): ChannelStatusEntry | null {
      const channel = running.get(id)
      return channel ? { ...channel.client.getStatus(), busyConversations: channel.busyConversations.size } : null
    },

    /** A damaged file does not keep the program from starting. */
    startEnabled() {
      try {
        for (const { id } of store.listChannels()) startChannel(id)
      } catch (error) {
        log(`频道启动失败: ${messageOf(error)}`)
      }
    },

    /** For good. Settles when the aborted turns have stored their notes. */
    async stopAll() {
      hasEnded = true
      for (const id of running.keys()) stopChannel(id)
      await Promise.all(unfinished)
    },

    async pushText(id: string, conversationKey: string, text: string) {
      const client = running.get(id)?.client
      if (!client) throw codedError('CHANNEL_NOT_RUNNING', '该频道未运行，请先启用它')
      const sent = await client.sendProactiveText(conversationKey, text)
      if (sent.ok)
        return { ack: sent.ack, note: sent.ack === 'timeout' ? '已发出，服务端没有回执；请在聊天里确认' : '' }
      if ('error' in sent) throw codedError(sent.error, '该频道当前未连接，等它恢复在线后再试')
      throw codedError('PUSH_REJECTED', `errcode=${sent.errcode} errmsg=${sent.errmsg}`)
    },
  }
}
