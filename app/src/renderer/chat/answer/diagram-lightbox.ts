// A diagram over the whole window, to be zoomed, dragged about and resized.
import { clamp } from '../../../foundation/base/clamp.ts'
import { t } from '../../ui/i18n.ts'
import { elementOf, html } from '../../ui/markup.ts'

/**
 * Zoom is a factor of the starting width that bindZoom works out, not of the diagram's natural
 * size.
 */
const ZOOM_MIN = 0.35
const ZOOM_MAX = 4
const ZOOM_BUTTON_STEP = 0.15
const ZOOM_WHEEL_STEP = 0.12
const PANEL_MIN_WIDTH = 360
const PANEL_MIN_HEIGHT = 260
const WIDTH_WITHOUT_VIEW_BOX = 1000

/**
 * Set only while a lightbox is open, which makes closing without one a harmless no-op.
 */
let closeOpenLightbox: (() => void) | null = null

const closeMermaidLightbox = () => closeOpenLightbox?.()

/** The user's font size is a zoom of the page, which the window's size and the pointer know nothing of. */
const inPagePixels = (length: number) => length / document.body.currentCSSZoom

function lightboxHtml() {
  // The name ends up in the class, by which openMermaidLightbox looks the parts up. zoom-reset
  // starts without a sign because setZoom writes the percentage into it.
  const tool = (name: string, sign: string, title: string, label = title) =>
    html`<button type="button" class="mermaid-lightbox-tool-btn mermaid-lightbox-${name}" title="${title}" aria-label="${label}">${sign}</button>`
  return html`<dialog id="mermaid-lightbox" class="mermaid-lightbox" role="dialog" aria-modal="true" aria-label="${t('chat_diagram_preview')}">
    <div class="mermaid-lightbox-panel">
      <div class="mermaid-lightbox-toolbar">
        ${tool('zoom-out', '−', t('chat_zoom_out'))} ${tool('zoom-in', '+', t('chat_zoom_in'))}
        ${tool('zoom-reset', '', t('chat_zoom_reset'))}
        <span class="mermaid-lightbox-zoom-label" role="status"></span>
        ${tool('close', '×', t('chat_close_with_escape'), t('close'))}
      </div>
      <div class="mermaid-lightbox-stage" tabindex="0"></div>
      <div class="mermaid-lightbox-resize" title="${t('chat_drag_to_resize')}" aria-hidden="true"></div>
    </div>
  </dialog>`
}

/** `begin` runs at a press and answers what to do with the pointer's way since then. */
function onDrag(handle: HTMLElement, begin: () => (dx: number, dy: number) => void) {
  handle.addEventListener('pointerdown', (press) => {
    // A press on the vertical scroll bar must scroll, not drag. With a stage 800 wide and a bar of
    // 15, clientWidth is 785, so a press at 790 is ignored. offsetX counts from the pressed
    // element, so the test holds only when that is the handle itself.
    const isOnScrollBar = press.target === handle && inPagePixels(press.offsetX) >= handle.clientWidth
    if (press.button !== 0 || isOnScrollBar) return
    press.preventDefault()
    // State is read once per press, and each move gets the whole way since then, so rounding
    // doesn't add up over a drag.
    const move = begin()
    const follow = ({ clientX, clientY }: PointerEvent) =>
      move(inPagePixels(clientX - press.clientX), inPagePixels(clientY - press.clientY))
    // With the capture, moves keep arriving when the pointer leaves the handle. Its loss, on
    // release or cancel, ends the drag.
    handle.setPointerCapture(press.pointerId)
    handle.addEventListener('pointermove', follow)
    handle.addEventListener('lostpointercapture', () => handle.removeEventListener('pointermove', follow), {
      once: true,
    })
  })
}

function bindPan(stage: HTMLElement) {
  onDrag(stage, () => {
    const { scrollLeft, scrollTop } = stage
    stage.classList.add('is-panning')
    // Content follows the pointer: from scrollLeft 100, dragging 40 to the right scrolls to 60.
    return (dx, dy) => stage.scrollTo(scrollLeft - dx, scrollTop - dy)
  })
  stage.addEventListener('lostpointercapture', () => stage.classList.remove('is-panning'))
}

