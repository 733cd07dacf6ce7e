// How a command or a computer action passes the sandbox: whatever is not allowed is thrown.
import { codedError } from '../../foundation/base/coded-error.ts'
import type { GatewaySandbox, SandboxGuardOptions } from './gateway-roots.ts'
import type { SandboxDecision } from './sandbox-policy.ts'

/** It may wait for the user. */
export async function guardOrThrow(sandbox: GatewaySandbox, decision: SandboxDecision, options: SandboxGuardOptions) {
  const refusal = await sandbox.guard(decision, options)
  if (refusal)
    throw codedError(refusal.errorCode, refusal.error, { sandboxMode: refusal.sandboxMode, retryable: false })
}
