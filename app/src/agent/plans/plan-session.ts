// A plan's chat session, in which every run is one turn: a user turn when it begins, an answer when it has ended.
import { packMessageMeta, unpackMessageMeta } from '../../foundation/messages/message-meta.ts'
import type { AgentLimits } from '../../foundation/settings/agent-limits-schema.ts'
import { projectWorkspacePath } from '../../foundation/workspace/target.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import { bindSessionWorkspace, isReusableSessionRow } from '../../gateway/session-workspace-bind.ts'
import { renderEvidenceBlock, WAIT_FOR_JOBS } from '../goals/goal-blocks.ts'
import { storeAnswer, type TurnAnswer } from '../turn/stored-answer.ts'
import { type PlanRecord, type PlanRunResult, planTimeText } from './plan-record.ts'
import type { PlansStore } from './plans-store.ts'

/** From here on a run is late: "the meeting begins in ten minutes" would be wrong. */
const LATE_MS = 5 * 60_000
const PLAN_MODE_LABEL = '定时 Agent'
const GOAL_REQUIREMENT =
  '要求：先看上面的事实块再决定本轮做什么，只推进尚未完成的部分；改完用 goal_check 跑检查留下事实，确认目标已达成再调用 goal_finish（outcome=complete）；真正卡住就用 goal_finish（outcome=blocked）说明确切卡点。'

export interface PlanSessionDeps {
  gateway: GatewayCaller
  plansStore: PlansStore
  warn(line: string): void
}

/** Of a run that has gone as far as its turn. */
export type PlanTurnFacts = Partial<Pick<TurnAnswer, 'text' | 'trace' | 'traceRunId' | 'userMessageId' | 'status'>>

export type PlanSessions = ReturnType<typeof createPlanSessions>

const STOPPED_REPLY = '（计划已停止）'
const FAILED_REPLY_START = '执行失败：'
/** The newest of the session: somebody may have written there since. */
const MESSAGES_SEARCHED = 10

const planSessionTitle = ({ name }: PlanRecord) => `[计划] ${name}`

/** The user turn, which is also the task that the model reads. */
function buildPlanRunUserText(plan: PlanRecord, at: Date, limits: AgentLimits, dueAt = at.getTime()): string {
  const { name, prompt, todos, goal } = plan
  const isGoal = plan.trigger === 'goal'
  const objective = isGoal && goal.objective ? `\n目标：${goal.objective}` : ''
  const isLate = at.getTime() - dueAt > LATE_MS
  const late = isLate ? `（原定 ${planTimeText(new Date(dueAt))}）` : ''
  return [
    `[计划 · ${name}]\n${planTimeText(at)} · ${isGoal ? '目标续跑' : '定时触发'}${late}${objective}`,
    isGoal && renderEvidenceBlock(plan, limits, { upcoming: true }),
    prompt,
    todos.length && ['执行 TODO：', ...todos.map((todo, index) => `${index + 1}. ${todo}`)].join('\n'),
    isGoal && `${GOAL_REQUIREMENT}\n${WAIT_FOR_JOBS}`,
  ]
    .filter(Boolean)
    .join('\n\n')
}

export function assistantReplyText({ interrupted, aborted, ok, content, error }: PlanRunResult): string {
  if (interrupted) return `（本次运行被中断：${error}）`
  if (aborted) return STOPPED_REPLY
  return ok ? (content ?? '') : FAILED_REPLY_START + (error || '未知错误')
}

