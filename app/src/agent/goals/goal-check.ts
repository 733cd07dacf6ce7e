// Runs one check of a goal like any other command of the agent, behind the sandbox, and makes a fact of whatever happens.
import { codeOf, fieldsOf, messageOf } from '../../foundation/base/unknown-value.ts'
import type { AgentLimits } from '../../foundation/settings/agent-limits-schema.ts'
import { isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import { CHECK_TOO_LONG, GOAL_CHECK_MAX_CHARS, type GoalEvidence, nowIso } from './goal-record.ts'

export interface GoalCheckRequest {
  gateway: GatewayCaller
  command: string
  checkId: string
  cwd?: string
  /** The turn's, in whose scope the sandbox judges the command. */
  workspacePath?: string
  limits: AgentLimits
  sessionId?: string
  runId?: string
  round: number
}

/** Only these hand on all that they are given, and never fail for what is in it. */
const ENDS_IN_COPY_RE = /^[^|]*(?:\|&?\s*(?:tail|tee|cat)\b[^|]*)+$/

/** The code of `npm test | tail` would be that of `tail`. cmd.exe has no means against it. */
function withOwnExitCode(command: string, workspacePath = '') {
  const isForCmd = process.platform === 'win32' && !isRemoteWorkspacePath(workspacePath)
  return !isForCmd && ENDS_IN_COPY_RE.test(command) ? `set -o pipefail; ${command}` : command
}

function tailEvidence(stdout: string, stderr: string, maxChars: number) {
  return [stdout.trim(), stderr.trim()].filter(Boolean).join('\n--- stderr ---\n').slice(-maxChars).toWellFormed()
}

function noteOfFailure(error: unknown) {
  const code = codeOf(error)
  if (/^(SANDBOX_|APPROVAL_TIMEOUT$|SHELL_DISABLED$)/.test(code)) return 'blocked'
  return code === 'SHELL_TIMEOUT' || fieldsOf(error).timedOut ? 'timeout' : 'error'
}

export async function runGoalCheck(request: GoalCheckRequest): Promise<GoalEvidence> {
  const { gateway, command, checkId, cwd, workspacePath, limits, sessionId, runId, round } = request
  const { goalCheckTimeoutMs: timeoutMs, goalEvidenceTailChars: tailChars } = limits
  const fact = { at: nowIso(), round, checkId, command, ok: false, exitCode: null, note: 'missing', tail: '' }
  if (!command) return fact
  if (command.length > GOAL_CHECK_MAX_CHARS) return { ...fact, note: 'error', tail: CHECK_TOO_LONG }
  try {
    const scope = { sessionId, runWorkspaceRoot: workspacePath }
    const line = withOwnExitCode(command, workspacePath)
    const answer = await gateway.invokeRpc('host.exec', { ...scope, command: line, cwd, timeoutMs, runId })
    const { code: exitCode, stdout, stderr, timedOut } = answer
    const ok = !timedOut && exitCode === 0
    const note = timedOut ? 'timeout' : ok ? 'pass' : 'fail'
    return { ...fact, ok, exitCode, note, tail: tailEvidence(stdout, stderr, tailChars) }
  } catch (error) {
    return { ...fact, note: noteOfFailure(error), tail: tailEvidence('', messageOf(error), tailChars) }
  }
}
