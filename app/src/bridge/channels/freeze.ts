// The page's signs of life and its reports of long tasks. One-way, so that a stuck page never waits for an answer.
import { DESKTOP_ONLY, send } from '../channel.ts'

/** The whole record reaches the log; these fields tell a repetition. */
export interface FreezeReport {
  kind: string
  sessionId: string
  at: number
}

export const FREEZE_CHANNELS = {
  rendererFreezeBeat: send()('renderer:freeze-beat', { web: 'page' }),
  reportRendererFreeze: send<FreezeReport>()('renderer:freeze-report', DESKTOP_ONLY),
}
