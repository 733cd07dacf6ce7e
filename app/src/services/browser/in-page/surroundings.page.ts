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
const ROW = 'tr, li, [role=row], [role=listitem]'
const WRITTEN_INTO = 'input:not([type=submit], [type=button]), select, textarea, [contenteditable]'
/** Also a number in between: "17s" is two. */
const WORD = /\p{N}+|[\p{L}\p{M}]+|\S/gu
const WITH_VALUE = ':is(input, select, textarea):not([type=hidden], [type=submit], [type=checkbox], [type=radio])'

/** Each part counts by itself: "Delete" must still stand on the button, and not on another one in its row. */
export type Words = [name: string[], around: string[], values: string[]]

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
  const isOwn = (words: Words) => words.flat().length > 0 && !others.some((other) => hasAll(other.words, words))
  const names = (window.__zolvarNames ??= [])
  const staying = stayingOf(known)
  if (hasAll(staying, known.words) || names.some((name) => hasAll(staying, name) && isOwn(name))) return undefined

  const before = known.text
  if (known.isNamed) names.push(known.words)
  // The agent is told of all that can be clicked there.
  for (const each of all.filter(({ item }) => item === known.item)) {
    const words = stayingOf(each)
    const isNamed = isOwn(words)
    Object.assign(each, read(each.control, each.item), { isNamed }, isNamed && { words })
  }
  return { before, now: known.text }
}

/** What the agent writes, and what the page works out at once from it, makes no other item of what lies around. */
export function followWriting(event: Event) {
  const field = event.composedPath()[0] as Element
  if (!matches(field, `${WITH_VALUE}, [contenteditable]`)) return
  const written = shownValueOf(field)
  const unchanged = Object.values(window.__zolvarKnown ?? top?.__zolvarKnown ?? {}).filter((known) => {
    const [name, around] = known.words
    return known.item.contains(field) && hasAll(stayingOf(known), [name, around, []])
  })
  setTimeout(() => {
    if (shownValueOf(field) !== written) return // the list was drawn anew
    for (const known of unchanged) {
      const [name, around] = stayingOf(known)
      known.words = [name, around, read(known.control, known.item).words[2]]
    }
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
  const texts = textsOf(control, item)
  const [name, around, values] = texts
  const text = oneLine([values, around.includes(name) ? '' : name, around].join(' ')).slice(0, TOLD_LENGTH)
  return { control, item, text, words: texts.map((part) => [...wordsIn(part).take(KNOWN_WORDS)]) as Words }
}

const textsOf = (control: Element, item: Element): [name: string, around: string, values: string] => [
  nameOf(control),
  item === control ? '' : oneLine(textAround(item)),
  Array.from(item.querySelectorAll(WITH_VALUE), shownValueOf).join(' '),
]

/** Not by what the agent itself may write into it. */
export const nameOf = (control: Element) =>
  oneLine(matches(control, WRITTEN_INTO) ? ownLabelOf(control) || attributeOf(control, 'name') : labelOf(control))

/** Without what is chosen or written there. */
const textAround = (item: Element) =>
  [...item.querySelectorAll('select, [contenteditable]')].reduce(
    (text, field) => text.replace(textIn(field), ''),
    textIn(item),
  )

/** Of its words those that it still says, be it in what does not show: a menu that opens below the mouse is there before. */
function stayingOf({ control, item, words }: Known): Words {
  const hidden = [textInHtml(control), textInHtml(item), '']
  const now = textsOf(control, item).map((text, part) => new Set(wordsIn(`${text} ${hidden[part]}`)))
  return words.map((some, part) => some.filter((word) => now[part]!.has(word))) as Words
}

const textInHtml = (element: Element) => [...textNodesIn(element).map(({ data }) => data)].join(' ')
const wordsIn = (text: string) => text.matchAll(WORD).map(([word]) => word)
const hasAll = (words: Words, asked: Words) =>
  asked.every((some, part) => some.every((word) => words[part]!.includes(word)))
