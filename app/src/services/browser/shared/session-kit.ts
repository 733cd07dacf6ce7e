// What the agent has set for the pages of one chat session, and what they have brought forth. It belongs to the session
// and not to an engine: a rule that blocks a payment must hold after the user has turned to another chat, and must never
// reach that chat's pages.
import { noEmulation, type Viewport } from '../viewport.ts'
import { createDownloadList } from './download-list.ts'
import { createPageDialogs } from './page-dialogs.ts'
import { createRouteRules } from './route-rules.ts'

export type SessionKit = ReturnType<typeof createSessionKit>

export const createSessionKit = () => ({
  dialogs: createPageDialogs(),
  routes: createRouteRules(),
  downloads: createDownloadList(),
  viewport: null as Viewport | null,
  emulation: noEmulation(),
})
