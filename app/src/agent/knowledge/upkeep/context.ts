// What every step of a consolidation reaches the rest of the program through.
import type { Log } from '../../../foundation/logs/log.ts'
import type { AgentLimits } from '../../../foundation/settings/agent-limits-schema.ts'
import type { GatewayCaller } from '../../../gateway/methods.ts'
import type { SharedMemoryService } from '../../../services/memory-shared/shared-memory-service.ts'

/** Made anew for each run. */
export interface KnowledgeContext {
  gateway: GatewayCaller
  userData: string
  sharedMemory: SharedMemoryService
  log: Pick<Log, 'warn'>
  limits: AgentLimits
  /** '' when the run concerns only the user's own memory. */
  workspacePath: string
  /** '' for a periodic run, which spans sessions. */
  sessionId: string
}
