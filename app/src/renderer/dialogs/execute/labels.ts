// The labels of the execute dialog.
import type { Labels } from '../../ui/i18n.ts'

/**
 * Holds the texts of the execute dialog, each as a pair with Chinese first and English second.
 * `satisfies` checks the pairs against `Labels` while the exact keys stay known to the type
 * checker.
 */
export const EXECUTE_LABELS = {
  execute_title: ['执行', 'Execution'],
  execute_anchor: ['锚点设置', 'Anchors'],
  execute_tasks: ['定时任务', 'Scheduled tasks'],
  execute_api: ['API设置', 'API'],
  execute_anchor_desc: [
    '配置执行锚点，用于定位自动化操作的目标位置。',
    'Anchors mark where automated actions take place.',
  ],
  execute_tasks_desc: ['管理执行相关的定时任务。', 'The scheduled tasks of execution.'],
  execute_api_desc: ['配置执行模块的 API 接入参数。', 'How execution is reached through an API.'],
  execute_coming: ['功能开发中，敬请期待。', 'This feature is still being developed.'],
} satisfies Labels
