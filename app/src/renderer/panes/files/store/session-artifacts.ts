// Per session: the files that the agent wrote or showed, the changes of its last round, and the selected file.
// It lives as long as the page. The durable source is the stored traces, which are read again with the chat.
import type { EditDiff } from '../../../../foundation/messages/run-events.ts'
import { diffWithoutTexts, mergeEditDiffs } from '../../../../services/files/changed-lines.ts'
import { currentSessionId } from '../../../sessions/chat-state.ts'
import { resolveSessionWorkspacePathSync } from '../../../sessions/session-workspace.ts'
import type { TraceFileChange } from '../../../trace/tools/file-changes.ts'
import { hasDiffTexts } from '../../../trace/tools/trace-diff.ts'
import {
  absolutePathIn,
  artifactPathsMatch,
  pathInOwnCopy,
  resolveArtifactPathInWorkspace,
  workspacePlaceOf,
} from '../workspace-mapping.ts'

const SESSION_ARTIFACTS_MAX = 200

interface ArtifactEdit {
  /** When it was made: no two edits of a file have the same. */
  ts: number
  diff: EditDiff
  /** The run that made it, if the page was there. */
  runId?: string
  /** Fetches the texts that a replayed trace came without. */
  readWhole?(): Promise<EditDiff | null>
}

export interface SessionArtifact {
  path: string
  /** When it was last written or shown. */
  ts: number
  /** What all its edits come to. */
  diff: EditDiff | null
  /** From the oldest to the newest. */
  edits?: readonly ArtifactEdit[]
}

export interface ArtifactBucket {
  /** One for each file, in the order in which they first appeared. */
  sessionArtifacts: readonly SessionArtifact[]
  lastRoundFileChanges: readonly TraceFileChange[]
  selectedArtifactPath: string | null
  /** When the page first met the session in its workspace. What has changed there since then counts as its product. */
  sinceTs: number
}

const artifactsSessionStore = new Map<string, Readonly<ArtifactBucket>>()

// The bucket of the viewed session. A list that changes is replaced.
export let sessionArtifacts: ArtifactBucket['sessionArtifacts'] = []
export let lastRoundFileChanges: ArtifactBucket['lastRoundFileChanges'] = []
export let selectedArtifactPath: string | null = null
/** The disk time of what is shown for the selected file; 0 while it is not known. */
export let selectedArtifactContentMtime = 0

const emptyArtifactBucket = (): ArtifactBucket => ({
  sessionArtifacts: [],
  lastRoundFileChanges: [],
  selectedArtifactPath: null,
  sinceTs: Date.now(),
})

export const getArtifactBucket = (sessionId = currentSessionId) =>
  artifactsSessionStore.get(sessionId) ?? emptyArtifactBucket()

function changeBucket(sessionId: string, change: Partial<ArtifactBucket>) {
  const bucket = { ...getArtifactBucket(sessionId), ...change }
  artifactsSessionStore.set(sessionId, bucket)
  if (sessionId === currentSessionId) ({ sessionArtifacts, lastRoundFileChanges, selectedArtifactPath } = bucket)
}

/** Whenever a session comes into view; the first time starts its window. */
export function applyArtifactBucketToGlobals() {
  changeBucket(currentSessionId, {})
  selectedArtifactContentMtime = 0
}

/** A session that moves into its worktree finds files there that are all new, and none of them is its own. */
export function moveArtifactBucket(sessionId: string, from: string, to: string) {
  const selected = getSelectedArtifactPath(sessionId)
  changeBucket(sessionId, { sinceTs: Date.now(), selectedArtifactPath: pathInOwnCopy(selected, from, to) ?? selected })
}

export function cleanupSessionArtifacts(sessionId: string) {
  artifactsSessionStore.delete(sessionId)
}

export function forgetSessionArtifacts(sessionId: string) {
  changeBucket(sessionId, { sessionArtifacts: [], lastRoundFileChanges: [] })
}

// ---- Selection ---------------------------------------------------------------------------------------------------

export const getSelectedArtifactPath = (sessionId?: string) => getArtifactBucket(sessionId).selectedArtifactPath

