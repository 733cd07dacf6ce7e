// The menu that offers the Codebase mention right after an at sign is typed.

import { chatForm, chatInput } from '../sessions/chat-state.ts'
import { $ } from '../ui/dom.ts'
import { onComposerTextChanged } from './composer-text.ts'

/**
 * The at sign must start the text or follow a blank, so the one in `a@b` is no mention.
 */
const AT_TOKEN_RE = /(?<=^|\s)@\S*$/

const menu = () => $('composer-mention-menu')
const textBeforeCaret = () => chatInput.value.slice(0, chatInput.selectionStart)

export function updateComposerMentionMenu() {
  const caret = chatInput.selectionStart
  // Looks at two characters at most: `@` alone or ` @` opens the menu, `x@` does not, and one more
  // letter closes it. The lower bound matters, as a negative start would count from the end.
  menu().hidden = !/^\s?@$/.test(chatInput.value.slice(Math.max(0, caret - 2), caret))
}

function insertComposerMention(name: string) {
  const token = AT_TOKEN_RE.exec(textBeforeCaret())
  // If the token is gone by the time of the click, nothing is inserted.
  if (token) chatInput.setRangeText(`@${name} `, token.index, chatInput.selectionStart, 'end')
  chatInput.focus()
  onComposerTextChanged()
}

export function initComposerMentionMenu() {
  for (const entry of menu().querySelectorAll<HTMLElement>('[data-mention]'))
    entry.addEventListener('click', () => insertComposerMention(entry.dataset.mention!))
  chatInput.addEventListener('click', updateComposerMentionMenu)
  chatInput.addEventListener('keyup', ({ key }) => {
    // Releasing Escape would otherwise reopen the menu that its keydown has just closed, since the
    // at sign is still there.
    if (key !== 'Escape') updateComposerMentionMenu()
  })
  chatForm.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.isComposing || menu().hidden) return
    event.stopPropagation()
    menu().hidden = true
    chatInput.focus()
  })
  document.addEventListener('click', (event) => {
    const path = event.composedPath()
    if (!path.includes(chatInput) && !path.includes(menu())) menu().hidden = true
  })
}
