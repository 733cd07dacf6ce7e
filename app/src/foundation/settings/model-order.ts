// Keeps the order of a supplier's models, which is the user's order of preference, through loading and saving. An object
// lists keys such as "360" first wherever they stood, so a supplier that has any carries its order as `modelOrder`.
import { fieldsOf, isRecord, listOf } from '../base/unknown-value.ts'
import { MODEL_MAPS, type ModelSupplier, supplierModelIds } from './model-api-config.ts'

const NUMBER_RE = /^\d+$/
const STRING_OR_KEY_RE = /"((?:[^"\\]|\\.)*)"(\s*:)?/g

const suppliersOf = (settings: unknown) => listOf(fieldsOf(settings).modelSuppliers).map(fieldsOf)

export function parseKeepingModelOrder(text: string): unknown {
  const settings: unknown = JSON.parse(text)
  if (!/"\d+"\s*:/.test(text)) return settings
  // With a sign in front no key is a number, so this reading has them as they stand in the text.
  const marked = suppliersOf(
    JSON.parse(
      text.replace(STRING_OR_KEY_RE, (whole, key, colon) =>
        colon && NUMBER_RE.test(key) ? `"\\u0000${key}":` : whole,
      ),
    ),
  )
  for (const [at, supplier] of suppliersOf(settings).entries()) {
    const ids = MODEL_MAPS.flatMap((map) => Object.keys(fieldsOf(marked[at]?.[map])))
    if (ids.some((id) => id.startsWith('\0'))) supplier.modelOrder = [...new Set(ids.map((id) => id.replace('\0', '')))]
  }
  return settings
}

/** For `JSON.stringify`: the order goes back into the maps, and the field is not written. */
export function inModelOrder(_key: string, value: unknown): unknown {
  if (!isRecord(value) || !Array.isArray(value.modelOrder)) return value
  const ids = supplierModelIds(value as unknown as ModelSupplier)
  const { modelOrder: _order, ...supplier } = value
  for (const name of MODEL_MAPS) {
    const map = supplier[name]
    if (isRecord(map)) supplier[name] = new Proxy(map, { ownKeys: () => ids.filter((id) => Object.hasOwn(map, id)) })
  }
  return supplier
}
