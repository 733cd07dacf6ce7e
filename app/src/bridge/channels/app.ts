// The window's own controls and the program around the agent: start at login, notices, logs and usage statistics.

import type { UsageStats } from '../../foundation/llm/llm-usage-stats.ts'
import type { CleanLogsOptions, cleanLogs, fetchAllLogs } from '../../foundation/logs/log-sources.ts'
import { DESKTOP_ONLY, push, request, send } from '../channel.ts'

export interface AutoLaunchState {
  /** Only an installed program can start at login. */
  available: boolean
  enabled: boolean
  userOptOut: boolean
}

export type NoticeDelivery = 'notification' | 'tooltip-only'

export interface TokenTotals {
  tokensToday: number
  promptTokensToday: number
  completionTokensToday: number
  cachedTokensToday: number
  modelUsageToday: Record<string, number>
  modelUsageMonth: Record<string, number>
}

export interface StatusPayload extends TokenTotals {
  /** With a workplace monitor. */
  registered: boolean
  computerId: string
  hostname: string
  keystrokesToday: number
  mouseClicksToday: number
  tokensTotal: number
  cachedTokensTotal: number
  cacheHitPromptTokensToday: number
  cacheHitPromptTokensMonth: number
  promptTokensMonth: number
  completionTokensMonth: number
  cachedTokensMonth: number
  /** "2026-01" */
  statsMonth: string
  version: string
}

export interface MonitorSwitch {
  enabled: boolean
}

export type UsageReport = Partial<UsageStats> & { model?: string; modelId?: string; model_id?: string }

export interface ClearedStats {
  ok: true
  cleared: { activity: boolean; toolTelemetry: boolean; compactionTelemetry: boolean }
  clearedAt: number
}

export const APP_CHANNELS = {
  windowMinimize: send()('window:minimize', DESKTOP_ONLY),
  windowToggleMaximize: send()('window:maximize-toggle', DESKTOP_ONLY),
  /** Ends the program where there is no tray to hide in. */
  windowHide: send()('window:hide', DESKTOP_ONLY),
  windowClosesToTray: request<void, boolean>()('window:closes-to-tray', DESKTOP_ONLY),
  windowSetUnsavedEdits: send<boolean>()('window:set-unsaved-edits', DESKTOP_ONLY),
  /** The tray and the notices follow it. */
  setWindowLanguage: send<'zh-CN' | 'en'>()('window:set-language', DESKTOP_ONLY),
  setWindowOpacity: send<number>()('window:set-opacity', DESKTOP_ONLY),
  setWindowZoom: send<number>()('window:set-zoom', DESKTOP_ONLY),
  windowIsMaximized: request<void, boolean>()('window:is-maximized', DESKTOP_ONLY),
  onWindowMaxState: push<boolean>()('window-max-state', DESKTOP_ONLY),

  getAutoLaunch: request<void, AutoLaunchState>()('app:get-auto-launch', DESKTOP_ONLY),
  setAutoLaunch: request<boolean | undefined, { ok: boolean } & AutoLaunchState>()('app:set-auto-launch', DESKTOP_ONLY),
  onAutoLaunchChanged: push<AutoLaunchState>()('app:auto-launch-changed', DESKTOP_ONLY),
  getVersion: request<void, string>()('app:get-version', { web: 'page' }),
  trayNotify: request<{ title?: string; content?: string }, { ok: true; channel: NoticeDelivery }>()(
    'tray:notify',
    DESKTOP_ONLY,
  ),

  fetchAllLogs: request<{ maxLinesPerFile?: number } | undefined, ReturnType<typeof fetchAllLogs>>()(
    'logs:fetch-all',
    DESKTOP_ONLY,
  ),
  cleanLogs: request<Omit<CleanLogsOptions, 'mainLogPath'> | undefined, ReturnType<typeof cleanLogs>>()(
    'logs:clean',
    DESKTOP_ONLY,
  ),

  addTokens: request<UsageReport | number, TokenTotals | undefined>()('stats:add-tokens', { web: 'page' }),
  clearStats: request<void, ClearedStats>()('stats:clear', DESKTOP_ONLY),
  onStatus: push<StatusPayload>()('status', DESKTOP_ONLY),

  getWorkplaceMonitor: request<void, MonitorSwitch>()('workplace-monitor:get', DESKTOP_ONLY),
  setWorkplaceMonitor: request<Partial<MonitorSwitch>, MonitorSwitch>()('workplace-monitor:set', DESKTOP_ONLY),
}
