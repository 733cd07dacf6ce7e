// The shapes that the desktop pet can be asked to take, and the colours that it can have.

export const SHAPE_IDS = ['sphere', 'cat', 'fish'] as const
export type ShapeId = (typeof SHAPE_IDS)[number]
export const DEFAULT_SHAPE: ShapeId = 'sphere'

export const COLORS = {
  white: [243, 246, 250],
  cyan: [110, 231, 255],
  mint: [134, 239, 172],
  amber: [252, 211, 77],
  rose: [253, 164, 175],
  violet: [196, 181, 253],
} as const
export type ColorId = keyof typeof COLORS
export const DEFAULT_COLOR: ColorId = 'white'

export const isShapeId = (name: unknown): name is ShapeId => SHAPE_IDS.some((id) => id === name)
export const isValidColorId = (id: unknown): id is ColorId => typeof id === 'string' && Object.hasOwn(COLORS, id)
