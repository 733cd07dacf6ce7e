// The system message of a plan's run. It has no window, and of a window's context only what the agent has been told to know.
import { ASSISTANT_IDENTITY, formatZolvarSystemBlock, loadZolvarInstructions } from '../../foundation/home/zolvar-md.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'
import { fetchAgentsMdBlock } from '../context/agents-md-block.ts'
import { fetchGlobalMemoryBlock, fetchProjectMemoryBlock } from '../context/memory-blocks.ts'
import { prepLimitsOf } from '../context/prep-snapshot.ts'
import { formatRemoteChunk, formatSystemTimeChunk, PROTECTIVE_RULES } from '../context/system-prompt.ts'
import { WAIT_FOR_JOBS } from '../goals/goal-blocks.ts'
import type { TurnContext } from '../turn/play-turn.ts'
import type { PlanRecord } from './plan-record.ts'
import { buildTaskSkillsSystem } from './plan-skills.ts'

const RULES_MAX_CHARS = 8000
const TASK_MAX_CHARS = 4000
/** For users of any language. Only the model knows that the mail server has refused the invoice. */
const UNDONE_MARK = '✗'

export const saysUndone = (answer: string) => answer.replace(/^[\s*#]+/, '').startsWith(UNDONE_MARK)

type PlanPlace = Pick<TurnContext, 'userData' | 'workspacePath' | 'sessionId' | 'gateway'>

/** Whoever has put an account right in a conversation, or asked to see each letter first, means the plan's next one too. */
function recallKnowledge({ userData, workspacePath, sessionId, gateway }: PlanPlace, userQuery: string) {
  const { invokeRpc } = gateway
  const snapshot = { userQuery, sessionId, runWorkspaceRoot: workspacePath }
  const limits = prepLimitsOf(getAgentLimits(userData))
  return Promise.all([
    fetchAgentsMdBlock(snapshot, { invokeRpc, userDataPath: userData }, limits),
    fetchProjectMemoryBlock(snapshot, invokeRpc, limits),
    fetchGlobalMemoryBlock(snapshot, invokeRpc, limits),
  ])
}

const formatPlace = (path: string) =>
  ['【工作空间】', path, isRemoteWorkspacePath(path) && formatRemoteChunk(path)].filter(Boolean).join('\n')

export async function buildPlanSystemMessage(place: PlanPlace, plan: PlanRecord, task: string): Promise<string> {
  return [
    ASSISTANT_IDENTITY,
    '【定时计划 Agent】你正在执行Zolvar定时任务。这是该计划的专用会话，可读取上文历次执行记录。请使用工具完成可执行步骤，给出明确结果。',
    // The memories' own lines would let the plan's old words, and the account in its last letter, pass for the newest.
    '【新旧】「本次任务」是用户以前存下的要求，后来在这里更正过的以更正为准。历次执行记录里的账号、地址等以记忆为准。',
    // A goal has its own words for both.
    plan.trigger !== 'goal' &&
      `【结果】${WAIT_FOR_JOBS}任务没有做成时，答复以「${UNDONE_MARK}」开头，再说原因：否则这次会记为成功。`,
    PROTECTIVE_RULES,
    // The user may read no Chinese, and nothing else here is in his language.
    '【语言】用「本次任务」所用的语言思考和回复。',
    `计划名称：${plan.name}`,
    formatSystemTimeChunk(), // the task names the date alone, and which bin goes out hangs on the day of the week
    place.workspacePath && formatPlace(place.workspacePath),
    formatZolvarSystemBlock(),
    loadZolvarInstructions().content.slice(0, RULES_MAX_CHARS),
    ...(await recallKnowledge(place, plan.prompt)),
    await buildTaskSkillsSystem(place, plan.skillIds).catch(() => ''), // the task can be tried without them
    `【本次任务】\n${task.slice(0, TASK_MAX_CHARS)}`,
  ]
    .filter(Boolean)
    .join('\n\n')
    .toWellFormed()
}
