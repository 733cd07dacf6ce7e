// Turns what a script answers into JSON that loses nothing silently: nodes, cycles and every cut are marked.
import { fieldsOf, messageOf, oneLine, textOf } from '../../../foundation/base/unknown-value.ts'
import { REF_ATTRIBUTE } from '../element-refs.ts'
import { ofElement } from './dom.page.ts'
import { attributeOf, roundBox } from './elements.page.ts'
import type { ScriptFailure } from './evaluation.ts'
import type { PageScripts } from './scripts.ts'

/**
 * `evaluate` awaits the script and passes its answer to `safeValue`, which settles primitives and
 * guards against depth and cycles. Objects go on to `safeObject`, which hands each part back
 * through a callback that carries the longer list of ancestors. `probe` skips this walk and wants
 * only truthiness and plain JSON. A script that fails is reported by both through `failureOf`.
 */
const EVALUATE_SAFE_DEPTH = 6
const EVALUATE_SAFE_KEYS = 50
const EVALUATE_SAFE_ARRAY = 100

const marked = (type: string, fields?: object) => ({ __zolvarType: type, ...fields })
const constructorNameOf = (value: object) => textOf(value.constructor?.name)
const firstLines = (text: unknown, count: number) => textOf(text).split('\n', count).join('\n')

function describeAttributes(element: Element) {
  // Filtering comes before the cut, so the twelve places go to attributes that may be shown. Long
  // values are dropped whole, not shortened.
  const kept = [...ofElement(element, 'attributes')]
    .filter(({ name, value }) => !name.startsWith(REF_ATTRIBUTE) && !name.startsWith('on') && value.length <= 160)
    .slice(0, 12)
  return kept.length ? Object.fromEntries(kept.map(({ name, value }) => [name, value])) : undefined
}

function describeNode(node: Node) {
  // A document's own `textContent` is null, so its root element speaks for it, while `nodeType`
  // remains the document's.
  const subject = node instanceof Document ? node.documentElement : node
  const text = oneLine(subject?.textContent).slice(0, 240) || undefined
  if (!(subject instanceof Element)) return marked('dom', { nodeType: node.nodeType, tag: '', text })
  return marked('dom', {
    nodeType: node.nodeType,
    tag: subject.localName,
    id: attributeOf(subject, 'id').slice(0, 200) || undefined,
    class: attributeOf(subject, 'class').slice(0, 240) || undefined,
    text,
    rect: roundBox(subject.getBoundingClientRect()),
    attrs: describeAttributes(subject),
  })
}

function safeObject(value: object, part: (value: unknown) => unknown): unknown {
  const fields = value as Record<string, unknown>
  // A window is known by pointing at itself, and is caught first so that its many properties are
  // not walked.
  if (fields.window === value && fields.document) return marked('window', { url: textOf(fields.location) })
  if (value instanceof Node) return describeNode(value)
  const { name, message, stack } = fields
  // An error from another frame fails `instanceof`, because each frame has its own `Error`; the
  // three fields together stand in for it.
  if (value instanceof Error || (name && message && stack))
    return marked('error', { name: textOf(name) || 'Error', message: textOf(message), stack: firstLines(stack, 4) })
  if (value instanceof Map || value instanceof Set) {
    const size = { size: value.size, truncated: value.size > EVALUATE_SAFE_KEYS }
    const pairs = [...value.entries()].slice(0, EVALUATE_SAFE_KEYS)
    if (value instanceof Set) return marked('set', { ...size, items: pairs.map(([item]) => part(item)) })
    return marked('map', { ...size, entries: pairs.map((pair) => pair.map(part)) })
  }
  if (Array.isArray(value)) {
    const omitted = value.length - EVALUATE_SAFE_ARRAY
    // Spreading turns the holes of a sparse array into undefined, which gets marked; `map` alone
    // would skip them. An array of 103 gives 100 items and a marker with `omitted: 3`.
    const items = [...value.slice(0, EVALUATE_SAFE_ARRAY)].map(part)
    return omitted > 0 ? [...items, marked('truncated', { reason: 'array-length', omitted })] : items
  }
  // Only own enumerable keys count. Reading one may run a getter, and if that throws, `safeValue`
  // marks this whole object as unserializable.
  const keys = Object.keys(value)
  const type = constructorNameOf(value)
  return {
    ...Object.fromEntries(keys.slice(0, EVALUATE_SAFE_KEYS).map((key) => [key, part(fields[key])])),
    ...(keys.length > EVALUATE_SAFE_KEYS && { __zolvarTruncatedKeys: keys.length - EVALUATE_SAFE_KEYS }),
    ...(type && type !== 'Object' && marked(type)),
  }
}

function safeValue(value: unknown, ancestors: object[]): unknown {
  if (value === undefined) return marked('undefined')
  // `JSON.stringify` throws on a bigint, so it becomes a string.
  if (typeof value === 'bigint') return String(value)
  if (typeof value === 'symbol') return marked('symbol', { description: value.description ?? '' })
  if (typeof value === 'function')
    return marked('function', { name: value.name || '(anonymous)', length: value.length })
  if (typeof value !== 'object' || value === null) return value
  try {
    // The outermost object has no ancestors, so seven nested levels are opened and the eighth is
    // cut. Primitives have returned before this test.
    if (ancestors.length > EVALUATE_SAFE_DEPTH)
      return marked('truncated', { reason: 'max-depth', ctor: constructorNameOf(value) })
    // Only ancestors count: an object that two siblings share is written out twice, not marked as
    // a cycle.
    if (ancestors.includes(value)) return marked('circular')
    return safeObject(value, (part) => safeValue(part, [...ancestors, value]))
  } catch (error) {
    return marked('unserializable', { error: messageOf(error) })
  }
}

const failureOf = (error: unknown): ScriptFailure => ({
  ok: false,
  error: messageOf(error),
  name: textOf(fieldsOf(error).name) || 'Error',
})

export const evaluate: PageScripts['evaluate'] = async (run, maxChars) => {
  try {
    const value = await run()
    const json = JSON.stringify(safeValue(value, []))
    const type = value === null ? 'null' : Array.isArray(value) ? 'array' : typeof value
    // `type` is that of the raw answer, before any marking. The cut goes by characters, so
    // truncated `json` may not parse.
    return { ok: true, type, json: json.slice(0, maxChars), truncated: json.length > maxChars }
  } catch (error) {
    const stack = firstLines(fieldsOf(error).stack, 5)
    // Takes the line from the first frame under the message: `at f (a.js:12:5)` gives 12. A stack
    // of another shape gives undefined.
    const line = /:(\d+):\d+\)?$/.exec(stack.split('\n')[1] ?? '')?.[1]
    return { ...failureOf(error), stack, line: line ? Number(line) : undefined }
  }
}

function plainJson(value: unknown): string | undefined {
  try {
    // Throws on a cycle or a bigint, and then the plain text has to do.
    return JSON.stringify(value)
  } catch {
    return textOf(value)
  }
}

export const probe: PageScripts['probe'] = (run) =>
  run().then((value) => ({ ok: true, truthy: Boolean(value), value: plainJson(value) }), failureOf)
