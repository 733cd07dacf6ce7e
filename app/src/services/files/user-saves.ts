// What the user has saved himself, so that no agent replaces a whole file whose newest text it has not seen.
import { codedError } from '../../foundation/base/coded-error.ts'

interface UserSave {
  at: number
  /** The conversations whose agent has read the file since, or was told. */
  seenBy: Set<string>
}

/** By file key, see `file-order.ts`. */
const saves = new Map<string, UserSave>()

export const noteUserSave = (fileKey: string) => void saves.set(fileKey, { at: Date.now(), seenBy: new Set() })

/** The key is asked for only when there is anything to note. */
export async function noteSeenByAgent(sessionId: string, fileKey: () => string | Promise<string>) {
  if (saves.size) saves.get(await fileKey())?.seenBy.add(sessionId)
}

/** Refuses once: whoever writes again after that knows what he does. An edit needs no such check, since it reads first. */
export function assertUserTextSeen(
  fileKey: string,
  path: string,
  { sessionId, since }: { sessionId: string; since: number },
) {
  const save = saves.get(fileKey)
  if (!save || save.at < since || save.seenBy.has(sessionId)) return
  save.seenBy.add(sessionId)
  throw codedError(
    'FILE_SAVED_BY_USER',
    `用户刚刚亲手改过并保存了这个文件，你还没有看过他的改动，所以没有覆盖：${path}`,
    {
      retryable: false,
      suggestedFix: '先用 fs_read_file 重新读取，保留用户的改动；小处修改用 fs_edit',
    },
  )
}
