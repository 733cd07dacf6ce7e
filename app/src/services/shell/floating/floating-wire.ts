// What a floating window's page and the shell tell each other. Pictures are mostly empty, so only their runs travel.
import type { Rect } from '../shell.ts'
import type { Picture } from './floating.ts'

export const PICTURE_CHANNEL = 'floating:picture'
export const POINTER_CHANNEL = 'floating:pointer'
/** The page sends it to its canvas after each frame. Its detail is a `Rect` of pixels around this frame and the last. */
export const DRAWN_EVENT = 'drawn'

export interface PictureMessage extends Rect {
  /** Words as Base64 text: for each run the index of its first pixel, its length, and its pixels. */
  runs: string
  cursor: string
}

/** Kept from frame to frame. */
let packed = new Uint32Array()

/** From the pixels as a canvas gives them. */
export function packRuns(rgba: Uint32Array): string {
  if (packed.length < 2 * rgba.length + 1) packed = new Uint32Array(4 * rgba.length)
  let end = 0
  for (let at = 0; at < rgba.length; at++) {
    if (!rgba[at]) continue
    const head = end
    packed[head] = at
    for (end += 2; at < rgba.length && rgba[at]; at++) packed[end++] = premultiplied(rgba[at]!)
    packed[head + 1] = end - head - 2
  }
  return new Uint8Array(packed.buffer, 0, 4 * end).toBase64()
}

function premultiplied(rgba: number) {
  const alpha = rgba >>> 24
  const share = alpha / 255
  const red = rgba & 255
  const green = (rgba >> 8) & 255
  const blue = (rgba >> 16) & 255
  return (alpha << 24) | ((red * share) << 16) | ((green * share) << 8) | (blue * share)
}

export function unpackPicture({ x, y, width, height, runs }: PictureMessage): Picture {
  const words = new Uint32Array(Uint8Array.fromBase64(runs).buffer)
  const pixels = new Uint32Array(width * height)
  for (let at = 0; at < words.length; at += 2 + words[at + 1]!)
    pixels.set(words.subarray(at + 2, at + 2 + words[at + 1]!), words[at])
  return { x, y, width, height, pixels }
}
