// On an SSH host a session works in a copy of the project, which nobody else can apply.
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { bridge } from '../core/bridge.ts'

const READ_MS = 8000

/** Of the changes that are left there. A copy that can't be read counts as none: it stays on its host all the same. */
export async function countFilesInHostCopies(sessionIds: readonly string[]): Promise<number> {
  const preview = bridge.worktreeRemotePreview
  const read = async (sessionId: string) => withTimeout(preview!({ sessionId }), READ_MS, { mode: 'null' })
  const copies = preview ? await Promise.all(sessionIds.map(read)) : []
  return copies.flatMap((copy) => (copy?.ok ? copy.files : [])).length
}
