// Takes the terminal pane's keys, pasted text and input-method text. The output can't be edited, so an unseen field
// beside the cursor holds the focus.
import { $ } from '../../ui/dom.ts'
import { terminalDataOfKey, withLineEnds } from './terminal-keys.ts'
import { initTerminalOutput } from './terminal-output.ts'
import {
  initTerminalSessions,
  restartTerminalSession,
  viewedTerminal,
  writeTerminalInput,
} from './terminal-sessions.ts'

const MODIFIER_KEYS = ['Control', 'Meta', 'Shift', 'Alt']

const pane = () => $('terminal-pane')
const sink = () => $<HTMLTextAreaElement>('terminal-ime-sink')
const focusSink = () => sink().focus({ preventScroll: true })

function hasSelectedOutput() {
  const selection = getSelection()
  return Boolean(selection && !selection.isCollapsed && $('terminal-output').contains(selection.anchorNode))
}

function forwardTerminalText(text: string) {
  sink().value = ''
  if (text) writeTerminalInput((remote) => withLineEnds(text, remote))
}

function handleTerminalKeydown(event: KeyboardEvent) {
  const copies = (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'c' && hasSelectedOutput()
  if (copies || MODIFIER_KEYS.includes(event.key)) return
  focusSink()
  if (event.isComposing || event.keyCode === 229) return
  if (terminalDataOfKey(event, Boolean(viewedTerminal().shell?.remote)) === null) return
  event.preventDefault()
  writeTerminalInput((remote) => terminalDataOfKey(event, remote))
}

function initTerminalInputSink() {
  sink().addEventListener('compositionend', ({ data }) => forwardTerminalText(data))
  // A key that was sent never gets here. An input method's punctuation does, without any composition.
  sink().addEventListener('input', (event) => {
    if (!(event as InputEvent).isComposing) forwardTerminalText(sink().value)
  })
  pane().addEventListener('paste', (event) => {
    event.preventDefault()
    forwardTerminalText(event.clipboardData?.getData('text/plain') ?? '')
  })
}

/** Moving the focus ends a selection, so after a press of the mouse it moves only when nothing was selected. */
function initTerminalFocus() {
  pane().tabIndex = 0
  pane().addEventListener('click', () => hasSelectedOutput() || focusSink())
  pane().addEventListener('focus', () => pane().matches(':focus-visible') && focusSink())
}

export function initTerminalPane() {
  initTerminalSessions()
  initTerminalOutput()
  initTerminalInputSink()
  initTerminalFocus()
  pane().addEventListener('keydown', handleTerminalKeydown)
  $('terminal-restart').addEventListener('click', () => {
    void restartTerminalSession()
    focusSink()
  })
}
