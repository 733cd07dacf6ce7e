// Draws a long answer unseen, a slice in each frame, while the text before it, as a rule the streamed one, is still shown.
import { drawAnswerInSlices } from './answer-content.ts'
import { revokeAnswerFigureBlobs } from './answer-figures.ts'
import { keepReadingPlace } from './answer-selection.ts'

/** `answer` is empty, and stands after `shown` in their bubble. */
export async function replaceShownAnswer(shown: Element, answer: HTMLElement, content: string) {
  answer.classList.add('msg-answer-staged')
  for (const _slice of drawAnswerInSlices(answer, content)) {
    await new Promise(requestAnimationFrame)
    if (!answer.isConnected) return
  }
  keepReadingPlace(answer.parentElement!, () => {
    revokeAnswerFigureBlobs(shown)
    shown.remove()
    answer.classList.remove('msg-answer-staged')
  })
}

export async function untilAnswerIsShown(bubble: Element) {
  while (bubble.isConnected && bubble.querySelector(':scope > .msg-answer-staged'))
    await new Promise(requestAnimationFrame)
}
