// What the toasts of a turn say.
import type { Labels } from '../ui/i18n.ts'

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
    'Press Continue, or send "continue", to go on from there',
  ],
  turn_can_resume: ['可恢复', 'Can be resumed'],
  turn_how_to_resume: [
    '检测到中断任务：点思考区「继续」或留空直接回车即可从中断点恢复，输入其他内容按新任务执行。',
    'A task was cut off. Press Continue, or Enter in the empty input, to go on from there; anything else starts a new task.',
  ],
  turn_cannot_continue: ['无法继续', 'Cannot continue'],
  turn_nothing_to_continue: ['没有可恢复的任务', 'There is no paused task'],
  turn_remote_healed: ['远程连接已恢复', 'The remote connection is back'],
  turn_remote_healed_ssh: ['SSH 与 Remote Agent 已重新就绪', 'SSH and the remote agent are ready again'],
  turn_remote_healed_agent: ['Remote Agent 隧道已重新就绪', 'The remote agent is ready again'],
} satisfies Labels
