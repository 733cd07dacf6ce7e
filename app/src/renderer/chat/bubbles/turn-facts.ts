// What is known about a turn from its two messages: its model and time, its text, and whether it can be taken back.

import { trimmed } from '../../../foundation/base/unknown-value.ts'
import { unpackMessageMeta } from '../../../foundation/messages/message-meta.ts'
import { isCurrentSessionSending, messages, type ViewMessage, type ViewMessageMeta } from '../../sessions/chat-state.ts'
import { getUnansweredPause } from '../../turn/continue-state.ts'

export interface TurnFooterMeta extends ViewMessageMeta {
  modeLabel: string
  modelLabel: string
  ts: number
}

export interface CheckpointRestore {
  undoTurnId: string
  checkpointRestore: true
}

const humanizeModelId = (id: string) =>
  id
    .split(/[-_.]+/)
    .filter(Boolean)
    .map((piece) => piece.charAt(0).toUpperCase() + piece.slice(1))
    .join(' ')

/** Empty for a turn whose model nobody knows any more. */
export const formatModelFooterLabel = (modelId?: string | null) => humanizeModelId(trimmed(modelId))

export const normalizeTurnFooterMeta = (meta: ViewMessageMeta, row?: ViewMessage): TurnFooterMeta => ({
  ...meta,
  modeLabel: meta.modeLabel || 'Agent',
  modelLabel: meta.modelLabel || formatModelFooterLabel(meta.modelId),
  ts: meta.ts || row?.created_at || Date.now(),
})

const storedMetaOf = (row?: ViewMessage) => row && unpackMessageMeta(row.content).meta

function replyTo(index: number) {
  const next = messages[index + 1]
  return next?.role === 'assistant' ? next : undefined
}

/** The facts of a turn are stored with its reply; what the question's row says wins. */
export const resolveUserFooterMeta = (row: ViewMessage, index: number) =>
  normalizeTurnFooterMeta({ ...storedMetaOf(replyTo(index)), ...storedMetaOf(row), ...row.meta }, row)

/** What the user typed, without the names of attachments where they can be told apart. */
export function resolveUserTurnCopyText(row: ViewMessage, meta?: ViewMessageMeta) {
  const stored = unpackMessageMeta(row.content)
  const shown = row.displayContent
  const texts = [{ ...meta, ...row.meta }.inputText, stored.meta?.inputText, stored.content]
  return [...texts, shown?.replace(/(?:^|\n)📎.*$/, ''), shown].map(trimmed).find(Boolean) ?? ''
}

/** It comes into the conversation by itself, and has no record of files: what the user asked before can still be taken back. */
export const isReminder = (row: ViewMessage) => row.role === 'user' && storedMetaOf(row)?.trigger?.kind === 'schedule'

const getLastUserMessageIndex = () => messages.findLastIndex((row) => row.role === 'user' && !isReminder(row))

function isWithdrawableTurn(index: number, { undoTurnId, undoFinalized, inputText, attachments }: ViewMessageMeta) {
  const answered = Boolean(replyTo(index) ?? getUnansweredPause())
  if (undoTurnId) return undoFinalized || answered
  return answered && (inputText !== undefined || Boolean(attachments?.length))
}

export function canWithdrawUserTurn(index: number) {
  const row = messages[index]
  if (!row || isCurrentSessionSending() || index !== getLastUserMessageIndex()) return false
  return isWithdrawableTurn(index, resolveUserFooterMeta(row, index))
}

/** The record of the turn that the message belongs to. A question that was loaded from the ledger does not know it. */
export const undoTurnIdOf = (row?: ViewMessage) => row?.meta?.undoTurnId || storedMetaOf(row)?.undoTurnId || undefined

/** What lets a thinking area offer to restore the files as they were before a round. */
export const checkpointRestoreOf = (undoTurnId?: string | null): CheckpointRestore | null =>
  undoTurnId ? { undoTurnId, checkpointRestore: true } : null

/** Only the newest reply offers it. It knows its own turn, which a question that a goal has gone on from does not. */
export const resolveCheckpointRestoreForAssistant = (index: number) =>
  index === messages.length - 1 ? checkpointRestoreOf(undoTurnIdOf(messages[index])) : null
