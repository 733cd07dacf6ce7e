// The shapes that the desktop pet can be asked to take.

export const SHAPE_IDS: readonly string[] = Object.freeze(['sphere', 'cat', 'fish'])
