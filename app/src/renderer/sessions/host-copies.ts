// On an SSH host a session works in a copy of the project, which nobody else can apply: what is left in those copies.
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { bridge } from '../core/bridge.ts'

const READ_MS = 8000
/** What a session without a copy on a host is answered. */
const NO_COPY = ['no_session', 'not_remote', 'not_session_worktree']

export async function readUnappliedWork(sessionIds: readonly string[]) {
  const preview = bridge.worktreeRemotePreview
  const read = async (sessionId: string) => withTimeout(preview!({ sessionId }), READ_MS, { mode: 'null' })
  const copies = preview ? await Promise.all(sessionIds.map(read)) : []
  const unapplied = copies.flatMap((copy) => (copy?.ok && copy.files.length ? copy : []))
  return {
    fileCount: unapplied.reduce((sum, { files }) => sum + files.length, 0),
    places: unapplied.map(({ wtPath }) => wtPath),
    isUnread: copies.some((copy) => !copy || (!copy.ok && !('code' in copy && NO_COPY.includes(copy.code)))),
  }
}
