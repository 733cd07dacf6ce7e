// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { readComposerContent, recallQuestion } from '../../../src/renderer/composer/composer-text.ts'
import { chatInput, currentSessionId, initChatState } from '../../../src/renderer/sessions/chat-state.ts'

test('the question of a turn taken back replaces the one before, but nothing of what the user has typed', () => {
  // The input box has to exist before the chat state is set up, because the test then works
  // through chatInput.
  document.body.innerHTML = '<textarea id="chat-input"></textarea>'
  initChatState()
  const file = (name: string) => ({ originalName: name, path: `/library/${name}`, size: 1 })
  const shown = () => [chatInput.value, ...readComposerContent().attachments.map(({ originalName }) => originalName)]

  chatInput.value = 'draft'
  recallQuestion(currentSessionId, { text: 'third', attachments: [file('3.png')] })
  expect(shown()).toEqual(['third\n\ndraft', '3.png'])
  // "third" was put there by the recall and left untouched, so it goes together with its file.
  // "draft" is the user's own and stays.
  recallQuestion(currentSessionId, { text: 'second', attachments: [file('2.png')] })
  expect(shown()).toEqual(['second\n\ndraft', '2.png'])
  // By changing the recalled text the user has made it his own. The next recall therefore puts
  // "first" above it and leaves 2.png in place.
  chatInput.value = 'second, better'
  recallQuestion(currentSessionId, { text: 'first', attachments: [] })
  expect(shown()).toEqual(['first\n\nsecond, better', '2.png'])
})
