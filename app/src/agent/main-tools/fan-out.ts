// The tool with which the model asks, in the middle of a run, that the request be done by several workers instead.
import { oneLine, trimmed } from '../../foundation/base/unknown-value.ts'
import type { MainToolHandlers } from './main-tool.ts'

const FAN_OUT_MAX_SUBTASKS = 12
const REASON_MAX_CHARS = 200

export function createAgentModeHandlers() {
  return {
    /** Switches nothing: the page finds the call in the run's trace and hands the request over when the run has ended. */
    async fan_out(args) {
      const reason = oneLine(args.reason)
      if (!reason)
        return {
          ok: false,
          errorCode: 'FAN_OUT_REASON_REQUIRED',
          error: 'fan_out 需要 reason：一句话说明为什么这件事要拆成并行执行',
        }
      const subtasks = (Array.isArray(args.subtasks) ? args.subtasks : [])
        .map((task: { title?: unknown; instruction?: unknown } | null) => ({
          title: trimmed(task?.title),
          instruction: trimmed(task?.instruction),
        }))
        .filter(({ title, instruction }) => title || instruction)
        .slice(0, FAN_OUT_MAX_SUBTASKS)
      return {
        ok: true,
        handoff: 'planner',
        reason: reason.slice(0, REASON_MAX_CHARS),
        subtasks,
        note:
          '已记录。本轮到此收尾：宿主会用同一份用户请求起「多路并行执行」并交付最终结果。' +
          '不要再继续调用工具，也不要在文字里声称已经做完 —— 你的文字不会被当作最终答复。',
      }
    },
  } satisfies MainToolHandlers
}
