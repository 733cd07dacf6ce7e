// Changes the words of a paragraph, which Word keeps in runs: it begins a new one wherever a format changes, and often
// in the middle of a word.
import type { Element } from '@xmldom/xmldom'
import { sameEnds } from '../find-words.ts'
import { childAt, childrenOf, closest, elementsIn, insertAfter, make, remove } from '../xml.ts'
import { type Field, fieldsIn, fieldsThatStay, repeatsWords, signsOfOthers } from './fields.ts'

/** The boxes of forms are drawn with signs of fonts that have no letters. */
const SYMBOLS: Record<string, string> = {
  'Wingdings F0FE': '☑',
  'Wingdings F0FD': '☒',
  'Wingdings F0FC': '✓',
  'Wingdings F0A8': '□',
  'Wingdings F06F': '□',
  'Wingdings 2 F052': '☑',
  'Wingdings 2 F054': '☒',
  'Wingdings 2 F050': '✓',
  'Wingdings 2 F0A3': '□',
}

function symbolOf(sign: Element): string {
  const code = (sign.getAttribute('w:char') ?? '').toUpperCase().replace(/^00/, 'F0')
  const isLetter = !/^(F0|$)/.test(code)
  return (
    SYMBOLS[`${sign.getAttribute('w:font')} ${code}`] ??
    (isLetter ? String.fromCodePoint(Number.parseInt(code, 16)) : '•')
  )
}

/** What a part of a run adds to the text; empty for pictures, marks of notes and the like. */
export function signOf(part: Element): string {
  switch (part.nodeName) {
    case 'w:t':
    case 'w:delText':
      return part.textContent ?? ''
    case 'w:tab':
    case 'w:ptab':
      return '\t'
    case 'w:br':
    case 'w:cr':
      return part.getAttribute('w:type') ? '' : '\n'
    case 'w:sym':
      return symbolOf(part)
    case 'w:noBreakHyphen':
      return '-'
    default:
      return ''
  }
}

/** Whoever a change is tracked for; without one it is simply made. */
export type Tracked = { author: string; date: string } | undefined

/** Above every number that Word gives out. */
let lastId = 1_000_000
export const mark = (near: Element, name: 'w:ins' | 'w:del', { author, date }: NonNullable<Tracked>) =>
  make(near, name, { 'w:id': String(++lastId), 'w:author': author, 'w:date': date })

export interface Stretch {
  run: Element
  start: number
  end: number
}

/** Without the runs of text boxes in it, and without deleted text. */
function stretchesOf(paragraph: Element): Stretch[] {
  let end = 0
  return elementsIn(paragraph, 'w:r')
    .filter((run) => closest(run, 'w:p') === paragraph && !closest(run, 'w:del') && !closest(run, 'w:moveFrom'))
    .map((run) => {
      const start = end
      end += childrenOf(run).map(signOf).join('').length
      return { run, start, end }
    })
}

export const paragraphText = (paragraph: Element) =>
  stretchesOf(paragraph)
    .flatMap(({ run }) => childrenOf(run).map(signOf))
    .join('')

/** The one that sets the tone: the first is often a bold word. */
const longestOf = (stretches: Stretch[]): Stretch | undefined =>
  stretches.toSorted((one, other) => other.end - other.start - (one.end - one.start))[0]

export const mainRunOf = (paragraph: Element) => longestOf(stretchesOf(paragraph))?.run

function setText(element: Element, text: string) {
  element.textContent = text
  element.setAttribute('xml:space', 'preserve')
}

/** What follows it goes on in a run, or in a tracked insertion, of its own. */
function splitBehind(part: Element) {
  if (!part.nextSibling) return
  const whole = part.parentNode as Element
  const rest = whole.cloneNode(false) as Element
  const format = childAt(whole, 'w:rPr')
  if (format) rest.appendChild(format.cloneNode(true))
  while (part.nextSibling) rest.appendChild(part.nextSibling)
  insertAfter(rest, whole)
}

/** So that a run begins at the offset. */
function splitAt(paragraph: Element, offset: number) {
  const stretch = stretchesOf(paragraph).find(({ start, end }) => start < offset && offset < end)
  let at = stretch?.start ?? 0
  for (const part of stretch ? childrenOf(stretch.run) : []) {
    const text = signOf(part)
    const length = offset - at
    at += text.length
    if (at < offset) continue
    if (at > offset) {
      const second = part.cloneNode(false) as Element
      setText(second, text.slice(length))
      setText(part, text.slice(0, length))
      insertAfter(second, part)
    }
    return splitBehind(part)
  }
}

