// What a turn's tools did, in words: the line about its edits, and the reply of a turn that wrote none.

import { describeToolSteps } from '../../../agent/turn/turn-account.ts'
import type { TraceEntry } from '../../../foundation/messages/run-events.ts'
import { collectFileChanges } from '../../trace/tools/file-changes.ts'
import { t } from '../../ui/i18n.ts'

/** Of the turn's own edits: those of a plan's workers wait for the user's review. */
export function buildTraceFileChangeSummary(trace: readonly TraceEntry[]) {
  const changes = collectFileChanges(trace.flatMap(({ tools }) => tools)).filter(({ added }) => added !== null)
  const sum = (side: 'added' | 'removed') => changes.reduce((total, change) => total + (change[side] ?? 0), 0)
  return changes.length ? t('chat_file_changes', changes.length, sum('added'), sum('removed')) : ''
}

export function buildToolTraceFallbackReply(trace: readonly TraceEntry[]) {
  const steps = describeToolSteps(trace)
  if (!steps) return ''
  return [steps, buildTraceFileChangeSummary(trace), '如需说明，可在输入框发送：「总结一下刚才做了什么」。']
    .filter(Boolean)
    .join('\n\n')
}
