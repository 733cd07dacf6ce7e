// One session runs one turn at a time, wherever its messages come from. Later ones wait here, in the order of their coming.
// Other programs on the same data directory have turns too: a lock between the processes settles whose session it is.

import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { tryFileLock } from '../../foundation/base/file-lock.ts'
import { fileNameOf } from '../../foundation/base/file-name.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { hasActiveRuns } from '../../foundation/core-client/run-cancel.ts'
import { createAbortError } from '../../foundation/llm/llm-reconnect-retry.ts'
import { noteTurnBegun } from '../../services/files/session-turn.ts'
import type { AskingPeer } from '../../services/peer/letters.ts'

const LOCK_POLL_MS = 200

/** Who a turn works for. The user is told, also when the turn asks for consent. */
export interface TurnAsker {
  kind: 'user' | 'phone' | 'peer' | 'channel' | 'plan' | 'alive'
  /** The channel, the peer or the plan. */
  name?: string
  /** The person in the channel's chat; the peer's id, for names are free to choose. */
  sender?: string
}

export interface TurnClaim {
  asker: TurnAsker
  /** Turns of one group don't wait for each other: a task's, or those of a page, which settles that by itself. */
  group?: string | AbortSignal
  /** Once, when nothing of the session is in its way any more: at once, if that is now. */
  start(): void
  /** The user's stop. */
  stop?(): void
}

interface Turn extends TurnClaim {
  id: string
  isRunning: boolean
}

interface Session {
  turns: Turn[]
  /** While it is this process's. */
  unlock?: (() => void) | null
  poll?: NodeJS.Timeout
}

const sessions = new Map<string, Session>()
let lockFolder: string | undefined

/** Called once, at the start. */
export function shareSessionsOf(userData: string) {
  lockFolder = join(userData, 'session-locks')
}

function lockSession(sessionId: string) {
  if (!lockFolder) return () => {}
  try {
    return tryFileLock(join(lockFolder, fileNameOf(sessionId)))
  } catch (error) {
    console.warn(`[turn] 会话锁不可用，按独占处理：${messageOf(error)}`) // on a full disk, say: the turn itself tells the user
    return () => {}
  }
}

function startWhoMay(sessionId: string, session: Session) {
  const { turns } = session
  clearTimeout(session.poll)
  if (!turns.length) {
    session.unlock?.()
    sessions.delete(sessionId)
    return
  }
  session.unlock ??= lockSession(sessionId)
  if (!session.unlock) {
    if (!session.poll) console.warn(`[turn] 会话正由另一个程序运行，等它结束后继续：${sessionId}`)
    session.poll = setTimeout(startWhoMay, LOCK_POLL_MS, sessionId, session)
    return
  }
  const leader = turns.find(({ isRunning }) => isRunning) ?? turns[0] // one that came later may outlast the first of its group
  for (const turn of [...turns]) {
    if (turn.isRunning || (turn !== leader && (!turn.group || turn.group !== leader?.group))) continue
    turn.isRunning = true
    noteTurnBegun(sessionId)
    turn.start()
  }
}

/** Dispose of the answer to end the turn, whether it has begun or not. */
export function claimSessionTurn(sessionId: string, claim: TurnClaim): Disposable {
  const turn: Turn = { ...claim, id: randomUUID(), isRunning: false }
  const session = sessions.getOrInsertComputed(sessionId, (): Session => ({ turns: [] }))
  const { turns } = session
  turns.push(turn)
  startWhoMay(sessionId, session)
  return {
    [Symbol.dispose]() {
      const at = turns.indexOf(turn)
      if (at < 0) return
      turns.splice(at, 1)
      startWhoMay(sessionId, session)
    },
  }
}

/** Waits for the session. Rejects when the turn is stopped first. */
export async function takeSessionTurn(
  sessionId: string,
  { signal, ...claim }: Omit<TurnClaim, 'start'> & { signal?: AbortSignal | null },
): Promise<Disposable> {
  const { promise: started, resolve, reject } = Promise.withResolvers<void>()
  const onAbort = () => reject(createAbortError())
  signal?.addEventListener('abort', onAbort)
  const turn = claimSessionTurn(sessionId, { ...claim, start: resolve })
  try {
    if (signal?.aborted) onAbort()
    await started
    return turn
  } catch (error) {
    turn[Symbol.dispose]()
    throw error
  } finally {
    signal?.removeEventListener('abort', onAbort)
  }
}

const runningTurn = (sessionId: string) => sessions.get(sessionId)?.turns.find(({ isRunning }) => isRunning)

/** A turn is more than the runs in it: it is prepared before them, and judged after them. */
export const isAnyTurnUnderWay = () => hasActiveRuns() || sessions.size > 0

/** Nothing runs or waits in it, here or in another program, and no paused turn will go on. */
export function isSessionIdle(sessionId: string): boolean {
  if (sessions.has(sessionId) || hasPausedTurn(sessionId)) return false
  const unlock = lockSession(sessionId)
  unlock?.()
  return unlock !== null
}

export const askerOf = (sessionId: string): TurnAsker | undefined => runningTurn(sessionId)?.asker

