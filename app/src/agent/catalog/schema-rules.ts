// Evaluates the conditions in a tool's schema (`allOf`, `anyOf`, `if`/`then`, `not`) against the arguments of a call.
import { fieldsOf, isRecord } from '../../foundation/base/unknown-value.ts'
import type { JsonSchema } from '../../foundation/llm/tool-def.ts'
import { typeOk } from '../../foundation/llm/typed-args.ts'
import type { ToolArgs } from './tool-names.ts'

/** Whether a call's arguments are acceptable, and if not, what the model is told. */
export type ToolArgsVerdict = { ok: true } | ToolArgsRefusal
/**
 * `field` is filled in by checkClause when one field is at fault, with a dotted name for a nested
 * one. Other refusals leave it out, so readers must cope without it.
 */
export interface ToolArgsRefusal {
  ok: false
  error: string
  errorCode: string
  retryable: boolean
  suggestedFix?: string
  field?: string
}

/**
 * One shared object answers every accepted call in this module, so a caller must not alter the
 * verdict it receives.
 */
const ACCEPTED: ToolArgsVerdict = { ok: true }

/**
 * Refusals start as not retryable; a caller that wants otherwise spreads the result and overrides
 * it. An absent or empty hint leaves the key out altogether.
 */
export function refuse(errorCode: string, error: string, suggestedFix?: string): ToolArgsRefusal {
  return { ok: false, error, errorCode, retryable: false, ...(suggestedFix ? { suggestedFix } : {}) }
}

/** Fields in which an empty text is a value: an empty file, or a plan that follows the open workspace. */
const BLANK_OK: ReadonlySet<string> = new Set([
  'content',
  'text',
  'body',
  'patch',
  'diff',
  'command',
  'note',
  'workspace',
])

/**
 * Zero, false and empty lists count as present. Text of nothing but whitespace does not, except in
 * the BLANK_OK fields, whose names are compared in lower case.
 */
export function present(args: ToolArgs, field: string): boolean {
  const value = args[field]
  if (value === undefined || value === null) return false
  return typeof value !== 'string' || value.trim() !== '' || BLANK_OK.has(field.toLowerCase())
}

/**
 * The path test looks for a substring and runs first, so filePath gives MISSING_PATH. Content
 * names must match whole: text gives MISSING_CONTENT, but newText gives MISSING_ARG.
 */
export function missingCodeFor(field: string): 'MISSING_PATH' | 'MISSING_CONTENT' | 'MISSING_ARG' {
  const name = field.toLowerCase()
  if (name.includes('path') || name === 'dir' || name === 'file') return 'MISSING_PATH'
  return name === 'content' || name === 'text' || name === 'body' ? 'MISSING_CONTENT' : 'MISSING_ARG'
}

/** Whether one value satisfies the schema of its field. */
function fieldMatches(value: unknown, spec: JsonSchema | undefined): boolean {
  if (!isRecord(spec)) return true
  // A value that satisfies the negated schema fails. An empty `not` would therefore reject
  // everything, because an empty schema accepts everything.
  if (isRecord(spec.not) && fieldMatches(value, spec.not)) return false
  // Testing for the key instead of its value keeps a const of null or false effective. Comparison
  // is by identity, so an object never equals a const written as an object.
  if (Object.hasOwn(spec, 'const') && value !== spec.const) return false
  if (Array.isArray(spec.enum) && !spec.enum.includes(value)) return false
  return typeof spec.type !== 'string' || typeOk(value, spec.type)
}

/** Whether the arguments satisfy a condition. A field that is not given fails only where it is required. */
function matches(args: ToolArgs, schema: JsonSchema | undefined): boolean {
  // A missing schema holds. evaluateRules and checkClause test for a record before they use a
  // condition or a `not`, so that absence is not mistaken for a match.
  if (!isRecord(schema)) return true
  const { not, anyOf, required, properties }: JsonSchema = schema
  if (isRecord(not) && matches(args, not)) return false
  if (anyOf?.length && !anyOf.some((alternative) => matches(args, alternative))) return false
  if (required?.some((field) => !present(args, field))) return false
  // Absent fields pass, so a condition {action: const "add"} also holds when action is missing,
  // unless it is listed in `required`. Under `not` this turns round: the negation of that
  // condition then fails for a call without action.
  return Object.entries(properties ?? {}).every(
    ([field, spec]) => !present(args, field) || fieldMatches(args[field], spec),
  )
}

