// Writes the heartbeat's texts into the page, without ever taking away what the user has selected.
import { setStatusLine } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import type { Line } from './status-texts.ts'

export function holdsSelection(element: Element) {
  const selection = getSelection()
  return !!selection && !selection.isCollapsed && element.contains(selection.getRangeAt(0).commonAncestorContainer)
}

/** An area that is passed over gets the next text. */
export function aliveWriteText(ids: readonly string[], ...line: Line) {
  for (const area of ids.map((id) => $(id))) {
    delete area.dataset.i18n // its text at start, which a switch of the language must not bring back
    if (!holdsSelection(area)) setStatusLine(area, ...line)
  }
}

export const aliveHint = (...line: Line) => setStatusLine($('alive-hint'), ...line)
