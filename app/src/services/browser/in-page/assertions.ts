// Assertions about a page: the list as the model writes it, and the verdict. Assertions that fail are no error.

import { codedError } from '../../../foundation/base/coded-error.ts'
import { fieldsOf, listOf, textOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { parseRef, REF_FORMAT_HINT } from '../element-refs.ts'
import type { Engine } from '../engine-target.ts'
import type { Failure } from './reports.ts'
import { builderOf } from './scripts.ts'

const ASSERTION_KINDS = ['visible', 'hidden', 'text', 'value', 'count', 'url'] as const
const MAX_ASSERTIONS = 20

export type ElementName = { ref: string } | { selector: string }
export type TextMatch = { expected: string; match: 'equals' | 'contains' }

export type Assertion = { id: string } & (
  | ({ kind: 'visible' | 'hidden' } & ElementName)
  | ({ kind: 'text' | 'value' } & ElementName & TextMatch)
  | { kind: 'count'; selector: string; expected: number; op: 'equals' | 'gte' | 'lte' }
  | ({ kind: 'url' } & TextMatch)
)

export interface AssertionRow {
  id: string
  kind: Assertion['kind']
  pass: boolean
  expected?: string | number
  actual: string
  /** Of the exception that checking it threw. */
  message?: string
}

export type ExpectReport =
  | { ok: true; url: string; total: number; passed: number; failed: number; results: AssertionRow[] }
  | (Failure & { results: [] })

const invalid = (message: string) => codedError('INVALID_ASSERTION', message)

/**
 * Turns one raw entry into a typed assertion or throws. Messages count from 1 while default ids
 * count from 0, so the first entry without an id is called `a0`.
 */
function normalizeAssertion(raw: unknown, index: number): Assertion {
  const given = fieldsOf(raw)
  const which = `第 ${index + 1} 条断言`
  const kindText = trimmed(given.kind).toLowerCase()
  // Searching the list, rather than testing membership, gives a value that already has the literal
  // type, which the branches below rely on.
  const kind = ASSERTION_KINDS.find((known) => known === kindText)
  if (!kind) throw invalid(`${which} kind 无效：${kindText || '(空)'}，可选 ${ASSERTION_KINDS.join('/')}`)
  const id = trimmed(given.id) || `a${index}`
  const selector = trimmed(given.selector)

  function element(): ElementName {
    const ref = trimmed(given.ref)
    if (!ref && !selector) throw invalid(`${which}（${kind}）需要 ref 或 selector`)
    // A malformed ref throws even if a good selector came with it. Only the form is checked here,
    // not whether the snapshot is still the current one.
    if (ref && !parseRef(ref))
      throw invalid(`${which} ref 非法：${ref}（应为 browser_snapshot 返回的形如 ${REF_FORMAT_HINT} 的引用）`)
    // The ref wins when both are given, and the selector is dropped.
    return ref ? { ref } : { selector }
  }

  function textMatch(): TextMatch {
    const expected = textOf(given.expected)
    // An empty expectation is refused: every text contains the empty string, so a `contains` match
    // would always pass.
    if (!expected) throw invalid(`${which}（${kind}）需要 expected`)
    return { expected, match: textOf(given.match).toLowerCase() === 'equals' ? 'equals' : 'contains' }
  }

  if (kind === 'visible' || kind === 'hidden') return { id, kind, ...element() }
  if (kind === 'text' || kind === 'value') return { id, kind, ...element(), ...textMatch() }
  if (kind === 'url') return { id, kind, ...textMatch() }
  // The other kinds have returned by now, so only `count` is left. It takes no ref, because a ref
  // names a single element.
  if (!selector) throw invalid(`${which}（count）需要 selector`)
  const expected = Number(given.expected)
  // Tested for being finite and not for being truthy, since 0 is a valid count. `"3"` becomes 3; a
  // missing value becomes NaN and throws.
  if (!Number.isFinite(expected)) throw invalid(`${which}（count）需要数字 expected`)
  const op = textOf(given.op).toLowerCase()
  return { id, kind, selector, expected, op: op === 'gte' || op === 'lte' ? op : 'equals' }
}

/** Throws at the first bad one: nothing is dropped silently. */
export function normalizeAssertions(raw: unknown): Assertion[] {
  const list = listOf(raw)
  if (!list.length) throw invalid('browser_expect 需要至少一条断言')
  // The size is checked before any entry is read, so a list of 21 is refused whole instead of
  // being cut to 20.
  if (list.length > MAX_ASSERTIONS) throw invalid(`browser_expect 单次最多 ${MAX_ASSERTIONS} 条断言，请分批`)
  return list.map(normalizeAssertion)
}

export const buildExpectScript = builderOf('expect')

/** The counts are taken from the rows, so a report without rows never passes. */
export function shapeExpectResult(report: Record<string, unknown> | undefined, { engine }: { engine: Engine }) {
  const results = listOf(report?.results)
  const passed = results.filter((row) => fieldsOf(row).pass).length
  // Found by subtraction, so a row without a truthy `pass` counts as failed.
  const failed = results.length - passed
  const counts = { total: results.length, passed, failed, results }
  // Without a report the counts are all 0, and the error tells this apart from assertions that ran
  // and failed.
  if (!report) return { engine, ok: false, ...counts, error: '断言未返回结果' }
  // With no rows nothing has failed, so `passed > 0` is what keeps an empty report from passing.
  // Three rows of which two pass give passed 2, failed 1 and ok false. The report's own `ok` and
  // totals are not consulted.
  return { engine, ok: passed > 0 && !failed, url: textOf(report.url), ...counts }
}
