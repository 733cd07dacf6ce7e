// Runs a script of the model's in a page. Its text stands inside the evaluated expression, and the page compiles nothing
// from a string, so no content policy forbids it.
import { clamp } from '../../../foundation/base/clamp.ts'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { textOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import type { EvaluateArgs } from '../engine.ts'
import { callInPage } from './scripts.ts'

const EVALUATE_RESULT_MAX_CHARS = 32_000
const EVALUATE_RESULT_MIN_CHARS = 1000

export type ScriptFailure = { ok: false; error: string; name?: string; stack?: string; line?: number }
export type EvaluationReport = { ok: true; type: string; json: string; truncated: boolean } | ScriptFailure
export type ProbeReport = { ok: true; truthy: boolean; value?: string } | ScriptFailure

/** Throws for a blank script. The line break ends a comment in the script's last line. */
export function buildEvaluateScript({ script, maxChars }: EvaluateArgs) {
  if (!trimmed(script)) throw codedError('SCRIPT_REQUIRED', 'browser_evaluate 需要 script')
  const asked = Number(maxChars) > 0 ? Math.floor(Number(maxChars)) : EVALUATE_RESULT_MAX_CHARS
  const limit = clamp(asked, EVALUATE_RESULT_MIN_CHARS, EVALUATE_RESULT_MAX_CHARS)
  return callInPage('evaluate', `async () => { ${textOf(script)}\n}, ${limit}`)
}

export const buildExpressionProbeScript = (expression: string) => callInPage('probe', `async () => (${expression}\n)`)

export function normalizeEvaluateResult(report: EvaluationReport) {
  if (report.ok) return report
  const { error, name, stack, line } = report
  return {
    ok: false as const,
    error: error || '脚本执行失败',
    errorCode: 'SCRIPT_ERROR',
    name: name || undefined,
    stack: stack || undefined,
    line,
    retryable: false,
  }
}
