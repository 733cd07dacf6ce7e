// Where an embedded view is seen: a canvas over the page, under the page's menus and dialogs.

import type { Rect, ViewPicture } from '../shell.ts'
import { addLayer, element, inPageLanguage } from './layer.page.ts'
import { forwardKeyboard, forwardPointer } from './view-input.page.ts'

/**
 * Undefined while no view is placed. Pictures and cursors that arrive then are dropped, and the
 * next placement starts with a new, empty canvas.
 */
let shown: { frame: HTMLElement; canvas: HTMLCanvasElement; remove(): void } | undefined

function show() {
  const canvas = element('canvas', { width: 0, height: 0 })
  const ariaLabel = inPageLanguage(['网页（按 F6 离开）', 'Web page (F6 leaves it)'])
  const keys = element('textarea', { ariaLabel, spellcheck: false, autocapitalize: 'off' })
  const frame = element('div', { className: 'view' }, canvas, keys)
  forwardPointer(frame, keys)
  forwardKeyboard(keys)
  return { frame, canvas, remove: addLayer([frame]) }
}

export function placeView(at: Rect | null) {
  if (!at) {
    shown?.remove()
    shown = undefined
    return
  }
  shown ??= show()
  // The window's zoom is taken back: a pixel of the view is one of the rectangle.
  const zoom = 1 / document.documentElement.currentCSSZoom
  Object.assign(shown.frame.style, {
    zoom,
    left: `${at.x}px`,
    top: `${at.y}px`,
    width: `${at.width}px`,
    height: `${at.height}px`,
  })
}

export async function paintView({ data, width, height }: ViewPicture) {
  const canvas = shown?.canvas
  if (!canvas) return
  // Decoding is awaited with the canvas already in hand, so a picture that is ready only after the
  // view's removal lands in a detached canvas.
  const bitmap = await createImageBitmap(new Blob([Uint8Array.fromBase64(data)], { type: 'image/jpeg' }))
  // Setting a canvas's width or height clears it, even to the same number, so each is set only
  // when it differs.
  if (canvas.width !== bitmap.width) canvas.width = bitmap.width
  if (canvas.height !== bitmap.height) canvas.height = bitmap.height
  // The shown size is independent of the bitmap's: 1600 pixels across with a width of 800 puts two
  // pixels on each unit.
  Object.assign(canvas.style, { width: `${width}px`, height: `${height}px` })
  // The transfer empties the bitmap, so its size has to be read before this.
  canvas.getContext('bitmaprenderer', { alpha: false })?.transferFromImageBitmap(bitmap)
}

export function setViewCursor(cursor: string) {
  if (shown) shown.frame.style.cursor = cursor
}
