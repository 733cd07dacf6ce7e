// The window's road to the peer actions: one channel for each.
import type { Handlers } from '../../bridge/channel.ts'
import type { PEER_CHANNELS } from '../../bridge/channels/peer.ts'
import { createPeerActions, PEER_ACTIONS } from '../../entrances/peer/actions.ts'
import type { MainServices } from '../main-services.ts'

/**
 * Builds the handlers from the keys of PEER_ACTIONS, so an action added there gets its `peer:`
 * channel with no change here. The page argument is dropped, and the action's name and payload go
 * to one shared `handle`.
 */
export function createPeerChannelHandlers({ peer }: MainServices) {
  const { handle } = createPeerActions(peer)
  const handlers = Object.keys(PEER_ACTIONS).map((action) => [
    `peer:${action}`,
    (_page: unknown, payload: unknown) => handle(action, payload),
  ])
  // The cast is needed because Object.fromEntries forgets the key names; the compiler does not
  // check here that the actions and PEER_CHANNELS agree.
  return Object.fromEntries(handlers) as Handlers<typeof PEER_CHANNELS>
}
