// Small readers of the page's settings: suppliers and their models, the default text model, the endpoint of a route.

import { trimmed } from '../../foundation/base/unknown-value.ts'
import {
  type ApiConfig,
  asConfig,
  type Endpoint,
  endpointOr,
  isNonChatModality,
  isSupplierModelEnabled,
  parseModelRoute,
  type RequestDecorations,
  requestOptionsFrom,
  resolveSupplierApiConfig,
  supplierModelIds,
} from '../../foundation/settings/model-api-config.ts'
import { resolveComposerModelPickForSend } from '../composer/model-pick/model-pick.ts'
import { t } from '../ui/i18n.ts'
import { builtinRouteKey, getSupplierModelModality } from './model-capabilities.ts'
import type { PageSupplier } from './normalize-settings.ts'
import { settings } from './settings-store.ts'

export interface ComposerSupplierModel {
  id: string
  supplierId: string
  supplierName: string
  routeKey: string
}

export interface SelectableModelRoute {
  key: string
  route: string
  model: string
  label: string
}

export const getSupplierById = (id: string) => settings.modelSuppliers.find((supplier) => supplier.id === id) ?? null

export const getCustomModelById = (id: string) => settings.customModels.find((model) => model.id === id) ?? null

export function supplierDisplayName(supplier: Pick<PageSupplier, 'name' | 'baseUrl'> | null): string {
  if (supplier?.name) return supplier.name
  const address = supplier?.baseUrl.trim()
  if (!address) return t('supplier_unnamed')
  const host = URL.parse(address)?.hostname ?? address.replace(/^https?:\/\//i, '').split('/')[0]
  return host || address
}

/** -1: no choice was ever made, so every model is enabled. */
export function countSupplierEnabledModels({ enabledModels }: Pick<PageSupplier, 'enabledModels'>): number {
  const switches = Object.values(enabledModels)
  return switches.length ? switches.filter(Boolean).length : -1
}

export const getTextModelId = (of = settings) => trimmed(of.textModel || of.model)

/** The row brings the user's own headers and user agent. */
const apiConfigOf = ({ baseUrl, apiKey }: Endpoint, row: RequestDecorations) =>
  asConfig(baseUrl, apiKey, '', requestOptionsFrom(row))

/** Empty for an unknown id; without one, the first supplier that has address and key. */
export const getBuiltinApiConfig = (supplierId?: string) => resolveSupplierApiConfig(settings, supplierId)

function customModelOfRoute(route: string) {
  const parsed = parseModelRoute(route)
  return parsed.kind === 'custom' ? getCustomModelById(parsed.customId) : null
}

const getSelectedCustomModel = () => customModelOfRoute(resolveComposerModelPickForSend().selection)

/** Of a supplier's route only its kind counts here: who knows the supplier asks `getBuiltinApiConfig`. */
export function getCustomModelApiConfig(route = ''): ApiConfig {
  const named = customModelOfRoute(route)
  if (named) return apiConfigOf(named, named)
  if (parseModelRoute(route).kind === 'builtin') return getBuiltinApiConfig()
  const selected = getSelectedCustomModel()
  return selected ? apiConfigOf(endpointOr(selected, settings), selected) : apiConfigOf(settings, settings)
}

export function supplierModelOf(supplier: PageSupplier, id: string): ComposerSupplierModel {
  const supplierName = supplierDisplayName(supplier)
  return { id, supplierId: supplier.id, supplierName, routeKey: builtinRouteKey(supplier.id, id) }
}

/** The models that the supplier has a switch for, on or off, in the user's order. */
export const switchedModelIds = (supplier: PageSupplier) =>
  supplierModelIds(supplier).filter((id) => Object.hasOwn(supplier.enabledModels, id))

export function builtinModelsFromSavedSuppliers(): ComposerSupplierModel[] {
  return settings.modelSuppliers.flatMap((supplier) =>
    switchedModelIds(supplier).map((id) => supplierModelOf(supplier, id)),
  )
}

/** The models that a background task may be bound to. */
export function listSelectableModelRoutes(): SelectableModelRoute[] {
  const routes = new Map<string, SelectableModelRoute>()
  const add = (route: string, model: string, owner: string) => {
    if (!routes.has(route)) routes.set(route, { key: route, route, model, label: `${owner} · ${model}` })
  }
  for (const { id, supplierId, supplierName, routeKey } of builtinModelsFromSavedSuppliers()) {
    const supplier = getSupplierById(supplierId)
    if (isSupplierModelEnabled(supplier, id) && !isNonChatModality(getSupplierModelModality(supplier, id)))
      add(routeKey, id, supplierName)
  }
  for (const { id, name, kind } of settings.customModels)
    if (!isNonChatModality(kind)) add(`custom:${id}`, name, t('custom_model_owner'))
  return [...routes.values()]
}
