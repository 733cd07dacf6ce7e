// The labels of the help dialog.
import type { Labels } from '../../ui/i18n.ts'

/**
 * Holds the texts of the help dialog's figures and charts, each as a pair with Chinese first and
 * English second. `satisfies` checks the pairs against `Labels` and keeps the exact keys for the
 * type checker.
 */
export const HELP_LABELS = {
  stat_keys: ['今日按键', 'Keystrokes today'],
  stat_clicks: ['鼠标点击', 'Mouse clicks'],
  stat_tokens_today: ['今日 Token', 'Tokens today'],
  stat_prompt_tokens: ['输入 Token', 'Input tokens'],
  stat_completion_tokens: ['输出 Token', 'Output tokens'],
  stat_cached_tokens: ['缓存命中', 'Cache hits'],
  stat_hit_today: ['今日命中率', 'Hit rate today'],
  stat_hit_month: ['本月命中率', 'Hit rate this month'],
  stat_version: ['版本', 'Version'],
  stat_gateway: ['本地 Gateway', 'Local gateway'],
  chart_today: ['今天模型用量', 'Model usage today'],
  chart_month: ['本月模型用量', 'Model usage this month'],
} satisfies Labels