/** The disk time belongs to the file, so it goes when another one is selected. */
export function setSelectedArtifactPath(path: string | null) {
  if (path !== selectedArtifactPath) selectedArtifactContentMtime = 0
  changeBucket(currentSessionId, { selectedArtifactPath: path })
}

export function setSelectedArtifactContentMtime(mtimeMs: number) {
  selectedArtifactContentMtime = mtimeMs
}

// ---- Tracking ----------------------------------------------------------------------------------------------------

const placeOfSession = (sessionId: string) => workspacePlaceOf(resolveSessionWorkspacePathSync(sessionId))

/** An edit is reported live and again from the store, where it may lack its texts. Stored traces arrive in any order. */
function withEdit(edits: readonly ArtifactEdit[], edit: ArtifactEdit) {
  const known = edits.find(({ ts }) => ts === edit.ts)
  if (known && hasDiffTexts(known.diff)) return edits
  return [...edits.filter((other) => other !== known), edit].sort((a, b) => a.ts - b.ts)
}

/** What somebody has changed in the file between two turns is no edit of the session's. */
export function mergeArtifactEdits(edits: readonly ArtifactEdit[]) {
  const isAfterForeignChange = edits.some(({ runId, diff: { beforeText } }, at) => {
    const last = edits[at - 1]
    const left = last?.runId === runId ? undefined : last?.diff.afterText
    return left !== undefined && beforeText !== undefined && left !== beforeText
  })
  if (!isAfterForeignChange) return mergeEditDiffs(edits.map(({ diff }) => diff))
  const ofTurn = (at: number) => (edits[at - 1]?.runId === edits[at]!.runId ? edits[at - 1] : undefined)
  return mergeEditDiffs(edits.map(({ diff }, at) => diffWithoutTexts(diff, ofTurn(at)?.diff.afterText)))
}

export interface TrackOptions {
  sessionId: string
  ts: number
  diff?: EditDiff | null
  runId?: string
  readWhole?: ArtifactEdit['readWhole']
}

/** A path that can't be opened in the session's workspace is not recorded. */
export function trackArtifact(filePath: string, { sessionId, ts, diff, ...source }: TrackOptions) {
  const place = placeOfSession(sessionId)
  const mapped = resolveArtifactPathInWorkspace(filePath, place)
  if (!mapped.ok) return
  const path = absolutePathIn(place, mapped.path) // the session may work in another folder later
  const rows = getArtifactBucket(sessionId).sessionArtifacts
  const known = rows.find((row) => artifactPathsMatch(row.path, path, place))
  const edits = diff ? withEdit(known?.edits ?? [], { ts, diff, ...source }) : (known?.edits ?? [])
  const row = { path, ts: Math.max(ts, known?.ts ?? 0), diff: mergeArtifactEdits(edits), edits }
  const changed = known ? rows.with(rows.indexOf(known), row) : [...rows, row]
  changeBucket(sessionId, { sessionArtifacts: changed.slice(-SESSION_ARTIFACTS_MAX) })
}

export function removeSessionArtifact(path: string, { sessionId, ts }: TrackOptions) {
  const place = placeOfSession(sessionId)
  const kept = getArtifactBucket(sessionId).sessionArtifacts.filter(
    (row) => row.ts > ts || !artifactPathsMatch(row.path, path, place),
  )
  changeBucket(sessionId, { sessionArtifacts: kept })
}

export function setLastRoundFileChanges(changes: readonly TraceFileChange[], sessionId: string) {
  const mapped = changes.flatMap((change) => {
    const { ok, path } = resolveArtifactPathInWorkspace(change.path, placeOfSession(sessionId))
    return ok ? [{ ...change, path }] : []
  })
  if (mapped.length || getArtifactBucket(sessionId).lastRoundFileChanges.length)
    changeBucket(sessionId, { lastRoundFileChanges: mapped })
}

export const findSessionArtifact = (path: string) => sessionArtifacts.find((row) => artifactPathsMatch(row.path, path))

export const findLastRoundChange = (path: string) =>
  lastRoundFileChanges.find((change) => artifactPathsMatch(change.path, path))
