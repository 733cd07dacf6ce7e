// The arguments of a tool call against the types of the tool's schema.
import { fieldsOf, isRecord, listOf, parseJsonOrUndefined } from '../base/unknown-value.ts'

export function typeOk(value: unknown, type: string): boolean {
  switch (type) {
    case 'array':
      return Array.isArray(value)
    case 'object':
      return isRecord(value)
    case 'number':
      return Number.isFinite(value)
    case 'integer':
      return Number.isInteger(value)
    case 'null':
      return value === null
    default:
      return typeof value === type
  }
}

/**
 * Some services and models send every argument as text, such as `"5"` or `"[1, 2]"`, and `""` or `null` for one that they
 * leave out. What may be a text stays one.
 */
export function readTextArgs(args: Record<string, unknown>, schema: unknown): Record<string, unknown> {
  const properties = fieldsOf(fieldsOf(schema).properties)
  return Object.fromEntries(Object.entries(args).map(([field, value]) => [field, readText(value, properties[field])]))
}

function readText(value: unknown, spec: unknown): unknown {
  const { type, anyOf, nullable } = fieldsOf(spec)
  const types = [type, ...listOf(anyOf).map((alternative) => fieldsOf(alternative).type)]
    .flat()
    .filter((one) => typeof one === 'string')
  if (value === null && types.length && !types.includes('null') && nullable !== true) return undefined
  if (typeof value !== 'string' || !types.length || types.includes('string')) return value
  if (!value.trim()) return undefined
  const read = parseJsonOrUndefined(/^(?:True|False)$/.test(value) ? value.toLowerCase() : value)
  return types.some((one) => typeOk(read, one)) ? read : value
}
