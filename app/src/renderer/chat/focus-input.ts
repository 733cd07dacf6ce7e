// Gives the focus back to the composer.
import { chatInput } from '../sessions/chat-state.ts'

let isHeldBack = false

/** For a conversation that comes into view by itself: neither its composer nor its terminal gets what the user types. */
export function holdFocusBack() {
  isHeldBack = true
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  const turnedTo = new AbortController()
  const release = () => {
    isHeldBack = false
    turnedTo.abort()
  }
  const options = { capture: true, signal: turnedTo.signal }
  document.addEventListener('pointerdown', release, options)
  chatInput.addEventListener('focus', release, options)
  document.addEventListener('keydown', ({ ctrlKey, metaKey }) => (ctrlKey || metaKey) && release(), options)
}

/** An input that has the focus is left alone: focusing it again breaks the word of an input method. */
export function focusChatInput() {
  requestAnimationFrame(() => {
    if (isHeldBack || document.activeElement === chatInput) return
    chatInput.focus({ preventScroll: true })
    chatInput.setSelectionRange(chatInput.value.length, chatInput.value.length)
  })
}

/** An open menu has it on its button or on an option, and closes without it. */
const IN_MENU = '[aria-haspopup][aria-expanded=true], [role=menuitem], [role=option]'

/** What happens by itself, as the end of a turn or a peer's reply, takes it from no other field, menu or selection. */
export function isFocusFree() {
  // The code editor types into an element of its own. What the shell draws, as the browser pane's page, lies beside the body.
  const fields = 'input, textarea, select, [contenteditable], .native-edit-context'
  const isInUse = document.activeElement?.matches(`${fields}, ${IN_MENU}, body ~ *`)
  return !isInUse && getSelection()?.isCollapsed !== false
}
