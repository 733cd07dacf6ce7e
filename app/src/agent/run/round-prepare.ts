// What a request of a run really carries: the core asks before it sends, and the run's transcript stays as it is. Also
// records what the core folded.

import type { CoreBridge } from '../../foundation/core-client/core-bridge.ts'
import type { ChatMessage, CoreCalls, CoreToolSchema, FoldFact } from '../../foundation/core-client/core-protocol.ts'
import type { AbortSignalLike } from '../../foundation/llm/llm-reconnect-retry.ts'
import { sanitizeChatBodyImagesForApi } from '../../foundation/llm/outbound-images.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { recordFoldTelemetry } from '../context/compaction-agent.ts'
import type { LoopCompactionHandler } from '../context/compaction-loop.ts'
import {
  type ContextAudit,
  completionCapsOf,
  fitMessagesToCharBudget,
  foldOlderCompletionMessages,
} from '../context/completion-fold.ts'
import { buildVisionMessage, takePendingVisionImages } from '../vision/vision-buffer.ts'
import type { LoopPhaseListener } from './loop-runner.ts'
import type { RequestSnapshotWriter } from './request-snapshot.ts'
import type { RunStallWatchdog } from './run-stall-watchdog.ts'

const MIN_REQUEST_CHARS = 50_000

type RoundPrepareParams = Parameters<CoreCalls['round.prepare']>[0]
type RoundPrepareAnswer = ReturnType<CoreCalls['round.prepare']>
export type RoundPrepareHandler = (params: RoundPrepareParams) => RoundPrepareAnswer | Promise<RoundPrepareAnswer>

// ---- One registration for all runs of a core -----------------------------------------------------------------------

type CallingBridge = Partial<Pick<CoreBridge, 'onCoreCall'>>

/** The bridge takes one handler for a method, and its core serves every run of the process. */
const roundPrepareRuns = new WeakMap<CallingBridge, { handlers: Map<string, RoundPrepareHandler>; off: () => void }>()

export function attachRoundPrepare(
  bridge: CallingBridge | null | undefined,
  runId: string,
  handler: RoundPrepareHandler,
): () => void {
  if (!bridge?.onCoreCall) return () => {}
  let entry = roundPrepareRuns.get(bridge)
  if (!entry) {
    const handlers = new Map<string, RoundPrepareHandler>()
    const off = bridge.onCoreCall('round.prepare', (params) => {
      const handle = handlers.get(String(params.runId ?? ''))
      if (handle) return handle(params)
      return { messages: params.known ? null : (params.messages ?? null) }
    })
    roundPrepareRuns.set(bridge, (entry = { handlers, off }))
  }
  const { handlers, off } = entry
  handlers.set(runId, handler)
  return () => {
    if (!handlers.delete(runId) || handlers.size) return
    off()
    roundPrepareRuns.delete(bridge)
  }
}

// ---- The messages of one request -----------------------------------------------------------------------------------

const VISION_PHASES = [
  ['browser', 'browser_vision_injected'],
  ['attachment', 'attachment_vision_injected'],
  ['mcp', 'mcp_vision_injected'],
] as const

/** Guards against the length limits of endpoints. When history is compacted is for the core alone to say. */
function applyLlmMessageCharCap(
  messages: ChatMessage[],
  toolsChars: number,
  userData: string | null | undefined,
  contextTierId: string | undefined,
): ChatMessage[] {
  const caps = completionCapsOf(getAgentLimits(userData, contextTierId))
  caps.requestMaxChars = Math.max(MIN_REQUEST_CHARS, caps.requestMaxChars - toolsChars)
  return fitMessagesToCharBudget(foldOlderCompletionMessages(messages, {}, caps), caps)
}

