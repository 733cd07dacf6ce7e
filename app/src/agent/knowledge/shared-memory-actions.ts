// What the buttons of the shared memory's settings page do. None of them fails: each answers.
import { codeOf, messageOf } from '../../foundation/base/unknown-value.ts'
import type { Log } from '../../foundation/logs/log.ts'
import type { SharedMemoryService } from '../../services/memory-shared/shared-memory-service.ts'
import type { SharedMemoryPatch } from '../../services/memory-shared/shared-memory-store.ts'
import type { KnowledgeMaintainer } from './upkeep/maintainer.ts'
import type { SharedConsolidationResult } from './upkeep/shared-memory.ts'

export interface SharedMemoryActionDeps {
  sharedMemory: SharedMemoryService
  /** Only the desktop has one. */
  knowledge?: Pick<KnowledgeMaintainer, 'consolidateSharedMemory'>
  log: Pick<Log, 'warn'>
}

export type SharedMemoryActions = ReturnType<typeof createSharedMemoryActions>

export function createSharedMemoryActions({ sharedMemory, knowledge, log }: SharedMemoryActionDeps) {
  const probe = async () => ({ ok: true as const, probe: await sharedMemory.probe(), status: sharedMemory.getStatus() })

  /** Settings that don't work are saved all the same; the probe tells. */
  async function save(patch: SharedMemoryPatch) {
    try {
      sharedMemory.saveSettings(patch)
    } catch (error) {
      log.warn(`[zolvar:shared-memory] 保存设置失败：${messageOf(error)}`)
      return { ok: false as const, error: messageOf(error) || '保存失败', code: codeOf(error) }
    }
    return probe()
  }

  return {
    status: async () => ({ ok: true as const, ...sharedMemory.getStatus() }),
    save,
    test: sharedMemory.testConnection,
    probe,
    consolidate: async (): Promise<SharedConsolidationResult> =>
      knowledge?.consolidateSharedMemory() ?? { ok: false, error: '归纳器未就绪' },
  }
}
