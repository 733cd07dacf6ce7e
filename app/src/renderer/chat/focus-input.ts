// Gives the focus back to the composer.
import { chatInput } from '../sessions/chat-state.ts'

/** An input that has the focus is left alone: focusing it again breaks the word of an input method. */
export function focusChatInput() {
  requestAnimationFrame(() => {
    if (document.activeElement === chatInput) return
    chatInput.focus({ preventScroll: true })
    chatInput.setSelectionRange(chatInput.value.length, chatInput.value.length)
  })
}
