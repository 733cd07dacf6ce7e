// The one road for chat requests outside the rounds of the agent loop, and the exit through which usage is reported.
import type { CoreEvent, CoreInvoke, LlmCompleteResult, LlmUsage } from '../core-client/core-protocol.ts'
import { type AbortSignalLike, createAbortError, raceAbortable } from './llm-reconnect-retry.ts'
import { buildLlmHeadersFromConfig, resolveLlmEndpoint } from './llm-request.ts'
import { estimateLlmRoundUsage } from './llm-usage-stats.ts'

const LLM_COMPLETE_METHOD = 'llm.complete'

/** What these calls need of the core bridge. */
export interface LlmCompleteBridge {
  invoke: CoreInvoke
  onCoreEvent(listener: (event: CoreEvent) => void): () => void
}

/** An API configuration or a part of one. */
export interface LlmCallConfig {
  baseUrl?: string
  apiKey?: string
  model?: string
  /** When given, the complete header map of the request: authentication is not added to it. */
  headers?: Record<string, string>
  authMode?: string
  userAgent?: string
  sessionId?: string
}

export interface LlmCompleteOptions {
  llm?: LlmCallConfig
  /** The chat request in the form of the endpoint. */
  body?: Record<string, unknown>
  stream?: boolean
  /** Increments of a streamed call arrive as `agent.delta` events under this id; without one there are none. */
  runId?: string
  includeRaw?: boolean
  /** An endpoint that is already resolved. */
  url?: string
  /** A positive value replaces the bridge's own limit. */
  timeoutMs?: number
  signal?: AbortSignalLike | null
  coreBridge?: Pick<LlmCompleteBridge, 'invoke'>
  /** For a page, which reports the usage of its calls itself. */
  reportsUsage?: boolean
}

let installedBridge: LlmCompleteBridge | null = null

export function setLlmCompleteBridge(bridge?: LlmCompleteBridge | null): void {
  installedBridge = typeof bridge?.invoke === 'function' ? bridge : null
}

export const currentLlmCompleteBridge = () => installedBridge

/**
 * One model call without retry or fallback: each caller decides what a failure means. An abort ends only the waiting,
 * since the core can't cancel this method.
 */
export async function completeOnce(options: LlmCompleteOptions = {}): Promise<LlmCompleteResult> {
  const { signal } = options
  const llm = options.llm ?? {}
  const body = options.body ?? {}
  const bridge = options.coreBridge ?? installedBridge
  if (typeof bridge?.invoke !== 'function') throw new Error('llm.complete 需要 core 桥（先 setLlmCompleteBridge）')
  if (signal?.aborted) throw createAbortError('已取消')

  const answer = bridge.invoke(
    LLM_COMPLETE_METHOD,
    {
      url: options.url?.trim() || resolveLlmEndpoint(llm.baseUrl ?? '', 'chat'),
      body,
      stream: options.stream === true,
      includeRaw: options.includeRaw === true,
      runId: options.runId ?? '',
      llm: {
        ...llm,
        model: String(body.model || llm.model || ''),
        headers: llm.headers ?? buildLlmHeadersFromConfig(llm),
      },
    },
    options.timeoutMs,
  )
  let aborted = false
  try {
    const result = await raceAbortable(answer, signal, () => {
      aborted = true
    })
    const usage = options.reportsUsage ? null : (result.usage ?? estimateLlmRoundUsage(body, result))
    if (usage) recordLlmUsage(usage, String(body.model || llm.model || ''))
    return result
  } catch (error) {
    throw aborted ? createAbortError('已取消') : error
  }
}

export type LlmUsageListener = (usage: LlmUsage, model: string) => void

let usageRecorder: LlmUsageListener | null = null
const usageListeners = new Set<LlmUsageListener>()

/** The one receiver of the process; anything but a function removes it. */
export function setLlmUsageRecorder(recorder: LlmUsageListener | null): void {
  usageRecorder = recorder
}

export function onLlmUsage(listener: LlmUsageListener): () => void {
  usageListeners.add(listener)
  return () => {
    usageListeners.delete(listener)
  }
}

/** Reports the usage of one model call, once. Never fails: counting must not cost the caller its answer. */
export function recordLlmUsage(usage: LlmUsage, model: string): void {
  for (const receive of usageRecorder ? [usageRecorder, ...usageListeners] : usageListeners) {
    try {
      receive(usage, model)
    } catch (error) {
      console.warn('[zolvar:agent] usage not counted:', error)
    }
  }
}
