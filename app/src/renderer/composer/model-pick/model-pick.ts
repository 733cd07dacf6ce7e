// The model and thinking level that each session has picked, and the pick that the composer shows.

import { fieldsOf, isRecord, trimmed } from '../../../foundation/base/unknown-value.ts'
import { normalizeThinkingLevel, type ThinkingLevelId } from '../../../foundation/settings/thinking-effort.ts'
import { emitPageEvent } from '../../core/page-events.ts'
import { readStoredJson, writeStored } from '../../core/stored-keys.ts'
import { parseBuiltinRoute } from '../../models/model-capabilities.ts'
import {
  forgetResolvedModelRoute,
  resolveActiveSessionId,
  resolveContextTierId,
} from '../../models/runtime-settings.ts'
import { hasModels } from '../../models/settings-store.ts'
import { refreshContextProgress } from '../../panes/context/context-estimate.ts'
import { renderComposerPickers } from './pickers.ts'
import { findBuiltinModel } from './supplier-models.ts'

export interface ComposerModelPick {
  autoMode: boolean
  /** "auto", `builtin:<supplierId>:<modelId>` or `custom:<id>`; older picks may name no supplier. */
  selection: string
  thinking: ThinkingLevelId
}

export const AUTO_CHOICE = { autoMode: true, selection: 'auto' } as const

const sessionComposerModelPicks = new Map<string, Readonly<ComposerModelPick>>()
let shownPick: Readonly<ComposerModelPick> = { ...AUTO_CHOICE, thinking: 'default' }

export const isAutoPick = ({ autoMode, selection }: ComposerModelPick) => autoMode || selection === 'auto'

function normalizeComposerModelPick(stored: Record<string, unknown>): ComposerModelPick {
  const autoMode = stored.autoMode !== false
  const selection = trimmed(stored.selection) || (autoMode ? 'auto' : 'builtin:default')
  return { autoMode, selection, thinking: normalizeThinkingLevel(stored.thinking) }
}

const readStoredPicks = () => fieldsOf(readStoredJson('composerModelBySession'))

/** Read anew for each write: the stored map also holds the sessions that this page never opened. */
function storePick(sessionId: string, pick: ComposerModelPick | undefined) {
  if (pick) sessionComposerModelPicks.set(sessionId, pick)
  else sessionComposerModelPicks.delete(sessionId)
  writeStored('composerModelBySession', JSON.stringify({ ...readStoredPicks(), [sessionId]: pick }))
}

function ownPickOf(sessionId: string) {
  if (!sessionComposerModelPicks.has(sessionId)) {
    const stored = readStoredPicks()[sessionId]
    if (isRecord(stored)) sessionComposerModelPicks.set(sessionId, normalizeComposerModelPick(stored))
  }
  return sessionComposerModelPicks.get(sessionId)
}

/** For a session that never picked: the one pick of older versions, else what the composer shows. */
function legacyPick() {
  const stored = readStoredJson('composerModel')
  return isRecord(stored) ? normalizeComposerModelPick(stored) : shownPick
}

export function loadComposerModelPickForSession(sessionId?: string): ComposerModelPick {
  return { ...(ownPickOf(resolveActiveSessionId(sessionId)) ?? legacyPick()) }
}

/** Without an id, the pick that the composer shows. */
export function resolveComposerModelPickForSend(sessionId?: string): ComposerModelPick {
  return sessionId ? loadComposerModelPickForSession(sessionId) : { ...shownPick }
}

function announcePick(sessionId: string) {
  renderComposerPickers()
  emitPageEvent('zolvar:context-tier-change', { contextTierId: resolveContextTierId({ sessionId }), sessionId })
  refreshContextProgress()
}

export function saveComposerModelPick(fields: Partial<ComposerModelPick>, sessionId?: string) {
  const id = resolveActiveSessionId(sessionId)
  shownPick = normalizeComposerModelPick({ ...shownPick, ...fields })
  if (id) storePick(id, shownPick)
  else writeStored('composerModel', JSON.stringify(shownPick))
  announcePick(id)
}

export function activateComposerModelForSession(sessionId: string) {
  shownPick = loadComposerModelPickForSession(sessionId)
  ensureComposerModelPickValid()
  announcePick(sessionId)
}

export function cleanupSessionComposerModelPick(sessionId: string) {
  storePick(sessionId, undefined)
  forgetResolvedModelRoute(sessionId)
}

/**
 * A supplier model that is gone gives way to Auto. One that is only switched off stays picked, and so do all while there
 * is no model whatever: the settings file may be damaged, and be mended.
 */
export function ensureComposerModelPickValid() {
  if (isAutoPick(shownPick) || !parseBuiltinRoute(shownPick.selection) || !hasModels()) return
  const listed = findBuiltinModel(shownPick.selection)
  if (!listed) saveComposerModelPick(AUTO_CHOICE)
  else if (listed.routeKey !== shownPick.selection) saveComposerModelPick({ selection: listed.routeKey })
}
