// The supplier models that the composer knows, with what older versions left about them in the page's storage.

import { fieldsOf, listOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { isSupplierModelEnabled } from '../../../foundation/settings/model-api-config.ts'
import { readStoredJson, removeStored } from '../../core/stored-keys.ts'
import { parseBuiltinRoute } from '../../models/model-capabilities.ts'
import type { ComposerSupplierModel } from '../../models/model-lookups.ts'
import { builtinModelsFromSavedSuppliers, getSupplierById, supplierModelOf } from '../../models/model-lookups.ts'
import { saveSettings, settings } from '../../models/settings-store.ts'
import { ensureComposerModelPickValid } from './model-pick.ts'
import { renderComposerPickers } from './pickers.ts'

const COMPOSER_MODEL_CACHE_TTL_MS = 12 * 60 * 60 * 1000

/** Switched on or off, in the order of the settings. */
export let builtinModels: readonly ComposerSupplierModel[] = []

export const isBuiltinModelEnabled = ({ supplierId, id }: ComposerSupplierModel) =>
  isSupplierModelEnabled(getSupplierById(supplierId), id)

export const getEnabledBuiltinModels = () => builtinModels.filter(isBuiltinModelEnabled)

/** For a route that names no supplier, the first that lists the model. */
export function findBuiltinModel(route: string) {
  const named = parseBuiltinRoute(route)
  return builtinModels.find(
    ({ id, supplierId }) => id === named?.modelId && supplierId === (named.supplierId || supplierId),
  )
}

function builtinModelsFromLegacyCache(): ComposerSupplierModel[] {
  const { suppliers, at, fingerprint } = fieldsOf(readStoredJson('composerBuiltinCache'))
  const current = settings.modelSuppliers.map(({ id, baseUrl, apiKey }) => `${id}:${baseUrl}::${apiKey.slice(0, 8)}`)
  if (Date.now() - (Number(at) || 0) > COMPOSER_MODEL_CACHE_TTL_MS || fingerprint !== current.join('|')) return []
  return settings.modelSuppliers.flatMap((supplier) =>
    listOf(fieldsOf(suppliers)[supplier.id])
      .map((entry) => trimmed(fieldsOf(entry).id))
      .filter(Boolean)
      .map((id) => supplierModelOf(supplier, id)),
  )
}

export function loadBuiltinModels() {
  const saved = builtinModelsFromSavedSuppliers()
  builtinModels = saved.length ? saved : builtinModelsFromLegacyCache()
}

/** After every change of the settings. */
export function refreshComposerBuiltinModels() {
  loadBuiltinModels()
  ensureComposerModelPickValid()
  renderComposerPickers()
}

/** The old switches stay in the storage until a supplier has taken them over. */
export async function migrateLegacyBuiltinEnabledToSuppliers() {
  const enabledModels = fieldsOf(readStoredJson('composerBuiltinEnabled'))
  if (Object.keys(enabledModels).length) {
    const [first, ...others] = settings.modelSuppliers
    if (!first) return
    const isTaken =
      Object.keys(first.enabledModels).length > 0 ||
      (await saveSettings({ ...settings, modelSuppliers: [{ ...first, enabledModels }, ...others] }))
    if (!isTaken) return
  }
  removeStored('composerBuiltinEnabled')
}
