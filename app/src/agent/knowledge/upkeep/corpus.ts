// What the knowledge model is shown of what is known already.

import { oneLine } from '../../../foundation/base/unknown-value.ts'
import { isShareableKind } from '../../../foundation/messages/memory-kind.ts'
import { unpackMessageMeta } from '../../../foundation/messages/message-meta.ts'
import { projectKey } from '../../../foundation/workspace/project-key.ts'
import { projectWorkspacePath } from '../../../foundation/workspace/target.ts'
import { compactPlainText } from '../../context/recall.ts'
import { planTimeText } from '../../plans/plan-record.ts'
import { AGENTS_MD_PATH, hasMapContent, REPO_AGENTS_MD_PATH } from '../map/agents-md.ts'
import { readAgentsMdPrefs } from '../map/prefs.ts'
import { PROJECT_MEMORY_REL_PATH, parseProjectMemoryEntries } from '../project-memory.ts'
import { workspaceFiles } from '../workspace-files.ts'
import type { KnowledgeContext } from './context.ts'
import { usersOwnTurns } from './own-words.ts'
import { agentsPressureNote } from './prompt.ts'
import type { KnowledgeSettings } from './settings.ts'

const CHAT_MAX_CHARS = 8000
const MESSAGE_MAX_CHARS = 320
/** A session that was begun is shown a little further. */
const CHAT_SPARE_LINES = 6
const MEMORY_MAX_ROWS = 28
const MEMORY_MAX_CHARS = 220
const PROJECT_MEMORY_MAX_CHARS = 6000

export const isAgentsMdEnabled = ({ workspacePath, userData }: KnowledgeContext) =>
  workspacePath !== '' && readAgentsMdPrefs(userData).mode !== 'off'

/** Of the project itself, also when the run worked in a worktree of it, which will not last. */
export const projectFilesOf = ({ gateway, workspacePath }: KnowledgeContext) =>
  workspaceFiles(gateway.invokeRpc, { runWorkspaceRoot: projectWorkspacePath(workspacePath) })

/** The map comes first: it is what the updates change, and where their anchors are looked for. */
export async function readAgentsContext(ctx: KnowledgeContext): Promise<string> {
  if (!isAgentsMdEnabled(ctx)) return ''
  const { readStart } = projectFilesOf(ctx)
  const [map, repo] = await Promise.all([readStart(AGENTS_MD_PATH), readStart(REPO_AGENTS_MD_PATH)])
  const shown = [hasMapContent(map) && map.trim(), repo.trim() !== map.trim() && repo.trim()]
    .filter(Boolean)
    .join('\n\n')
  return shown.slice(0, ctx.limits.knowledgeAgentsMaxChars) + agentsPressureNote(map, ctx.limits.agentsMdMaxChars)
}

export async function gatherPeriodicCorpus(ctx: KnowledgeContext, { scopes }: KnowledgeSettings) {
  const chat = scopes.recentChat ? await readRecentChat(ctx).catch(() => '') : ''
  const memories = scopes.longMemory ? await readLongMemories(ctx).catch(() => null) : []
  const project = scopes.projectMemory && ctx.workspacePath ? await readProjectEntries(ctx) : ''
  const agents = scopes.agents ? await readAgentsContext(ctx) : ''
  const rows = memories?.map(
    ({ id, createdAt, content }) =>
      `- id=${id} · ${planTimeText(new Date(createdAt))} · ${compactPlainText(content, MEMORY_MAX_CHARS)}`,
  )
  const sections = [
    scopes.recentChat && `【近期对话】\n${chat || '无'}`,
    scopes.longMemory && `【长期记忆（global）】\n${rows ? rows.join('\n') || '无' : '读取失败'}`,
    project && `【项目记忆（${PROJECT_MEMORY_REL_PATH}，新的在前）】\n${project}`,
    agents && `【当前 AGENTS.md】\n${agents}`,
  ]
  return {
    userContent: sections.filter(Boolean).join('\n\n'),
    isEmpty: !(chat || rows?.length || project || agents),
    /** Only what the model was shown to its end may be archived. */
    shownMemories: memories?.filter(({ content }) => oneLine(content).length <= MEMORY_MAX_CHARS) ?? [],
  }
}

/** Of this project alone: what is learned from it may go into the project's own files. */
async function readRecentChat({ gateway, limits, workspacePath }: KnowledgeContext): Promise<string> {
  const sessions = (await gateway.invokeRpc('memory.sessions_with_messages', {}))
    .filter((session) => projectKey(session.workspacePath) === projectKey(workspacePath))
    .slice(0, limits.knowledgeRecentChatSessions)
  const limit = Math.max(2, Math.ceil(limits.knowledgeRecentChatItems / sessions.length))
  const lines: string[] = []
  for (const { id } of sessions) {
    if (lines.length >= limits.knowledgeRecentChatItems) break
    const messages = usersOwnTurns(await gateway.invokeRpc('memory.messages_recent', { sessionId: id, limit }))
    // By days: what was said of "Friday" means the one after it.
    for (const [day, some] of Map.groupBy(messages, ({ createdAt }) => new Date(createdAt).toLocaleDateString('zh-CN')))
      lines.push(
        `— 会话 ${id.slice(0, 8)} · ${day} —`,
        ...some.map(
          ({ role, content }) => `${role}: ${compactPlainText(unpackMessageMeta(content).content, MESSAGE_MAX_CHARS)}`,
        ),
      )
  }
  return lines
    .slice(0, limits.knowledgeRecentChatItems + CHAT_SPARE_LINES)
    .join('\n')
    .slice(0, CHAT_MAX_CHARS)
}

/** Secrets enter no prompt by themselves: restated by the model without their kind, they would be shared. */
async function readLongMemories({ gateway, limits }: KnowledgeContext) {
  const rows = await gateway.invokeRpc('memory.long_recent', {
    limit: limits.knowledgeCorpusMemoryRows,
    scope: 'global',
  })
  return rows.filter(({ kind }) => isShareableKind(kind)).slice(0, MEMORY_MAX_ROWS)
}

async function readProjectEntries(ctx: KnowledgeContext): Promise<string> {
  const entries = parseProjectMemoryEntries(await projectFilesOf(ctx).readStart(PROJECT_MEMORY_REL_PATH))
  return entries
    .map((entry) => `- ${entry}`)
    .join('\n')
    .slice(0, PROJECT_MEMORY_MAX_CHARS)
}
