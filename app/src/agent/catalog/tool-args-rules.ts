// The argument rules that follow from the tool schemas: required fields, types, allowed values, bounds and conditions.
import { fieldsOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import type { JsonSchema } from '../../foundation/llm/tool-def.ts'
import { typeOk } from '../../foundation/llm/typed-args.ts'
import { evaluateRules, missingCodeFor, present, refuse, type ToolArgsVerdict } from './schema-rules.ts'
import { ALL_KNOWN_TOOLS } from './tool-catalog.ts'

/**
 * In a range, null marks an open end.
 */
export type ToolArgCheck =
  | { kind: 'type'; field: string; type: string }
  | { kind: 'enum'; field: string; values: readonly unknown[] }
  | { kind: 'range'; field: string; min: number | null; max: number | null }

export interface ToolArgRules {
  required: readonly string[]
  checks: readonly ToolArgCheck[]
  allOf?: readonly JsonSchema[]
  anyOf?: readonly JsonSchema[]
}

/**
 * One field can yield several checks, with the type first so that a wrong type is reported before
 * a wrong value. A number with minimum 1 and no maximum gives a type check, then a range with min
 * 1 and max null.
 */
function checksOf(field: string, spec: JsonSchema): ToolArgCheck[] {
  const checks: ToolArgCheck[] = []
  if (typeof spec.type === 'string') checks.push({ kind: 'type', field, type: spec.type })
  if (spec.enum) checks.push({ kind: 'enum', field, values: spec.enum })
  // Comparing with undefined keeps a bound of 0, which a truth test would lose.
  if (spec.minimum !== undefined || spec.maximum !== undefined) {
    checks.push({ kind: 'range', field, min: spec.minimum ?? null, max: spec.maximum ?? null })
  }
  return checks
}

/**
 * Only top-level properties become checks; schemas nested inside them are not descended into.
 */
function rulesOf({ required, properties, allOf, anyOf }: JsonSchema): ToolArgRules {
  return {
    required: required ?? [],
    checks: Object.entries(properties ?? {}).flatMap(([field, spec]) => checksOf(field, spec)),
    ...(allOf?.length ? { allOf } : {}),
    ...(anyOf?.length ? { anyOf } : {}),
  }
}

/**
 * Built once when the module loads, so rules are looked up rather than derived per call. Names
 * must be unique: a later tool of the same name would replace the earlier one's rules.
 */
const RULES: ReadonlyMap<string, ToolArgRules> = new Map(
  ALL_KNOWN_TOOLS.map((tool) => [tool.function.name, rulesOf(tool.function.parameters)]),
)

function failedCheck(name: string, check: ToolArgCheck, value: unknown): ToolArgsVerdict | null {
  const invalid = (error: string) => refuse('INVALID_ARG', `${name} 的 ${check.field} ${error}`)
  switch (check.kind) {
    case 'type':
      return typeOk(value, check.type) ? null : invalid(`应该是 ${check.type}`)
    case 'enum':
      // Matching is strict: the text "1" does not match an allowed number 1.
      return check.values.includes(value)
        ? null
        : invalid(`必须是 ${check.values.join(' / ')}（收到「${textOf(value)}」）`)
    case 'range': {
      // Numeric text is converted, so "5" lies within 1 to 10. Unreadable text becomes NaN, and
      // the finiteness test below also refuses Infinity where an end is open.
      const number = Number(value)
      const inside = number >= (check.min ?? -Infinity) && number <= (check.max ?? Infinity)
      // A value out of range is marked retryable, overriding the default that refuse sets.
      return inside && Number.isFinite(number) ? null : { ...invalid(`超出范围（${textOf(value)}）`), retryable: true }
    }
  }
}

/** The first refusal by the tool's own schema. Names without a schema, such as MCP server tools, pass. */
export function validateToolArgsGenerated(toolName: string, toolArgs: unknown): ToolArgsVerdict {
  const name = trimmed(toolName)
  const rules = RULES.get(name)
  if (!rules) return { ok: true }
  const args = fieldsOf(toolArgs)
  // Presence comes before the value checks. Blank text counts as missing here unless the field
  // permits it.
  for (const field of rules.required) {
    if (!present(args, field)) return refuse(missingCodeFor(field), `${name} 缺少 ${field}`)
  }
  for (const check of rules.checks) {
    const value = args[check.field]
    // Optional fields left null or undefined are skipped, but blank text is not: an empty string
    // in an enum field is refused unless the enum lists it.
    const failure = value === undefined || value === null ? null : failedCheck(name, check, value)
    if (failure) return failure
  }
  // Conditions across fields run last, after each given field has passed its own checks.
  return evaluateRules(name, rules, args)
}
