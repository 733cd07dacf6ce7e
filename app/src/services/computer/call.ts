// One call of the `computer` tool as both roads read it, and the form of their refusals.
import { clampCount } from '../../foundation/base/clamp.ts'
import { codedError } from '../../foundation/base/coded-error.ts'
import type { VisionBudget } from '../files/image-codec.ts'

/** Points and regions are in pixels of the last image that the session saw. */
export interface ComputerParams {
  action?: string
  coordinate?: readonly unknown[]
  to?: readonly unknown[]
  region?: readonly unknown[]
  button?: string
  modifiers?: readonly unknown[]
  clickCount?: unknown
  text?: unknown
  key?: unknown
  direction?: string
  amount?: unknown
  ms?: unknown
  condition?: string
  display?: unknown
  handle?: unknown
}

export interface ComputerCall extends ComputerParams {
  action: string
  sessionId?: string | null
  visionBudget: VisionBudget
}

export const DEFAULT_SCROLL_NOTCHES = 3
const MAX_CLICKS = 100

/** Of a click action. */
export const clicksOf = ({ action, clickCount }: ComputerParams): number =>
  action === 'double_click' ? 2 : clampCount(clickCount, 1, MAX_CLICKS, 1)

/** Never to be repeated as it was: a second click is not the first one again. */
export const computerError = (code: string, message: string, suggestedFix?: string) =>
  codedError(code, message, { retryable: false, ...(suggestedFix && { suggestedFix }) })