function bindResize(panel: HTMLElement, handle: HTMLElement) {
  function resize(width: number, height: number) {
    panel.style.width = `${Math.round(clamp(width, PANEL_MIN_WIDTH, inPagePixels(innerWidth) * 0.98))}px`
    panel.style.height = `${Math.round(clamp(height, PANEL_MIN_HEIGHT, inPagePixels(innerHeight) * 0.96))}px`
  }
  // A window of 1600 by 1000 page pixels starts at 1280 by 820, as 1408 is cut to 1280. The caps
  // of 1280 and 900 hold for the start only; dragging may go on to 98% and 96% of the window.
  resize(Math.min(inPagePixels(innerWidth) * 0.88, 1280), Math.min(inPagePixels(innerHeight) * 0.82, 900))
  onDrag(handle, () => {
    const { offsetWidth, offsetHeight } = panel
    return (dx, dy) => resize(offsetWidth + dx, offsetHeight + dy)
  })
}

/** Zooms by the picture's width: the left part of a picture that a transform has enlarged can't be scrolled to. */
function bindZoom(picture: SVGSVGElement, part: (name: string) => HTMLElement) {
  const naturalWidth = picture.viewBox.baseVal.width || WIDTH_WITHOUT_VIEW_BOX
  // Small diagrams are enlarged, big ones never shrunk: in a window 1400 wide, a natural width of
  // 400 becomes 1092, while 3000 stays and is scrolled.
  const width = Math.max(naturalWidth, Math.min(inPagePixels(innerWidth) * 0.78, 1200))
  let zoom = 1
  function setZoom(wanted: number) {
    // The clamped value is what is kept, so after many clicks at 4 the first step back already
    // shows 385%.
    zoom = clamp(wanted, ZOOM_MIN, ZOOM_MAX)
    picture.style.width = `${width * zoom}px`
    part('zoom-label').textContent = part('zoom-reset').textContent = `${Math.round(zoom * 100)}%`
  }
  setZoom(1)
  part('zoom-in').addEventListener('click', () => setZoom(zoom + ZOOM_BUTTON_STEP))
  part('zoom-out').addEventListener('click', () => setZoom(zoom - ZOOM_BUTTON_STEP))
  part('zoom-reset').addEventListener('click', () => setZoom(1))
  part('stage').addEventListener('wheel', (event) => {
    // A plain wheel is left to scroll the stage. With Ctrl or Cmd, preventDefault keeps the
    // browser from zooming or scrolling as well.
    if (!event.ctrlKey && !event.metaKey) return
    event.preventDefault()
    setZoom(zoom + (event.deltaY < 0 ? ZOOM_WHEEL_STEP : -ZOOM_WHEEL_STEP))
  })
}

/**
 * Closing by the dialog itself would leave the element and this listener behind, so Escape is
 * taken over. Listening in the capture phase, it stops the key before handlers further down see
 * it.
 */
function onMermaidLightboxKeydown(event: KeyboardEvent) {
  if (event.key !== 'Escape') return
  event.preventDefault()
  event.stopPropagation()
  closeMermaidLightbox()
}

export function openMermaidLightbox(box: Element) {
  const drawn = box.querySelector<SVGSVGElement>(':scope > svg')
  if (!drawn) return
  closeMermaidLightbox()
  const overlay = elementOf<HTMLDialogElement>(lightboxHtml())
  const part = (name: string) => overlay.querySelector<HTMLElement>(`.mermaid-lightbox-${name}`)!
  // A deep copy, so the diagram in the chat stays where it is.
  const picture = part('stage').appendChild(document.importNode(drawn, true))
  // Fixed sizes and a maximum width would hold against the width that setZoom writes.
  for (const size of ['width', 'height']) picture.removeAttribute(size)
  picture.style.maxWidth = 'none'

  bindZoom(picture, part)
  bindPan(part('stage'))
  bindResize(part('panel'), part('resize'))
  part('close').addEventListener('click', closeMermaidLightbox)
  document.addEventListener('keydown', onMermaidLightboxKeydown, true)
  // Cleared first, so a repeated call does nothing. The listener is removed with the same capture
  // flag it was added with, or it would stay.
  closeOpenLightbox = () => {
    closeOpenLightbox = null
    document.removeEventListener('keydown', onMermaidLightboxKeydown, true)
    overlay.close()
    overlay.remove()
  }
  document.body.append(overlay)
  // showModal throws on a dialog outside the document, so append comes first; focus can move to
  // the close button only once the dialog is shown.
  overlay.showModal()
  part('close').focus()
}
