// Makes a plan of a description: from its fields when they settle it, otherwise by asking the model.
import { findJsonObject } from '../../foundation/base/model-json.ts'
import { fieldsOf, listOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { chatCompletion } from '../run/chat-completion.ts'
import { normalizePlan, type PlanRecord, zonedTimeText } from './plan-record.ts'
import { findSkillIds } from './plan-skills.ts'

const PARSE_SYSTEM = `你是 Zolvar Agent 的计划解析器。用户用自然语言描述一个定时任务，你只输出一个 JSON 对象，不要 markdown 代码围栏。
字段：
- name：简短的中文名称
- rrule：iCalendar RRULE，不含 "RRULE:" 前缀。每天 9:00 是 FREQ=DAILY;BYHOUR=9;BYMINUTE=0，每周一 9:00 是 FREQ=WEEKLY;BYDAY=MO;BYHOUR=9;BYMINUTE=0，每 30 分钟是 FREQ=MINUTELY;INTERVAL=30，每月 31 号 9:00 是 FREQ=MONTHLY;BYMONTHDAY=28,29,30,31;BYSETPOS=-1;BYHOUR=9;BYMINUTE=0（只写 BYMONTHDAY=31 会跳过没有 31 号的月份，29、30 号同理），隔周从 5 月 28 日起是 DTSTART=20260528;FREQ=WEEKLY;INTERVAL=2;BYDAY=TH;BYHOUR=18;BYMINUTE=0，只到某天（含当天）在末尾加 ;UNTIL=20260531
- onceAt：只执行一次的任务填 ISO 8601 本地时间，如 2026-05-26T09:00:00；否则填空字符串
- prompt：到点时 AI 要执行的完整、可执行的任务说明
- todos：字符串数组，把任务拆成可检查的步骤；用户没说步骤时也要给 2 到 6 个检查项
- skillIds：字符串数组，可以为空
规则：rrule 与 onceAt 二选一；所有时间都是本机时间；BYHOUR 用 24 小时制。`

export interface CreatePlanRequest {
  text: string
  /** The plan's fields, as far as the caller knows them. */
  structured?: object
  /** When neither the fields nor the model name any. */
  skillIds?: string[]
  /** The chat that asks for the plan, and then receives its runs. */
  sessionId?: string
  /** Of the model that is asked, and that later runs the plan. */
  modelRoute?: string
  model?: string
}

type Draft = Record<string, unknown>

function planOf({ name, prompt, todos, skillIds }: Draft, request: CreatePlanRequest, rest: Draft): PlanRecord {
  const { modelRoute, model } = request
  const skills = listOf(skillIds).length ? skillIds : request.skillIds
  return normalizePlan({ name, prompt, todos, skillIds: skills, modelRoute, model, ...rest })
}

const scheduleOf = ({ rrule, onceAt }: Draft, { sessionId }: CreatePlanRequest) => ({
  rrule: trimmed(onceAt) ? '' : rrule,
  onceAt,
  sessionId,
})

function planDraftFromStructured(request: CreatePlanRequest): PlanRecord | null {
  const draft = fieldsOf(request.structured)
  const prompt = trimmed(draft.prompt) || trimmed(draft.description)
  if (!prompt) return null
  const { workspace, budget, rrule, onceAt } = draft
  const { objective, checks, cwd } = fieldsOf(draft.goal)
  // A goal gets a session of its own: its rounds would bury the conversation.
  if (Array.isArray(checks))
    return planOf(draft, request, { prompt, workspace, trigger: 'goal', goal: { objective, checks, cwd }, budget })
  if (!trimmed(rrule) && !trimmed(onceAt)) return null
  return planOf(draft, request, { prompt, workspace, ...scheduleOf(draft, request) })
}

/** Not yet stored. */
export async function parsePlanFromText(userData: string, request: CreatePlanRequest): Promise<PlanRecord> {
  const { text, modelRoute: route, model, structured } = request
  if (!text.trim()) throw new Error('请提供计划描述')
  const settled = planDraftFromStructured(request)
  if (settled) return settled
  const system = `${PARSE_SYSTEM}\n现在的本地时间：${zonedTimeText(new Date())}` // without it, "tomorrow" is a guess
  const reply = await chatCompletion(userData, text.trim(), system, { route, model })
  const draft = findJsonObject(reply, 'prompt') ?? findJsonObject(reply, 'name')
  if (!draft) throw new Error('模型未返回有效 JSON')
  const { workspace } = fieldsOf(structured)
  // The model has not been told which there are, and makes some up.
  const found = await findSkillIds({ userData, workspacePath: trimmed(workspace) }, listOf(draft.skillIds))
  const skillIds = found.filter((id) => id !== undefined)
  return planOf({ ...draft, skillIds }, request, { workspace, ...scheduleOf(draft, request) })
}
