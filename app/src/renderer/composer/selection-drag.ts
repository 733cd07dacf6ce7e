// Text selected where the agent's work is shown can be dragged onto the composer; its drop handler inserts it.
import { composerBox } from '../sessions/chat-state.ts'

const SELECTION_DRAG_SOURCE_SELECTORS = [
  '#chat-list',
  '#artifacts-file-view',
  '.side-panel-body',
  '.changes-panel-body',
  '.msg-thinking-body',
  '.msg-tool-inline-diff-body',
  '.agents-md-diff-pre',
].join()

const getNativeSelectionText = () => (getSelection()?.toString() ?? '').replaceAll('\r\n', '\n')

/** The drag of a selection starts on a text node. */
function isSelectionDragSource(target: EventTarget | null) {
  const element = target instanceof Text ? target.parentElement : target
  return element instanceof Element && element.closest(SELECTION_DRAG_SOURCE_SELECTORS) !== null
}

function onDragStart({ target, dataTransfer }: DragEvent) {
  const text = isSelectionDragSource(target) ? getNativeSelectionText() : ''
  if (!text.trim() || !dataTransfer) return
  dataTransfer.setData('text/plain', text)
  dataTransfer.effectAllowed = 'copy'
}

const setComposerTextDropHighlight = (on: boolean) => composerBox.classList.toggle('is-text-drop-target', on)

function onDragInside({ dataTransfer }: DragEvent) {
  if (!dataTransfer?.types.includes('Files')) setComposerTextDropHighlight(true)
}

export function initSelectionToComposerDrag() {
  document.addEventListener('dragstart', onDragStart, { capture: true })
  composerBox.addEventListener('dragenter', onDragInside)
  composerBox.addEventListener('dragover', onDragInside)
  composerBox.addEventListener('dragleave', ({ relatedTarget }) => {
    if (!(relatedTarget instanceof Node && composerBox.contains(relatedTarget))) setComposerTextDropHighlight(false)
  })
  composerBox.addEventListener('drop', () => setComposerTextDropHighlight(false))
}
