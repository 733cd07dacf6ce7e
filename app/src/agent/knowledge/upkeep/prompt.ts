// What the knowledge model is told.
import { formatSystemTimeChunk } from '../../context/system-prompt.ts'
import { EDITABLE_SECTION_IDS } from '../map/section-ids.ts'
import type { KnowledgeSignals } from './signals.ts'

/**
 * parseKnowledgeJson reads these three keys, so a key renamed here must be renamed there.
 */
const UNIFIED_KNOWLEDGE_SCHEMA = `只输出 JSON，不要 Markdown 包裹或额外说明。格式：
{
  "memories": [{"content":"…","kind":"normal|private|secret","importance":1-5,"scope":"global|project"}],
  "archive_memory_ids": ["记忆id"],
  "agents_updates": [{"section":"commands","action":"append|merge|replace","anchor":"merge 时填已有条目的开头片段","content":"- …","confidence":0.9}]
}`

/**
 * The scope that the model picks decides where applyMemoryItems writes. Project memories land in a
 * committed file, hence the ban on secrets here; writeProjectMemory also skips each kind that
 * isn't shareable.
 */
const PROJECT_MEMORY_FILE_RULE =
  '与工作空间架构/约定/常用命令/目录结构相关的事实，和这里的客户、合同、金额等内容，标 scope=project；' +
  '只有用户自己的偏好、习惯和环境标 scope=global。' +
  'scope=project 的条目会写进仓库里的 .zolvar/memory.md（人可读、可手改、会随仓库提交）：' +
  '一行一句短陈述、自包含（不写「上面说的那样」），不要写密钥/口令/隐私（用户自己的只能用 scope=global，并标 kind；客户和他人的不记）。\n'

const AGENTS_MERGE_RULE =
  '   **同主题已有条目要合并，不要追加第二条**：用 action:"merge" + anchor' +
  '（已有条目的开头片段，如 "**CameraCut"），content 写合并后的完整条目；' +
  '确实没有同主题条目时才用 action:"append"；整段重写用 action:"replace"。\n'

/**
 * Stands under 3 in the task prompt and under 5 in the periodic one, where 3 is about archiving.
 */
const LASTING_ONLY =
  '只写「未来任务仍会用到」的内容，不要复述本轮做了什么。' +
  '「明天」这类说法换成具体日期。' +
  '以「[计划 · 」开头的任务是到点重发的旧话，其中的事实不要记。'

/**
 * The parts are joined without a separator, so each brings its own line break. With AGENTS.md off,
 * rule 4 still has to ask for an empty list, because the schema above it shows agents_updates in
 * any case.
 */
export function buildKnowledgeSystemPrompt({ fullPeriodic = false, agentsEnabled = false }): string {
  return [
    fullPeriodic
      ? '你是Zolvar Agent 的定时知识归纳器。根据输入中的对话与已有知识，合并去重、提炼稳定事实，并建议归档过时记忆。'
      : '你是Zolvar Agent 的知识归纳器。根据输入中的任务、结果、工具轨迹与文件变更，提炼稳定可复用的记忆，并按需要提出 AGENTS.md 更新。',
    UNIFIED_KNOWLEDGE_SCHEMA,
    '【写入边界】\n',
    '1. memories：可复用事实/偏好/密钥（标 kind）；不要寒暄与无结论过程。\n',
    `2. ${PROJECT_MEMORY_FILE_RULE}`,
    `3. ${fullPeriodic ? 'archive_memory_ids：仅填输入里给出的过时/重复记忆 id。' : LASTING_ONLY}\n`,
    agentsEnabled
      ? `4. agents_updates：稳定命令/目录/规范/坑点短列表；section=${EDITABLE_SECTION_IDS.join('|')}。\n${AGENTS_MERGE_RULE}`
      : '4. 本次未启用 AGENTS.md 维护：agents_updates 必须为空数组。\n',
    fullPeriodic ? `5. ${LASTING_ONLY}` : '',
  ].join('')
}

/**
 * A budget of 0 turns the note off. At a budget of 6000, a text of 6000 characters gets none and
 * one of 6001 does. readAgentsContext adds the note after its own cut, so the cut can't remove it.
 */
export function agentsPressureNote(content: string, injectBudget: number): string {
  if (!injectBudget || content.length <= injectBudget) return ''
  return (
    `\n⚠ 当前已 ${content.length} 字，超出注入预算 ${injectBudget} 字：**超出部分后续轮次不会进上下文**。` +
    '本次 agents_updates 只做合并（merge）与整段重写（replace），不要 append 新增条目。'
  )
}

/**
 * The keys are the TaskSource type, so a new source can't be added without its label.
 */
const TASK_SOURCE_LABELS = {
  'task-completed': 'Agent 任务完成',
  'plan-completed': 'Plan 验收通过',
  'plan-worktree-applied': 'Plan 验收通过且 worktree 已应用',
}
export type TaskSource = keyof typeof TASK_SOURCE_LABELS

/**
 * The blocks reach the model in the order written here. An empty one keeps its header and says 无,
 * so that the model sees that there was nothing.
 */
export function buildTaskMessage(source: TaskSource, agentsMd: string, signals: KnowledgeSignals): string {
  const blocks = {
    '【当前 AGENTS.md】': agentsMd || '（未启用或无工作空间）',
    '【用户任务】': signals.userText,
    '【Agent 结果】': signals.assistantText,
    '【Plan 步骤】': signals.planSummary,
    '【验收说明】': signals.reviewNotes,
    '【工具执行】': signals.toolTrace,
    '【成功命令】': signals.execLines,
    '【文件变更】': signals.changes,
    '【已应用路径】': signals.appliedPaths,
  }
  const texts = Object.entries(blocks).map(([header, content]) => `${header}\n${content || '无'}`)
  return [`【触发】${TASK_SOURCE_LABELS[source]}`, formatSystemTimeChunk(), ...texts].join('\n\n')
}

/**
 * Unlike a task's message, this one takes its sections ready made: gatherPeriodicCorpus has
 * already left out the scopes that are switched off.
 */
export const buildPeriodicMessage = (
  workspacePath: string,
  model: string,
  corpus: string,
) => `【触发】定时知识归纳（完整版）
工作空间：${workspacePath || '（未绑定，仅全局记忆）'}
模型：跟随设置 · ${model}
${formatSystemTimeChunk()}

${corpus}`

/**
 * The answer has the shape of the unified schema without agents_updates, which parseKnowledgeJson
 * accepts. Two empty arrays are a proper answer: nothing is taken, and isCut stays false.
 */
export const SHARED_CONSOLIDATE_SYSTEM = `你是局域网共享记忆库的整理员。多台机器的 Agent 会把各自的记忆条目上传到这里。
你的任务：把下面这批条目里**重复 / 近重复 / 过度琐碎**的合并，其余保持原样。
规则：
1. 不编造原文没有的信息；合并后的一句话要能独立看懂（不依赖别的条目）。
2. 只合并确实同义的条目；不确定就不要合并 —— 少合并远好于错合并。
3. 保留具体的路径、命令、约定、版本号；删掉「已解决」「已完成」这类一次性过程信息。
4. 被合并掉的原始条目 id 全部列进 archive_memory_ids；没有被合并的条目不要出现在里面。
只输出 JSON，不要 Markdown 包裹或额外说明。格式：
{"memories":[{"content":"合并后的知识点（一行，<=200 字）","kind":"normal","scope":"global","importance":1-5}],
 "archive_memory_ids":[1,2,3]}
如果这批条目里没有任何值得合并的内容，输出 {"memories":[],"archive_memory_ids":[]}。`
