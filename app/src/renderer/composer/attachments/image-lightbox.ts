// One picture over the whole window: an attachment, or a figure of an answer.
import { $ } from '../../ui/dom.ts'

export interface LightboxOptions {
  name?: string
  actionLabel?: string
  onAction?: () => unknown
}

/**
 * Set exactly while the lightbox is open, so it doubles as the open flag. The action button finds
 * its handler here.
 */
let shown: LightboxOptions | undefined
let opener: Element | null = null

const overlay = () => $('image-lightbox')
const image = () => $<HTMLImageElement>('image-lightbox-img')

function showBar({ name = '', actionLabel = '', onAction }: LightboxOptions) {
  // A label without a handler counts as no action, so no button appears that does nothing.
  const texts = { name: name.trim(), action: onAction ? actionLabel : '' }
  Object.assign($('image-lightbox-name'), { textContent: texts.name, hidden: !texts.name })
  Object.assign($('image-lightbox-action'), { textContent: texts.action, hidden: !texts.action })
  $('image-lightbox-bar').hidden = !texts.name && !texts.action
}

export function openImageLightbox(src: string, alt = '', options: LightboxOptions = {}) {
  if (!src) return
  // A picture opened over another keeps the first opener: by then the focus is on the lightbox's
  // own close button.
  if (!shown) opener = document.activeElement
  shown = options
  image().src = src
  image().alt = alt || options.name?.trim() || ''
  showBar(options)
  overlay().hidden = false
  $('image-lightbox-close').focus()
}

function closeImageLightbox() {
  shown = undefined
  overlay().hidden = true
  image().removeAttribute('src')
  image().alt = ''
  showBar({})
  if (opener instanceof HTMLElement) opener.focus({ preventScroll: true })
  opener = null
}

function onKeyDown(event: KeyboardEvent) {
  if (!shown) return
  if (event.key === 'Escape') {
    // The listener sits on the document in the capture phase, so one Escape closes the picture and
    // does not reach the controls below.
    event.stopImmediatePropagation()
    closeImageLightbox()
  } else if (event.key === 'Tab') {
    event.preventDefault()
    const action = $('image-lightbox-action')
    // Tab goes back and forth between the two buttons, and stays on the close button while the
    // action is hidden.
    const next = action.hidden || document.activeElement === action ? $('image-lightbox-close') : action
    next.focus()
  }
}

export function bindImageLightbox() {
  $('image-lightbox-close').addEventListener('click', closeImageLightbox)
  $('image-lightbox-action').addEventListener('click', () => {
    // Read first, because closing clears `shown`.
    const onAction = shown?.onAction
    closeImageLightbox()
    void onAction?.()
  })
  overlay().addEventListener('click', (event) => {
    if (event.target === overlay()) closeImageLightbox()
  })
  document.addEventListener('keydown', onKeyDown, { capture: true })
}