/** A run in the format of another, or in the one that an empty paragraph has in store. */
export function createRun(paragraph: Element, model: Element | undefined, text: string): Element {
  const run = make(paragraph, 'w:r')
  const format = (childAt(model, 'w:rPr') ?? childAt(paragraph, 'w:pPr', 'w:rPr'))?.cloneNode(true) as
    | Element
    | undefined
  if (format) {
    for (const name of ['w:ins', 'w:del', 'w:moveFrom', 'w:moveTo', 'w:rPrChange']) remove(childAt(format, name))
    run.appendChild(format)
  }
  for (const piece of text.split(/([\n\t])/).filter(Boolean)) {
    const part = make(paragraph, piece === '\n' ? 'w:br' : piece === '\t' ? 'w:tab' : 'w:t')
    if (part.nodeName === 'w:t') setText(part, piece)
    run.appendChild(part)
  }
  return run
}

/** Else Word would put the text of the file's properties back into a field that is bound to them, or show a grey hint. */
function releaseFields(run: Element) {
  for (let field = closest(run, 'w:sdt'); field; field = closest(field, 'w:sdt')) {
    const settings = childAt(field, 'w:sdtPr')
    for (const name of ['w:dataBinding', 'w15:dataBinding']) remove(childAt(settings, name))
    const hint = childAt(settings, 'w:showingPlcHdr')
    if (hint) for (const each of elementsIn(field, 'w:r')) remove(childAt(each, 'w:rPr', 'w:rStyle'))
    remove(hint)
  }
}

function markDeleted(part: Element, tracked: NonNullable<Tracked>) {
  const deletion = mark(closest(part, 'w:p')!, 'w:del', tracked)
  part.parentNode!.replaceChild(deletion, part)
  deletion.appendChild(part)
}

function strikeOut(run: Element, tracked: Tracked) {
  releaseFields(run)
  if (tracked) {
    markDeleted(run, tracked)
    for (const part of childrenOf(run)) {
      const name = { 'w:t': 'w:delText', 'w:instrText': 'w:delInstrText' }[part.nodeName]
      if (!name) continue
      const deleted = make(run, name)
      setText(deleted, part.textContent ?? '')
      run.replaceChild(deleted, part)
    }
    return
  }
  for (const part of childrenOf(run))
    if (signOf(part) || /^w:(fldChar|instrText)$/.test(part.nodeName)) run.removeChild(part)
  if (childrenOf(run).every(({ nodeName }) => nodeName === 'w:rPr')) remove(run)
}

/** What it holds takes its place. */
function dissolve(element: Element, content = element) {
  for (const part of childrenOf(content)) element.parentNode!.insertBefore(part, element)
  remove(element)
}

/** Makes runs of the code of a short field, as other fields have them: it would outlive its text. */
function writeOutField(field: Element) {
  function runOf(part: Element) {
    const run = make(field, 'w:r')
    run.appendChild(part)
    return run
  }
  const lock = field.getAttribute('w:fldLock')
  const sign = (type: string) =>
    runOf(make(field, 'w:fldChar', { 'w:fldCharType': type, ...(lock && { 'w:fldLock': lock }) }))
  const code = make(field, 'w:instrText')
  setText(code, field.getAttribute('w:instr') ?? '')
  const text = field.firstChild
  for (const run of [sign('begin'), runOf(code), sign('separate')]) field.insertBefore(run, text)
  field.appendChild(sign('end'))
  dissolve(field)
}

export function strikeOutFormulas(paragraph: Element, tracked: Tracked) {
  for (const formula of elementsIn(paragraph, 'm:oMath')) {
    const whole = closest(formula, 'm:oMathPara') ?? formula
    if (closest(whole, 'w:p') !== paragraph || closest(whole, 'w:del')) continue
    if (tracked) markDeleted(whole, tracked)
    else remove(whole)
  }
}

/** With a type, a break ends a page. */
const isNoText = (part: Element) =>
  /^(w:(fldChar|drawing|pict|object|\w+Reference)|mc:AlternateContent)$/.test(part.nodeName) ||
  part.hasAttribute('w:type')

/** Gives what is no text a run of its own, so that a field begins and ends with one and a picture outlives the words. */
function isolateSigns(paragraph: Element) {
  for (const { run } of stretchesOf(paragraph)) {
    const parts = childrenOf(run)
    for (const [at, part] of parts.entries()) {
      if (!isNoText(part)) continue
      if (at && parts[at - 1]!.nodeName !== 'w:rPr') splitBehind(parts[at - 1]!)
      splitBehind(part)
    }
  }
}

/** With its notes, pictures, fields and formulas. Leaves and returns the signs of fields that begin or end elsewhere. */
export function strikeOutAll(paragraph: Element, tracked: Tracked): Element[] {
  strikeOutFormulas(paragraph, tracked)
  for (const field of elementsIn(paragraph, 'w:fldSimple')) writeOutField(field)
  // Without its text, a field to fill in would show its hint.
  for (const field of elementsIn(paragraph, 'w:sdt'))
    if (closest(field, 'w:p') === paragraph) dissolve(field, childAt(field, 'w:sdtContent'))
  isolateSigns(paragraph)
  const stretches = stretchesOf(paragraph)
  const signs = signsOfOthers(stretches)
  for (const { run } of stretches) {
    if (signs.includes(run)) continue
    strikeOut(run, tracked)
    if (!tracked) remove(run)
  }
  return signs
}

