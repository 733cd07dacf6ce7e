// What each conversation's agent knows of the files, so that it replaces no whole file whose newest text it has not seen.
import { codedError } from '../../foundation/base/coded-error.ts'
import { turnOfSession } from './session-turn.ts'

const FILES_KEPT = 5000
/** Of one conversation. */
const FILES_STORED = 200

/** A state is a file's `fileState` here, a digest of its text on an SSH host. */
interface Known {
  /** When the agent last read or wrote the file. */
  state?: string
  /** A turn and the state that counts as known in it alone. It has read that, or was refused and may write now. */
  inTurn?: string
}

/** By conversation and file key, see `file-order.ts`. */
const files = new Map<string, Known>()

/** Likewise, the encoding that the agent has named for a text, or in a new one. It is read and written in that from then on. */
const encodings = new Map<string, string>()

/** In the place of a conversation: what he has saved in the window. */
const USER = 'user'

const placeOf = (sessionId: string, fileKey: string) => `${sessionId}\n${fileKey}`

function keep<Value>(values: Map<string, Value>, place: string, value: Value) {
  values.delete(place)
  values.set(place, value)
  if (values.size > FILES_KEPT) values.delete(values.keys().next().value!)
}

const note = (place: string, known: Known) => keep(files, place, known)

/** With the state before the read or after the write. */
export const noteStateKnown = (sessionId: string, fileKey: string, state: string) =>
  note(placeOf(sessionId, fileKey), { state })

export const noteUserSave = (fileKey: string, state: string) => noteStateKnown(USER, fileKey, state)

const inThisTurn = (sessionId: string, state: string) => `${turnOfSession(sessionId)} ${state}`

/**
 * What others have changed since, a later turn no longer has before it, but maybe the older text, in an answer. What the
 * prompt has quoted unasked may be in none.
 */
export function noteStateRead(sessionId: string, fileKey: string, state: string, isQuoted: boolean) {
  const place = placeOf(sessionId, fileKey)
  const known = files.get(place)
  const isLasting = known?.state ? known.state === state : !isQuoted
  note(place, isLasting ? { state } : { ...known, inTurn: inThisTurn(sessionId, state) })
}

export function noteEncodingRead(sessionId: string, fileKey: string, encoding: string) {
  if (encoding !== 'utf8' && encoding !== 'base64') keep(encodings, placeOf(sessionId, fileKey), encoding)
}

export const encodingKnownTo = (sessionId: string, fileKey: string) => encodings.get(placeOf(sessionId, fileKey))

/** For the next start of the program, after which the agent still has its old answers before it. */
export const statesKnownTo = (sessionId: string): [fileKey: string, state: string, encoding?: string | null][] =>
  [...files]
    .flatMap(
      ([place, { state }]): ReturnType<typeof statesKnownTo> =>
        state && place.startsWith(placeOf(sessionId, ''))
          ? [[place.slice(placeOf(sessionId, '').length), state, encodings.get(place)]]
          : [],
    )
    .slice(-FILES_STORED)

const isKnownToAnyone = (fileKey: string, state: string) =>
  [...files].some(
    ([place, known]) =>
      place.endsWith(placeOf('', fileKey)) && (known.state === state || known.inTurn?.endsWith(` ${state}`)),
  )

/** An edit reads the newest text by itself, and shows its agent nothing of the rest. */
export function noteStateEdited(
  fileKey: string,
  { sessionId, before, after }: { sessionId: string; before: string; after: string },
) {
  // What the user has saved is still in it.
  if (files.get(placeOf(USER, fileKey))?.state === before) noteUserSave(fileKey, after)
  const place = placeOf(sessionId, fileKey)
  const known = files.get(place)
  if (known?.state === before) note(place, { state: after })
  else if (known?.inTurn === inThisTurn(sessionId, before))
    note(place, { ...known, inTurn: inThisTurn(sessionId, after) })
}

/**
 * Refuses once a turn: whoever writes again in it knows what he does, a later one has forgotten it. An edit needs no
 * such check, since it reads first. What the agent knew in an earlier turn counts too: it may still have that text
 * before it, in one of its answers. Without `since`, nobody can take the turn back, as in a chat. It replaces no file
 * that it has never seen either: another conversation has called its result `notes.md` too. What is newer than `since`,
 * the turn's commands have made, unless another conversation that is at work beside it knows the file.
 */
export function assertUserTextSeen(
  fileKey: string,
  path: string,
  {
    sessionId,
    since,
    state,
    changedAt = Number.POSITIVE_INFINITY,
  }: { sessionId: string; since: number | undefined; state: string; changedAt?: number },
) {
  const place = placeOf(sessionId, fileKey)
  const known = files.get(place)
  const inTurn = inThisTurn(sessionId, state)
  if (!state || known?.state === state || known?.inTurn === inTurn) return
  // The prompt may have quoted it, and others have changed it while the agent thought.
  const isSeenInTurn = known?.inTurn?.startsWith(inThisTurn(sessionId, ''))
  const isUnknown = !known?.state && !isSeenInTurn
  if (isUnknown && since !== undefined && changedAt >= since && !isKnownToAnyone(fileKey, state)) return
  note(place, { ...known, inTurn })
  const message = `这个文件里有你还没有看过的内容（可能是用户或别的对话写的），所以没有覆盖：${path}`
  throw codedError('FILE_NOT_SEEN', message, {
    retryable: false,
    suggestedFix:
      '先用 fs_read_file 读取，保留别人写的；小处修改用 fs_edit，或另取一个文件名。确实要整篇换掉，就再写一次',
  })
}
