// The requests of a run to the core. Only the first is sent again when the network fails: later ones the core repeats itself.

import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf, messageOf } from '../../foundation/base/unknown-value.ts'
import type { RunAnswer, RunStartParams, ToolResultInput } from '../../foundation/core-client/core-protocol.ts'
import { llmRawTapEnabled } from '../../foundation/llm/llm-raw-tap.ts'
import {
  isAbortError,
  isTransientLlmError,
  type LlmReconnectWait,
  raceAbortable,
  runWithLlmReconnectRetry,
} from '../../foundation/llm/llm-reconnect-retry.ts'
import type { AgentLoopOptions } from './loop-runner.ts'
import type { RunOutput } from './run-output.ts'
import type { RunSetup } from './run-setup.ts'

export function createRunRequests({ coreBridge, signal }: AgentLoopOptions, setup: RunSetup, output: RunOutput) {
  const { runId, startParams, messages, loopSpec, watchdog, emit, log } = setup
  // Built anew for each request, so that an endpoint changed in the settings during the run is
  // picked up by the next one.
  const transport = () => ({ ...setup.transport(), includeRaw: llmRawTapEnabled() })

  function sendStart(): Promise<RunAnswer> {
    watchdog.note('agent.run.start')
    // The transport is spread last, so its values win over fields of the same name in the start
    // parameters, such as the reasoning effort that setup has worked out. Each retry comes through
    // here again and thus gets a fresh transport.
    const params = { ...startParams, messages, ...transport() } as RunStartParams
    return raceAbortable(coreBridge.invoke('agent.run.start', params), signal)
  }

  // Goes out once, without the retry wrapper that start uses; a failure reaches the caller as it
  // is.
  function sendResults(results: ToolResultInput[]): Promise<RunAnswer> {
    watchdog.note('agent.run.tools')
    return raceAbortable(coreBridge.invoke('agent.run.tools', { results, ...transport() }), signal)
  }

  function reportWait({ attempt, waitMs, remainingMs, maxRetries, maxWaitMs, error }: LlmReconnectWait) {
    // Announcing a wait counts as progress, so the stall clock starts anew with each one.
    watchdog.note('llm_reconnect_wait')
    // Only the log line uses the rounded figure, which is at least 1: 400 ms reads as 1s, 2600 ms
    // as 3s. The event below carries the exact milliseconds.
    const seconds = Math.max(1, Math.round(waitMs / 1000))
    log(`模型接口连接中断，${seconds}s 后自动重试（第 ${attempt} 次）：${messageOf(error)}`)
    const numbers = { attempt, waitMs, remainingMs, maxRetries, maxWaitMs }
    emit('llm_reconnect_wait', { runId, round: 0, ...numbers, error: messageOf(error) })
  }

  async function start(): Promise<RunAnswer> {
    // Counts the waits announced, so that the final error can tell how often a reconnect was
    // tried.
    let waits = 0
    try {
      return await runWithLlmReconnectRetry(sendStart, {
        signal,
        // Only before any output: a second start would repeat it.
        isTransient: (error) => output.isSilent() && isTransientLlmError(error),
        maxRetries: loopSpec.llmMaxRetries,
        baseDelayMs: loopSpec.llmRetryBaseMs,
        maxDelayMs: loopSpec.llmMaxRetryDelayMs,
        maxWaitMs: loopSpec.llmReconnectMaxWaitMs,
        onWait(wait) {
          waits++
          reportWait(wait)
        },
      })
    } catch (error) {
      // An error that came before any wait passes unchanged, since there is no retry to report. A
      // cancellation must also stay as it is, or callers could no longer recognise it as one.
      if (!waits || isAbortError(error)) throw error
      // The new text wraps the last error but keeps its code, so callers that go by the code still
      // can; the original stays reachable as the cause.
      throw codedError(codeOf(error), `已自动重连 ${waits} 次仍未恢复：${messageOf(error)}`, { cause: error })
    }
  }

  return { start, sendResults }
}
