// The window's side of turn undo: it opens and closes each turn's record and asks for checkpoints and roll-backs. The
// main process keeps the records and does all the file work.

import { factsOf } from '../../../agent/catalog/tool-catalog.ts'
import { writtenFileOf } from '../../../agent/catalog/tool-names.ts'
import { fieldsOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import type { TraceTool } from '../../../foundation/messages/run-events.ts'
import { isRemoteWorkspacePath, parseWorkspaceInput } from '../../../foundation/workspace/target.ts'
import type { GatewayResult } from '../../../gateway/methods.ts'
import { gatewayCall, gwState } from '../../core/gateway.ts'
import { clearArtifacts } from '../../panes/files/lifecycle.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { resolveSessionWorkspacePathSync } from '../../sessions/session-workspace.ts'
import { t } from '../../ui/i18n.ts'
import { releaseTurn, takeIdleSession } from '../reserve-turn.ts'

const NOT_CONNECTED = '未连接 Gateway'
const TIMEOUT_WARNING_EVERY_MS = 120_000

/** The turn in progress of each session. */
const sessionUndoTurnIds = new Map<string, string>()
const batchCaptureInflight = new Set<string>()
const batchCaptureTimeoutWarnAt = new Map<string, number>()
const turnRollbackInflight = new Set<string>()

export interface UndoRefusal {
  ok: false
  error: string
}

export const getUndoTurnIdForSession = (sessionId = currentSessionId) => sessionUndoTurnIds.get(sessionId) ?? null

function forgetTurn(sessionId: string, turnId: string) {
  if (sessionUndoTurnIds.get(sessionId) === turnId) sessionUndoTurnIds.delete(sessionId)
}

// ---- Opening and closing -----------------------------------------------------------------------------------------

function createUndoTurnId() {
  const digits = Array.from({ length: 7 }, () => Math.floor(Math.random() * 36).toString(36))
  return `turn-${Date.now()}-${digits.join('')}`
}

function workspaceFromSessionPath(workspacePath: string | null | undefined) {
  if (!isRemoteWorkspacePath(workspacePath))
    return { workspaceKind: 'local', workspaceRoot: workspacePath?.trim() || null } as const
  const target = parseWorkspaceInput(workspacePath)
  return { workspaceKind: 'ssh', workspaceRoot: target?.kind === 'ssh' ? target.remotePath : '/' } as const
}

export interface TurnUndoStart {
  sessionId: string
  workspacePath?: string | null
}

/** Null when the turn has to run without undo. */
export async function beginTurnUndo({ sessionId, workspacePath }: TurnUndoStart) {
  if (!gwState.authed) return null
  const turnId = createUndoTurnId()
  sessionUndoTurnIds.set(sessionId, turnId)
  const workspace = workspaceFromSessionPath(workspacePath || resolveSessionWorkspacePathSync(sessionId))
  try {
    await gatewayCall('undo.turn_begin', { sessionId, turnId, ...workspace, runWorkspaceRoot: workspacePath })
    return turnId
  } catch (error) {
    console.warn('undo.turn_begin 失败:', error)
    forgetTurn(sessionId, turnId)
    return null
  }
}

/** Of the turn that a crash has left open. */
export async function openUndoTurnId(sessionId: string): Promise<string | undefined> {
  const open = await gatewayCall('undo.open_turn', { sessionId }).catch(() => null)
  return open?.turnId
}

export async function finalizeTurnUndo(turnId: string, sessionId = currentSessionId) {
  if (!gwState.authed) return
  forgetTurn(sessionId, turnId)
  try {
    await gatewayCall('undo.turn_finalize', { sessionId, turnId })
  } catch (error) {
    console.warn('undo.turn_finalize 失败:', error)
  }
}

export interface PlanApplyCapture {
  sessionId: string
  turnId: string
  paths: string[]
  /** The apply is over, and has written these paths. */
  written?: boolean
}

/** Before a plan's changes are applied and again after it, so that taking the turn back takes them back too. */
export async function capturePlanApplyForUndo(capture: PlanApplyCapture) {
  const workspaceRoot = resolveSessionWorkspacePathSync(capture.sessionId) ?? undefined
  try {
    await gatewayCall('undo.capture_plan_apply', { ...capture, workspaceRoot, runWorkspaceRoot: workspaceRoot })
  } catch (error) {
    console.warn('undo.capture_plan_apply 失败:', error)
  }
}

export function clearSessionUndo(sessionId: string) {
  sessionUndoTurnIds.delete(sessionId)
  // What is left of a deleted session is never asked for again.
  if (gwState.authed) gatewayCall('undo.session_clear', { sessionId }).catch(() => {})
}

// ---- Checkpoints -------------------------------------------------------------------------------------------------

type BatchTool = Pick<TraceTool, 'name' | 'toolArgs'>

function extractUndoTouchPathsFromTools(tools: readonly BatchTool[]) {
  const touchPaths = tools.map(({ name, toolArgs }) => writtenFileOf(name, toolArgs).trim()).filter(Boolean)
  return { touchPaths, fullSnapshot: tools.some(({ name }) => factsOf(name).runsCommand) }
}

export interface BatchCheckpointRequest {
  sessionId: string
  /** Left out: the session's turn in progress. */
  turnId?: string | null
  round: number
  tools?: readonly BatchTool[]
  runWorkspaceRoot?: string | null
}

/** Null when the batch gets no checkpoint; the turn can still be taken back whole. */
export async function captureTurnBatchCheckpoint({ tools = [], ...request }: BatchCheckpointRequest) {
  const turnId = request.turnId || getUndoTurnIdForSession(request.sessionId)
  const key = `${request.sessionId}:${turnId}`
  if (!gwState.authed || !turnId || batchCaptureInflight.has(key)) return null
  batchCaptureInflight.add(key)
  try {
    return await gatewayCall('undo.capture_batch', { ...request, turnId, ...extractUndoTouchPathsFromTools(tools) })
  } catch (error) {
    if (fieldsOf(error).code === 'RPC_TIMEOUT') warnOfSlowCapture(request.sessionId)
    else console.warn('undo.capture_batch 失败:', error)
    return null
  } finally {
    batchCaptureInflight.delete(key)
  }
}

function warnOfSlowCapture(sessionId: string) {
  if (Date.now() - (batchCaptureTimeoutWarnAt.get(sessionId) ?? 0) < TIMEOUT_WARNING_EVERY_MS) return
  batchCaptureTimeoutWarnAt.set(sessionId, Date.now())
  console.warn('undo 批次 checkpoint 较慢或超时，中间轮次 checkpoint 可能缺失（整轮撤回仍可用）')
}

// ---- The way back ------------------------------------------------------------------------------------------------

async function canRollbackTurn(turnId: string, sessionId: string) {
  const { can, reason } = await gatewayCall('undo.can_rollback', { sessionId, turnId })
  return { canRollbackFiles: can, reason: reason ?? '' }
}

/** Only a closed turn can be taken back, so one that is still open is closed first. Rejects when nobody can tell. */
export async function prepareTurnForWithdraw(turnId: string, sessionId: string) {
  const answer = await canRollbackTurn(turnId, sessionId)
  if (answer.canRollbackFiles) return answer
  await finalizeTurnUndo(turnId, sessionId)
  return canRollbackTurn(turnId, sessionId)
}

/** Never fails: a refusal of the main process is an answer. */
export async function rollbackTurnFiles(
  turnId: string,
  sessionId: string,
  runWorkspaceRoot: string | null,
): Promise<GatewayResult<'undo.rollback'> | UndoRefusal> {
  const key = `${sessionId}:${turnId}`
  if (!gwState.authed) return { ok: false, error: NOT_CONNECTED }
  if (turnRollbackInflight.has(key)) return { ok: false, error: '文件恢复正在进行中' }
  turnRollbackInflight.add(key)
  try {
    return await gatewayCall('undo.rollback', { sessionId, turnId, runWorkspaceRoot })
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  } finally {
    turnRollbackInflight.delete(key)
  }
}

/** The turn's files stay as they are, and no longer keep the turns before it from being taken back. */
export async function leaveTurnFiles(turnId: string, sessionId: string) {
  await gatewayCall('undo.rollback_commit', { sessionId, turnId })
}

/** The turn's record stays as it is. Rejects when the main process refuses. */
export async function rollbackToBatchCheckpoint(
  turnId: string,
  batchId: string,
  sessionId = currentSessionId,
  runWorkspaceRoot?: string | null,
): Promise<GatewayResult<'undo.rollback_batch'> | UndoRefusal> {
  if (!gwState.authed || !turnId || !batchId) return { ok: false, error: NOT_CONNECTED }
  const place = await takeIdleSession(sessionId)
  if (!place) return { ok: false, error: t('chat_taken') }
  try {
    const result = await gatewayCall('undo.rollback_batch', { sessionId, turnId, batchId, runWorkspaceRoot })
    if (result.restored) clearArtifacts(sessionId)
    return result
  } finally {
    releaseTurn(place)
  }
}
