// What a wake needs of the program around it, and where and with which model it runs.
import { resolve } from 'node:path'
import type { PlanRecord } from '../../../agent/plans/plan-record.ts'
import { resolveModelFacts } from '../../../foundation/settings/context-tier.ts'
import { resolveTextApiConfig } from '../../../foundation/settings/model-request-config.ts'
import type { ModelSettings } from '../../../foundation/settings/model-settings.ts'
import type { Services } from '../../services.ts'
import type { AliveNotice } from '../events.ts'
import { workspaceDir } from '../senses/drawer.ts'
import type { AliveSettings } from '../settings.ts'

export interface AliveHost extends Pick<Services, 'userData' | 'gateway' | 'turnContext' | 'toolServices'> {
  log(line: string): void
  listPlans(): readonly PlanRecord[]
  /** Something that the user sees at once. */
  announce(title: string, body: string): void
  onNotice(notice: AliveNotice): void
  /** A wake turn has been stored. */
  onRan(sessionId: string): void
}

/** The one folder that a wake turn may change. One that does not exist is never replaced by the drawer. */
export const wakeRootOf = (userData: string, { wakeWorkspace }: AliveSettings) =>
  wakeWorkspace ? resolve(wakeWorkspace) : workspaceDir(userData)

/** The label is empty for a route whose model is gone. A model without a declaration sees no images. */
export function modelFacts(models: ModelSettings, route: string) {
  const modelLabel = resolveTextApiConfig(models, { route, strict: true }).model
  const modelVision = !!modelLabel && resolveModelFacts(models, route || modelLabel).modality === 'vision'
  return { modelLabel, modelVision }
}

/** None unless the pet is shown and bound to the heartbeat. */
export function boundPet({ toolServices }: AliveHost) {
  const pet = toolServices.getPetBridge?.()
  return pet?.enabled() ? pet : undefined
}
