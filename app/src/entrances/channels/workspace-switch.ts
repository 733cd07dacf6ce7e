// Moves a conversation to another project. Anyone in a group can write to the bot, so only to one that this machine
// already works in: one sentence must not point the agent at a system directory.
import { messageOf } from '../../foundation/base/unknown-value.ts'
import {
  candidatesFromSessionRows,
  candidateText,
  KNOWN_WORKSPACE_LIMIT,
  matchCandidate,
  type WorkspaceCandidate,
} from '../../foundation/workspace/workspace-candidates.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import { bindSessionWorkspace } from '../../gateway/session-workspace-bind.ts'
import type { ChannelStore, ChannelView } from './channel-store.ts'

export interface ChannelConversation {
  gateway: GatewayCaller
  store: ChannelStore
  log(line: string): void
  channel: ChannelView
  conversationKey: string
}

/** The model reads it as the result of its tool. An empty path is the agent's default workspace. */
export type WorkspaceSwitchResult =
  | { ok: true; workspacePath: string; message: string }
  | { ok: false; message: string; candidates: WorkspaceCandidate[] }

async function listCandidates({ gateway, channel, log }: ChannelConversation) {
  const rows = await gateway.invokeRpc('memory.sessions_list', { limit: KNOWN_WORKSPACE_LIMIT }).catch((error) => {
    log(`[channels] 读取已有工作空间失败：${messageOf(error)}`)
    return []
  })
  return candidatesFromSessionRows(rows, [channel.workspacePath])
}

const refusal = (words: string, candidates: WorkspaceCandidate[]): WorkspaceSwitchResult => ({
  ok: false,
  message: words + candidateText(candidates),
  candidates,
})

export async function switchWorkspace(
  conversation: ChannelConversation,
  sessionId: string,
  wanted: string,
): Promise<WorkspaceSwitchResult> {
  const { gateway, store, log, channel, conversationKey } = conversation

  /** Bound first: when that fails, nothing has changed. */
  async function moveTo(workspacePath: string, remembered: string, message: string) {
    await bindSessionWorkspace(gateway, sessionId, workspacePath)
    store.setConversationWorkspace(channel.id, conversationKey, remembered)
    return { ok: true as const, workspacePath, message }
  }

  if (wanted.toLowerCase() === 'default')
    return channel.workspacePath
      ? moveTo(channel.workspacePath, '', `已切回频道默认工作空间：${channel.workspacePath}`)
      : moveTo('', '', '已恢复为频道默认：这条频道没设默认目录，会话回到 ~/.zolvar/workspace。')

  const candidates = await listCandidates(conversation)
  if (!wanted) return refusal('未指定 workspace，未做切换。本机可切的工作空间：', candidates)
  const match = matchCandidate(wanted, candidates)
  if (!match)
    return refusal(
      `找不到工作空间「${wanted}」。只能切到本机已经用过的项目（先在桌面打开一次就会出现在这里）；要回到频道默认工作空间，请传 workspace="default"。现有候选：`,
      candidates,
    )
  if ('ambiguous' in match) return refusal(`「${wanted}」匹配到多个项目，请指明是哪一个：`, match.ambiguous)

  const { path } = match
  const words = `已切到这个企微会话的工作空间：${path}。之后的读写、AGENTS.md、代码索引都以它为准；再说「切回默认」可以恢复。`
  const moved = await moveTo(path, path, words)
  log(`[channels] ${channel.id} 会话 ${sessionId} 工作空间切到 ${path}`)
  return moved
}
