// Changes the words of a paragraph, which Word keeps in runs: it begins a new one wherever a format changes, and often
// in the middle of a word.
import type { Element, Node } from '@xmldom/xmldom'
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

const SIGNS: Record<string, string> = {
  'w:tab': '\t',
  'w:ptab': '\t',
  'w:br': '\n',
  'w:cr': '\n',
  'w:noBreakHyphen': '-',
}

/** What a part of a run adds to the text; empty for pictures, marks of notes, ends of pages and the like. */
export function signOf(part: Element): string {
  if (/^w:(t|delText)$/.test(part.nodeName)) return part.textContent ?? ''
  if (part.nodeName === 'w:sym') return symbolOf(part)
  return /page|column/.test(part.getAttribute('w:type') ?? '') ? '' : (SIGNS[part.nodeName] ?? '')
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

/** What follows it goes on in a run, or in a tracked insertion, of its own. */
function splitBehind(part: Element) {
  const whole = part.parentNode as Element
  const rest = whole.cloneNode(false) as Element
  const format = childAt(whole, 'w:rPr')
  if (format) rest.appendChild(format.cloneNode(true))
  while (part.nextSibling) rest.appendChild(part.nextSibling)
  insertAfter(rest, whole)
}

/** So that a run begins at the offset. Each has one part by now. */
function splitAt(paragraph: Element, offset: number) {
  const stretch = stretchesOf(paragraph).find(({ start, end }) => start < offset && offset < end)
  if (!stretch) return
  const part = childrenOf(stretch.run).at(-1)!
  const text = signOf(part)
  const second = part.cloneNode(false) as Element
  setText(part, text.slice(0, offset - stretch.start))
  setText(second, text.slice(offset - stretch.start))
  insertAfter(second, part)
  splitBehind(part)
}

/** A run in the format of another, or in the one that an empty paragraph has in store. */
export function createRun(paragraph: Element, model: Element | undefined, text: string): Element {
  const run = make(paragraph, 'w:r')
  const format = childAt(model, 'w:rPr') ?? childAt(paragraph, 'w:pPr', 'w:rPr')
  if (format) {
    const own = run.appendChild(format.cloneNode(true)) as Element
    for (const name of ['w:ins', 'w:del', 'w:moveFrom', 'w:moveTo', 'w:rPrChange']) remove(childAt(own, name))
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

/** Puts a run or a formula into a tracked change. */
export function wrap(part: Element, name: 'w:ins' | 'w:del', tracked: NonNullable<Tracked>) {
  const change = mark(closest(part, 'w:p')!, name, tracked)
  part.parentNode!.replaceChild(change, part)
  change.appendChild(part)
}

function strikeOut(run: Element, tracked: Tracked) {
  releaseFields(run)
  // What its own author put in was never in the document.
  if (!tracked || closest(run, 'w:ins')?.getAttribute('w:author') === tracked.author) return remove(run)
  wrap(run, 'w:del', tracked)
  for (const part of childrenOf(run)) {
    const name = { 'w:t': 'w:delText', 'w:instrText': 'w:delInstrText' }[part.nodeName]
    if (!name) continue
    const deleted = make(run, name)
    setText(deleted, part.textContent ?? '')
    run.replaceChild(deleted, part)
  }
}

/** What it holds takes its place. */
function dissolve(element: Element, content = element) {
  for (const part of childrenOf(content)) element.parentNode!.insertBefore(part, element)
  remove(element)
}

/** Makes runs of the code of a short field, as other fields have them: it would outlive its text. */
function writeOutField(field: Element) {
  const lock = field.getAttribute('w:fldLock')
  const sign = (type: string) => make(field, 'w:fldChar', { 'w:fldCharType': type, ...(lock && { 'w:fldLock': lock }) })
  const code = make(field, 'w:instrText')
  setText(code, field.getAttribute('w:instr') ?? '')
  const text = field.firstChild
  for (const part of [sign('begin'), code, sign('separate'), sign('end')]) {
    const run = make(field, 'w:r')
    run.appendChild(part)
    field.insertBefore(run, part.getAttribute('w:fldCharType') === 'end' ? null : text)
  }
  dissolve(field)
}

export function strikeOutFormulas(paragraph: Element, tracked: Tracked) {
  for (const formula of elementsIn(paragraph, 'm:oMath')) {
    const whole = closest(formula, 'm:oMathPara') ?? formula
    if (closest(whole, 'w:p') !== paragraph || closest(whole, 'w:del')) continue
    if (tracked) wrap(whole, 'w:del', tracked)
    else remove(whole)
  }
}

/** Each to a run of its own: a field begins and ends with one, and a picture outlives the words beside it. */
function separateParts(paragraph: Element) {
  for (const field of elementsIn(paragraph, 'w:fldSimple')) writeOutField(field)
  for (const { run } of stretchesOf(paragraph))
    for (const part of childrenOf(run).slice(0, -1)) if (part.nodeName !== 'w:rPr') splitBehind(part)
}

/** Those that the paragraph holds whole, from the first sign to the last, and the inner ones first. */
function fieldsIn(stretches: Stretch[]): Stretch[][] {
  const begins: number[] = []
  return stretches.flatMap(({ run }, at) => {
    const sign = childAt(run, 'w:fldChar')?.getAttribute('w:fldCharType')
    if (sign === 'begin') begins.push(at)
    const begin = sign === 'end' ? begins.pop() : undefined
    return begin === undefined ? [] : [stretches.slice(begin, at + 1)]
  })
}

const signOfField = (run: Element) => childAt(run, 'w:fldChar') ?? childAt(run, 'w:instrText')

/** With its notes, pictures, fields and formulas, but for the signs of a field that goes on elsewhere. */
export function strikeOutAll(paragraph: Element, tracked: Tracked) {
  strikeOutFormulas(paragraph, tracked)
  // Without its text, a field to fill in would show its hint.
  for (const field of elementsIn(paragraph, 'w:sdt'))
    if (closest(field, 'w:p') === paragraph) dissolve(field, childAt(field, 'w:sdtContent'))
  separateParts(paragraph)
  const stretches = stretchesOf(paragraph)
  const whole = new Set(fieldsIn(stretches).flat())
  for (const stretch of stretches) {
    if (!signOfField(stretch.run) || whole.has(stretch)) strikeOut(stretch.run, tracked)
  }
}

function addRuns(runs: Element[], parent: Element, next: Node | null, tracked: Tracked) {
  const addition = tracked ? mark(parent, 'w:ins', tracked) : make(parent, 'w:ins')
  for (const run of runs) addition.appendChild(run)
  parent.insertBefore(addition, next)
  releaseFields(addition)
  if (!tracked) return dissolve(addition)
  if (parent.nodeName !== 'w:ins') return
  // A tracked insertion holds no other: the one around it is split there.
  if (addition.nextSibling) splitBehind(addition)
  insertAfter(addition, parent)
  if (!parent.firstChild) remove(parent)
}

const startOf = (stretches: Stretch[]) => stretches[0]!.start
const endOf = (stretches: Stretch[]) => stretches.at(-1)!.end
/** Empty for what is no field. */
const codeOf = (piece: Stretch[]) => piece.map(({ run }) => childAt(run, 'w:instrText')?.textContent ?? '').join('')

/** Links and forms keep the text they are given, and a header that repeats a heading changes with it. */
const KEEPS_TEXT = /^\s*(HYPERLINK|FORM|STYLEREF(?!.*\\[nrsw]))/i

/**
 * What changes as one: a run, or a whole field, since Word writes that anew over whatever stands there. A link goes too
 * where the words around it change as well, or it would stay behind, empty.
 */
function piecesOf(paragraph: Element, from: number, to: number): Stretch[][] {
  const stretches = stretchesOf(paragraph)
  const fields = fieldsIn(stretches).filter((field) => {
    const [start, end] = [startOf(field), endOf(field)]
    return !KEEPS_TEXT.test(codeOf(field)) || (from <= start && end <= to && end - start < to - from)
  })
  const pieces = new Set(stretches.map((each) => fields.findLast((field) => field.includes(each)) ?? [each]))
  return [...pieces].filter((piece) => endOf(piece) > startOf(piece))
}

const COUNTS_PAGES_OR_CAPTIONS = /\b(PAGE|NUMPAGES|SECTIONPAGES|SEQ|STYLEREF)\b/i

/**
 * The fields among the old pieces whose text the new one has too, and no oftener. Where the same 5 is also a number of
 * years, none is sure to be the clause; pages and captions are counted on all the same.
 */
function lastingFields(pieces: Stretch[][], from: number, old: string, text: string) {
  const codes = new Map(pieces.map((piece) => [startOf(piece) - from, codeOf(piece)]))
  const fields = pieces.filter(codeOf).flatMap((field) => {
    const [start, end, code] = [startOf(field), endOf(field), codeOf(field)]
    const isCounted = COUNTS_PAGES_OR_CAPTIONS.test(code)
    const point = isCounted ? '' : '\\.?' // clause 3 is not in 3.1, but a caption's 3.1 may be two fields
    const shown = RegExp.escape(old.slice(start - from, end - from))
    const asSuch = new RegExp(`(?<!\\d${point})${shown}(?!${point}\\d)`, 'g')
    const placesIn = (text: string) => Array.from(text.matchAll(asSuch), ({ index }) => index)
    const [before, now] = [placesIn(old), placesIn(text)]
    const isSure = isCounted || before.every((place) => codes.get(place) === code)
    const place = now[before.indexOf(start - from)]
    const copy = field.map(({ run }) => run.cloneNode(true) as Element)
    return isSure && now.length <= before.length && place !== undefined ? { start, end, place, copy } : []
  })
  return fields.toSorted((one, other) => one.place - other.place)
}

/** A rare character is two units long. */
const isWithinWord = (text: string, at: number) => /^([\w.,]{2}|[\ud800-\udbff])/.test(text.slice(at - 1, at + 1))

/** Without the signs, or the Chinese, behind it. */
const ADDRESS = /((?:https?:\/\/|www\.|[\w.+-]+@)(?:\(\w*\)|[^\s()"\\<>\u2010-\uffff])+(?<![.,;:!?']))/i

const hasText = ({ start, end }: Stretch) => end > start
const isOfLink = (stretch: Stretch) => hasText(stretch) || Boolean(signOfField(stretch.run))

const ADDITION = /^w:(ins|moveTo)$/

/** What else stands in a link, such as a picture or the mark of a note, stays on its side of an address that changes. */
function moveRestOut(link: Stretch[]) {
  for (const part of link.flatMap(({ run }) => [run.previousSibling as Element | null, run]))
    if (part?.nextSibling && ADDITION.test(part.parentNode!.nodeName)) splitBehind(part)
  const element = closest(link[0]!.run, 'w:hyperlink')
  const placeOf = ({ run }: Stretch) =>
    element ?? ((ADDITION.test(run.parentNode!.nodeName) ? run.parentNode : run) as Element)
  const [first, last] = [placeOf(link[0]!), placeOf(link.at(-1)!)]
  const siblings = childrenOf(element ?? (first.parentNode as Element))
  const parts = element ? siblings : siblings.slice(siblings.indexOf(first), siblings.indexOf(last) + 1)
  const behind = last.nextSibling
  let next: Node | null = first
  for (const part of parts) {
    const own = link.filter(({ run }) => part.contains(run))
    if (own.some(hasText)) next = behind
    if (own.length ? !own.some(isOfLink) : !part.textContent) first.parentNode!.insertBefore(part, next)
  }
}

/** Where a link shows an address, a new one in its place is a link too: a field, since others may share the old target. */
export function replaceText(paragraph: Element, start: number, end: number, text: string, tracked?: Tracked) {
  const whole = paragraphText(paragraph)
  if (whole.slice(start, end) === text) return
  separateParts(paragraph)
  const stretches = stretchesOf(paragraph)
  const elements = Map.groupBy(stretches, ({ run }) => closest(run, 'w:hyperlink')).values()
  const link = [...fieldsIn(stretches), ...elements].find((each) => {
    const shown = whole.slice(startOf(each), endOf(each))
    const isLink = closest(each[0]!.run, 'w:hyperlink') ?? /HYPERLINK/i.test(codeOf(each))
    return isLink && startOf(each) < end && endOf(each) > start && ADDRESS.exec(shown)?.[0] === shown
  })
  const [first, last] = link ? [startOf(link), endOf(link)] : [start, end]
  const parts = (whole.slice(first, start) + text + whole.slice(end, last)).split(ADDRESS)
  const same = parts.indexOf(whole.slice(first, last))
  const at = same < 0 ? whole.slice(start, first).split(ADDRESS).length : same
  if (!link || !parts[at]) return replaceDifference(paragraph, start, end, text, tracked)

  const place = closest(link[0]!.run, 'w:hyperlink') ?? link.at(-1)!.run
  const add = (run: Element) => addRuns([run], place.parentNode as Element, place.nextSibling, tracked)
  const [behind, rest] = [parts.slice(at + 1).join(''), whole.slice(last, end)]
  const added = behind.endsWith(rest) ? behind.slice(0, behind.length - rest.length) : ''
  // Right behind a link, words would become a part of it.
  if (added) add(createRun(paragraph, longestOf(stretches.filter((each) => !link.includes(each)))?.run, added))
  else replaceText(paragraph, last, last + rest.length, behind, tracked)
  if (same < 0) {
    const scheme = /^https?:/i.test(parts[at]) ? '' : /^www\./i.test(parts[at]) ? 'http://' : 'mailto:'
    const field = make(paragraph, 'w:fldSimple', { 'w:instr': ` HYPERLINK "${scheme}${parts[at]}" ` })
    field.appendChild(createRun(paragraph, longestOf(link)!.run, parts[at]))
    moveRestOut(link)
    add(field)
    writeOutField(field)
    for (const { run } of link.filter(isOfLink)) strikeOut(run, tracked)
  }
  replaceText(paragraph, Math.min(start, first), first, parts.slice(0, at).join(''), tracked)
}

/** Touches only what differs, in whole words and numbers, and leaves the fields in it that last where they are. */
function replaceDifference(paragraph: Element, start: number, end: number, text: string, tracked: Tracked) {
  const whole = paragraphText(paragraph)
  const old = whole.slice(start, end)
  let [sameStart, sameEnd] = sameEnds(old, text)
  while (sameStart && (isWithinWord(old, sameStart) || isWithinWord(text, sameStart))) sameStart--
  while (sameEnd && (isWithinWord(old, old.length - sameEnd) || isWithinWord(text, text.length - sameEnd))) sameEnd--
  const [differsFrom, differsTo] = [start + sameStart, end - sameEnd]

  splitAt(paragraph, differsTo)
  splitAt(paragraph, differsFrom)
  const pieces = piecesOf(paragraph, differsFrom, differsTo)
  const changed = pieces.filter((piece) => startOf(piece) < differsTo && endOf(piece) > differsFrom)
  // A field changes with all that it shows.
  const [from, to] = changed.length ? [startOf(changed[0]!), endOf(changed.at(-1)!)] : [differsFrom, differsTo]
  const added =
    whole.slice(from, differsFrom) + text.slice(sameStart, text.length - sameEnd) + whole.slice(differsTo, to)

  /** Words and fields take the place of the old pieces between two offsets. */
  function rewrite(first: number, last: number, content: (string | Element[])[]) {
    if (content.join('') === whole.slice(first, last)) return
    const gone = changed.filter((piece) => startOf(piece) >= first && endOf(piece) <= last).flat()
    const before = pieces.findLast((piece) => endOf(piece) <= first) ?? []
    const model = (longestOf(gone) ?? longestOf(before) ?? longestOf(pieces[0] ?? []))?.run
    const runs = content.flatMap((part) => (typeof part === 'string' ? createRun(paragraph, model, part) : part))
    const place = (gone.at(-1) ?? before.at(-1))?.run
    const next = place ? place.nextSibling : pieces[0]?.[0]?.run
    if (runs.length) addRuns(runs, ((place ?? next)?.parentNode ?? paragraph) as Element, next ?? null, tracked)
    for (const { run } of gone) strikeOut(run, tracked)
  }

  const fields = lastingFields(changed, from, whole.slice(from, to), added)
  let content: (string | Element[])[] = []
  let [done, written] = [from, 0] // of the old text, and of the new one
  for (const field of [...fields, { start: to, end: to, place: added.length, copy: [] }]) {
    if (field.place < written) continue // 3 may stand in what another shows, such as a date
    if (field.place > written) content.push(added.slice(written, field.place))
    written = field.place + field.end - field.start
    if (field.start < done) {
      content.push(field.copy) // it has changed places with another
    } else {
      rewrite(done, field.start, content)
      content = []
      done = field.end
    }
  }
}
