// Assembles the chat channels. Nothing connects before `startEnabled`.
import type { Services } from '../services.ts'
import { fetchAttachments } from './attachments.ts'
import { createChannelRuntime } from './channel-runtime.ts'
import { createChannelStore } from './channel-store.ts'
import { type ChannelTurnDeps, runChannelTurn } from './channel-turn.ts'

export type Channels = ReturnType<typeof bootChannelsRuntime>

export function bootChannelsRuntime(
  services: Services,
  notifySessionsChanged: ChannelTurnDeps['notifySessionsChanged'],
) {
  const log = services.log.info
  const store = createChannelStore({ ...services, log })
  const deps = { turnContext: services.turnContext, store, log, notifySessionsChanged }
  const runtime = createChannelRuntime({
    store,
    log,
    fetchAttachments: (attachments, inbox) =>
      fetchAttachments(attachments, { ...inbox, userDataPath: services.userData }),
    runTurn: (message) => runChannelTurn(deps, message),
  })
  return { channelStore: store, channelRuntime: runtime }
}
