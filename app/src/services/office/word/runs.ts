// Changes the words of a paragraph, which Word keeps in runs: it begins a new one wherever a format changes, and often
// in the middle of a word.
import type { Element } from '@xmldom/xmldom'
import { sameEnds } from '../find-words.ts'
import { childAt, childrenOf, closest, elementsIn, insertAfter, make, remove } from '../xml.ts'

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

interface Stretch {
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

/** So that a run begins at the offset. */
function splitAt(paragraph: Element, offset: number) {
  const stretch = stretchesOf(paragraph).find(({ start, end }) => start < offset && offset < end)
  if (!stretch) return
  const { run } = stretch
  const [format, ...parts] = childAt(run, 'w:rPr') ? childrenOf(run) : [undefined, ...childrenOf(run)]
  const rest = run.cloneNode(false) as Element
  if (format) rest.appendChild(format.cloneNode(true))
  let at = stretch.start
  for (const part of parts) {
    const text = signOf(part!)
    if (at >= offset) rest.appendChild(part!)
    else if (at + text.length > offset) {
      const second = part!.cloneNode(false) as Element
      setText(second, text.slice(offset - at))
      setText(part!, text.slice(0, offset - at))
      rest.appendChild(second)
    }
    at += text.length
  }
  insertAfter(rest, run)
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
  for (const part of childrenOf(run)) if (signOf(part)) run.removeChild(part)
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
  const sign = (type: string) => runOf(make(field, 'w:fldChar', { 'w:fldCharType': type }))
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

/** With its notes, pictures, fields and formulas. */
export function strikeOutAll(paragraph: Element, tracked: Tracked) {
  strikeOutFormulas(paragraph, tracked)
  for (const field of elementsIn(paragraph, 'w:fldSimple')) writeOutField(field)
  // Without its text, a field to fill in would show its hint.
  for (const field of elementsIn(paragraph, 'w:sdt'))
    if (closest(field, 'w:p') === paragraph) dissolve(field, childAt(field, 'w:sdtContent'))
  for (const { run } of stretchesOf(paragraph)) {
    strikeOut(run, tracked)
    if (!tracked) remove(run)
  }
}

/** A rare character is two units long. */
const isWithinWord = (text: string, at: number) => /^([\w.,]{2}|[\ud800-\udbff])/.test(text.slice(at - 1, at + 1))

/** A tracked insertion holds no other: the one around the place ends behind it. */
function endInsertion(place: Element): Element {
  const around = place.parentNode as Element
  if (around.nodeName !== 'w:ins') return place
  const rest = around.cloneNode(false) as Element
  while (place.nextSibling) rest.appendChild(place.nextSibling)
  if (rest.firstChild) insertAfter(rest, around)
  return around
}

/** Touches only what differs, in whole words and numbers. */
export function replaceText(paragraph: Element, from: number, to: number, text: string, tracked?: Tracked) {
  const old = paragraphText(paragraph).slice(from, to)
  let [start, end] = sameEnds(old, text)
  while (start && (isWithinWord(old, start) || isWithinWord(text, start))) start--
  while (end && (isWithinWord(old, old.length - end) || isWithinWord(text, text.length - end))) end--
  const added = text.slice(start, text.length - end)
  const [first, last] = [from + start, to - end]

  splitAt(paragraph, last)
  splitAt(paragraph, first)
  const written = stretchesOf(paragraph).filter((stretch) => stretch.end > stretch.start)
  const replaced = written.filter((stretch) => stretch.start >= first && stretch.end <= last)
  const before = written.findLast((stretch) => stretch.end <= first)
  const model = (longestOf(replaced) ?? before ?? written[0])?.run
  if (added) {
    const run = createRun(paragraph, model, added)
    const place = replaced.at(-1)?.run ?? before?.run
    const addition = tracked ? mark(paragraph, 'w:ins', tracked) : run
    if (tracked) addition.appendChild(run)
    if (place) insertAfter(addition, tracked ? endInsertion(place) : place)
    else if (model) model.parentNode!.insertBefore(addition, model)
    else paragraph.appendChild(addition)
    releaseFields(run)
  }
  for (const { run } of replaced) strikeOut(run, tracked)
}
