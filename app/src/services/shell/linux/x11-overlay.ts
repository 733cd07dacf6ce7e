// The requests that make and paint a window of our own with an alpha channel.
import type { Picture } from '../floating/floating.ts'
import { type Display, type Rect, type Reply, replyTo } from './display.ts'

export type Area = [x: number, y: number, width: number, height: number]

interface ShapeExtension {
  Rectangles(operation: 0, kind: number, window: number, x: 0, y: 0, areas: Area[]): void
}

type Colour = { R: number; G: number; B: number }

export interface OverlayRequests {
  AllocID(): number
  require(name: 'shape', reply: Reply<ShapeExtension>): void
  CreateColormap(id: number, window: number, visual: number, allocate: 0): void
  CreateWindow(
    id: number,
    parent: number,
    ...rest: [...Area, border: 0, depth: number, inputOutput: 1, visual: number, values: object]
  ): void
  CreateGC(id: number, window: number, values: object): void
  PutImage(
    zPixmap: 2,
    window: number,
    context: number,
    ...rest: [width: number, height: number, x: number, y: number, pad: 0, depth: number, data: Buffer]
  ): void
  OpenFont(id: number, name: string): void
  CreateGlyphCursor(
    id: number,
    font: number,
    maskFont: number,
    glyph: number,
    mask: number,
    fore: Colour,
    back: Colour,
  ): void
  RaiseWindow(window: number): void
}

/**
 * The visual, the window and each picture must share this depth, or the server refuses the
 * request: 24 bits of colour and 8 of alpha.
 */
const DEPTH = 32
const SHAPE_KINDS = { outline: 0, input: 2 }
/** Press, release, leave and motion. */
const POINTER_MASK = (1 << 2) | (1 << 3) | (1 << 5) | (1 << 6)
const BLACK = { R: 0, G: 0, B: 0 }
const WHITE = { R: 0xffff, G: 0xffff, B: 0xffff }

/**
 * The window comes back unmapped: the caller shapes, places and maps it by its `id`.
 */
export async function createOverlay(display: Display, title: string, { x, y, width, height }: Rect) {
  const { client, root, atoms } = display
  // The keys are visual IDs, and the first will do. Without this depth the key is undefined, which
  // becomes NaN and ends in the throw below.
  const visual = Number(Object.keys(display.depths[DEPTH] ?? {})[0])
  if (!visual) throw new Error('显示服务不支持透明窗口')
  const shapes = await replyTo<ShapeExtension>((reply) => client.require('shape', reply))
  // IDs are picked on this side, so the requests below can name each other's results without
  // waiting for a reply.
  const [id, colormap, context, font] = [client.AllocID(), client.AllocID(), client.AllocID(), client.AllocID()]
  // From glyph to cursor ID: each cursor is made on first use and then kept.
  const cursors = new Map<number, number>()

  client.CreateColormap(colormap, root, visual, 0)
  // A depth unlike the parent's needs its own colormap and border pixel, since the inherited ones
  // would fail with BadMatch. Background 0 is fully transparent.
  const values = { backgroundPixel: 0, borderPixel: 0, overrideRedirect: 1, eventMask: POINTER_MASK, colormap }
  client.CreateWindow(id, root, x, y, width, height, 0, DEPTH, 1, visual, values)
  client.ChangeProperty(0, id, atoms.WM_NAME, atoms.STRING, 8, title)
  client.CreateGC(context, id, {})
  client.OpenFont(font, 'cursor')

  function createCursor(glyph: number) {
    const cursor = client.AllocID()
    // In the cursor font a glyph's mask comes right after it: 58 is masked by 59.
    client.CreateGlyphCursor(cursor, font, font, glyph, glyph + 1, BLACK, WHITE)
    return cursor
  }

  return {
    id,
    raise: () => client.RaiseWindow(id),
    // Operation 0 replaces the earlier shape, so an empty list leaves no area at all: for `input`,
    // clicks then pass through.
    shape: (kind: keyof typeof SHAPE_KINDS, areas: Area[]) => shapes.Rectangles(0, SHAPE_KINDS[kind], id, 0, 0, areas),
    // `x` and `y` count from the window's corner. The whole underlying buffer is sent, so `pixels`
    // must fill it exactly, four bytes a pixel.
    put: ({ x, y, width, height, pixels }: Picture) =>
      client.PutImage(2, id, context, width, height, x, y, 0, DEPTH, Buffer.from(pixels.buffer)),
    /** Without a glyph, the usual one. */
    setCursor: (glyph?: number) =>
      client.ChangeWindowAttributes(id, { cursor: glyph ? cursors.getOrInsertComputed(glyph, createCursor) : 0 }),
  }
}
