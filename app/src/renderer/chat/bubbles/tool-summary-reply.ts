// What a turn's tools did, in words: the line about its edits, and the reply of a turn that wrote none.

import { traceToolsOf } from '../../../agent/turn/turn-delivery.ts'
import { oneLine } from '../../../foundation/base/unknown-value.ts'
import type { TraceEntry } from '../../../foundation/messages/run-events.ts'
import { collectFileChanges } from '../../trace/tools/file-changes.ts'
import { t } from '../../ui/i18n.ts'

const REPLY_LINES = 5
const SUMMARY_MAX_CHARS = 88
const SAME_LINE_CHARS = 80
const UNREADABLE_RE = /[^ -~\u4E00-\u9FFF]/g
const SOURCE_TEXT_RE = /\/\*|^(?:#|import |<!DOCTYPE|<html[\s>])/i

/** Of the turn's own edits: those of a plan's workers wait for the user's review. */
export function buildTraceFileChangeSummary(trace: readonly TraceEntry[]) {
  const changes = collectFileChanges(trace.flatMap(({ tools }) => tools)).filter(({ added }) => added !== null)
  const sum = (side: 'added' | 'removed') => changes.reduce((total, change) => total + (change[side] ?? 0), 0)
  return changes.length ? t('chat_file_changes', changes.length, sum('added'), sum('removed')) : ''
}

/** What stands for a command's output that is garbled, or is a file's source. Null for output that can be quoted. */
function describeCommandOutput(text: string) {
  const code = /exit\s+(-?\d+)/i.exec(text)?.[1]
  const exit = code && `exit ${code}`
  const unreadable = text.match(UNREADABLE_RE)?.length ?? 0
  if (text.length > 48 && unreadable > text.length * 0.15) return exit ?? '已执行（输出含乱码，详见思考区工具行）'
  if (text.length > 120 && SOURCE_TEXT_RE.test(text)) return `${exit ? `${exit} · ` : ''}输出 ${text.length} 字`
  return null
}

export function shortenToolSummaryForReply(name: string, summary = '') {
  const text = oneLine(summary.replaceAll('\uFFFD', '')) || '已执行'
  const described = name === 'host_exec' ? describeCommandOutput(text) : null
  return described ?? (text.length > SUMMARY_MAX_CHARS ? `${text.slice(0, SUMMARY_MAX_CHARS)}…` : text)
}

export function buildToolTraceFallbackReply(trace: readonly TraceEntry[]) {
  const tools = traceToolsOf(trace)
  if (!tools.length) return ''
  const lines = new Map<string, string>()
  for (const tool of tools) {
    const name = tool.name.trim()
    const summary = shortenToolSummaryForReply(name, tool.summary)
    const key = `${name}\0${summary.slice(0, SAME_LINE_CHARS)}`
    if (!lines.has(key)) lines.set(key, `- ${name || '工具'}：${summary}`)
  }
  const steps = [
    `本轮 Agent 已执行 ${tools.length} 次工具，但未能生成最终文字总结。`,
    '详细过程见上方「思考」折叠区；最近几步摘要：',
    ...[...lines.values()].slice(-REPLY_LINES),
  ]
  return [steps.join('\n'), buildTraceFileChangeSummary(trace), '如需说明，可在输入框发送：「总结一下刚才做了什么」。']
    .filter(Boolean)
    .join('\n\n')
}
