// Presentations (.pptx).
import type { Format } from '../format.ts'
import { makeSlides } from './make.ts'

export const slides: Format = {
  read: async () => '',
  make: makeSlides,
}
