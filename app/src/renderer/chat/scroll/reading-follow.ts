// Keeps the sentence that is read aloud in view, for as long as the user is reading along.
import { chatList } from '../../sessions/chat-state.ts'
import { chatUserScrollSeq } from './user-scroll.ts'

const EDGE_PX = 8

/** For one reading. One that begins out of view never moves the view, and the view is never pulled back up. */
export function createReadingFollow() {
  const userScrolls = chatUserScrollSeq
  let mode: 'undecided' | 'follow' | 'off' = 'undecided'

  return (sentence: Range) => {
    if (mode === 'off' || chatUserScrollSeq !== userScrolls) return
    const { top, bottom, width, height } = sentence.getBoundingClientRect()
    if (!width && !height) return
    const list = chatList.getBoundingClientRect()
    const isAbove = bottom <= list.top + EDGE_PX
    const isBelow = top >= list.bottom - EDGE_PX
    mode = isAbove || (isBelow && mode === 'undecided') ? 'off' : 'follow'
    if (mode === 'off' || !isBelow) return
    const offCentre = top + height / 2 - (list.top + list.height / 2)
    chatList.scrollBy({ top: offCentre / chatList.currentCSSZoom, behavior: 'smooth' })
  }
}
