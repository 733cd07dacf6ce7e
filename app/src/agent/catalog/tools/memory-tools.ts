// Schemas of the tools that recall and correct memory, and read earlier conversations.
import { array, boolean, number, string, tool } from './params.ts'

/**
 * Source of the ids that `memory_forget` takes, so the two texts must agree on what counts as a
 * known id. The defaults (`all`, 8 entries) and the ceiling of 12 are stated in words; only
 * `scope` is narrowed by an enum.
 */
const MEMORY_RECALL_TOOL = tool(
  'memory_recall',
  { offered: 'memory', changes: 'nothing' },
  [
    '按需检索长期记忆（项目级和用户级），返回带 id 的条目。',
    '每轮自动注入的只有最相关的几条；需要回忆更多细节，或确认以前定过什么时用它。',
    '只有本次召回或注入里出现过的 id，才能传给 memory_forget。',
  ].join('\n'),
  {
    query: string('要查的主题，自然语言即可'),
    scope: string('检索范围：默认 all（项目 + 用户级）', { enum: ['all', 'project', 'global'] }),
    limit: number('返回条数上限（默认 8，最多 12）'),
  },
  { required: ['query'] },
)

/**
 * Archiving can't be undone, hence the wording that ties it to the user's explicit word and to ids
 * seen in this request. Ids are numbers, so `[12]` fits and `['12']` does not.
 */
const MEMORY_FORGET_TOOL = tool(
  'memory_forget',
  { offered: 'memory', changes: 'agent' },
  [
    '归档（不能恢复）用户明确说是错的记忆条目。',
    '只接受本次请求里通过 memory_recall 或自动注入出现过的 id。',
    '不要自作主张用它清理「看起来没用」的记忆。',
  ].join('\n'),
  {
    memoryIds: array({ type: 'number' }, '要归档的记忆 id（来自本次召回结果）'),
    reason: string('为何归档（写进审计日志，帮助事后复盘）'),
  },
  { required: ['memoryIds'] },
)

export const MEMORY_TOOLS = [MEMORY_RECALL_TOOL, MEMORY_FORGET_TOOL]

/**
 * `query` is not required because `messageId` can replace it: `{ messageId: 42 }` is a full call
 * that fetches one message of the current conversation. Matching is literal, unlike the
 * natural-language query of `memory_recall`.
 */
export const SESSION_RECALL_TOOL = tool(
  'session_recall',
  { changes: 'nothing' },
  [
    '按字面匹配检索以前会话的原始对话，返回摘录和所在会话的 id。',
    '用来找提炼后的记忆里没有的细节，例如上次那个报错是怎么处理的、之前定的是哪个方案。',
    '默认只搜当前工作空间；folded=true 时连压缩摘要吞掉的原文一起搜。',
  ].join('\n'),
  {
    query: string('要查的关键词或短语，字面匹配（不必写成句子）'),
    scope: string('workspace = 当前工作空间内所有会话；session = 只看当前会话（默认 workspace）', {
      enum: ['workspace', 'session'],
    }),
    folded: boolean('是否同时检索压缩归档里被折叠的原文（默认 false）'),
    limit: number('返回条数上限（默认 12，最多 20）'),
    messageId: number('只取当前对话里这一条消息的全文，不用再传 query；编号写在截断处'),
  },
  { required: [] },
)
