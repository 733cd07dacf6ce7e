// The tools with which the model learns what it may do in this turn, and asks the user for what it may not. They change
// nothing: a switch is always the user's to press.

import { messageOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { getAgentLimits, resolveAgentLoopSpec } from '../../foundation/settings/agent-limits.ts'
import { applyTierRuntime } from '../../foundation/settings/model-runtime-by-tier.ts'
import { loadModelSettings } from '../../foundation/settings/model-settings.ts'
import { SANDBOX_MODE_META } from '../../gateway/sandbox/sandbox-policy.ts'
import {
  CAPABILITIES,
  CAPABILITY_GUIDE,
  type CapabilityRequest,
  capabilityEnabled,
  EXTRA_REQUEST_KINDS,
  projectSandboxState,
  resolveRequestKind,
} from '../catalog/capabilities.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import { compactPlainText } from '../context/recall.ts'
import type { ToolCallContext } from '../tool-calls/tool-call.ts'
import { summarizeTelemetry } from '../tool-calls/tool-telemetry.ts'
import type { MainToolDeps, MainToolHandlers } from './main-tool.ts'
import { refusal } from './refusal.ts'

const REASON_MAX_CHARS = 200
const TOP_ROWS = 5
const VERIFY_WITH = 'agent_capability action=list'

/** A source that fails leaves the others to answer. */
const orNull = <T>(read: () => T | Promise<T>) => Promise.try(read).catch(() => null)

export function createSelfHandlers({ gateway, userDataPath, notifyCapabilityRequest }: MainToolDeps): MainToolHandlers {
  const isOn = ({ key }: { key: string }) => capabilityEnabled(key, gateway.getPermissions())

  function limitsOf(tierId: string) {
    const limits = getAgentLimits(userDataPath, tierId)
    const settings = applyTierRuntime(loadModelSettings(userDataPath), userDataPath, { tierId })
    const { maxRounds, maxToolCalls } = resolveAgentLoopSpec(settings, userDataPath, tierId)
    return {
      loop: { maxRounds, maxToolCalls },
      subagent: { maxRounds: limits.subagentMaxRounds, maxToolCalls: limits.subagentMaxToolCalls },
      goal: { maxAttempts: limits.goalMaxAttempts, maxWallMs: limits.goalMaxWallMs },
    }
  }

  function recentCalls() {
    const { windowRows, total, ok, failed, successRate, repeatBlocks, retries, topErrors, byTool } =
      summarizeTelemetry(userDataPath)
    const counts = { window: windowRows, total, ok, failed, successRate, repeatBlocks, retries }
    return {
      ...counts,
      topErrors: topErrors.slice(0, TOP_ROWS),
      byTool: byTool.slice(0, TOP_ROWS).map(({ tool, total, failed }) => ({ tool, total, failed })),
    }
  }

  async function inspect(_args: ToolArgs, { sessionId, workspacePath, contextTierId }: ToolCallContext) {
    // In the scope of the turn: the window may show another session, with other roots and grants.
    const scope = { sessionId, runWorkspaceRoot: workspacePath }
    return {
      ok: true,
      sandbox: projectSandboxState(
        await orNull(() => gateway.invokeRpc('permissions.sandbox_state', scope)),
        SANDBOX_MODE_META,
      ),
      capabilities: { on: CAPABILITIES.filter(isOn), off: CAPABILITIES.filter((capability) => !isOn(capability)) },
      limits: await orNull(() => limitsOf(contextTierId || 'default')),
      telemetry: await orNull(recentCalls),
      note: '以上都是当前生效的事实（只读）。要改其中任何一项属于用户设置，不是你能改的。',
    }
  }

  function requestCapability(wanted: CapabilityRequest, reason: unknown) {
    const { key: kind, label } = wanted
    const { page, anchor = '', text: howToEnable } = wanted.guide
    const answer = { ok: true, kind, howToEnable, verifyWith: VERIFY_WITH }
    if (isOn(wanted)) {
      const note = `「${label}」现在是开着的：可能是工具表这一轮按提问裁剪过。用 agent_inspect 看本轮能力事实，别重复申请。`
      return { ...answer, delivered: false, alreadyEnabled: true, note }
    }
    const undelivered = (error: string) => ({
      ...refusal('CAPABILITY_UI_UNAVAILABLE', error),
      suggestedFix: howToEnable,
    })
    if (!notifyCapabilityRequest)
      return undelivered(
        `当前没有可用的界面来弹这个申请（后台 / 无窗口轮次）。请用文字告诉用户：${howToEnable}；开好后用 ${VERIFY_WITH} 复查。`,
      )
    try {
      notifyCapabilityRequest({
        kind,
        label,
        reason: compactPlainText(reason, REASON_MAX_CHARS),
        page,
        anchor,
        howToEnable,
      })
    } catch (error) {
      return undelivered(messageOf(error))
    }
    const note =
      '已在界面上打开对应设置并标出要开的开关。**开关永远由用户按**；开好后用 action=list 复查，别在这一轮反复重试同一个申请。'
    return { ...answer, delivered: true, note }
  }

  async function capability({ action, kind, reason }: ToolArgs) {
    if (trimmed(action) === 'list')
      return {
        ok: true,
        capabilities: CAPABILITIES.map((row) => ({
          ...row,
          on: isOn(row),
          howToEnable: CAPABILITY_GUIDE[row.key]?.text,
        })),
        note: 'on=false 的能力不会出现在工具表里。要申请用 action=request + kind。',
      }
    if (trimmed(action) !== 'request') return refusal('INVALID_ARG', 'agent_capability 的 action 只能是 request / list')
    const wanted = resolveRequestKind(kind)
    if (wanted) return requestCapability(wanted, reason)
    const kinds = [...CAPABILITIES.map(({ key }) => key), ...Object.keys(EXTRA_REQUEST_KINDS)]
    return refusal('UNKNOWN_CAPABILITY', `不认识的能力：${trimmed(kind) || '(空)'}。可用：${kinds.join(' / ')}`)
  }

  return { agent_inspect: inspect, agent_capability: capability }
}
