// The window's own controls and the program around the agent: start at login, notices, logs and usage statistics.

import type { UsageStats } from '../../foundation/llm/llm-usage-stats.ts'
import type { CleanLogsOptions, cleanLogs, fetchAllLogs } from '../../foundation/logs/log-sources.ts'
import { push, request, send } from '../channel.ts'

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

export type UsageReport = Partial<UsageStats> & { model?: string; modelId?: string; model_id?: string }

export interface ClearedStats {
  ok: true
  cleared: { activity: boolean; toolTelemetry: boolean; compactionTelemetry: boolean }
  clearedAt: number
}

export const APP_CHANNELS = {
  windowMinimize: send()('window:minimize'),
  windowToggleMaximize: send()('window:maximize-toggle'),
  /** Ends the program where there is no tray to hide in. */
  windowHide: send()('window:hide'),
  windowClosesToTray: request<void, boolean>()('window:closes-to-tray'),
  windowSetUnsavedEdits: send<boolean>()('window:set-unsaved-edits'),
  setWindowOpacity: send<number>()('window:set-opacity'),
  setWindowZoom: send<number>()('window:set-zoom'),
  windowIsMaximized: request<void, boolean>()('window:is-maximized'),
  onWindowMaxState: push<boolean>()('window-max-state'),

  getAutoLaunch: request<void, AutoLaunchState>()('app:get-auto-launch'),
  setAutoLaunch: request<boolean | undefined, { ok: boolean } & AutoLaunchState>()('app:set-auto-launch'),
  onAutoLaunchChanged: push<AutoLaunchState>()('app:auto-launch-changed'),
  getVersion: request<void, string>()('app:get-version', { web: 'page' }),
  trayNotify: request<{ title?: string; content?: string }, { ok: true; channel: NoticeDelivery }>()('tray:notify'),

  fetchAllLogs: request<{ maxLinesPerFile?: number } | undefined, ReturnType<typeof fetchAllLogs>>()('logs:fetch-all'),
  cleanLogs: request<Omit<CleanLogsOptions, 'mainLogPath'> | undefined, ReturnType<typeof cleanLogs>>()('logs:clean'),

  addTokens: request<UsageReport | number, TokenTotals | undefined>()('stats:add-tokens', { web: 'page' }),
  clearStats: request<void, ClearedStats>()('stats:clear'),
  onStatus: push<StatusPayload>()('status'),
}
