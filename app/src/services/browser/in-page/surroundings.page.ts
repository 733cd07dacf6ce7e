// A control may be used while its item still says every word that the agent has read there; more may have come. Once words
// are gone, the call is refused, and from then on those that stayed name the item, or all that it says now if others share
// them. For many pages draw a changed list into the elements that they have: once a mail is deleted, the next "Delete" is
// of the one behind it.
import { oneLine } from '../../../foundation/base/unknown-value.ts'
import { matches } from './dom.page.ts'
import { attributeOf, labelOf, ownLabelOf, shownValueOf, textIn, textNodesIn } from './elements.page.ts'

/** A larger part of the page is known by how it begins. */
const KNOWN_WORDS = 60
const TOLD_LENGTH = 300
const ROW = 'tr:has(> td), li, [role=row], [role=listitem]'
const WRITTEN_INTO = 'input:not([type=submit], [type=button]), select, textarea, [contenteditable]'
/** Chosen or written there, it tells nothing of the item. */
const CHOSEN = 'select, [contenteditable]'
/** Also a number in between: "17s" is two. */
const WORD = /\p{N}+|[\p{L}\p{M}]+|\S/gu
const WITH_VALUE = ':is(input, select, textarea):not([type=hidden], [type=submit], [type=checkbox], [type=radio])'

/**
 * Of the control's label, of what stands on it, of its item, and of the fields in there. Each part counts by itself:
 * "Delete" must still stand on the button, and not on another one in its row.
 */
export type Words = string[][]

export interface Known {
  control: Element
  /** The part of the page that tells the control from those that read alike. */
  item: Element
  /** What the agent was told that it says. */
  text: string
  words: Words
  /** The words are those that stayed. */
  isNamed?: boolean
}

/** By the refs of the last snapshot. */
export type KnownControls = Record<string, Known>

/** What the item of a control said and what it says now, if words are gone. */
export function changeOf(known: Known, controls: KnownControls): { before: string; now: string } | undefined {
  const all = Object.values(controls)
  const others = all.filter(({ control }) => !known.item.contains(control))
  const tellApart = (words: Words) => words.flat().length > 0 && !others.some((other) => hasAll(other.words, words))
  const names = (window.__zolvarNames ??= [])
  const staying = stayingOf(known)
  const saysItsName = () => names.some((name) => hasAll(staying, name) && tellApart(name))
  const change = { before: known.text, now: read(known.control, known.item).text }
  if (change.before === change.now || hasAll(staying, known.words) || saysItsName()) return undefined
  if (known.isNamed) names.push(known.words)
  // The agent is told of all that can be clicked there.
  for (const each of all.filter(({ item }) => item === known.item)) {
    const words = stayingOf(each)
    const isNamed = tellApart(words)
    Object.assign(each, read(each.control, each.item), { isNamed }, isNamed && { words })
  }
  return change
}

/** What the agent writes, and what the page works out at once from it, makes no other item of what lies around. */
export function followWriting(event: Event) {
  const field = event.composedPath()[0] as Element
  if (!matches(field, `${WITH_VALUE}, [contenteditable]`)) return
  const written = shownValueOf(field)
  const controls = Object.values(window.__zolvarKnown ?? top?.__zolvarKnown ?? {})
  const around = controls.filter(({ item }) => item.contains(field))
  const unchanged = around.filter((known) => hasAll(stayingOf(known), known.words.with(-1, [])))
  setTimeout(() => {
    if (shownValueOf(field) !== written) return // the list was drawn anew
    for (const known of unchanged) known.words = stayingOf(known).with(-1, [...wordsIn(valuesIn(known.item))])
  })
}

/**
 * Of several controls that read alike, each is known by the largest part of the page that holds none of the others. An
 * icon says nothing there, but the row around it does. One that has no like is known by its name, or in a list by its row.
 */
export function knownOf(alike: Element[]): Known[] {
  const held = new Map<Element, number>()
  for (const control of alike)
    for (let at: Element | null = control; at; at = at.parentElement) held.set(at, (held.get(at) ?? 0) + 1)
  return alike.map((control) => {
    const parts: Element[] = []
    for (let at: Element | null = control; at && held.get(at)! < alike.length; at = at.parentElement) parts.push(at)
    const largest = parts.findLastIndex((part) => held.get(part) === 1)
    const readings = Iterator.from(parts.slice(largest)).map((part) => read(control, part))
    return readings.find(({ text }) => text) ?? read(control, control.closest(ROW) ?? control)
  })
}

/** What the agent reads there now. */
function read(control: Element, item: Element): Known {
  const name = nameOf(control)
  const chosen = [...item.querySelectorAll(CHOSEN)].map(textIn)
  const around = item === control ? '' : oneLine(chosen.reduce((text, each) => text.replace(each, ''), textIn(item)))
  const text = oneLine([valuesIn(item), around.includes(name) ? '' : name, around].join(' ')).slice(0, TOLD_LENGTH)
  return { control, item, text, words: wordsAt(control, item).map((some) => [...some.take(KNOWN_WORDS)]) }
}

/** Not by what the agent itself may write into it. */
export const nameOf = (control: Element) =>
  oneLine(matches(control, WRITTEN_INTO) ? ownLabelOf(control) || attributeOf(control, 'name') : labelOf(control))

const valuesIn = (item: Element) => [...item.querySelectorAll(WITH_VALUE)].map(shownValueOf).join(' ')

const wordsAt = (control: Element, item: Element) => [
  wordsIn((control.textContent.trim() ? ownLabelOf(control) : nameOf(control)) ?? ''),
  wordsInHtml(control),
  wordsInHtml(item),
  wordsIn(valuesIn(item)),
]

const wordsIn = (text: string) => text.matchAll(WORD).map(([word]) => word)

/** Also of what does not show: a menu that opens below the mouse is there before. */
const wordsInHtml = (element: Element) =>
  textNodesIn(element)
    .filter(({ parentElement }) => !parentElement!.closest(CHOSEN))
    .flatMap(({ data }) => wordsIn(data))

/** Those of its words that it still says. */
function stayingOf({ control, item, words }: Known): Words {
  const now = wordsAt(control, item).map((some) => new Set(some))
  return words.map((some, part) => some.filter((word) => now[part]!.has(word)))
}

const hasAll = (words: Words, asked: Words) =>
  asked.every((some, part) => some.every((word) => words[part]!.includes(word)))
