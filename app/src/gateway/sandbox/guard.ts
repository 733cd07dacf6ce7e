// How a command or a computer action passes the sandbox: whatever is not allowed is thrown.
import { codedError } from '../../foundation/base/coded-error.ts'
import type { GatewaySandbox, SandboxGuardOptions } from './gateway-roots.ts'
import type { SandboxDecision } from './sandbox-policy.ts'

/** A fault of the assembly never turns into unguarded control of a machine. */
export function requireSandbox(sandbox: GatewaySandbox | null): GatewaySandbox {
  if (sandbox) return sandbox
  throw codedError('SANDBOX_UNAVAILABLE', '沙箱未就绪，已拒绝执行（请重启应用；装配问题不该由用户承担风险）', {
    retryable: false,
  })
}

/** It may wait for the user. */
export async function guardOrThrow(sandbox: GatewaySandbox, decision: SandboxDecision, options: SandboxGuardOptions) {
  const refusal = await sandbox.guard(decision, options)
  if (refusal)
    throw codedError(refusal.errorCode, refusal.error, { sandboxMode: refusal.sandboxMode, retryable: false })
}
