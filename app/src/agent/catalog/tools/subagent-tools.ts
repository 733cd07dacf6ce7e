// Schemas of the tools that send out read-only research sub-agents and follow them.
import { array, string, tool } from './params.ts'

/**
 * `task` is required for a follow-up as well: `{ continueFrom }` alone fails, since the earlier
 * conversation is kept but still needs a new question. A result with `reason="limit"` is partial,
 * and the text says so to keep its summary from being taken as the full answer.
 */
export const SUBAGENT_TOOL = tool(
  'subagent',
  { offered: 'subagents', changes: 'nothing', isLong: true },
  [
    '派出一个只读的调研子 Agent，并行查清一个边界明确的问题（读文件、搜索、查符号、上网）。',
    '要摸清几个互相独立的模块或几处事实来源时，一次发出多个调用，比自己逐个读快得多。',
    '子 Agent 是只读的，不改工作空间，也不能再派子 Agent。',
    '它返回结论摘要和证据路径，不返回全过程；过程可以展开对话里折叠的卡片查看。',
    '子 Agent 已经查过的内容，不要自己再查一遍。',
    '结果带 reason="limit"（或摘要写明因轮数 / 工具预算被截断）表示调研没做完：摘要只是目前查到的，不是完整结论；把问题收窄再派一次，或自己补上缺口。',
  ].join('\n'),
  {
    task: string('这次调研要回答的唯一问题，写清边界和期望产出，例如「登录模块的鉴权入口在哪、有哪些调用方」'),
    label: string('简短标签（可留空），用于在界面上区分多路子 Agent：写成这次派发在干什么'),
    hints: array({ type: 'string' }, '已知线索或起点路径，减少子 Agent 的重复探索'),
    continueFrom: string(
      '追问模式：填之前结果里返回的 subagentId，子 Agent 会带着之前的完整对话继续调研本次的 task（仍然只读，深度不变）',
    ),
  },
  { required: ['task'] },
)

/**
 * Supplies the exact ids for `continueFrom`, so it is called before a follow-up. It is offered
 * under `self`, like `agent_inspect`, not under `subagents`.
 */
export const SUBAGENT_STATUS_TOOL = tool(
  'subagent_status',
  { offered: 'self', changes: 'nothing' },
  [
    '查看本次运行派出的子 Agent：哪些还能用 continueFrom 追问（附 subagentId 和各自接到的任务）、已派出多少、正在跑多少、上限是多少。',
    '用 continueFrom 追问之前，先调用它取准确的 id；凭记忆猜的 id 会得到 SUBAGENT_FOLLOWUP_NOT_FOUND。',
    '只读：不派发任何东西，不改工作空间，也不取消子 Agent。',
  ].join('\n'),
  {},
  { required: [] },
)
