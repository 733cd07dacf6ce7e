// The page's end of a floating window: hands over what its canvas shows, and turns the pointer's news into events.
import type { HostLink } from '../in-page/host-link.page.ts'
import type { Rect } from '../shell.ts'
import type { PointerNews } from './floating.ts'
import { DRAWN_EVENT, PICTURE_CHANNEL, type PictureMessage, POINTER_CHANNEL, packRuns } from './floating-wire.ts'

const DOUBLE_CLICK_MS = 400
const DOUBLE_CLICK_PX = 5

/**
 * `x` and `y` are places on the screen, the client pair places in the page. Both are in
 * device-independent pixels by now.
 */
type FloatingPointer = PointerNews & { clientX: number; clientY: number }

export function floatPage(link: HostLink) {
  let firstClick: (PointerNews & { at: number }) | null = null

  function handOver(event: Event) {
    const canvas = event.target
    if (!(canvas instanceof HTMLCanvasElement && event instanceof CustomEvent)) return
    const part: Rect = event.detail
    const { data } = canvas.getContext('2d')!.getImageData(part.x, part.y, part.width, part.height)
    // The same bytes seen as one word per pixel, so that `packRuns` can test a whole pixel for
    // zero at once.
    const runs = packRuns(new Uint32Array(data.buffer))
    link.send(PICTURE_CHANNEL, { ...part, runs, cursor: canvas.style.cursor } satisfies PictureMessage)
  }

  // A pair is used up once found: clicks at 0, 200 and 390 ms give one double click, and the third
  // starts anew. A click too late or too far away becomes the first of a new pair.
  function isSecondClick(click: PointerNews) {
    const [first, at] = [firstClick, performance.now()]
    const isSecond =
      first && at - first.at < DOUBLE_CLICK_MS && Math.hypot(click.x - first.x, click.y - first.y) <= DOUBLE_CLICK_PX
    firstClick = isSecond ? null : { ...click, at }
    return isSecond
  }

  // The browser derives no double click from events made by script, so it is fired here, after its
  // `mouseup`. The events do not bubble: listeners belong on the canvas.
  function replay(news: FloatingPointer) {
    const fire = (type: string) =>
      document
        .querySelector('canvas')
        ?.dispatchEvent(new MouseEvent(type, { ...news, screenX: news.x, screenY: news.y }))
    fire(news.type)
    if (news.type === 'mouseup' && news.button === 0 && isSecondClick(news)) fire('dblclick')
  }

  // Capturing lets the window see the event even if it does not bubble up from the canvas.
  addEventListener(DRAWN_EVENT, handOver, { capture: true })
  link.listen(POINTER_CHANNEL, (news) => replay(news as FloatingPointer))
}
