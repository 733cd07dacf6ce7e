// Vectors of texts: how alike two are, and their stored form, 32-bit floats without a header.

const SMALLEST_NORM = 1e-8

export function unitVector(vector: ArrayLike<number>): Float32Array {
  const length = Math.sqrt(likeness(vector, vector)) || 1
  return Float32Array.from(vector, (value) => value / length)
}

/** The dot product, which for unit vectors is their cosine; 0 for vectors of different sizes. */
export function likeness(a: ArrayLike<number>, b: ArrayLike<number>): number {
  if (a.length !== b.length) return 0
  let sum = 0
  for (let i = 0; i < a.length; i++) sum += a[i]! * b[i]!
  return sum
}

export function cosineSimilarity(a: ArrayLike<number> | null, b: ArrayLike<number> | null): number {
  if (!a || !b) return 0
  const norms = Math.sqrt(likeness(a, a) * likeness(b, b))
  return norms > SMALLEST_NORM ? likeness(a, b) / norms : 0
}

export const vectorToBlob = (values: ArrayLike<number>) => new Uint8Array(Float32Array.from(values).buffer)

/** Null unless the bytes are exactly so many values. */
export function blobToVector(blob: Uint8Array, dims: number): Float32Array | null {
  // A copy: the bytes need not begin at a multiple of four.
  return dims > 0 && blob.length === dims * 4 ? new Float32Array(new Uint8Array(blob).buffer) : null
}
