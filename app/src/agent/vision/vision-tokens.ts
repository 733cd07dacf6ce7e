// About how many tokens a model spends on a picture of a given size. It informs the model; no budget counts by it.

const PATCH_SIZE = 14
const DOWNSAMPLE_RATIO = 3
const CELL_SIZE = PATCH_SIZE * DOWNSAMPLE_RATIO
const MAX_IMAGE_TOKENS = 1024
/** Smaller pictures are scaled up to this first. */
const MIN_PIXELS = 544 * 544
const FRAME_TOKENS = 2
const REPROJECTIONS_MAX = 10

type Size = [width: number, height: number]

const cells = (length: number) => Math.ceil(Math.floor(length / PATCH_SIZE) / DOWNSAMPLE_RATIO)
const padded = (length: number) => Math.ceil(length / PATCH_SIZE) * PATCH_SIZE
/** Each row of cells ends in a separator. */
const tokensOf = ([width, height]: Size) => cells(height) * (cells(width) + 1) + FRAME_TOKENS

/** The largest size of this shape that the ceiling allows. */
function largestWithinBudget([width, height]: Size): Size {
  const budget = MAX_IMAGE_TOKENS - FRAME_TOKENS
  const aspect = height / width
  const columns = Math.sqrt(budget / aspect + 0.25) - 0.5
  const rows = columns * aspect
  if (columns < 1) return [CELL_SIZE, Math.floor(budget / 2) * CELL_SIZE]
  if (rows < 1) return [(budget - 1) * CELL_SIZE, CELL_SIZE]
  const scale = Math.min((Math.trunc(columns) * CELL_SIZE) / width, (Math.trunc(rows) * CELL_SIZE) / height)
  const inPatches = (length: number) => Math.trunc((length * scale) / PATCH_SIZE) * PATCH_SIZE
  return [inPatches(width), inPatches(height)]
}

/** The size at which the model takes a picture in. */
function project([givenWidth, givenHeight]: Size): Size {
  const scale = Math.max(1, Math.sqrt(MIN_PIXELS / (givenWidth * givenHeight)))
  const [width, height] = [Math.trunc(givenWidth * scale), Math.trunc(givenHeight * scale)]
  const whole: Size = [padded(width), padded(height)]
  if (tokensOf(whole) <= MAX_IMAGE_TOKENS) return whole
  const shrunk = largestWithinBudget([width, height])
  return tokensOf(shrunk) <= MAX_IMAGE_TOKENS ? shrunk : whole
}

/** 0 when the size is unknown. */
export function visionTokensForSize(width = 0, height = 0): number {
  if (![width, height].every((length) => Number.isFinite(length) && length >= 1)) return 0
  let size = project([Math.floor(width), Math.floor(height)])
  for (let turn = 0; turn < REPROJECTIONS_MAX; turn++) {
    const next = project(size)
    if (next[0] === size[0] && next[1] === size[1]) break
    size = next
  }
  return tokensOf(size)
}
