// What the toasts of a turn say.
import type { Labels } from '../ui/i18n.ts'

/**
 * Each entry holds the Chinese wording first and the English second; `satisfies` checks the shape
 * yet keeps the exact keys. `%d` and `%s` are filled from the arguments that follow the key, and
 * one argument list serves both languages, so both wordings need the same placeholders in the same
 * order. Some texts are put inside others: `turn_supplier` gives a name for the list in
 * `turn_try_others`, and that sentence becomes the `%s` of `turn_failures_in_a_row`. With 2
 * failures the English reads "2 failures in a row. Under the message box you can switch to …", so
 * an inner text must still read well there.
 */
export const TURN_LABELS = {
  turn_done: ['任务已完成', 'Task done'],
  turn_blocked: ['任务未完成', 'Task not done'],
  turn_done_in_background: ['后台任务已完成', 'Background task done'],
  turn_blocked_in_background: ['后台任务未完成', 'Background task not done'],
  turn_stopping: ['正在停止', 'Stopping'],
  turn_stop_sent: ['已发送停止信号', 'The stop signal was sent'],
  turn_question_not_stored: ['消息未能保存', 'The message could not be saved'],
  turn_answer_not_stored: ['回答未能保存', 'The answer could not be saved'],
  turn_gateway_lost: ['Gateway 连接中断', 'The gateway connection was lost'],
  turn_reconnects_used_up: ['模型自动重连已耗尽', 'Reconnecting to the model has failed'],
  turn_model_lost: ['模型连接中断', 'The model connection was lost'],
  turn_how_to_continue: [
    '可点击「继续」或发送「继续」从断点恢复',
    'Click “Continue”, or send “continue”, to go on from there',
  ],
  turn_can_resume: ['可恢复', 'Can be resumed'],
  turn_how_to_resume: [
    '检测到中断任务：点思考区「继续」或留空直接回车即可从中断点恢复，输入其他内容按新任务执行。',
    'A task was cut off. Click “Continue”, or press Enter in the empty input, to go on from there; anything else starts a new task.',
  ],
  turn_cannot_continue: ['无法继续', 'Can’t continue'],
  turn_nothing_to_continue: ['没有可恢复的任务', 'There is no paused task'],
  turn_remote_healed: ['远程连接已恢复', 'The remote connection is back'],
  turn_remote_healed_ssh: ['SSH 与 Remote Agent 已重新就绪', 'SSH and the remote agent are ready again'],
  turn_remote_healed_agent: ['Remote Agent 隧道已重新就绪', 'The remote agent is ready again'],
  turn_unsteady: ['模型连接不稳定', 'The connection to the model is unsteady'],
  turn_failures_in_a_row: ['已连续 %d 次失败，%s', '%d failures in a row. %s'],
  turn_try_others: [
    '建议切换：%s。可在输入框下方模型菜单或「模型设置」中更换。',
    'Under the message box you can switch to %s.',
  ],
  turn_test_model: [
    '请在「模型设置」中测试接口或更换 Base URL。',
    'Test the model in the settings, or change its address.',
  ],
  turn_supplier: ['供应商 %s', 'the supplier %s'],
  turn_text_model: ['当前文本模型', 'the current text model'],
  turn_text_cut: [
    '消息太长，模型只会看到开头和结尾',
    'Your message is too long: the model sees its beginning and its end',
  ],
  turn_text_cut_how: [
    '共 %s 字，最多 %s 字。作为文件附上，模型就能读到全部。',
    'It has %s characters, and %s are sent. Attach the text as a file, and the model can read all of it.',
  ],
  turn_compacted: ['上下文已压缩', 'Context compacted'],
  turn_compacted_by: [
    'messages 约 %s；工具定义另计，圆环仍可能偏红',
    'Messages: about %s. Tool definitions come on top, so the ring may stay red.',
  ],
  turn_outputs_folded: ['较早的工具输出已折叠，可继续当前任务', 'Earlier tool outputs were folded; the task goes on'],
  turn_history_summarized: ['较早对话已摘要归档，可继续当前任务', 'Earlier messages were summarized; the task goes on'],
} satisfies Labels
