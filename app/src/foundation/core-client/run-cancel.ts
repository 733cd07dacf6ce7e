// Who may stop what: one abort controller for each agent run, and one owner for each chat session.
import { AsyncLocalStorage } from 'node:async_hooks'
import { trimmed } from '../base/unknown-value.ts'

// ---- Runs ----------------------------------------------------------------------------------------------------------

const controllers = new Map<string, AbortController>()
const runsBySession = new Map<string, Set<string>>()

/** Also files the run under its session, so that stopping the session stops it. */
export function ensureRunAbortController(
  runId: string | null | undefined,
  sessionId?: string | null,
): AbortController | null {
  const id = trimmed(runId)
  if (!id) return null
  let controller = controllers.get(id)
  if (!controller) controllers.set(id, (controller = new AbortController()))
  const session = trimmed(sessionId)
  if (session) {
    const runs = runsBySession.get(session)
    if (runs) runs.add(id)
    else runsBySession.set(session, new Set([id]))
  }
  return controller
}

export function getRunAbortSignal(runId: string | null | undefined): AbortSignal | null {
  return controllers.get(trimmed(runId))?.signal ?? null
}

/** False for a run that is not registered. */
export function abortRun(runId: string | null | undefined): boolean {
  const controller = controllers.get(trimmed(runId))
  controller?.abort()
  return !!controller
}

export function abortSessionRuns(sessionId: string | null | undefined): string[] {
  return [...(runsBySession.get(trimmed(sessionId)) ?? [])].filter(abortRun)
}

export function clearRunAbortController(runId: string | null | undefined) {
  const id = trimmed(runId)
  controllers.delete(id)
  for (const [session, runs] of runsBySession) {
    if (runs.delete(id) && !runs.size) runsBySession.delete(session)
  }
}

/** Background work keeps out of the user's way while this is true. */
export function hasActiveRuns(): boolean {
  return controllers.size > 0
}

/** The tool call that the code works for, however deep it is. */
export interface CallAtWork {
  /** Of its run. */
  stop: AbortSignal
  id?: string
  /** Lets the calls go first that wait for this one. What it answers waits until this one's turn has come again. */
  leaveQueue?: () => () => Promise<void>
}

const callAtWork = new AsyncLocalStorage<CallAtWork>()
export const runForCall = <T>(call: CallAtWork, task: () => Promise<T>) => callAtWork.run(call, task)
export const getCallAtWork = () => callAtWork.getStore()
export const getStopOfCall = () => getCallAtWork()?.stop

// ---- Sessions ------------------------------------------------------------------------------------------------------

export interface SessionRunOwner {
  label: string
  startedAt: number
  /** Resolves when the owner has released its claim; never rejects. */
  settled: Promise<void>
  abort(reason: Error): void
  release(): void
}

export interface SessionRunClaim {
  /** The label of the owner that was pushed out, if there was one. */
  superseded: string[]
  settled: Promise<void>
  release(): void
}

const owners = new Map<string, SessionRunOwner>()

function supersededBy(label: string): Error {
  const error = new Error(`RUN_SUPERSEDED by ${label || '(new run)'}`)
  return Object.assign(error, { name: 'AbortError', code: 'RUN_SUPERSEDED' })
}

/**
 * Makes a run the only writer of its session and stops the one before it. The caller then waits for `settled`, for a
 * limited time, and calls `release` as the very last step of its clean-up.
 */
export function claimSessionRun(
  sessionId: string | null | undefined,
  { label, abort }: { label?: string; abort?: (reason: Error) => void } = {},
): SessionRunClaim {
  const session = trimmed(sessionId)
  if (!session) return { superseded: [], settled: Promise.resolve(), release() {} }

  const { promise: settled, resolve } = Promise.withResolvers<void>()
  const owner: SessionRunOwner = {
    label: trimmed(label),
    startedAt: Date.now(),
    settled,
    abort: abort ?? (() => {}),
    release() {
      resolve()
      if (owners.get(session) === owner) owners.delete(session)
    },
  }
  const previous = owners.get(session)
  owners.set(session, owner)
  if (!previous) return { superseded: [], settled: Promise.resolve(), release: owner.release }
  try {
    previous.abort(supersededBy(owner.label))
  } catch {
    // its own clean-up still ends it, and the new run must start
  }
  return { superseded: [previous.label || '(unknown)'], settled: previous.settled, release: owner.release }
}

export function getSessionRunOwner(sessionId: string | null | undefined): SessionRunOwner | null {
  return owners.get(trimmed(sessionId)) ?? null
}
