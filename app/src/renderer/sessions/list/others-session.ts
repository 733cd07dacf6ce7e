// Which conversations others have begun: a chat's members, or a peer.
import type { SessionRow } from '../../../foundation/core-client/core-protocol.ts'
import { unpackMessageMeta } from '../../../foundation/messages/message-meta.ts'
import { peerWordsIn } from '../../../services/peer/letters.ts'

/**
 * They go on there, and can have the agent tell them whatever the user writes: none comes into view in place of another
 * conversation.
 */
export const isOfOthers = ({ triggerKind, preview }: Pick<SessionRow, 'triggerKind' | 'preview'>) =>
  triggerKind === 'channel' || peerWordsIn(unpackMessageMeta(preview).content) !== null
