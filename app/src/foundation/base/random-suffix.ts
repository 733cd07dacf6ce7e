// The random end of an id that only has to differ from others made in the same millisecond.

export const randomSuffix = (length = 6) =>
  Array.from(crypto.getRandomValues(new Uint8Array(length)), (byte) => (byte % 36).toString(36)).join('')
