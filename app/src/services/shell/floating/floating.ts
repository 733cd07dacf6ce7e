// A window that floats above all others: see-through, without frame, and never given the focus.
// The browser has no such window. So its page runs unseen and hands over the pixels of its one canvas, a window of the
// system's adapter shows them, and the pointer goes the other way.
import type { ChannelHandler, Page, Rect } from '../shell.ts'

export interface FloatingOptions {
  path: string
  /** It calls `floatPage`. */
  bridgeScript: string
  title: string
  /** All that its page can reach. */
  handlers: Record<string, ChannelHandler>
  firstBounds(workAreas: Rect[]): Rect
  onDisplaysChanged(): void
  /** It is closed by then. */
  onLost(what: 'page' | 'browser'): void
}

/** Lengths are device-independent pixels. At first it is hidden and lets clicks through. */
export interface FloatingWindow {
  readonly page: Page | null
  readonly bounds: Rect
  /** Of each display, the primary one first. */
  readonly workAreas: Rect[]
  setBounds(bounds: Rect): void
  show(): void
  /** The page sees the pointer move either way. */
  setClickThrough(pass: boolean): void
  close(): void
}

export type OpenFloating = (options: FloatingOptions) => Promise<FloatingWindow>

/** At a place on the screen. */
export interface PointerNews {
  type: 'mousemove' | 'mousedown' | 'mouseup' | 'mouseleave'
  x: number
  y: number
  /** As in a page's mouse events. */
  button: number
  buttons: number
}

/** A part of the window. The rest of it is empty. */
export interface Picture extends Rect {
  /** Blue, green, red and alpha in a word each, from the lowest byte up; the colours are multiplied by the alpha. */
  pixels: Uint32Array
}

export interface SurfaceOptions {
  title: string
  bounds: Rect
  onPointer(news: PointerNews): void
  onDisplaysChanged(): void
}

/** The system's side, in the display's own pixels. */
export interface Surface {
  place(bounds: Rect): void
  show(): void
  paint(picture: Picture): void
  setClickThrough(pass: boolean): void
  setCursor(cursor: string): void
  close(): void
}

export type OpenSurface = (options: SurfaceOptions) => Promise<Surface>
