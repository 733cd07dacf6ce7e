// The system message of a plan's run, which has no window and so none of a window's context.
import { ASSISTANT_IDENTITY, formatZolvarSystemBlock, loadZolvarInstructions } from '../../foundation/home/zolvar-md.ts'
import type { SkillPlace } from '../../services/skills/scanner.ts'
import type { PlanRecord } from './plan-record.ts'
import { buildTaskSkillsSystem } from './plan-skills.ts'

const RULES_MAX_CHARS = 8000
const TASK_MAX_CHARS = 4000

export async function buildPlanSystemMessage(place: SkillPlace, plan: PlanRecord, task: string): Promise<string> {
  return [
    ASSISTANT_IDENTITY,
    '【定时计划 Agent】你正在执行Zolvar定时任务。这是该计划的专用会话，可读取上文历次执行记录。请使用工具完成可执行步骤，给出明确结果。',
    // The user may read no Chinese, and nothing else here is in his language.
    '【语言】用「本次任务」所用的语言思考和回复。',
    `计划名称：${plan.name}`,
    place.workspacePath && `【工作空间】\n${place.workspacePath}`,
    formatZolvarSystemBlock(),
    loadZolvarInstructions().content.slice(0, RULES_MAX_CHARS),
    await buildTaskSkillsSystem(place, plan.skillIds).catch(() => ''), // the task can be tried without them
    `【本次任务】\n${task.slice(0, TASK_MAX_CHARS)}`,
  ]
    .filter(Boolean)
    .join('\n\n')
    .toWellFormed()
}
