// From a session's pick to the model, route, endpoint and thinking value of one send.

import { type ApiConfig, isNonChatModality, type ModelModality } from '../../../foundation/settings/model-api-config.ts'
import {
  isThinkingSupported,
  thinkingEffortValue,
  thinkingSupportFromSettings,
} from '../../../foundation/settings/thinking-effort.ts'
import {
  getSupplierModelModality,
  modelSupportsMultimodalInSettings,
  parseBuiltinRoute,
} from '../../models/model-capabilities.ts'
import type { ComposerSupplierModel } from '../../models/model-lookups.ts'
import {
  getBuiltinApiConfig,
  getCustomModelApiConfig,
  getSupplierById,
  getTextModelId,
} from '../../models/model-lookups.ts'
import type { PageCustomModel } from '../../models/normalize-settings.ts'
import { noteResolvedModelRoute } from '../../models/runtime-settings.ts'
import { settings } from '../../models/settings-store.ts'
import { getPendingAttachments } from '../../sessions/composer-drafts.ts'
import { isImageAttachment } from '../attachments/pending-attachment.ts'
import type { ComposerModelPick } from './model-pick.ts'
import { isAutoPick, resolveComposerModelPickForSend } from './model-pick.ts'
import { findBuiltinModel, getEnabledBuiltinModels, isBuiltinModelEnabled } from './supplier-models.ts'

/**
 * A send goes from pick to result in one direction: modelOfPick turns the pick into one of these,
 * falling back to autoModel or defaultModel where the pick cannot be used, and
 * resolveComposerModelForSend adds the thinking value. The route tells where the model came from:
 * a supplier's routeKey, "custom:" with an id, "default", or one of the first two behind "auto-".
 */
export interface RoutedModel {
  /** Empty when there is none. */
  model: string
  route: string
  apiConfig: ApiConfig
}

export interface ResolvedComposerModel extends RoutedModel {
  /** Empty: the field is not sent. */
  thinkingEffort: string
}

/**
 * The kind is needed only while autoModel filters and ranks the candidates.
 */
interface AutoModelCandidate extends RoutedModel {
  kind: ModelModality
}

export const modelSupportsMultimodal = (model: string, route?: string) =>
  modelSupportsMultimodalInSettings(settings, model, route)

/**
 * This is merely the default for hasImages. A caller that sends something other than the pending
 * attachments has to pass hasImages itself.
 */
export const attachmentNeedsVision = () => getPendingAttachments().some(isImageAttachment)

function supplierCandidate({ id, supplierId, routeKey }: ComposerSupplierModel): AutoModelCandidate {
  const kind = getSupplierModelModality(getSupplierById(supplierId), id)
  return { model: id, route: routeKey, apiConfig: getBuiltinApiConfig(supplierId), kind }
}

function customCandidate({ id, name, kind }: PageCustomModel): AutoModelCandidate {
  // The picker rows and customModelOfPick build the same "custom:" key, so the three must stay
  // alike. The id serves the route, while the name is what goes out as the model.
  const route = `custom:${id}`
  return { model: name, route, apiConfig: getCustomModelApiConfig(route), kind }
}

const defaultModel = (): RoutedModel => ({
  model: getTextModelId(),
  route: 'default',
  apiConfig: getCustomModelApiConfig('default'),
})

/** The order of the settings is the only preference, and pictures the only fact of the turn that counts. */
function autoModel(needsVision: boolean): RoutedModel {
  const candidates = [
    ...getEnabledBuiltinModels().map(supplierCandidate),
    ...settings.customModels.map(customCandidate),
  ]
  // A candidate without an endpoint is dropped here, so the fallback below cannot land on one.
  const usable = candidates.filter(({ apiConfig, kind }) => apiConfig.baseUrl && !isNonChatModality(kind))
  // With a text model listed before a vision model, a turn with pictures takes the second and a
  // turn without takes the first. If no kind fits, the first usable model is taken, so a lone
  // vision model also serves plain text.
  const chosen = usable.find(({ kind }) => (kind === 'vision') === needsVision) ?? usable[0]
  // A custom model with id 7 gets the route "auto-custom:7". The default model keeps its plain
  // route.
  return chosen ? { ...chosen, route: `auto-${chosen.route}` } : defaultModel()
}

const customModelOfPick = ({ selection }: ComposerModelPick) =>
  settings.customModels.find(({ id }) => selection === `custom:${id}`)

function modelOfPick(pick: ComposerModelPick, needsVision: boolean): RoutedModel {
  if (isAutoPick(pick)) return autoModel(needsVision)
  const custom = customModelOfPick(pick)
  if (custom) return customCandidate(custom)
  // Custom models were tried above, so what is no supplier route here is "custom:text" or a custom
  // model that is gone. Both go to the default model if it has a baseUrl, else to the automatic
  // choice.
  if (!parseBuiltinRoute(pick.selection)) return settings.baseUrl ? defaultModel() : autoModel(needsVision)
  const listed = findBuiltinModel(pick.selection)
  // A supplier model that is switched off is treated like one no longer listed, though the pick
  // still names it.
  return listed && isBuiltinModelEnabled(listed) ? supplierCandidate(listed) : autoModel(needsVision)
}

const takesThinkingLevels = (model: string, route: string) =>
  isThinkingSupported(thinkingSupportFromSettings(settings, model, route))

export function resolveComposerModelForSend(
  _text: string,
  { sessionId, hasImages = attachmentNeedsVision() }: { sessionId?: string; hasImages?: boolean } = {},
): ResolvedComposerModel {
  const pick = resolveComposerModelPickForSend(sessionId)
  const { model, route, apiConfig } = modelOfPick(pick, hasImages)
  noteResolvedModelRoute(sessionId, route)
  // Support is judged for the model and route of this send, not for the pick, which may have
  // fallen back to another model.
  const thinkingEffort = takesThinkingLevels(model, route) ? thinkingEffortValue(pick.thinking) : ''
  return { model, route, apiConfig, thinkingEffort }
}

/** Empty under Auto, and for a defined model that is gone. */
export function composerModelIdOfPick(pick: ComposerModelPick): string {
  if (isAutoPick(pick)) return ''
  // A custom model answers with its name, a supplier route with the model id in it. "custom:text"
  // names neither and gives the empty string.
  return customModelOfPick(pick)?.name ?? parseBuiltinRoute(pick.selection)?.modelId ?? ''
}

/** Never under Auto, whose model is not known before a send. */
export const pickTakesThinkingLevels = (pick: ComposerModelPick) =>
  !isAutoPick(pick) && takesThinkingLevels(composerModelIdOfPick(pick), pick.selection)

/** For a run that goes on from a checkpoint. */
export function resolveComposerThinkingEffortForSend(sessionId?: string): string {
  // Only the pick is consulted: no model is resolved and no route is noted, and under Auto the
  // result is empty.
  const pick = resolveComposerModelPickForSend(sessionId)
  return pickTakesThinkingLevels(pick) ? thinkingEffortValue(pick.thinking) : ''
}
