// The media that a delivered answer depends on, and the answer pointed at their copies in the attachment library.

import { traceToolMediaPaths } from '../../../agent/turn/tool-media.ts'
import { withSlashes } from '../../../foundation/base/slashes.ts'
import type { TraceEntry, TraceTool } from '../../../foundation/messages/run-events.ts'
import { bridge } from '../../core/bridge.ts'
import { MEDIA_RE } from './markdown-inline.ts'
import { answerMediaPathsForTrace, isRenderableAnswerMediaPath, LOCAL_MARKER_RE } from './media-paths.ts'

const ANSWER_FIGURE_PIN_MAX = 8

export interface DeliverableMedia {
  trace: TraceEntry[]
  content: string
}

/** Of what stands between the parentheses: the path, which may hold spaces, and a title behind it. */
function readReference(inside: string) {
  const title = /\s"[^"]*"(?=\s*$)/.exec(inside)
  return { source: inside.slice(0, title?.index).trim(), title: title?.[0] ?? '' }
}

/** A `local:` file is left out: the library lies on the session's machine, and no bytes are moved between machines. */
export function collectDeliverableMediaPaths(trace: readonly TraceEntry[], content: string): string[] {
  const named = content.matchAll(MEDIA_RE).map(([, , inside = '']) => readReference(inside).source)
  const paths = [...answerMediaPathsForTrace(trace).paths, ...named].filter(
    (path) => !LOCAL_MARKER_RE.test(path) && isRenderableAnswerMediaPath(path),
  )
  return Array.from(Map.groupBy(paths, withSlashes).values(), ([first]) => first!).slice(0, ANSWER_FIGURE_PIN_MAX)
}

/** Only the exact spelling of a path counts: another one may name another file. */
export function rewriteDeliverableMediaPaths({ trace, content }: DeliverableMedia, map: Record<string, string>) {
  const copies = new Map(Object.entries(map))
  function withCopies(tool: TraceTool): TraceTool {
    const pinned = new Set(traceToolMediaPaths(tool).flatMap((path) => copies.get(path) ?? []))
    return pinned.size ? { ...tool, imagePaths: [...pinned] } : tool
  }
  function pointAtCopy(written: string, alt: string, inside = '') {
    const { source, title } = readReference(inside)
    return copies.has(source) ? `![${alt}](${copies.get(source)}${title})` : written
  }
  return {
    trace: trace.map((row) => ({ ...row, tools: row.tools.map(withCopies) })),
    content: content.replace(MEDIA_RE, pointAtCopy),
  }
}

/** The model may clean its temporary files away later. Copies make an answer last, but it is delivered without them too. */
export async function pinDeliverableMediaInAnswer({
  sessionId,
  ...answer
}: DeliverableMedia & { sessionId: string }): Promise<DeliverableMedia> {
  const paths = collectDeliverableMediaPaths(answer.trace, answer.content)
  const pinned = paths.length ? await bridge.pinDeliverableMedia?.(paths, { sessionId }).catch(() => null) : null
  return pinned ? rewriteDeliverableMediaPaths(answer, pinned.map) : answer
}
