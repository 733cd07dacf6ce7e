// The checks that every tool call passes, in their order: before the tool runs, and on its result afterwards.

import { withoutSecrets } from '../../foundation/messages/secret-arguments.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { validateToolArgs } from '../catalog/tool-args.ts'
import { factsOf } from '../catalog/tool-catalog.ts'
import { spillToolOutputIfLarge } from '../tool-results/tool-output-spill.ts'
import {
  callContext,
  formatArgsBrief,
  permissionSnapshot,
  recordCall,
  refuseCall,
  type StructuredError,
  type ToolCall,
  type ToolGateHook,
} from './tool-call.ts'
import { readOnlyScope, subagentScope } from './tool-gate-scope.ts'
import { createGuardrailApi, permissionGateBlockMessage } from './tool-guardrails.ts'

const validateArgs: ToolGateHook = {
  id: 'validate-args',
  stage: 'before',
  run(call) {
    const verdict = validateToolArgs(call.name, call.args)
    if (verdict.ok) return
    const { error, errorCode, suggestedFix } = verdict
    refuseCall(call, { error, errorCode, ...(suggestedFix && { suggestedFix }) })
  },
}

/** The model may name a tool that it was not offered, for instance from an earlier turn. */
const toolPermission: ToolGateHook = {
  id: 'tool-permission',
  stage: 'before',
  run(call) {
    const { permission } = factsOf(call.name)
    const permissions = permission && permissionSnapshot(call)
    if (!permissions) return
    const missing = permissions['hostControl'] === false ? 'hostControl' : permission // the others count only beside it
    if (permissions[missing] === true) return
    refuseCall(call, { errorCode: 'PERMISSION_DENIED', error: permissionGateBlockMessage(call.name, missing) })
  },
}

const repeatGuard: ToolGateHook = {
  id: 'repeat-guard',
  stage: 'before',
  run(call) {
    const history = call.harness?.fingerprints
    if (!history) return
    const { userDataPath, contextTierId } = callContext(call)
    const limits = getAgentLimits(userDataPath, contextTierId)
    const guard = createGuardrailApi(() => limits)
    if (guard.shouldBlockRepeatToolCall(call.name, call.args, history)) {
      const error = guard.repeatToolBlockMessage(
        call.name,
        formatArgsBrief(call.name, withoutSecrets(call.name, call.args)),
      )
      refuseCall(call, { errorCode: 'REPEAT_BLOCK', error }, { repeated: true })
    } else guard.recordToolCallFingerprint(history, call.name, call.args)
  },
}

const telemetry: ToolGateHook = {
  id: 'telemetry',
  stage: 'after',
  run(call) {
    const durationMs = Math.max(0, Date.now() - call.startedAt)
    const errorCode = call.failure ? call.failure.errorCode : 'ok'
    recordCall(call, { ok: !call.failure, errorCode, durationMs, attempt: call.attempt })
  },
}

/** A failure stays where the model sees it. */
const spillOutput: ToolGateHook = {
  id: 'spill-output',
  stage: 'after',
  run(call) {
    const { harness } = call
    if (call.failure || !harness) return
    const { sessionId, workspacePath, userDataPath } = callContext(call)
    const spillSeq = ++harness.spillSeq
    const options = { runId: harness.runKey, sessionId, workspacePath, userDataPath, spillSeq }
    call.result = spillToolOutputIfLarge(call.name, call.result, options)
  },
}

/** The order matters: a call refused for want of a permission must not count as repeated. */
const DEFAULT_TOOL_GATE_HOOKS: readonly ToolGateHook[] = Object.freeze([
  validateArgs,
  toolPermission,
  readOnlyScope,
  subagentScope,
  repeatGuard,
  telemetry,
  spillOutput,
])

export function listHookIds(): string[] {
  return DEFAULT_TOOL_GATE_HOOKS.map(({ stage, id }) => `${stage}:${id}`)
}

/** Answers the refusal of the first check that refuses. After the tool has run, every check runs. */
export async function runToolGateStage(
  stage: ToolGateHook['stage'],
  call: ToolCall,
  hooks: readonly ToolGateHook[] = DEFAULT_TOOL_GATE_HOOKS,
): Promise<StructuredError | null> {
  const all = stage === 'after' ? [...hooks, ...call.extraAfterHooks] : hooks
  for (const hook of all) {
    if (hook.stage !== stage) continue
    await hook.run(call)
    if (stage === 'before' && call.block) return call.block
  }
  return null
}
