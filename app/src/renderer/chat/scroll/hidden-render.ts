// Hides the chat list while it is rebuilt, so that it shows up at its restored place. Hidden, it keeps its layout.
import { chatList } from '../../sessions/chat-state.ts'

const FADE_IN_MS = 160

let hiddenDepth = 0
let fadeTimer: number | undefined

export const isChatRenderHidden = () => hiddenDepth > 0

function clearChatSessionTransitionClasses() {
  clearTimeout(fadeTimer)
  chatList.classList.remove('chat-session-fade-in', 'chat-session-fade-out')
}

function playChatSessionFadeIn() {
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return
  chatList.classList.add('chat-session-fade-in')
  fadeTimer = setTimeout(clearChatSessionTransitionClasses, FADE_IN_MS)
}

export function beginHiddenChatRender() {
  if (hiddenDepth++ > 0) return
  clearChatSessionTransitionClasses()
  chatList.classList.add('is-rebuilding')
}

export function endHiddenChatRender({ transition }: { transition: boolean }) {
  if (--hiddenDepth > 0) return
  chatList.classList.remove('is-rebuilding')
  if (transition) playChatSessionFadeIn()
}
