// What the tools of a turn did, in words, for whoever goes on after a turn without a proper end: the next one gets no more
// of it than its text, and would do the work again.

import { oneLine } from '../../foundation/base/unknown-value.ts'
import { isIsolatedCardEntry, type TraceEntry, type TraceTool } from '../../foundation/messages/run-events.ts'
import { factsOf } from '../catalog/tool-catalog.ts'
import { mayHaveActed } from '../catalog/tool-sets.ts'
import { STOPPED_TOOL } from '../tool-results/tool-row.ts'
import { TEXT_SO_FAR_START, type Trace, textsInPassing, traceRoundsOf } from './turn-delivery.ts'

const LAST_STEPS = 5
/** A later request cuts a longer message in its middle, and what is missing there is done again. */
const ACCOUNT_MAX_CHARS = 6000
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

interface Step {
  /** Counts however long ago it was. */
  isChange: boolean
  title: string
  /** What the call was asked, where its outcome alone would not say what is done. */
  asked: string
  outcome: string
}

function stepOf({ name: called, summary, argsBrief, pending }: TraceTool, place: string): Step {
  const name = called.trim()
  const { writes } = factsOf(name)
  const isChange = mayHaveActed(name)
  const isCutOff = isChange && (pending || summary === STOPPED_TOOL)
  const asked = isChange && (!writes || isCutOff) ? oneLine(argsBrief ?? '') : '' // a write's outcome names its file
  const outcome = isCutOff ? '没有等到结果：可能已经生效，也可能仍在运行' : shortenToolSummaryForReply(name, summary)
  return { isChange, title: place + (name || '工具'), asked, outcome }
}

const keyOf = ({ title, asked, outcome }: Step) => [title, asked, outcome.slice(0, SAME_LINE_CHARS)].join('\0')
const lineOf = ({ title, asked, outcome }: Step) => `- ${title}${asked && `（${asked}）`}：${outcome}`

/** The newest that fit. */
function linesOf(steps: readonly Step[]): string[] {
  const lines = steps.map(lineOf)
  let room = ACCOUNT_MAX_CHARS
  const omitted = lines.findLastIndex((line) => (room -= line.length + 1) < 0) + 1
  return [...(omitted ? [`- 另有更早的 ${omitted} 项没有列出，重做之前先核对`] : []), ...lines.slice(omitted)]
}

/** What a planner's worker has written is not in the workspace before the user has reviewed it. */
function placeOf(row: TraceEntry) {
  if (!isIsolatedCardEntry(row) || row.inWorkspace || !/^(?:build|shell)$/.test(row.subagentKind)) return ''
  return `[执行器 ${row.worker} 的副本] `
}

/** '' for a turn without tools. */
export function describeToolSteps(trace?: Trace): string {
  const calls = (trace ?? []).flatMap((row) =>
    traceRoundsOf([row]).flatMap(({ tools }) => (tools ?? []).map((tool) => stepOf(tool, placeOf(row)))),
  )
  if (!calls.length) return ''
  const steps = [...Map.groupBy(calls, keyOf).values()].map(([first]) => first!)
  return [
    `本轮 Agent 已执行 ${calls.length} 次工具，但未能生成最终文字总结。`,
    '详细过程见上方「思考」折叠区；最近几步摘要：',
    ...linesOf(steps.filter(({ isChange }, at) => isChange || at >= steps.length - LAST_STEPS)),
  ].join('\n')
}

/** The same for what the model had written beside its calls, such as a chapter and then a check: '' where the reply has it. */
export function textsBefore(reply: string, trace?: Trace): string {
  const texts = textsInPassing(trace).filter((text) => !reply.includes(text))
  return texts.length ? [TEXT_SO_FAR_START, ...texts].join('\n\n') : ''
}
