// The answer of a channel that reports a failure instead of throwing it.

import type { IpcReply } from '../../bridge/channel.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'

/** The fields that `act` gives, or the text of what it throws. */
export async function replyOf<Fields extends object>(act: () => Fields | Promise<Fields>): Promise<IpcReply<Fields>> {
  try {
    return { ok: true, ...(await act()) }
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}
