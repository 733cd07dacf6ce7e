// What a floating window's page and the shell tell each other. Pictures are mostly empty, so only their runs travel.
import type { Picture } from './floating.ts'

export const PICTURE_CHANNEL = 'floating:picture'
export const POINTER_CHANNEL = 'floating:pointer'
/** The page sends it to its canvas after each frame. */
export const DRAWN_EVENT = 'drawn'

export interface PictureMessage {
  width: number
  height: number
  /** Words as Base64 text: for each run the index of its first pixel, its length, and its pixels. */
  runs: string
  cursor: string
}

/** From the pixels as a canvas gives them. */
export function packRuns(rgba: Uint32Array): string {
  const words: number[] = []
  for (let at = 0; at < rgba.length; at++) {
    if (!rgba[at]) continue
    const first = words.push(at, 0)
    while (rgba[at]) words.push(premultiplied(rgba[at++]!))
    words[first - 1] = words.length - first
  }
  return new Uint8Array(new Int32Array(words).buffer).toBase64()
}

function premultiplied(rgba: number) {
  const alpha = rgba >>> 24
  const share = alpha / 255
  const [red, green, blue] = [rgba & 255, (rgba >> 8) & 255, (rgba >> 16) & 255]
  return (alpha << 24) | ((red * share) << 16) | ((green * share) << 8) | (blue * share)
}

export function unpackPicture({ width, height, runs }: PictureMessage): Picture {
  const words = new Uint32Array(Uint8Array.fromBase64(runs).buffer)
  const pixels = new Uint32Array(width * height)
  for (let at = 0; at < words.length; at += 2 + words[at + 1]!)
    pixels.set(words.subarray(at + 2, at + 2 + words[at + 1]!), words[at])
  return { width, height, pixels }
}
