// Which calls of a wake turn the user can read about afterwards: what it looked at, changed or fetched.
import { factsOf, type ToolName } from '../../../agent/catalog/tool-catalog.ts'
import { normalizeAgentToolName, type ToolArgs } from '../../../agent/catalog/tool-names.ts'
import { fieldsOf, isFilled, textOf } from '../../../foundation/base/unknown-value.ts'
import type { Happening } from '../events.ts'

const CAMERA_TOOL_NAMES: ReadonlySet<string> = new Set<ToolName>(['camera_look', 'desktop_camera_look'])
/** Besides the writing of files. */
const ACTION_TOOL_NAMES: ReadonlySet<string> = new Set<ToolName>(['host_exec', 'web_search', 'web_fetch'])
/** Not every click and scroll: they would flood the log. */
const ACTION_PLAYBACK_TOOL_NAMES: ReadonlySet<string> = new Set<ToolName>([
  'browser_navigate',
  'browser_evaluate',
  'computer',
])

/** Never what was written: it may be the user's code. */
function targetOf(tool: string, { command, filePath, url, query, action }: ToolArgs) {
  if (tool === 'host_exec') return textOf(command).slice(0, 160)
  return textOf([filePath, url, query, action].find(isFilled)).slice(0, 200)
}

export function deedOf(calledAs: string, given: ToolArgs, result: unknown): Happening | null {
  const { name: tool, args } = normalizeAgentToolName(calledAs, given)
  const fields = fieldsOf(result)
  const errorCode = textOf(fields.errorCode) || undefined
  if (CAMERA_TOOL_NAMES.has(tool)) {
    const size = { width: Number(fields.width) || undefined, height: Number(fields.height) || undefined }
    return { kind: 'EYE', tool, ok: fields.ok === true, device: textOf(fields.device) || undefined, ...size, errorCode }
  }
  if (!factsOf(tool).writes && !ACTION_TOOL_NAMES.has(tool) && !ACTION_PLAYBACK_TOOL_NAMES.has(tool)) return null
  const ok = typeof fields.ok === 'boolean' ? fields.ok : !fields.error
  return { kind: 'ACTION', tool, ok, target: targetOf(tool, args) || undefined, errorCode }
}
