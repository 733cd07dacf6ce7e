// When the code editor is loaded: as the user turns to a file, or else ahead, at a moment when nobody waits for the page.
import { sessionActiveRuns } from '../../../sessions/chat-state.ts'
import { documentInView, editorShell, showDocument } from './editor-shell.ts'
import { isMonacoLoadStarted, loadMonaco } from './monaco.ts'

const QUIET_MS = 2000
/** Safari has none. */
const whenIdle = globalThis.requestIdleCallback ?? ((callback: () => void) => setTimeout(callback))

/** A file that was shown as plain text meanwhile moves into the editor, unless the cursor is in it. */
export async function startMonacoLoad() {
  if (isMonacoLoadStarted()) return
  try {
    await loadMonaco()
  } catch (error) {
    return console.warn('[monaco] 预加载失败:', error)
  }
  const doc = documentInView()
  const { textArea } = editorShell()
  if (doc && !textArea.hidden && document.activeElement !== textArea) await showDocument(doc)
}

/** Waits until nobody writes a message and no turn runs. */
export function preloadMonacoEditor() {
  let isTyping = false
  const waiting = new AbortController()
  addEventListener('input', () => (isTyping = true), { signal: waiting.signal })

  function loadIfQuiet() {
    if (isTyping || sessionActiveRuns.size) return wait()
    waiting.abort()
    void startMonacoLoad()
  }

  function wait() {
    isTyping = false
    setTimeout(() => whenIdle(loadIfQuiet, { timeout: QUIET_MS }), QUIET_MS)
  }

  wait()
}
