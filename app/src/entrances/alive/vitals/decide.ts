// The tool by which a woken model acts, defers or refuses, and what its word does to the state.
import type { ToolArgs } from '../../../agent/catalog/tool-names.ts'
import { listOf, textOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import type { CoreToolSchema } from '../../../foundation/core-client/core-protocol.ts'
import type { AliveConfig } from './config.ts'
import { closeLoop, upsertLoops } from './loops.ts'
import { type AliveState, DECISIONS, type Moment } from './state.ts'

const INTENT_MAX_CHARS = 300
const DONE_MAX = 12

export const ALIVE_DECIDE_TOOL: CoreToolSchema = {
  type: 'function',
  function: {
    name: 'alive_decide',
    description: [
      '后台心跳把你叫醒了：这一次**由你决定做不做**。必须调用一次。',
      'ACT = 现在就做点事（这一轮只读：能读文件、找东西、读记忆，不能写盘/执行命令/出网）；DEFER = 判断现在不合适，先放下（本轮立刻结束，张力继续累积）；REFUSE = 判断某件未闭合的事不值得做，关掉它（**必须带 loopId**，把那条从清单里移除）；',
      '**空手的 REFUSE 等于 DEFER**：没有要关掉的事项时请用 DEFER，不要不带 loopId 就 REFUSE。',
      '**做完一件事要用 `done` 把它关掉**（ACT 里带 `done: [loopId]`）—— 这是「完成」，与 REFUSE 的「决定不做」不是一回事：两种都会让那条不再占着你的张力，但只有 `done` 说明它真的收口了。',
      '`intent` 只写给系统自己存档，不会展示给任何人，也不必写给谁看。',
      '`loops` 用来更新你**自己**的未闭合事项清单：同一句话会续命，新句子会新增（超过上限先丢张力最低的）。',
    ].join('\n'),
    parameters: {
      type: 'object',
      properties: {
        decision: { type: 'string', enum: DECISIONS, description: 'ACT / DEFER / REFUSE' },
        intent: { type: 'string', description: '一句话说明你为什么这样决定（私有，不展示）' },
        loopId: { type: 'string', description: 'REFUSE 时指向要关掉的那条未闭合项（清单里的 id）' },
        done: {
          type: 'array',
          items: { type: 'string' },
          description:
            '这一轮**做完**了的未闭合项 id（可省略）。关掉后它的张力立刻不再累积；与 REFUSE 的区别是"我做完了"而不是"我不做"。',
        },
        loops: {
          type: 'array',
          description: '更新未闭合事项（可省略）',
          items: {
            type: 'object',
            properties: {
              id: { type: 'string', description: '已有条目的 id（新条目可省略）' },
              text: { type: 'string', description: '一句话说清还没收口的事' },
              weight: { type: 'number', description: '1–3，越在意越高' },
            },
            required: ['text'],
          },
        },
      },
      required: ['decision'],
    },
  },
}

export function applyDecision(state: AliveState | null, args: ToolArgs, moment: Moment) {
  if (!state) return { ok: false as const, error: '生命模式未启用' }
  const decision = DECISIONS.find((known) => known === trimmed(args.decision).toUpperCase())
  if (!decision) return { ok: false as const, error: 'decision 只能是 ACT / DEFER / REFUSE' }
  const { cfg, nowMs: ts } = moment

  upsertLoops(state, args.loops, moment) // first, so that one call may declare a loop and close it
  const closedLoop = decision === 'REFUSE' ? closeLoop(state, textOf(args.loopId)) : null
  const doneIds = listOf(args.done)
    .slice(0, DONE_MAX)
    .flatMap((id) => closeLoop(state, trimmed(id))?.id ?? [])

  state.decisions = [...state.decisions, { ts, decision }].slice(-cfg.decisionsKeep)
  const intent = trimmed(args.intent).slice(0, INTENT_MAX_CHARS)
  if (intent) state.intents = [...state.intents, { ts, decision, intent }].slice(-cfg.intentsKeep)
  if (decision === 'ACT') state.actCount++
  if (decision === 'DEFER') state.deferCount++
  if (closedLoop) {
    state.refuseCount++
    state.refuseToday++
  }
  return { ok: true as const, decision, closedLoop, doneIds }
}

/** One that never refuses behaves like a schedule. */
export const suspiciousObedience = ({ wakeCountToday, refuseToday }: AliveState, cfg: AliveConfig) =>
  wakeCountToday >= cfg.suspiciousWakeMin && refuseToday === 0
