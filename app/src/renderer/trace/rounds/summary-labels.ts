// What a folded thinking area and its folded rounds say of themselves.

import { SYNTHESIS_FAILED, SYNTHESIS_START } from '../../../agent/turn/turn-delivery.ts'
import { oneLine, trimmed } from '../../../foundation/base/unknown-value.ts'
import type { TraceEntry, TraceTool } from '../../../foundation/messages/run-events.ts'
import { type LabelKey, shownStep, t } from '../../ui/i18n.ts'
import { lastPathSegment } from '../tools/tool-args.ts'
import { tracePrefs } from '../trace-prefs.ts'
import { isSynthesisRow, reasoningOf, shownReasoningOf, type TraceView, traceAnswerPhase } from '../trace-view.ts'

/**
 * Picks the label key for a whole thinking area from its run state, and builds the primary text
 * and suffix for one round. A round prefers a shortened preview of its reasoning, with tool labels
 * as the suffix. Without a preview the tool labels move into the primary place. Nothing is kept
 * between calls, so a label follows only from the view, the entry and the current preferences.
 */
const THINKING_SUMMARY_PREVIEW_CHARS = 110
const THINKING_SUMMARY_TOOL_SUFFIX_MAX = 3
/** Nearly always enough for a preview, so that a long reasoning is not read to its end for every piece. */
const HEAD_CHARS = 1500

const FILE_VERBS = new Map([
  ['fs_write_file', 'Write'],
  ['fs_edit', 'Edit'],
  ['fs_read_file', 'Read'],
  ['fs_list_dir', 'List'],
])
const TOOLS_WITH_LONG_BRIEF = new Set(['grep', 'web_fetch', 'browser_navigate'])

export function thinkingOuterSummaryKey({ run, trace, cutShort }: TraceView): LabelKey {
  if (run === 'stopped') return 'thinking_stopped'
  if (run === 'finished') return cutShort ? 'thinking_stopped' : 'thinking_done'
  return traceAnswerPhase(trace) ? 'thinking_answering' : 'thinking_running'
}

/**
 * Fenced blocks go first, because the second pattern would otherwise pair up their backticks.
 * Inline code keeps its words and loses only the marks.
 */
const withoutCode = (text: string) => oneLine(text.replace(/```.*?```/gs, ' ').replace(/`([^`]+)`/g, '$1'))

export function compactReasoningPreviewText(reasoning: string): string {
  const max = THINKING_SUMMARY_PREVIEW_CHARS
  const head = withoutCode(reasoning.slice(0, HEAD_CHARS))
  // A backtick left in the first 110 characters may belong to code whose end lies beyond the head,
  // so then the whole reasoning is cleaned. Later backticks do not matter, as that part is cut off
  // anyway.
  const text = head.length > max && !head.slice(0, max).includes('`') ? head : withoutCode(reasoning)
  if (text.length <= max) return text
  const lastSpace = text.lastIndexOf(' ', max - 1)
  // Cuts at a space only if it lies beyond 60.5 characters: a last space at 100 keeps 100, one at
  // 40 keeps the full 110. Text with few spaces thus does not shrink to a few words.
  const kept = text.slice(0, lastSpace > max * 0.55 ? lastSpace : max)
  return `${kept.replace(/[，,;；：:]+$/, '').trim()}…`
}

function briefToolLabelForSummary(tool: TraceTool): string {
  const name = tool.name.trim() || 'tool'
  const brief = trimmed(tool.argsBrief)
  if (name === 'host_exec') return 'Shell'
  const verb = FILE_VERBS.get(name)
  if (verb) {
    const file = lastPathSegment(trimmed(tool.toolArgs?.filePath) || brief)
    // Keeps the end of a long name, so that its extension stays visible: 40 characters become "…"
    // and the last 32.
    return `${verb} ${file.length > 36 ? `…${file.slice(-32)}` : file}`.trim()
  }
  const max = TOOLS_WITH_LONG_BRIEF.has(name) ? 32 : 28
  return `${name} ${brief.length > max ? `${brief.slice(0, max - 4)}…` : brief}`.trim()
}

function toolSuffixFromEntry({ tools }: TraceEntry): string {
  const labels = new Map<string, string>()
  for (const tool of tools) {
    const label = briefToolLabelForSummary(tool)
    // Labels that differ only in case count once, and the first of them decides the spelling and
    // the pending mark.
    if (!labels.has(label.toLowerCase())) labels.set(label.toLowerCase(), tool.pending ? `${label} …` : label)
  }
  const shown = [...labels.values()].slice(0, THINKING_SUMMARY_TOOL_SUFFIX_MAX)
  // Five different labels show three and then " +2".
  return shown.join(', ') + (labels.size > shown.length ? ` +${labels.size - shown.length}` : '')
}

function synthesisLabel(entry: TraceEntry): string {
  const state = reasoningOf(entry)
  if (state === SYNTHESIS_START) return t('synthesis_running')
  // Any state other than the start and failure texts counts as done.
  return t(state === SYNTHESIS_FAILED ? 'synthesis_failed' : 'synthesis_done')
}

export function thinkingRoundSummaryParts(entry: TraceEntry): { primary: string; suffix: string } {
  const preview =
    tracePrefs.showReasoning && !entry.placeholder ? compactReasoningPreviewText(shownReasoningOf(entry)) : ''
  if (isSynthesisRow(entry)) return { primary: preview || synthesisLabel(entry), suffix: '' }
  const suffix = toolSuffixFromEntry(entry)
  return preview
    ? { primary: preview, suffix }
    : { primary: suffix || shownStep(entry.phase ?? '') || t('thinking_round'), suffix: '' }
}
