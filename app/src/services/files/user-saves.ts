// What the user has saved himself, here or in another program, so that no agent replaces a whole file whose newest text it
// has not seen.
import { codedError } from '../../foundation/base/coded-error.ts'
import { turnOfSession } from './session-turn.ts'

const READS_KEPT = 5000
/** Of one conversation. */
const READS_STORED = 200

interface UserSave {
  at: number
  /** The conversations whose agent has read the file since, or was told. */
  seenBy: Set<string>
}

/** By file key, see `file-order.ts`. */
const saves = new Map<string, UserSave>()

export const noteUserSave = (fileKey: string) => void saves.set(fileKey, { at: Date.now(), seenBy: new Set() })

export const noteSeenByAgent = (sessionId: string, fileKey: string) => void saves.get(fileKey)?.seenBy.add(sessionId)

/** By conversation and file key: the file's state when the agent last read or wrote it. */
const reads = new Map<string, string>()

/** By the same: a turn and the state that counts as known in it alone. It has read that, or was refused and may write now. */
const knownInTurn = new Map<string, string>()

const placeOf = (sessionId: string, fileKey: string) => `${sessionId}\n${fileKey}`

/** With the file's state before the read or after the write: its `fileState` here, a digest of its text on an SSH host. */
export function noteStateKnown(sessionId: string, fileKey: string, state: string) {
  const place = placeOf(sessionId, fileKey)
  knownInTurn.delete(place)
  reads.delete(place)
  reads.set(place, state)
  if (reads.size > READS_KEPT) reads.delete(reads.keys().next().value!)
}

const inThisTurn = (sessionId: string, state: string) => `${turnOfSession(sessionId)} ${state}`

/** What others have changed since, a later turn no longer has before it, but maybe the older text, in an answer. */
export function noteStateRead(sessionId: string, fileKey: string, state: string) {
  const place = placeOf(sessionId, fileKey)
  const known = reads.get(place)
  if (known && known !== state) knownInTurn.set(place, inThisTurn(sessionId, state))
  else noteStateKnown(sessionId, fileKey, state)
}

/** For the next start of the program, after which the agent still has its old answers before it. */
export const statesKnownTo = (sessionId: string): [fileKey: string, state: string][] =>
  [...reads]
    .filter(([place]) => place.startsWith(placeOf(sessionId, '')))
    .slice(-READS_STORED)
    .map(([place, state]) => [place.slice(placeOf(sessionId, '').length), state])

const isKnownToAnyone = (fileKey: string, state: string) =>
  [...reads, ...knownInTurn].some(
    ([place, known]) => known.split(' ').at(-1) === state && place.endsWith(placeOf('', fileKey)),
  )

/** An edit reads the newest text by itself, and shows its agent nothing of what others have changed beside it. */
export function noteStateEdited(
  fileKey: string,
  { sessionId, before, after }: { sessionId: string; before: string; after: string },
) {
  const place = placeOf(sessionId, fileKey)
  const known = reads.get(place)
  if (!known || known === before) noteStateKnown(sessionId, fileKey, after)
  else if (knownInTurn.get(place) === inThisTurn(sessionId, before))
    knownInTurn.set(place, inThisTurn(sessionId, after))
}

/**
 * Refuses once a turn: whoever writes again in it knows what he does, a later one has forgotten it. An edit needs no
 * such check, since it reads first. What the agent knew in an earlier turn counts too: it may still have that text
 * before it, in one of its answers. Without `since`, nobody can take the turn back, as in a chat. It replaces no file
 * that it has never seen either: another conversation has called its result `notes.md` too. What is newer than the
 * turn, its commands have made, unless another conversation that is at work beside it knows the file.
 */
export function assertUserTextSeen(
  fileKey: string,
  path: string,
  {
    sessionId,
    since,
    state,
    changedAt = Number.POSITIVE_INFINITY,
  }: { sessionId: string; since: number | undefined; state?: string; changedAt?: number },
) {
  const place = placeOf(sessionId, fileKey)
  const save = saves.get(fileKey)
  const isSaveUnseen = save !== undefined && since !== undefined && save.at >= since && !save.seenBy.has(sessionId)
  const known = reads.get(place)
  const isReadOutdated = Boolean(state && known && known !== state)
  const isUnknown = Boolean(
    state && !known && (since === undefined || changedAt < since || isKnownToAnyone(fileKey, state)),
  )
  const now = inThisTurn(sessionId, state ?? '')
  if (!isSaveUnseen && ((!isReadOutdated && !isUnknown) || knownInTurn.get(place) === now)) return
  save?.seenBy.add(sessionId)
  knownInTurn.set(place, now)
  const suggestedFix = '先用 fs_read_file 重新读取，保留用户的改动；小处修改用 fs_edit'
  if (isSaveUnseen)
    throw codedError(
      'FILE_SAVED_BY_USER',
      `用户刚刚亲手改过并保存了这个文件，你还没有看过他的改动，所以没有覆盖：${path}`,
      { retryable: false, suggestedFix },
    )
  if (isUnknown)
    throw codedError(
      'FILE_NOT_SEEN',
      `这个文件已经存在，里面可能是别人的或别的对话的内容，你还没有看过，所以没有覆盖：${path}`,
      {
        retryable: false,
        suggestedFix: '先用 fs_read_file 读取；内容还有用就合并进去，或另取一个文件名；用户要的就是换掉它，就再写一次',
      },
    )
  throw codedError(
    'FILE_CHANGED_SINCE_READ',
    `这个文件在你上次读写之后又被改过（可能是用户在别的编辑器里改的），你还没有看过现在的内容，所以没有覆盖：${path}`,
    { retryable: false, suggestedFix },
  )
}
