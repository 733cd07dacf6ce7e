// Keeps a list at its end while it grows, until the user scrolls away from there.
import { $ } from '../../ui/dom.ts'

const FOLLOW_BOTTOM_SLACK_PX = 96

function createFollower(list: () => HTMLElement) {
  let follows = true
  let frame = 0

  function scrollToTail() {
    list().scrollTop = list().scrollHeight
  }

  /** At most one scroll in a frame, however often the list grows. */
  function schedule() {
    if (!follows || frame) return
    frame = requestAnimationFrame(() => {
      frame = 0
      if (follows) scrollToTail()
    })
  }

  /** The event of our own scroll comes a frame late, when the list may have grown again: only a move up ends it. */
  function bind() {
    let lastTop = 0
    list().addEventListener('scroll', () => {
      const { scrollHeight, scrollTop, clientHeight } = list()
      follows = scrollHeight - scrollTop - clientHeight < FOLLOW_BOTTOM_SLACK_PX || (follows && scrollTop >= lastTop)
      lastTop = scrollTop
    })
    new ResizeObserver(schedule).observe(list()) // the keyboard and the dock take their room from it
  }

  function setFollowing(wanted: boolean) {
    follows = wanted
    if (follows) scrollToTail()
  }

  return { bind, schedule, setFollowing, isFollowing: () => follows }
}

export const messagesFollower = createFollower(() => $('messages'))
export const sheetFollower = createFollower(() => $('think-sheet-body'))

export function initFollowScrolling() {
  messagesFollower.bind()
  sheetFollower.bind()
}
