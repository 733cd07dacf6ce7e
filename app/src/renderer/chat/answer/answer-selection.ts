// Carries a selection, and the reader's place, over to the same words when an answer is drawn anew, as at its stream's end.
import { chatList } from '../../sessions/chat-state.ts'
import { getChatAutoFollow } from '../../sessions/view-state.ts'

/** Drawn by the page, not written by the model. */
const NOT_ANSWER_TEXT = '.msg-mermaid, .answer-figure'
/** Enough to hold a letter that is no mark. */
const PLACE_CHARS = 200

const shownAnswers = (root: Element) => [...root.querySelectorAll('.msg-answer:not(.msg-answer-staged)')]

function* textNodesOf(answer: Element): Generator<Text> {
  const walker = document.createTreeWalker(answer, NodeFilter.SHOW_TEXT)
  for (let node = walker.nextNode(); node; node = walker.nextNode())
    if (node instanceof Text && !node.parentElement?.closest(NOT_ANSWER_TEXT)) yield node
}

/** The answer's text, and the part of it that lies in the range. */
function readSelected(answer: Element, range: Range) {
  const selected = { text: '', start: -1, end: -1 }
  for (const node of textNodesOf(answer)) {
    if (range.intersectsNode(node)) {
      const before = selected.text.length
      if (selected.start < 0) selected.start = before + (node === range.startContainer ? range.startOffset : 0)
      selected.end = before + (node === range.endContainer ? range.endOffset : node.length)
    }
    selected.text += node.data
  }
  return selected
}

/** The new text is the old one without its marks, so each of its letters is found again, in order, in the old. */
function findSelected(answer: Element, { text, start, end }: ReturnType<typeof readSelected>) {
  let range: Range | null = null
  let position = -1
  for (const node of textNodesOf(answer))
    for (const { 0: letter, index } of node.data.matchAll(/\S/gu)) {
      position = text.indexOf(letter, position + 1)
      if (position < 0 || position >= end) return range
      if (position < start) continue
      if (!range) {
        range = document.createRange()
        range.setStart(node, index)
      }
      range.setEnd(node, index + letter.length)
    }
  return range
}

/** `redraw` replaces the answers under `root`; they are told apart by their place from the end. */
export function keepAnswerSelection(root: Element, redraw: () => void) {
  // Reading the selection lays the page out, which a list of new bubbles must not pay for one by one.
  const selection = root.querySelector('.msg-answer') && getSelection()
  if (selection?.type !== 'Range' || !root.contains(selection.anchorNode)) return redraw()

  const range = selection.getRangeAt(0)
  const answers = () => shownAnswers(root).reverse()
  const place = answers().findIndex((answer) => answer.contains(range.startContainer))
  const before = answers()[place]
  const selected = before && readSelected(before, range)
  redraw()

  const after = answers()[place]
  const found = selected && after && after !== before && findSelected(after, selected)
  if (found) selection.setBaseAndExtent(found.startContainer, found.startOffset, found.endContainer, found.endOffset)
}

/** The words in the middle of the view, when they belong to this answer. */
function wordsInView(answer: Element) {
  const view = chatList.getBoundingClientRect()
  const caret = document.caretPositionFromPoint(answer.getBoundingClientRect().left + 1, view.top + view.height / 2)
  if (!caret || !answer.contains(caret.offsetNode)) return null
  const range = document.createRange()
  range.setStart(caret.offsetNode, caret.offset)
  const words = readSelected(answer, range)
  return { ...words, end: words.start + PLACE_CHARS }
}

const topOf = (range: Range | null) => range?.getClientRects()[0]?.top

/** Markdown takes other room than its text did. What a user reads who has scrolled up stays where it is on screen. */
export function keepReadingPlace(bubble: Element, redraw: () => void) {
  const before = getChatAutoFollow() ? undefined : shownAnswers(bubble)[0]
  const words = before && wordsInView(before)
  const topBefore = words && topOf(findSelected(before, words))
  keepAnswerSelection(bubble, redraw)

  const [after] = shownAnswers(bubble)
  const top = words && after && topOf(findSelected(after, words))
  if (top && topBefore) chatList.scrollTop += (top - topBefore) / chatList.currentCSSZoom
}
