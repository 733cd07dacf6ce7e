// The files that the latest round has changed, with their counts.
import type { TraceEntry, TraceTool } from '../../../foundation/messages/run-events.ts'
import { html, setHtml } from '../../ui/markup.ts'
import { newElement } from '../elements.ts'
import { collectFileChanges, type TraceFileChange } from './file-changes.ts'

function fileHtml({ path, name, added, removed, pending }: TraceFileChange) {
  const counts =
    pending && added === null && removed === null
      ? '…'
      : html`<span class="diff-plus">+${added ?? 0}</span> <span class="diff-minus">-${removed ?? 0}</span>`
  return html`<li class="msg-thinking-round-file-item${pending && ' is-pending'}" title="${path}">${name} ${counts}</li>`
}

export function createRoundFiles() {
  const list = newElement('ul', 'msg-thinking-round-files')
  let drawnTools: readonly TraceTool[] | undefined

  /** The list, or nothing for a round that changed no file. */
  function draw(entry: TraceEntry) {
    if (entry.tools !== drawnTools && entry.tools.length) setHtml(list, collectFileChanges(entry.tools).map(fileHtml))
    drawnTools = entry.tools
    return entry.tools.length > 0 && list.firstChild !== null && list
  }

  return { draw }
}
