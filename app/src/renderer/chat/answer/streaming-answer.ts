// The text of an answer while it streams: plain, and cut into pieces, so that only the last one is laid out again.

const PIECE_CHARS = 1000
/** A paragraph that outgrows this without a line feed is cut where the browser has wrapped it. */
const UNBROKEN_CHARS = 2000

interface Drawn {
  text: string
  /** The text of the piece that still grows. */
  tail: Text
}

const drawnAnswers = new WeakMap<HTMLElement, Drawn>()

function openPiece(answer: HTMLElement, text = '') {
  const tail = document.createTextNode(text)
  const piece = document.createElement('span')
  piece.className = 'msg-answer-piece'
  piece.append(tail)
  answer.append(piece)
  return tail
}

/** Where the last line on screen starts; 0 when there is only one, or nothing is laid out. */
function lastLineStart(tail: Text) {
  const range = document.createRange()
  const boxOf = (at: number) => {
    range.setStart(tail, at)
    range.setEnd(tail, at + 1)
    return [...range.getClientRects()].at(-1)
  }
  const last = boxOf(tail.length - 1)
  if (!last) return 0
  const isAbove = (box?: DOMRect) => box && box.top + box.height / 2 < last.top
  let [low, high] = [0, tail.length - 1]
  while (low < high) {
    const middle = (low + high) >> 1
    if (isAbove(boxOf(middle))) low = middle + 1
    else high = middle
  }
  return low
}

function cutAtLastLine(answer: HTMLElement, tail: Text) {
  const start = lastLineStart(tail)
  const selection = getSelection()
  const selected = selection?.rangeCount ? selection.getRangeAt(0) : null
  if (!start || (selected?.endContainer === tail && selected.endOffset > start)) return tail
  const line = tail.data.slice(start)
  tail.deleteData(start, line.length)
  return openPiece(answer, line)
}

function append(answer: HTMLElement, first: Text, added: string) {
  let tail = first
  for (let at = 0; at < added.length; ) {
    if (tail.length >= PIECE_CHARS && tail.data.endsWith('\n')) tail = openPiece(answer)
    const lineEnd = added.indexOf('\n', at + Math.max(0, PIECE_CHARS - tail.length))
    const end = lineEnd < 0 ? added.length : lineEnd + 1
    tail.appendData(added.slice(at, end))
    at = end
  }
  return tail.length > UNBROKEN_CHARS && !tail.data.endsWith('\n') ? cutAtLastLine(answer, tail) : tail
}

/** Text that is already there stays in its nodes, and so does a selection in it. Answers whether anything changed. */
export function setStreamingAnswerText(answer: HTMLElement, text: string): boolean {
  let drawn = drawnAnswers.get(answer)
  if (drawn?.text === text) return false
  if (!drawn || !text.startsWith(drawn.text)) {
    answer.replaceChildren()
    drawn = { text: '', tail: openPiece(answer) }
  }
  drawnAnswers.set(answer, { text, tail: append(answer, drawn.tail, text.slice(drawn.text.length)) })
  return true
}
