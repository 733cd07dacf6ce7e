// The page's one way to its host, which installs the object before any script of the page runs.
import type { Bridge } from '../../bridge/channels.ts'

declare global {
  var zolvia: Bridge
}

export const bridge: Bridge = globalThis.zolvia
