// The tool calls of a round, a line each. A line is drawn again only when its own call has changed.

import type { TraceTool } from '../../../foundation/messages/run-events.ts'
import { shownStep } from '../../ui/i18n.ts'
import { newElement, placeChildren } from '../elements.ts'
import { tracePrefs } from '../trace-prefs.ts'
import { requestTraceUpgrade, type TraceView } from '../trace-view.ts'
import { appendInlineHtmlPreview } from './html-preview.ts'
import { createInlineDiff } from './inline-diff.ts'
import { isEditToolName } from './tool-args.ts'
import { toolDiffHasBody } from './trace-diff.ts'

interface ToolLine {
  element: HTMLElement
  signature: string
  previewed: boolean
}

const hasFailed = ({ failed, summary = '' }: TraceTool) => Boolean(failed) || /^(?:错误|失败|已停止$)/.test(summary)

function lineText({ name, argsBrief, pending, summary = '' }: TraceTool): string {
  const label = argsBrief ? `${name}(${argsBrief})` : name
  return pending ? `${label} …` : `${label} → ${shownStep(summary)}`
}

/** The rounds of a card have neither a place in the trace nor a view: they are stored and read whole. */
export function createToolList(entryIndex: number | null) {
  const list = newElement('ul', 'msg-thinking-tools')
  let lines: ToolLine[] = []

  function createLine(tool: TraceTool, toolIndex: number, view: TraceView | null, roundComplete: boolean) {
    if (tool.pending) return newElement('li', 'msg-thinking-tool-pending', lineText(tool))
    const line = newElement('li', hasFailed(tool) ? 'msg-thinking-tool-failed' : '', lineText(tool))
    const readWhole = () =>
      view && entryIndex !== null
        ? requestTraceUpgrade(view)?.then((trace) => trace[entryIndex]?.tools[toolIndex])
        : undefined
    const { diff } = tool
    if (diff && isEditToolName(tool.name) && toolDiffHasBody(diff))
      line.append(createInlineDiff(diff, { open: tracePrefs.expandEdit && !roundComplete, readWhole }))
    return line
  }

  /** The list, or nothing for a round without tools. */
  function draw(tools: readonly TraceTool[], view: TraceView | null, roundComplete: boolean) {
    lines = tools.map((tool, at) => {
      const signature = `${hasFailed(tool)}:${toolDiffHasBody(tool.diff)}:${[tool.name, tool.argsBrief, tool.pending, tool.summary]}`
      const drawn = lines[at]
      const line =
        drawn?.signature === signature
          ? drawn
          : { element: createLine(tool, at, view, roundComplete), signature, previewed: false }
      // Not earlier: another call of the round may still change the file.
      if (roundComplete && !line.previewed && !tool.pending && !hasFailed(tool)) {
        line.previewed = true
        void appendInlineHtmlPreview(line.element, tool)
      }
      return line
    })
    placeChildren(
      list,
      lines.map(({ element }) => element),
    )
    return lines.length > 0 && list
  }

  return { draw }
}
