// Which conversations others have begun: a chat's members, a peer, or the heartbeat.
import type { SessionRow } from '../../../foundation/core-client/core-protocol.ts'
import { unpackMessageMeta } from '../../../foundation/messages/message-meta.ts'
import { peerWordsIn } from '../../../services/peer/letters.ts'

/**
 * They go on there, and can have the agent tell them whatever the user writes: none comes into view in place of another
 * conversation. The heartbeat's would be the newest each morning.
 */
export const isOfOthers = ({ triggerKind, preview }: Pick<SessionRow, 'triggerKind' | 'preview'>) =>
  triggerKind === 'channel' || triggerKind === 'alive' || peerWordsIn(unpackMessageMeta(preview).content) !== null
