// Whose words a message holds: knowledge learns from the users of this machine, and from nobody else.
import { unpackMessageMeta } from '../../../foundation/messages/message-meta.ts'
import { peerWordsIn } from '../../../services/peer/letters.ts'

/** A chat's members may be anyone, and the heartbeat only describes the machine. */
const OTHER_SPEAKERS: ReadonlySet<string | undefined> = new Set(['channel', 'alive'])

/** Of a question as it is stored, or as its turn was given it. */
export function isUsersOwn(question: string): boolean {
  const { content, meta } = unpackMessageMeta(question)
  return !OTHER_SPEAKERS.has(meta?.trigger?.kind) && peerWordsIn(content) === null
}

/** What the user asked, with its answers. An answer whose question is out of sight may be one to a stranger. */
export function usersOwnTurns<Message extends { role: string; content: string }>(messages: Message[]): Message[] {
  let isOwn = false
  return messages.filter(({ role, content }) => {
    if (role === 'user') isOwn = isUsersOwn(content)
    return isOwn
  })
}
