// What stops or cleans a turn's tool calls: permissions that are off, calls repeated unchanged, notes left in stored replies.
import { textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../foundation/settings/agent-limits-schema.ts'
import type { ToolPermission } from '../catalog/tool-facts.ts'

const PERMISSION_LABELS: Readonly<Record<ToolPermission, string>> = {
  hostControl: '「本机控制」',
  fsWrite: '「写文件」权限',
  camera: '「手机摄像头」权限（默认关）',
  desktopCamera: '「本机摄像头」权限（默认关）',
  osControl: '「电脑控制（键鼠 / 截屏）」权限（默认关）',
}

export function permissionGateBlockMessage(toolName: string, permission: ToolPermission): string {
  return (
    `工具 ${toolName} 没有执行：用户没有打开${PERMISSION_LABELS[permission]}。` +
    '这不是故障，重试也不会成功。请改用其它方式（文字问用户、computer 看屏幕、browser_snapshot），' +
    '或请用户到「设置 → 本机权限」里打开后再说。'
  )
}

const SEPARATOR = '\0'

/** JSON of the arguments that does not depend on the order of their top-level keys. */
function stableStringifyArgs(args: unknown): string {
  if (typeof args !== 'object' || args === null) return textOf(args)
  try {
    const entries = Object.entries(args).sort(([a], [b]) => (a < b ? -1 : 1))
    return JSON.stringify(Object.fromEntries(entries))
  } catch {
    return textOf(args) // circular or otherwise without JSON: its plain text still compares
  }
}

export function toolCallFingerprint(toolName: unknown, args: unknown): string {
  return trimmed(toolName) + SEPARATOR + stableStringifyArgs(args)
}

function countRecentStreak(history: readonly string[] | null | undefined, fingerprint: string): number {
  const calls = history ?? []
  let streak = 0
  while (streak < calls.length && calls[calls.length - 1 - streak] === fingerprint) streak++
  return streak
}

export interface GuardrailLimits {
  repeatToolStreakLimit?: unknown
  repeatHistoryMax?: unknown
}

const STREAK_LIMIT_MIN = 2

/** The repeat guard. Histories belong to the caller; the limits are read afresh at every call. */
export function createGuardrailApi(getLimits?: () => GuardrailLimits | null | undefined) {
  const limits = (): GuardrailLimits => getLimits?.() ?? {}

  function streakLimit(limit: unknown): number {
    const given = limit ?? limits().repeatToolStreakLimit
    for (const value of [given, AGENT_LIMITS_DEFAULTS.repeatToolStreakLimit]) {
      const number = value === undefined || value === null ? Number.NaN : Number(value)
      if (Number.isFinite(number)) return Math.max(STREAK_LIMIT_MIN, Math.floor(number))
    }
    return STREAK_LIMIT_MIN
  }

  function shouldBlockRepeatToolCall(
    toolName: unknown,
    args: unknown,
    history: readonly string[] | null | undefined,
    limit?: unknown,
  ): boolean {
    return countRecentStreak(history, toolCallFingerprint(toolName, args)) >= streakLimit(limit) - 1
  }

  function recordToolCallFingerprint(history: string[], toolName: unknown, args: unknown): string {
    const fingerprint = toolCallFingerprint(toolName, args)
    history.push(fingerprint)
    const max = limits().repeatHistoryMax
    if (typeof max === 'number' && history.length > max) history.splice(0, history.length - Math.max(0, max))
    return fingerprint
  }

  function repeatToolBlockMessage(toolName: string, argsBrief = '', limit?: unknown): string {
    const shown = limit ?? limits().repeatToolStreakLimit
    const brief = argsBrief ? `(${argsBrief})` : ''
    return `重复工具调用已止损：连续 ${shown} 次相同调用 ${toolName}${brief}。请换思路、换参数，或直接向用户说明卡点。`
  }

  return { shouldBlockRepeatToolCall, recordToolCallFingerprint, repeatToolBlockMessage }
}

/** A completion check as the page appends it to a reply. The look-behind keeps a long run of line breaks linear. */
const READINESS_NOTE_RE = /(?:^|(?<![\r\n])[\r\n]+)-{3,}[\r\n]+>\s*\u26a0\ufe0f?\s*\*\*完成验收\*\*[：:][^\r\n]*/g

export function stripReadinessNotes(value: unknown): string {
  let text = textOf(value)
  if (!text.includes('完成验收')) return text
  // Taking one note out may bring the two halves of another together.
  for (let before = ''; before !== text; ) {
    before = text
    text = text.replace(READINESS_NOTE_RE, '').trim()
  }
  return text
}
