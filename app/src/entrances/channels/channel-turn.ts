// Runs one message of a chat as a turn in that conversation's own session and workspace, whatever the window shows.
import { CHANNEL_RUNTIME_TOOL_NAMES, toolsByNames } from '../../agent/catalog/groups.ts'
import type { ToolArgs } from '../../agent/catalog/tool-names.ts'
import { runMainTurn } from '../../agent/turn/main-turn.ts'
import { assertCoreReady, userError } from '../../agent/turn/turn-model.ts'
import { codeOf, messageOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { bindSessionWorkspace, isReusableSessionRow } from '../../gateway/session-workspace-bind.ts'
import type { Services } from '../services.ts'
import { type FetchedAttachment, prepareAttachments } from './attachments.ts'
import { type ChannelStore, channelNotFound } from './channel-store.ts'
import type { InboundMessage } from './wecom/client.ts'
import { isGroupChat } from './wecom/frames.ts'
import { type ChannelConversation, switchWorkspace } from './workspace-switch.ts'

export const CHANNEL_ABORTED_NOTE = '（频道任务已中止）'
const FOLDER_GONE = '这个对话所在的项目文件夹已经不在电脑上了，对话已切回频道的默认工作空间。请把这条消息再发一次。'

/**
 * An inbound message without its reply handle and with its attachments in fetched form. Text for
 * the chat leaves through the sink, and the signal is handed on to stop the turn.
 */
export interface ChannelTurnContext extends Omit<InboundMessage, 'reply' | 'attachments'> {
  channelId: string
  attachments: readonly FetchedAttachment[]
  sink: { push(text: string): void }
  signal: AbortSignal
}

export interface ChannelSessionChange {
  channelId: string
  sessionId: string
  title: string
}

export interface ChannelTurnDeps extends Pick<Services, 'turnContext'> {
  store: ChannelStore
  log(line: string): void
  notifySessionsChanged(change: ChannelSessionChange): void
}

const channelSessionTitle = (name: string) => `[企业微信] ${name || '未命名频道'}`

/** A session that the user has deleted or archived is replaced. */
async function resolveSession(conversation: ChannelConversation, title: string) {
  const { gateway, store, channel, conversationKey } = conversation
  const known = store.getConversation(channel.id, conversationKey)
  // An empty remembered path falls through to the channel's folder. With '' remembered and /work/a
  // on the channel the result is /work/a; with both empty it is '', the agent's default workspace.
  const workspacePath = known?.workspacePath || channel.workspacePath || ''
  const row = known && (await gateway.invokeRpc('memory.session_get', { sessionId: known.sessionId }))
  if (row && isReusableSessionRow(row)) {
    // Bound again on each turn, since a conversation that remembers no path follows the channel's
    // folder, which may have changed since the session was made.
    await bindSessionWorkspace(gateway, row.id, workspacePath)
    return { sessionId: row.id, workspacePath, isNew: false }
  }
  const { id: sessionId } = await gateway.invokeRpc('memory.session_create', { title, workspacePath })
  if (!sessionId) throw userError('创建频道会话失败')
  await bindSessionWorkspace(gateway, sessionId, workspacePath)
  // Remembered only once the binding has succeeded: a failure above leaves the conversation's
  // record as it was, and the next message starts over with another session.
  store.setConversationSession(channel.id, conversationKey, sessionId)
  return { sessionId, workspacePath, isNew: true }
}

/** Answers the text for the chat. */
export async function runChannelTurn(deps: ChannelTurnDeps, message: ChannelTurnContext) {
  const { store, log } = deps
  const { channelId, conversationKey, sender, text, sink, signal } = message
  const program = deps.turnContext()
  assertCoreReady(program.coreBridge)
  const channel = store.getChannel(channelId)
  if (!channel) throw userError(channelNotFound().message)

  const conversation = { gateway: program.gateway, store, log, channel, conversationKey }
  const title = channelSessionTitle(channel.name)
  const { sessionId, isNew, ...start } = await resolveSession(conversation, title)
  // A switch during the turn reassigns this variable, and both getWorkspacePath and the catch
  // below must see the folder of that moment.
  let { workspacePath } = start
  const notify = () => deps.notifySessionsChanged({ channelId, sessionId, title })
  if (isNew) notify()

  // Carries out session_set_workspace here, where the conversation and its session are known.
  // Other tools get undefined. A refused switch goes back with its candidates and leaves the path
  // as it was.
  async function preTool(name: string, { workspace }: ToolArgs) {
    if (name !== 'session_set_workspace') return undefined
    const result = await switchWorkspace(conversation, sessionId, trimmed(workspace))
    if (!result.ok) return result
    workspacePath = result.workspacePath
    notify()
    return result
  }

  // Taken before the turn starts, so attachments are prepared for the folder the conversation is
  // in now, even if the turn then moves elsewhere.
  const place = { userDataPath: program.userData, workspacePath }
  const { ledgerNotes, ...attached } = await prepareAttachments(message.attachments, place)
  // Empty parts drop out: the text "hi" with one note "n" gives "hi", a blank line and "n", while
  // a message of attachments alone gives just the notes.
  const words = [text, ...ledgerNotes].filter(Boolean).join('\n\n')
  try {
    const { content } = await runMainTurn({
      ...program,
      ...attached,
      afterAgentRun: undefined, // the chat's members may be anyone, and knowledge learns only from the user
      sessionId,
      sessionTitle: title,
      workspacePath,
      // The plain workspacePath above is fixed when the call is made; this getter follows a later
      // switch.
      getWorkspacePath: () => workspacePath,
      userText: text,
      // Several people say "I" there.
      ledgerText: words && sender && isGroupChat(conversationKey) ? `${sender}：${words}` : words,
      triggerMeta: { kind: 'channel', channelId, channelName: channel.name, at: new Date().toISOString() },
      extraTools: toolsByNames(CHANNEL_RUNTIME_TOOL_NAMES),
      preTool,
      asker: { kind: 'channel', name: channel.name, sender },
      runSource: 'channel',
      signal,
      sink,
      abortedNote: CHANNEL_ABORTED_NOTE,
    })
    return content
  } catch (error) {
    if (codeOf(error) !== 'WORKSPACE_MISSING') throw error
    // When the missing folder is the channel's own, forgetting the conversation's path would only
    // resolve to the same folder again, so nothing is reset.
    if (workspacePath === (channel.workspacePath ?? '')) throw new Error(messageOf(error)) // its path is for the log
    // Nobody in the chat could move it: without its folder no turn begins.
    store.setConversationWorkspace(channelId, conversationKey, '')
    // The '' stored above makes the next resolveSession fall back to the channel's folder. This
    // message is not run again, hence the request to resend it.
    throw userError(FOLDER_GONE)
  } finally {
    notify() // a turn that failed has stored its message too
  }
}
