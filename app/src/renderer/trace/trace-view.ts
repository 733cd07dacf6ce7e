// What a thinking area is asked to show, and the state that this gives each of its rounds.

import { SYNTHESIS_PHASE } from '../../agent/turn/turn-delivery.ts'
import type { CardRound, TraceEntry } from '../../foundation/messages/run-events.ts'
import { upgradeAgentTraceRecord } from '../turn/records/trace-read-cache.ts'
import { shownStep } from '../ui/i18n.ts'
import { isShellToolName } from './tools/tool-args.ts'
import { tracePrefs } from './trace-prefs.ts'

export interface TraceView {
  bubble: HTMLElement
  trace: readonly TraceEntry[]
  run: 'streaming' | 'stopped' | 'finished'
  /** It has failed or paused, so it must not be called done. */
  cutShort: boolean
  streamContent: string
  /** The turn whose checkpoints the rounds offer to restore. */
  restorableTurnId: string | null
}

export const STOPPED_THOUGHT = '（已停止）'

export const reasoningOf = ({ fullThought, thought }: CardRound) => fullThought?.trim() || thought.trim()

/** Placeholders, rows with a phase and stopped rounds hold the program's words. The model's are shown as they are. */
export function shownReasoningOf(entry: TraceEntry) {
  const text = reasoningOf(entry)
  return entry.placeholder || entry.phase || text === STOPPED_THOUGHT ? shownStep(text) : text
}

export const isSynthesisRow = ({ phase }: TraceEntry) => phase?.trim() === SYNTHESIS_PHASE

/** The last round calls no more tools: its text is the answer. */
export function traceAnswerPhase(trace: readonly TraceEntry[]): boolean {
  const last = trace.findLast(({ isolated }) => !isolated)
  return !!last && (last.answerPhase === true || isSynthesisRow(last))
}

/** Open also in a turn that has ended: the cards of sub-agents and, if the user wants, the rounds that ran a command. */
export const staysExpanded = ({ tools, isolated }: TraceEntry) =>
  isolated === true || (tracePrefs.expandShell && tools.some(({ name }) => isShellToolName(name)))

export const isLiveRound = ({ run, trace }: TraceView, index: number) =>
  run === 'streaming' && index === trace.length - 1

export function isThinkingRoundInProgress(entry: TraceEntry, index: number, view: TraceView): boolean {
  if (view.run !== 'streaming') return false
  if (entry.tools.some(({ pending }) => pending)) return true
  if (!isLiveRound(view, index)) return false
  if (isSynthesisRow(entry)) return Boolean(entry.placeholder)
  return !entry.tools.length && !view.streamContent.trim() && Boolean(entry.placeholder || reasoningOf(entry))
}

/** A row that only waits for the model is not a round of its own yet. */
export function isLatestRound({ trace }: TraceView, index: number): boolean {
  const last = trace.at(-1)
  return index === trace.length - (last?.placeholder && !last.tools.length ? 2 : 1)
}

/** The stored trace of a replayed bubble with all that its display shape has cut; null for any other bubble. */
export function requestTraceUpgrade({ bubble }: TraceView): Promise<readonly TraceEntry[]> | null {
  const runId = bubble.dataset.traceRunId
  return runId ? upgradeAgentTraceRecord(runId).then((row) => row?.trace ?? []) : null
}
