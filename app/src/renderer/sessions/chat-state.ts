// The session that the chat view shows, its loaded messages, and the live run that each session may have.

import type { MessageMeta } from '../../foundation/messages/message-meta.ts'
import type { AgentRunEvent, LiveRunState, TraceEntry } from '../../foundation/messages/run-events.ts'
import { onStoredByOtherTab, readStored, writeStored } from '../core/stored-keys.ts'
import { switchSessionArtifacts } from '../panes/files/lifecycle.ts'
import { $ } from '../ui/dom.ts'
import { bindComposerDraft, restoreComposerDrafts } from './composer-drafts.ts'

// ---- Elements ----------------------------------------------------------------------------------------------------

export let chatList: HTMLElement
export let chatForm: HTMLFormElement
export let chatInput: HTMLTextAreaElement
export let composerSendBtn: HTMLButtonElement
export let composerBox: HTMLElement

/** Pixels from the bottom within which the chat counts as at the bottom. */
export const CHAT_AUTO_SCROLL_THRESHOLD = 72

export function initChatState() {
  chatList = $('chat-list')
  chatForm = $<HTMLFormElement>('chat-form')
  chatInput = $<HTMLTextAreaElement>('chat-input')
  composerSendBtn = $<HTMLButtonElement>('composer-send-btn')
  composerBox = $('composer-box')
  currentSessionId = readStored('activeSession') || LEGACY_SESSION
  messagesOwnerSessionId = currentSessionId
  restoreComposerDrafts(currentSessionId)
  onStoredByOtherTab('activeSession', () => addEventListener('pagehide', storeActiveSession))
}

/** A tab that is loaded again shows its own conversation, not the one that was opened last in another tab. */
const storeActiveSession = () => writeStored('activeSession', currentSessionId)

// ---- The viewed session ------------------------------------------------------------------------------------------

/** Stands for the viewed session while there is no real one. */
export const LEGACY_SESSION = 'default'

export let currentSessionId = LEGACY_SESSION

export function setCurrentSessionId(id: string) {
  const previous = currentSessionId
  currentSessionId = id
  switchSessionArtifacts(previous)
  bindComposerDraft(id)
  storeActiveSession()
}

let sessionSwitchGeneration = 0

export const bumpSessionSwitchGeneration = () => ++sessionSwitchGeneration

/** Asked after each wait. Work that belongs to no switch has no generation and is never overtaken. */
export const isActiveSessionSwitch = (gen?: number | null) =>
  (gen ?? sessionSwitchGeneration) === sessionSwitchGeneration

// ---- The message window ------------------------------------------------------------------------------------------

/** The stored facts of a message, and those that its turn gathers for the footer. */
export interface ViewMessageMeta extends MessageMeta {
  modeLabel?: string
  undoFinalized?: boolean
  planId?: string
}

export interface ViewMessage {
  /** The ledger's row; absent until a message sent from this view has been stored. */
  id?: number
  localMsgId?: number
  role: 'user' | 'assistant'
  /** The stored text, with its envelope. */
  content: string
  /** What a user bubble shows. */
  displayContent?: string
  meta?: ViewMessageMeta
  reasoning?: string
  created_at?: number
  /** The thinking of a reply that finished in this view; never stored. */
  transientTrace?: TraceEntry[]
  /** The reply's turn was stopped or has failed. Known of replies that ended in this view. */
  cutShort?: boolean
  /** The ledger did not take it: it was full, locked, or away with its core. */
  isUnsaved?: boolean
}

/** Oldest first. Only ever changed in place. */
export const messages: ViewMessage[] = []

/** Lags behind the viewed session while a switch is loading. */
let messagesOwnerSessionId = LEGACY_SESSION

/** Rows and owner change in one step, so that nobody sees a half-replaced window. */
export function replaceMessageWindow(sessionId: string, rows: readonly ViewMessage[]) {
  messages.splice(0, messages.length, ...rows)
  messagesOwnerSessionId = sessionId
}

export const messagesBelongToSession = (sessionId: string) => sessionId === messagesOwnerSessionId

/** A run asks this before it changes rows of the window. */
export const canMutateViewMessages = (sessionId: string) =>
  sessionId === currentSessionId && messagesBelongToSession(sessionId)

// ---- Live runs ---------------------------------------------------------------------------------------------------

export interface SessionActiveRun extends LiveRunState {
  /** Events that carry another id are stale. */
  runId: string
  trace: TraceEntry[]
  streamContent: string
  /** Re-pointed whenever the list is drawn anew. */
  placeholderEl: HTMLElement | null
  /** The task of the agent service that the run serves; empty for the user's own sends. */
  agentServiceRequestId: string
  /** Null for a run of the main process, which is stopped there. */
  abortController: AbortController | null
  /** Wins over every other source of the session's workspace. */
  workspacePath: string | null
  undoTurnId?: string | null
  /** Grows while the turn runs. */
  turnMeta?: ViewMessageMeta
  inBackground?: boolean
  stopRequested?: boolean
  /** What stop and failure fall back to. */
  lastDisplayedTrace?: TraceEntry[]
  /** The model has answered while acceptance checks still run. */
  loopReturned?: boolean
  /** The ledger id of the turn's user message, for the running checkpoints of its trace. */
  ensureUserLocalMsgId?: () => Promise<number | null>
  /** Set by whoever writes the run's final state; no running checkpoint follows. */
  traceCheckpointClosed?: boolean
}

/** A newer run replaces its session's entry, so whoever closes a run checks the run id first. */
export const sessionActiveRuns = new Map<string, SessionActiveRun>()

export function isSessionSending(sessionId: string) {
  const live = sessionActiveRuns.get(sessionId)
  return live !== undefined && !live.finished
}

/** Sends that were admitted and have no live run yet. A stop aborts the controller, which their run then takes over. */
export const startingSends = new Map<string, AbortController>()

/** Sessions of which a turn is being taken back. What the user sends meanwhile waits in the queue. */
export const withdrawingSessions = new Set<string>()

export const isSessionBusy = (sessionId: string) =>
  startingSends.has(sessionId) || withdrawingSessions.has(sessionId) || isSessionSending(sessionId)

export const isCurrentSessionSending = () => isSessionSending(currentSessionId)

export const getSessionAbortSignal = (sessionId: string) => sessionActiveRuns.get(sessionId)?.abortController?.signal

export function isStaleSessionRunEvent(
  live: SessionActiveRun | undefined,
  eventOrRunId: Pick<AgentRunEvent, 'runId'> | string | null | undefined,
) {
  const runId = typeof eventOrRunId === 'string' ? eventOrRunId : eventOrRunId?.runId
  return Boolean(live?.runId && runId && live.runId !== runId)
}

export function setSessionLastTrace(sessionId: string, trace: readonly TraceEntry[]) {
  const live = sessionActiveRuns.get(sessionId)
  if (live) live.lastDisplayedTrace = [...trace]
}
