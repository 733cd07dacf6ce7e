// What the tools of a turn did, in words, for whoever goes on after a turn without a proper end: the next one gets no more
// of it than its text, and would do the work again.

import { oneLine } from '../../foundation/base/unknown-value.ts'
import { isIsolatedCardEntry, type TraceEntry, type TraceTool } from '../../foundation/messages/run-events.ts'
import { factsOf, isMcpServerToolName } from '../catalog/tool-catalog.ts'
import { STOPPED_TOOL } from '../tool-results/tool-row.ts'
import { type Trace, traceRoundsOf } from './turn-delivery.ts'

const LAST_STEPS = 5
/** Of the calls that changed something, which count however long ago they were. */
const CHANGES_MAX = 40
const SUMMARY_MAX_CHARS = 88
const SAME_LINE_CHARS = 80
const UNREADABLE_RE = /[^ -~\u4E00-\u9FFF]/g
const SOURCE_TEXT_RE = /\/\*|^(?:#|import |<!DOCTYPE|<html[\s>])/i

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

/** A call that changes something is told with what it was asked: its outcome alone would not say what is done. */
function stepOf({ name: called, summary, argsBrief }: TraceTool, place: string) {
  const name = called.trim()
  const { changes, writes } = factsOf(name)
  const isChange = changes !== 'nothing' || isMcpServerToolName(name) // what a server's tools do, nobody knows
  const isCutOff = isChange && summary === STOPPED_TOOL
  const asked = isChange && (!writes || isCutOff) ? oneLine(argsBrief ?? '') : '' // a write's outcome names its file
  const outcome = isCutOff ? '执行中被停止，可能已经生效' : shortenToolSummaryForReply(name, summary)
  const title = place + (name || '工具') + (asked && `（${asked}）`)
  return { isChange, line: `- ${title}：${outcome}`, key: `${title}\0${outcome.slice(0, SAME_LINE_CHARS)}` }
}

/** What a planner's worker has written is not in the workspace before the user has reviewed it. */
function placeOf(row: TraceEntry) {
  if (!isIsolatedCardEntry(row) || row.inWorkspace || !/^(?:build|shell)$/.test(row.subagentKind)) return ''
  return row.discarded ? `[执行器 ${row.worker} 已作废的副本] ` : `[执行器 ${row.worker} 的副本] `
}

/** '' for a turn without tools. */
export function describeToolSteps(trace?: Trace): string {
  const calls = (trace ?? []).flatMap((row) =>
    traceRoundsOf([row]).flatMap(({ tools }) => (tools ?? []).map((tool) => stepOf(tool, placeOf(row)))),
  )
  if (!calls.length) return ''
  const steps = [...Map.groupBy(calls, ({ key }) => key).values()].map(([first]) => first!)
  const told = new Set([...steps.filter(({ isChange }) => isChange).slice(-CHANGES_MAX), ...steps.slice(-LAST_STEPS)])
  return [
    `本轮 Agent 已执行 ${calls.length} 次工具，但未能生成最终文字总结。`,
    '详细过程见上方「思考」折叠区；最近几步摘要：',
    ...steps.filter((step) => told.has(step)).map(({ line }) => line),
  ].join('\n')
}
