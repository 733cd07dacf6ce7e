// Looks at the page once and changes nothing: assertions, and the conditions that a wait polls.

import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { Assertion, AssertionRow, ElementName, TextMatch } from './assertions.ts'
import { isPassword, isStyledAway, pageText, propertyOf, shownValueOf, textIn } from './elements.page.ts'
import type { FrameSpec } from './frame-spec.ts'
import { framePathOf, pickFrame } from './frames.page.ts'
import type { WaitCondition, WaitReport } from './reports.ts'
import type { PageScripts } from './scripts.ts'
import { queryAll, resolveTarget } from './targets.page.ts'

/**
 * `expect` picks the frame once, then runs its assertions in order through `check`, and a throw in
 * one becomes a failed row so that the rest still run. `waitCondition` answers a single poll: it
 * reports whether the condition holds at this moment, and sends selector conditions on to
 * `selectorCondition`. Neither keeps state between calls.
 */
const MAX_ACTUAL_CHARS = 300

type Verdict = Pick<AssertionRow, 'pass' | 'actual'>

/**
 * The whole text is compared and only the report is cut: of 450 characters a match at 400 still
 * passes, while `actual` shows the first 300 and an ellipsis.
 */
const compareText = (text: string, { expected, match }: TextMatch): Verdict => ({
  pass: match === 'equals' ? text === expected : text.includes(expected),
  actual: text.length > MAX_ACTUAL_CHARS ? `${text.slice(0, MAX_ACTUAL_CHARS)}…` : text,
})

/**
 * A selector gives its first match. With a ref, the reason for a failed lookup is dropped, and the
 * caller sees only that nothing was found.
 */
function findElement(name: ElementName, doc: Document, frame: FrameSpec): Element | undefined {
  if ('selector' in name) return queryAll(doc, name.selector)[0]
  const found = resolveTarget({ ref: name.ref, selector: '', frame })
  return found.ok ? found.element : undefined
}

function check(assertion: Assertion, doc: Document, frame: FrameSpec): Verdict {
  if (assertion.kind === 'url') return compareText(doc.URL, assertion)
  if (assertion.kind === 'count') {
    const { length } = queryAll(doc, assertion.selector)
    const { expected, op } = assertion
    // All three answers are computed and `op` picks one: 3 matches with 2 expected pass `gte` and
    // fail `equals` and `lte`.
    const pass = { equals: length === expected, gte: length >= expected, lte: length <= expected }[op]
    return { pass, actual: String(length) }
  }
  const element = findElement(assertion, doc, frame)
  if ('match' in assertion) {
    // Must come before the comparison: an absent element would otherwise pass as '' against an
    // empty `expected`.
    if (!element) return { pass: false, actual: '' }
    if (assertion.kind === 'text') return compareText(textIn(element).trim(), assertion)
    // The real password is compared, so `pass` is right, but `actual` is blanked after the spread.
    return { ...compareText(propertyOf(element, 'value'), assertion), ...(isPassword(element) && { actual: '' }) }
  }
  if (!element && assertion.kind === 'visible') return { pass: false, actual: 'not found' }
  // The word doubles as the assertion's kind. A missing element counts as 'hidden', so only
  // 'visible' needed its own answer above.
  const actual = element?.getClientRects().length ? 'visible' : 'hidden'
  return { pass: actual === assertion.kind, actual }
}

export const expect: PageScripts['expect'] = (assertions, frame) => {
  const scope = pickFrame(frame)
  if (!scope.ok) return { ok: false, error: scope.error, errorCode: scope.errorCode, frames: scope.frames, results: [] }
  const results = assertions.map((assertion): AssertionRow => {
    const { id, kind } = assertion
    // These defaults stand when `check` throws; otherwise its `pass` and `actual` overwrite them.
    const row = { id, kind, pass: false, ...('expected' in assertion && { expected: assertion.expected }), actual: '' }
    try {
      return { ...row, ...check(assertion, scope.doc, frame) }
    } catch (error) {
      return { ...row, message: messageOf(error) }
    }
  })
  const passed = results.filter(({ pass }) => pass).length
  // `ok` says that the assertions ran, not that they passed; `failed` tells that.
  return { ok: true, url: location.href, total: results.length, passed, failed: results.length - passed, results }
}

function selectorCondition({ value: selector, state, frame }: WaitCondition): WaitReport {
  const found = resolveTarget({ ref: '', selector, frame })
  const isToGo = state === 'hidden' || state === 'detached'
  // Only a target that is not there fulfils these states; any other lookup error is reported
  // below.
  if (isToGo && !found.ok && found.errorCode === 'TARGET_NOT_FOUND') return { ok: true, selector, attached: false }
  if (!found.ok)
    return state === 'attached' ? { ok: false, pending: true, selector, frames: found.frames } : { ...found, selector }
  const { element } = found
  const { width, height } = element.getBoundingClientRect()
  const visible = !isStyledAway(element) && width > 0 && height > 0
  // An element that was found never satisfies 'detached', whether visible or not; 'attached' is
  // satisfied even if it is invisible.
  const ok = isToGo ? state === 'hidden' && !visible : visible || state === 'attached'
  const text = (propertyOf(element, 'innerText') || shownValueOf(element)).slice(0, MAX_ACTUAL_CHARS)
  return { ok, pending: !ok, selector, framePath: framePathOf(element), attached: true, visible, text }
}

export function waitCondition(condition: WaitCondition): WaitReport {
  const { kind, value } = condition
  if (kind === 'load') return { ok: document.readyState !== 'loading', readyState: document.readyState }
  if (kind === 'url') return { ok: location.href.includes(value), url: location.href }
  if (kind !== 'text') return selectorCondition(condition)
  const text = pageText()
  // Without the first test an empty `value` would be found on a page that has no text yet.
  return { ok: text !== '' && text.includes(value), matched: value }
}