export function createPlanSessions({ gateway, plansStore, warn }: PlanSessionDeps) {
  /** The plan with a session that can be written to. One that was deleted or archived is replaced, never revived. */
  async function ensurePlanSession(plan: PlanRecord): Promise<PlanRecord> {
    const { name, deliver: bound } = plan
    const { sessionId: boundId, isChat } = bound
    const row = boundId ? await gateway.invokeRpc('memory.session_get', { sessionId: boundId }) : null
    const project = isChat && (bound.project || projectWorkspacePath(row?.workspacePath) || undefined)
    const bindTo = (deliver: PlanRecord['deliver']) =>
      plansStore.update(plan.id, () => ({ deliver })) ?? { ...plan, deliver }
    if (isReusableSessionRow(row)) {
      if (isChat) return project === bound.project ? plan : bindTo({ ...bound, project })
      if (plan.workspace && row?.workspacePath !== plan.workspace)
        await bindSessionWorkspace(gateway, boundId, plan.workspace)
      return plan
    }
    const workspace = plan.workspace || project
    const fields = { title: planSessionTitle(plan), workspacePath: workspace || null }
    const { id: sessionId } = await gateway.invokeRpc('memory.session_create', fields)
    if (workspace) await bindSessionWorkspace(gateway, sessionId, workspace)
    if (boundId) warn(`计划绑定会话已${row ? '归档' : '失联'}，已重建: ${name} (${boundId} → ${sessionId})`)
    return bindTo({ ...bound, sessionId, project })
  }

  /**
   * Null: the one that is open. What was asked for in one project is never done to another that happens to be open when
   * the time comes, or that its chat has moved to. That may work in a copy of the project.
   */
  async function workspaceOfRun({ workspace, deliver }: PlanRecord): Promise<string | null> {
    const { sessionId, isChat, project } = deliver
    if (workspace || !isChat) return workspace || null
    const ofChat = (await gateway.invokeRpc('memory.session_get', { sessionId }))?.workspacePath ?? ''
    return project && projectWorkspacePath(ofChat) !== project ? project : ofChat
  }

  const touch = (plan: PlanRecord, sessionId: string) =>
    gateway.invokeRpc('memory.touch_session', { sessionId, title: planSessionTitle(plan) })

  async function writeUserTurn(plan: PlanRecord, limits: AgentLimits, dueAt?: number) {
    const { sessionId } = plan.deliver
    const at = new Date()
    const userText = buildPlanRunUserText(plan, at, limits, dueAt)
    const kind = plan.trigger === 'goal' ? 'goal' : 'schedule'
    const trigger = { kind, planId: plan.id, planName: plan.name, at: at.toISOString() }
    const content = packMessageMeta(userText, { trigger }, { role: 'user' })
    const stored = await gateway.invokeRpc('memory.message_append', { sessionId, role: 'user', content })
    await touch(plan, sessionId)
    return { userText, userMessageId: stored.localMsgId }
  }

  async function writeAnswer(plan: PlanRecord, sessionId: string, result: PlanRunResult, turn: PlanTurnFacts = {}) {
    const { text = assistantReplyText(result), ...facts } = turn
    const modelId = result.modelId || plan.model
    const meta = { modeLabel: PLAN_MODE_LABEL, modelLabel: modelId || 'Auto', modelId, ts: Date.now(), planId: plan.id }
    await storeAnswer(gateway, { sessionId, text, meta, ...facts })
    await touch(plan, sessionId)
  }

  /** How a run has ended whose program ended just after it. Null for one that was cut off before its answer. */
  async function readStoredResult({ id, runState }: PlanRecord): Promise<PlanRunResult | null> {
    const { sessionId = '', startedAt = '' } = runState ?? {}
    if (!sessionId) return null
    const rows = await gateway.invokeRpc('memory.messages_recent', { sessionId, limit: MESSAGES_SEARCHED })
    const answers = rows.filter(({ role }) => role === 'assistant').map(({ content }) => unpackMessageMeta(content))
    const answer = answers.findLast(({ meta }) => meta?.planId === id && Number(meta.ts) >= Date.parse(startedAt))
    if (!answer) return null
    const { content } = answer
    if (content.includes(STOPPED_REPLY)) return { ok: false, aborted: true, sessionId }
    const failed = content.startsWith(FAILED_REPLY_START)
    return failed ? { ok: false, error: content, sessionId } : { ok: true, summary: content, content, sessionId }
  }

  return { ensurePlanSession, workspaceOfRun, writeUserTurn, writeAnswer, readStoredResult }
}