/** A rare character is two units long. */
const isWithinWord = (text: string, at: number) => /^([\w.,]{2}|[\ud800-\udbff])/.test(text.slice(at - 1, at + 1))

/** A tracked insertion holds no other: the one around it is split there. */
function liftOut(addition: Element) {
  const around = addition.parentNode as Element
  if (around.nodeName !== 'w:ins') return
  splitBehind(addition)
  insertAfter(addition, around)
  if (!around.firstChild) remove(around)
}

/** Also a short one, if it stands there. */
function fieldsAt(paragraph: Element, from: number, to: number): Field[] {
  for (const { run, start, end } of stretchesOf(paragraph)) {
    const field = closest(run, 'w:fldSimple')
    if (field && start <= to && end >= from) writeOutField(field)
  }
  isolateSigns(paragraph)
  return fieldsIn(stretchesOf(paragraph))
}

function createRuns(paragraph: Element, model: Element | undefined, text: string, fields: Field[]): Element[] {
  const ends = [0, ...fields.map(({ end }) => end)]
  return ends.flatMap((end, at) => {
    const words = text.slice(end, fields[at]?.start)
    const field = fields[at]?.runs.map((run) => run.cloneNode(true) as Element) ?? []
    return words ? [createRun(paragraph, model, words), ...field] : field
  })
}

/** Touches only what differs, in whole words and numbers. With `isEverywhere` they change wherever they stand. */
function replaceColumn(
  paragraph: Element,
  from: number,
  to: number,
  text: string,
  tracked: Tracked,
  isEverywhere: boolean,
) {
  const whole = paragraphText(paragraph)
  const old = whole.slice(from, to)
  let [start, end] = sameEnds(old, text)
  while (start && (isWithinWord(old, start) || isWithinWord(text, start))) start--
  while (end && (isWithinWord(old, old.length - end) || isWithinWord(text, text.length - end))) end--
  const [changed, unchanged] = [from + start, to - end]
  const fields = fieldsAt(paragraph, changed, unchanged).filter(
    (field) => !(isEverywhere && field.start <= from && to <= field.end && repeatsWords(field)),
  )
  // Word would write a field also over a part of the new text.
  const touched = fields.filter((field) => field.start < unchanged && field.end > changed)
  const first = Math.min(changed, ...touched.map(({ start }) => start))
  const last = Math.max(unchanged, ...touched.map(({ end }) => end))
  const added = whole.slice(first, changed) + text.slice(start, text.length - end) + whole.slice(unchanged, last)

  splitAt(paragraph, last)
  splitAt(paragraph, first)
  const written = stretchesOf(paragraph).filter((stretch) => stretch.end > stretch.start)
  const replaced = written.filter((stretch) => stretch.start >= first && stretch.end <= last)
  const before = written.findLast((stretch) => stretch.end <= first)
  const model = (longestOf(replaced) ?? before ?? written[0])?.run
  if (added) {
    const addition = tracked ? mark(paragraph, 'w:ins', tracked) : make(paragraph, 'w:ins')
    const stay = fieldsThatStay(touched, whole.slice(first, last), added, first)
    for (const run of createRuns(paragraph, model, added, stay)) addition.appendChild(run)
    const place = (replaced.at(-1) ?? before)?.run
    const around = fields.find(({ runs }) => runs.includes(place ?? model!))?.runs
    if (place) insertAfter(addition, around?.at(-1) ?? place)
    else if (model) (around?.[0] ?? model).parentNode!.insertBefore(addition, around?.[0] ?? model)
    else paragraph.appendChild(addition)
    releaseFields(addition)
    if (tracked) liftOut(addition)
    else dissolve(addition)
  }
  const gone = [...replaced.map(({ run }) => run), ...touched.flatMap(({ runs }) => runs)]
  for (const run of new Set(gone)) strikeOut(run, tracked)
}

/** Tabs stay: those of a header may stand for its middle and its right end. */
export function replaceText(
  paragraph: Element,
  from: number,
  to: number,
  text: string,
  tracked?: Tracked,
  isEverywhere = false,
) {
  const columns = text.split('\t')
  const olds = paragraphText(paragraph).slice(from, to).split('\t')
  if (olds.length !== columns.length) return replaceColumn(paragraph, from, to, text, tracked, isEverywhere)
  // From the end, so that the places before it stay where they are.
  let end = to
  for (const [at, old] of [...olds.entries()].reverse()) {
    const start = end - old.length
    if (old !== columns[at]) replaceColumn(paragraph, start, end, columns[at]!, tracked, isEverywhere)
    end = start - 1
  }
}
