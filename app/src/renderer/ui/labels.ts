// The message table: the labels that every region shares, joined with each region's own.

import { CHAT_LABELS } from '../chat/labels.ts'
import { COMPOSER_LABELS } from '../composer/labels.ts'
import { CONNECT_LABELS } from '../dialogs/connect/labels.ts'
import { EXECUTE_LABELS } from '../dialogs/execute/labels.ts'
import { HELP_LABELS } from '../dialogs/help/labels.ts'
import { FRAME_LABELS } from '../frame/labels.ts'
import { UPDATE_LABELS } from '../frame/update/labels.ts'
import { KNOWLEDGE_LABELS } from '../knowledge/labels.ts'
import { MODELS_LABELS } from '../models/labels.ts'
import { ALIVE_PANE_LABELS } from '../panes/alive/labels.ts'
import { PRODUCTS_LABELS } from '../panes/artifacts/labels.ts'
import { PEER_LABELS } from '../panes/bot/labels.ts'
import { BROWSER_LABELS } from '../panes/browser/labels.ts'
import { CHANGES_LABELS } from '../panes/changes/labels.ts'
import { PLAN_REVIEW_LABELS } from '../panes/changes/plan/labels.ts'
import { CONTEXT_LABELS } from '../panes/context/labels.ts'
import { EDITOR_LABELS } from '../panes/files/editor/labels.ts'
import { FILES_LABELS } from '../panes/files/labels.ts'
import { PROBLEMS_LABELS } from '../panes/files/problems/labels.ts'
import { GOAL_LABELS } from '../panes/goal/labels.ts'
import { INDEX_LABELS } from '../panes/index/labels.ts'
import { SCM_LABELS } from '../panes/scm/labels.ts'
import { SSH_PANE_LABELS } from '../panes/ssh/labels.ts'
import { TRACE_PANE_LABELS } from '../panes/subagents/labels.ts'
import { TERMINAL_LABELS } from '../panes/terminal/labels.ts'
import { SESSIONS_LABELS } from '../sessions/labels.ts'
import { ALIVE_SETTINGS_LABELS } from '../settings/alive/labels.ts'
import { CHANNELS_LABELS } from '../settings/channels/labels.ts'
import { SETTINGS_LABELS } from '../settings/labels.ts'
import { MCP_LABELS } from '../settings/mcp/labels.ts'
import { MODEL_EDITOR_LABELS } from '../settings/models/labels.ts'
import { PET_LABELS } from '../settings/pet/labels.ts'
import { PLANS_LABELS } from '../settings/plans/labels.ts'
import { SHARED_MEMORY_LABELS } from '../settings/shared-memory/labels.ts'
import { SKILL_LIST_LABELS } from '../settings/skill-list/labels.ts'
import { SKILLS_PAGE_LABELS } from '../settings/skills/labels.ts'
import { WORKTREES_LABELS } from '../settings/worktrees/labels.ts'
import { TRACE_LABELS } from '../trace/labels.ts'
import { TURN_LABELS } from '../turn/labels.ts'
import { WORKSPACE_LABELS } from '../workspace/labels.ts'
import { SSH_DIALOG_LABELS } from '../workspace/ssh/labels.ts'
import type { Labels } from './i18n.ts'

/**
 * Builds the one table from which the window's labels are looked up. Each key holds a pair,
 * Chinese first and English second, and `i18nText` picks the half by its position, so swapping the
 * two would swap the languages. `t` then fills the placeholders from left to right: `ago_minutes`
 * with 5 gives "5 分钟前" or "5 min ago". `satisfies` checks the shape of the pairs yet keeps the
 * literal keys, from which `LabelKey` is derived. The import from i18n.ts is for types only and
 * vanishes at run time, although that module imports this table as a value.
 */
const COMMON_LABELS = {
  with_remark: ['%s（%s）', '%s (%s)'],
  list_separator: ['、', ', '],
  ok: ['确定', 'OK'],
  cancel: ['取消', 'Cancel'],
  close: ['关闭', 'Close'],
  select_menu_empty: ['暂无可选项', 'No options'],
  history_time_now: ['刚刚', 'now'],
  ago_now: ['刚刚', 'just now'],
  ago_minutes: ['%d 分钟前', '%d min ago'],
  ago_hours: ['%d 小时前', '%d h ago'],
  ago_days: ['%d 天前', '%d d ago'],
  boot_loading_chat: ['正在加载对话', 'Loading the conversation'],
  gateway_connected: ['Gateway 已连接', 'Gateway connected'],
  gateway_disconnected: ['Gateway 未连接', 'Gateway disconnected'],
  no_model_usage: ['暂无模型调用', 'No model calls yet'],
  unknown_model: ['未知模型', 'Unknown model'],
} satisfies Labels

/**
 * Where two tables share a key, the later spread replaces the whole pair, and TypeScript does not
 * report it; so keys have to be unique across the regions, and a region's key would win over a
 * common one. While they are unique, the order has no effect. There is no `Labels` annotation
 * here, because it would widen `LabelKey` to any string and `t` would accept misspelt keys. A
 * region's table that is not spread here stays unknown to the lookup: `t` rejects its keys at
 * compile time, and `i18nText` shows the bare key.
 */
export const I18N_MESSAGES = {
  ...COMMON_LABELS,
  ...FRAME_LABELS,
  ...UPDATE_LABELS,
  ...SESSIONS_LABELS,
  ...CHAT_LABELS,
  ...TRACE_LABELS,
  ...TURN_LABELS,
  ...COMPOSER_LABELS,
  ...MODELS_LABELS,
  ...WORKSPACE_LABELS,
  ...SSH_DIALOG_LABELS,
  ...SSH_PANE_LABELS,
  ...PEER_LABELS,
  ...FILES_LABELS,
  ...PRODUCTS_LABELS,
  ...INDEX_LABELS,
  ...TRACE_PANE_LABELS,
  ...CHANGES_LABELS,
  ...PLAN_REVIEW_LABELS,
  ...SCM_LABELS,
  ...TERMINAL_LABELS,
  ...BROWSER_LABELS,
  ...CONTEXT_LABELS,
  ...EDITOR_LABELS,
  ...PROBLEMS_LABELS,
  ...SETTINGS_LABELS,
  ...KNOWLEDGE_LABELS,
  ...SHARED_MEMORY_LABELS,
  ...CHANNELS_LABELS,
  ...PET_LABELS,
  ...WORKTREES_LABELS,
  ...MODEL_EDITOR_LABELS,
  ...SKILLS_PAGE_LABELS,
  ...PLANS_LABELS,
  ...GOAL_LABELS,
  ...ALIVE_PANE_LABELS,
  ...ALIVE_SETTINGS_LABELS,
  ...SKILL_LIST_LABELS,
  ...MCP_LABELS,
  ...CONNECT_LABELS,
  ...HELP_LABELS,
  ...EXECUTE_LABELS,
}
