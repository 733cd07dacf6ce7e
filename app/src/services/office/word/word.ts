// Word documents (.docx).
import type { Format } from '../format.ts'
import { changeWord } from './change.ts'
import { makeWord } from './make.ts'
import { readWord } from './read.ts'

/**
 * Holds no state: each call goes straight to the function named here.
 */
export const word: Format = {
  read: readWord,
  make: makeWord,
  change: changeWord,
}