export interface RoundPreparationDeps {
  runId: string
  model: string
  tools: CoreToolSchema[]
  /** Length of the tool list as JSON. */
  toolsChars: number
  userData: string | null | undefined
  contextTierId: string | undefined
  acceptsImages: boolean
  contextAudit: ContextAudit | null | undefined
  signal: AbortSignalLike | null | undefined
  watchdog: Pick<RunStallWatchdog, 'note'>
  snapshots: Pick<RequestSnapshotWriter, 'enabled' | 'write'>
  onPhase: LoopPhaseListener
  /** The run's own count. */
  currentRound: () => number
  /** Hears the whole transcript before each request. */
  onTranscript?(messages: ChatMessage[]): void
}

export function createRoundPreparation(deps: RoundPreparationDeps): RoundPrepareHandler {
  const { runId, model, tools, toolsChars, userData, contextTierId, signal, snapshots, onPhase } = deps

  function withVision(messages: ChatMessage[], round: number) {
    const images = deps.acceptsImages ? takePendingVisionImages(runId) : []
    if (!images.length) return { messages, injected: 0 }
    for (const [source, phase] of VISION_PHASES) {
      const count = images.filter((image) => image.source === source).length
      if (count) onPhase(phase, { runId, round, count })
    }
    return { messages: [...messages, buildVisionMessage(images)], injected: images.length }
  }

  /** The run's transcript with its images repaired, and where the messages stand that needed no repair. */
  let transcript: ChatMessage[] = []
  let positions = new Map<ChatMessage, number>()

  function takeTranscript(given: ChatMessage[], known = 0): void {
    if (!known) {
      transcript = []
      positions = new Map()
    }
    for (const message of Array.isArray(given) ? given : []) {
      if (!sanitizeChatBodyImagesForApi({ messages: [message] })) positions.set(message, transcript.length)
      transcript.push(message)
    }
  }

  /** The order counts: repaired images have another length, and new ones must not be trimmed away. */
  function prepareRequestMessages(round: number) {
    if (positions.size < transcript.length) onPhase('llm_images_sanitized', { runId, round })
    return withVision(applyLlmMessageCharCap(transcript, toolsChars, userData, contextTierId), round)
  }

  function writeRequestSnapshot(messages: ChatMessage[], round: number): void {
    if (!snapshots.enabled || signal?.aborted) return
    const contextAudit = round === 0 ? deps.contextAudit : null
    void snapshots.write({ body: { model, messages, tools }, runId, round, reason: 'initial', contextAudit })
  }

  return ({ round: givenRound, messages: given, known }) => {
    const round = Number(givenRound ?? deps.currentRound())
    takeTranscript(given, known)
    deps.onTranscript?.(transcript)
    const { messages, injected } = prepareRequestMessages(round)
    deps.watchdog.note('llm_snapshot')
    // The model call waits for this answer, so the copy for the store is made after it has gone out.
    setImmediate(writeRequestSnapshot, messages, round)
    const count = deps.acceptsImages ? { visionInjected: injected } : {}
    if (known === undefined) return { messages, ...count }
    const positionsOrMessages = messages.map((message) => positions.get(message) ?? message)
    return { messages: positionsOrMessages, known: transcript.length, ...count }
  }
}

// ---- Folds ---------------------------------------------------------------------------------------------------------

export interface FoldFactReport {
  fact: FoldFact | null | undefined
  compactMessages: Pick<LoopCompactionHandler, 'archiveFold'> | null | undefined
  runId: string
  round: number
  onPhase: LoopPhaseListener
  userData: string | null | undefined
  sessionId: string | null | undefined
}

export async function handleFoldFact(report: FoldFactReport): Promise<void> {
  const { fact, compactMessages, runId, round, onPhase, userData, sessionId } = report
  if (!fact?.level) return
  const { tokensBefore, tokensAfter, level, triggerSource } = fact
  onPhase('compacted', { runId, round, tokensBefore, tokensAfter, level, triggerSource })
  try {
    recordFoldTelemetry(userData, fact, { force: false, sessionId })
    await compactMessages?.archiveFold(fact)
  } catch {
    // The fold has happened, recorded or not.
  }
}
