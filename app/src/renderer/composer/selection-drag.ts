// Text selected where the agent's work is shown can be dragged onto the composer; its drop handler inserts it.
import type { editor } from 'monaco-editor'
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

/**
 * The editor's selection is none of the browser's, and the editor takes every press for itself. So a press on the
 * selection is kept from it: the browser can then start a drag, and a plain click places the cursor from here.
 */
export function wireCodeEditorSelectionDrag(codeEditor: editor.ICodeEditor) {
  const root = codeEditor.getContainerDomNode()
  const listening = new AbortController()
  const listen = <Name extends keyof HTMLElementEventMap>(name: Name, on: (event: HTMLElementEventMap[Name]) => void) =>
    root.addEventListener(name, on, { capture: true, signal: listening.signal })
  const positionAt = ({ clientX, clientY }: MouseEvent) => codeEditor.getTargetAtClientPoint(clientX, clientY)?.position

  function isPressOnSelection(event: MouseEvent) {
    if (event.button || event.detail > 1 || event.shiftKey || event.ctrlKey || event.altKey || event.metaKey)
      return false
    const [selection, position] = [codeEditor.getSelection(), positionAt(event)]
    const isOnText = event.target instanceof Element && event.target.closest('.view-line > span')
    return Boolean(isOnText && position && !selection?.isEmpty() && selection?.containsPosition(position))
  }

  listen('mousedown', (event) => {
    root.draggable = isPressOnSelection(event)
    if (root.draggable) event.stopPropagation()
  })
  listen('mouseup', (event) => {
    const position = root.draggable && positionAt(event)
    root.draggable = false
    if (!position) return
    codeEditor.setPosition(position)
    codeEditor.focus()
  })
  listen('dragstart', ({ dataTransfer }) => {
    const selection = codeEditor.getSelection()
    const text = selection && codeEditor.getModel()?.getValueInRange(selection)
    if (!text?.trim() || !dataTransfer) return
    dataTransfer.setData('text/plain', text)
    dataTransfer.effectAllowed = 'copy'
    dataTransfer.setDragImage(root.querySelector('.selected-text') ?? root, 0, 0)
  })
  listen('dragend', () => root.removeAttribute('draggable'))
  codeEditor.onDidDispose(() => listening.abort())
}
