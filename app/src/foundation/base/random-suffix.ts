// The random end of an id that only has to differ from others made in the same millisecond.

export const randomSuffix = (length = 6) =>
  Array.from({ length }, () => Math.floor(Math.random() * 36).toString(36)).join('')