/**
 * Words only const, enum and negated enum, for use in messages. Other constraints add nothing, and
 * if no part remains the result is empty and checkClause drops the parenthesis.
 */
function describeCondition(condition: JsonSchema): string {
  const parts = Object.entries(condition.properties ?? {}).flatMap(([field, spec]) => {
    if (Object.hasOwn(spec, 'const')) return `${field}=${spec.const}`
    if (spec.enum) return `${field} 属于 ${spec.enum.join('/')}`
    return spec.not?.enum ? `${field} 不是 ${spec.not.enum.join('/')}` : []
  })
  return parts.join(' 且 ')
}

/**
 * Required lists [a, b] and [c] come out as "a + b 或 c". An alternative without a required list
 * shows as "?".
 */
function describeAlternatives(alternatives: readonly JsonSchema[]): string {
  return alternatives.map(({ required }) => (required ? required.join(' + ') : '?')).join(' 或 ')
}

/**
 * Missing fields are reported before alternatives, exclusions and values, so the model first hears
 * what to add. An empty condition stands for a clause that applies unconditionally and leaves the
 * messages without a suffix.
 */
function checkClause(tool: string, args: ToolArgs, clause: JsonSchema, condition: string): ToolArgsVerdict {
  const when = condition && `（${condition} 时）`
  for (const field of clause.required ?? []) {
    if (!present(args, field)) return { ...refuse(missingCodeFor(field), `${tool} 缺少 ${field}${when}`), field }
  }
  if (clause.anyOf?.length && !clause.anyOf.some((alternative) => matches(args, alternative))) {
    return refuse('MISSING_ARG', `${tool} 需要 ${describeAlternatives(clause.anyOf)} 之一${when}`)
  }
  if (isRecord(clause.not) && matches(args, clause.not)) {
    return refuse('INVALID_ARG', `${tool} 的这组参数互斥${when}`)
  }
  for (const [field, spec] of Object.entries(clause.properties ?? {})) {
    if (!present(args, field)) continue
    const value = args[field]
    // A property with its own `required` list is checked one level deep: it must be an object
    // holding those fields. The types of the inner fields are not examined on this path.
    if (spec.required?.length) {
      if (!isRecord(value)) return { ...refuse('INVALID_ARG', `${tool} 的 ${field} 应该是对象${when}`), field }
      const missing = spec.required.find((inner) => !present(value, inner))
      if (missing !== undefined) {
        const inner = `${field}.${missing}`
        return { ...refuse(missingCodeFor(missing), `${tool} 缺少 ${inner}${when}`), field: inner }
      }
    } else if (!fieldMatches(value, spec)) {
      return { ...refuse('INVALID_ARG', `${tool} 的 ${field} 取值不合法${when}`), field }
    }
  }
  return ACCEPTED
}

/** The first violation of a tool's `allOf` and `anyOf`. */
export function evaluateRules(
  tool: string,
  params: Pick<JsonSchema, 'allOf' | 'anyOf'>,
  toolArgs: unknown,
): ToolArgsVerdict {
  const args = fieldsOf(toolArgs)
  for (const branch of params.allOf ?? []) {
    if (!isRecord(branch)) continue
    const { if: condition, then: clause }: JsonSchema = branch
    // Skips a branch whose condition does not hold, and one with an `if` but no usable `then`.
    // This is also what makes the non-null assertion on the clause below valid. A branch without
    // `if` is itself the clause.
    if (isRecord(condition) && !(isRecord(clause) && matches(args, condition))) continue
    const verdict = isRecord(condition)
      ? checkClause(tool, args, clause!, describeCondition(condition))
      : checkClause(tool, args, branch, '')
    if (!verdict.ok) return verdict
  }
  // The alternatives for the whole tool come last, so a more specific complaint from a conditional
  // branch takes precedence.
  if (params.anyOf?.length && !params.anyOf.some((alternative) => matches(args, alternative))) {
    return refuse('MISSING_ARG', `${tool} 需要 ${describeAlternatives(params.anyOf)} 之一`)
  }
  return ACCEPTED
}
