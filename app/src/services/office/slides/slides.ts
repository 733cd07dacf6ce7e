// Presentations (.pptx).
import type { Format } from '../format.ts'
import { changeSlides } from './change.ts'
import { makeSlides } from './make.ts'
import { readSlides } from './read.ts'

/**
 * Reading is synchronous, so the async arrow turns its result or error into a promise.
 */
export const slides: Format = {
  read: async (input, options) => readSlides(input, options),
  make: makeSlides,
  change: changeSlides,
}
