// Keeps the connection of every enabled channel, and runs the turns of each conversation one after another.
import { codedError } from '../../foundation/base/coded-error.ts'
import { createKeyedQueue } from '../../foundation/base/keyed-queue.ts'
import { codeOf, fieldsOf, messageOf } from '../../foundation/base/unknown-value.ts'
import type { ChannelStore } from './channel-store.ts'
import { CHANNEL_ABORTED_NOTE, type ChannelTurnContext } from './channel-turn.ts'
import { openReply } from './reply.ts'
import { type InboundMessage, startWecomChannelClient, type WecomClient, type WecomState } from './wecom/client.ts'

/** The whole group reads it, so it tells no paths or details. */
const GENERAL_FAILURE = '处理失败，请稍后再试（原因已记入电脑端的日志）'
/** To whoever waits for an answer that the end of the program has cut off. */
const CUT_OFF_NOTE = '（电脑端的程序在回答途中退出了，还没有得到回答的消息都没有处理完；需要的话请再发一次。）'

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
  runTurn(context: ChannelTurnContext): Promise<string>
}

interface RunningChannel {
  id: string
  client: WecomClient
  stop: AbortController
  busyConversations: number
}

export function createChannelRuntime({ store, log, runTurn }: ChannelRuntimeDeps) {
  const running = new Map<string, RunningChannel>()
  /** It outlives a restart of a channel, whose aborted turn may still be ending. */
  const inOrder = createKeyedQueue()
  const unfinished = new Set<Promise<void>>()
  /** By channel: the conversations that wait for an answer. */
  const unanswered = new Map<string, Set<string>>()
  let hasEnded = false

  async function answerOf(context: ChannelTurnContext) {
    const { channelId, conversationKey } = context
    try {
      return await runTurn(context)
    } catch (error) {
      log(`[channels] ${channelId} 处理消息失败：${messageOf(error)}`)
      if (codeOf(error) === 'SESSION_NOT_FOUND') store.clearConversationSession(channelId, conversationKey)
      return fieldsOf(error).userSafe ? messageOf(error) : GENERAL_FAILURE
    }
  }

  /** It is stored, for the next start to tell them what has become of it. */
  function noteUnanswered(id: string, change: (keys: Set<string>) => unknown) {
    const keys = unanswered.getOrInsertComputed(id, () => new Set())
    change(keys)
    try {
      store.setUnanswered(id, keys)
    } catch (error) {
      log(`[channels] ${id} 未能记下待回复的会话：${messageOf(error)}`)
    }
  }

  async function tellCutOff({ id, client }: RunningChannel) {
    const keys = unanswered.has(id) ? [] : store.getUnanswered(id) // else they are this program's own
    if (!keys.length) return
    await client.untilOnline()
    if (client.getStatus().state === 'stopped') return
    for (const key of keys) await client.sendProactiveText(key, CUT_OFF_NOTE)
    noteUnanswered(id, () => {})
  }

  async function answer(channel: RunningChannel, message: InboundMessage) {
    const { id: channelId, stop } = channel
    const reply = openReply(channel.client, message)
    const breakOff = () => reply.breakOff(CHANNEL_ABORTED_NOTE)
    stop.signal.addEventListener('abort', breakOff)
    await inOrder(`${channelId} ${message.conversationKey}`, async () => {
      if (stop.signal.aborted) return
      channel.busyConversations++
      noteUnanswered(channelId, (keys) => keys.add(message.conversationKey))
      try {
        const text = await answerOf({ ...message, channelId, sink: reply, signal: stop.signal })
        if (!(await reply.finish(text))) log(`[channels] ${channelId} 回复未能送达，全文在电脑端的会话里`)
        store.touchConversation(channelId, message.conversationKey)
      } catch (error) {
        log(`[channels] ${channelId} 记录会话失败：${messageOf(error)}`)
        reply.breakOff(GENERAL_FAILURE)
      } finally {
        channel.busyConversations--
        noteUnanswered(channelId, (keys) => keys.delete(message.conversationKey))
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
    const channel: RunningChannel = { id, client, stop: new AbortController(), busyConversations: 0 }
    running.set(id, channel)
    tellCutOff(channel).catch((error) => log(`[channels] ${id} 未能告知中断：${messageOf(error)}`))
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
      return channel ? { ...channel.client.getStatus(), busyConversations: channel.busyConversations } : null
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
