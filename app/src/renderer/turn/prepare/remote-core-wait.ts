// A turn's wait for the index engine on its SSH host. It never fails the turn: without the engine the indexes are skipped.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { agentPrepStepDone, agentPrepStepSkip, agentPrepStepStart } from './checklist.ts'

const REMOTE_CORE_PREP_TIMEOUT_MS = 45_000
const REMOTE_CORE_PREP_CONFIGURE_RETRIES = 3
const REMOTE_CORE_READY_TTL_MS = 60_000

/** By workspace. */
const remoteCoreReadyAt = new Map<string, number>()

export const invalidateRemoteCoreReadyCache = () => remoteCoreReadyAt.clear()

export interface RemoteCoreWait {
  sessionId: string
  workspacePath: string
  signal: AbortSignal
  /** The turn is too small to use the indexes. */
  skipWait: boolean
}

export async function waitRemoteCoreForPrep({ sessionId, workspacePath, signal, skipWait }: RemoteCoreWait) {
  if (skipWait) return agentPrepStepSkip(sessionId, 'remote_core', '本轮不依赖远程索引')
  if (Date.now() - (remoteCoreReadyAt.get(workspacePath) ?? 0) < REMOTE_CORE_READY_TTL_MS)
    return agentPrepStepDone(sessionId, 'remote_core')

  agentPrepStepStart(sessionId, 'remote_core')
  const failure = await askHost(sessionId, workspacePath).catch(messageOf)
  if (failure) remoteCoreReadyAt.delete(workspacePath)
  else remoteCoreReadyAt.set(workspacePath, Date.now())
  if (signal.aborted) return // by now the checklist may be that of a newer run
  if (failure) agentPrepStepSkip(sessionId, 'remote_core', failure)
  else agentPrepStepDone(sessionId, 'remote_core')
}

/** Answers why the engine is not ready. */
async function askHost(sessionId: string, workspaceRoot: string): Promise<string | null> {
  const answer = await gatewayCall('index.remote_wait_ready', {
    workspaceRoot,
    sessionId,
    runWorkspaceRoot: workspaceRoot,
    timeoutMs: REMOTE_CORE_PREP_TIMEOUT_MS,
    maxConfigureRetries: REMOTE_CORE_PREP_CONFIGURE_RETRIES,
  })
  if (!answer.ok) return answer.error || '远程 zolvar-core 未就绪'
  if ('heal' in answer) {
    const body = t(
      answer.heal.steps.includes('ssh_reconnected') ? 'turn_remote_healed_ssh' : 'turn_remote_healed_agent',
    )
    showAgentToast(t('turn_remote_healed'), body, { variant: 'info' })
  }
  return null
}