const isStranger = ({ kind }: TurnAsker) => kind === 'peer' || kind === 'channel'

/** Empty while the session works for the user, wherever he is: what he is allowed to do himself, no other may. */
export function strangerIn(sessionId: string): string {
  const asker = askerOf(sessionId)
  return asker && isStranger(asker) ? [asker.kind, asker.name, asker.sender].join('\n') : ''
}

/** What he is allowed ends with it. Empty while the session works for the user. */
export const strangersTurnIn = (sessionId: string) => (strangerIn(sessionId) ? runningTurn(sessionId)!.id : '')

/** False when no turn of the session can be stopped from here. */
export function stopSessionTurn(sessionId: string): boolean {
  const turn = runningTurn(sessionId)
  turn?.stop?.()
  return turn?.stop !== undefined
}

// ---- Turns of pages ------------------------------------------------------------------------------------------------

export interface PageTurnRequest {
  sessionId: string
  /** Names the turn when it ends. */
  turnId: string
  /** The task that the page carries out. */
  taskId?: string
  /**
   * A new message when absent; it goes back into the page's queue when another turn has the session. A queued one waits,
   * and so does a paused turn that is taken up again. A recovery only closes what was cut off. The last takes nothing: it
   * learns of the end of the turns that are at work.
   */
  purpose?: 'queued' | 'resume' | 'recovery' | 'awaiting'
  /** Whose task goes on in it, after the page that had paused it was loaded anew. */
  peer?: AskingPeer
}

/** Its page may still take it up again. */
export const hasPausedTurn = (sessionId: string) => pausedTurns.get(sessionId)?.page.aborted === false

/** A stranger's turn would end it, and with it the user's "continue". */
export const hasPausedForUser = (sessionId: string) =>
  hasPausedTurn(sessionId) && !isStranger(pausedTurns.get(sessionId)!.asker)

export interface PageTurnEnd {
  turnId: string
  /** The page can take the turn up again. */
  isPaused?: boolean
  /** Also one that is paused, which outlasts any other end. */
  forGood?: boolean
}

/** Each ends the turn, also one that still waits. */
const pageTurns = new Map<string, (isPaused?: boolean) => void>()

/** By session. Nobody takes such a turn for cut off while its page is there, but a newer message from another page ends it. */
const pausedTurns = new Map<string, { turnId: string; page: AbortSignal; asker: TurnAsker }>()

/** False when one of them is only paused. */
async function awaitTurnsOf(sessionId: string, gone: AbortSignal) {
  const turn = await takeSessionTurn(sessionId, { asker: { kind: 'user' }, signal: gone })
  turn[Symbol.dispose]()
  return !hasPausedTurn(sessionId)
}

/**
 * False when another turn has the session, or has ended the paused one. The page's own turns are its affair, and end when
 * it goes away.
 */
export function beginPageTurn(
  { sessionId, turnId, taskId, purpose, peer }: PageTurnRequest,
  gone: AbortSignal,
  stop?: TurnClaim['stop'],
) {
  if (purpose === 'awaiting') return awaitTurnsOf(sessionId, gone)
  if (purpose === 'recovery' && hasPausedTurn(sessionId)) return false
  const { promise: hasBegun, resolve } = Promise.withResolvers<boolean>()
  let isRunning = false
  const resumed = purpose === 'resume' ? pausedTurns.get(sessionId) : undefined
  const ofTask = taskId ? askerOf(sessionId) : undefined // it may outlast its task, which has the session until then
  const byRecord: TurnAsker = peer ? { kind: 'peer', name: peer.name, sender: peer.id } : { kind: 'user' }
  const asker = (resumed?.turnId === turnId ? resumed.asker : ofTask) ?? byRecord
  const turn = claimSessionTurn(sessionId, {
    asker,
    group: taskId || gone,
    stop,
    start() {
      isRunning = true
      const paused = pausedTurns.get(sessionId)
      resolve(purpose !== 'resume' || paused?.turnId === turnId)
      if (paused?.turnId === turnId || paused?.page !== gone) pausedTurns.delete(sessionId)
    },
  })
  function end(isPaused?: boolean) {
    gone.removeEventListener('abort', onGone)
    pageTurns.delete(turnId)
    if (isPaused) pausedTurns.set(sessionId, { turnId, page: gone, asker })
    turn[Symbol.dispose]()
    resolve(false)
  }
  const onGone = () => end()
  pageTurns.set(turnId, end)
  gone.addEventListener('abort', onGone)
  if (gone.aborted || !(isRunning || purpose === 'queued' || purpose === 'resume')) end()
  return hasBegun
}

/** Answers whether this has ended a paused turn. It has not when a newer message from another page did so before. */
export function endPageTurn({ turnId, isPaused, forGood }: PageTurnEnd): boolean {
  const paused = forGood ? [...pausedTurns].find(([, paused]) => paused.turnId === turnId) : undefined
  if (paused) pausedTurns.delete(paused[0])
  pageTurns.get(turnId)?.(isPaused)
  return paused !== undefined
}
