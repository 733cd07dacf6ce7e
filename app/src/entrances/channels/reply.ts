// Brings the text of a turn into its chat: in a stream while it grows, and whole at the end.
import { headByBytes } from './cut-by-bytes.ts'
import type { InboundMessage, WecomClient } from './wecom/client.ts'

const STREAM_INTERVAL_MS = 800
/** The service refuses more in one message. */
const MESSAGE_MAX_BYTES = 20_480

function splitIntoMessages(text: string) {
  const pieces: string[] = []
  for (let rest = text; rest; rest = rest.slice(pieces.at(-1)!.length))
    pieces.push(headByBytes(rest, MESSAGE_MAX_BYTES))
  return pieces
}

export function openReply(client: WecomClient, { reply, conversationKey }: InboundMessage) {
  let latest = ''
  let timer: NodeJS.Timeout | undefined
  let isClosed = false
  reply.stream('已收到，正在处理…')

  function flush() {
    timer = undefined
    reply.stream(headByBytes(latest, MESSAGE_MAX_BYTES))
  }

  /** Only the first call counts. */
  function markClosed() {
    clearTimeout(timer)
    const wasOpen = !isClosed
    isClosed = true
    return wasOpen
  }

  return {
    push(text: string) {
      latest = text
      if (!isClosed) timer ??= setTimeout(flush, STREAM_INTERVAL_MS).unref()
    },

    /** At once, for a link that is about to be closed: nobody waits for its receipt. */
    breakOff(note: string) {
      if (markClosed()) void reply.final(note)
    },

    /** A stream expires, and is lost with its link. What it does not take is pushed. False when some of it was refused. */
    async finish(text: string) {
      if (!markClosed()) return true
      const pieces = splitIntoMessages(text)
      await client.untilOnline()
      if ((await reply.final(pieces[0] ?? '')).ok) pieces.shift()
      for (const piece of pieces) if (!(await client.pushWhenOnline(conversationKey, piece))) return false
      return true
    },
  }
}
