// A control may be used while its item still says every word that the agent has read there; more may have come. Once words
// are gone, the call is refused, and from then on those that stayed name the item, or all that it says now if others share
// them. For many pages draw a changed list into the elements that they have: once a mail is deleted, the next "Delete" is
// of the one behind it.
import { oneLine } from '../../../foundation/base/unknown-value.ts'
import { matches } from './dom.page.ts'
import { attributeOf, labelOf, ownLabelOf, shownValueOf, textIn, textNodesIn } from './elements.page.ts'

const TOLD_LENGTH = 300
const ROW = 'tr:has(> td), li, [role=row], [role=listitem]'
const WRITTEN_INTO = 'input:not([type=submit], [type=button]), select, textarea, [contenteditable]'
/** Chosen or written there, it tells nothing of the item. */
const CHOSEN = 'select, [contenteditable]'
const WITH_VALUE = ':is(input, select, textarea):not([type=hidden], [type=submit], [type=checkbox], [type=radio])'
/** Also a number in between: "17s" is two. */
const WORD = /\p{N}+|[\p{L}\p{M}]+|\S/gu

/** Each behind the place where it stands: "Delete" must still stand on the button, and not on another one in its row. */
export type Words = Set<string>

export interface Known {
  control: Element
  /** The part of the page that tells the control from those that read alike. */
  item: Element
  /** What the agent reads there. */
  text: string
  words: Words
  /** The words are those that stayed. */
  isNamed?: boolean
}

type Place = Pick<Known, 'control' | 'item'>
/** By the refs of the last snapshot. */
export type KnownControls = Record<string, Known>

/** What the item of a control said and what it says now, if words are gone. */
export function changeOf(known: Known, controls: KnownControls): { before: string; now: string } | undefined {
  const [before, now, staying] = [known.text, textOf(known), stayingOf(known)]
  if (before === now || known.words.isSubsetOf(staying)) return undefined

  const all = Object.values(controls)
  const isBeside = ({ item }: Known) => !item.contains(known.item) && !known.item.contains(item)
  const others = all.filter(isBeside).map(wordsOf)
  const isOnlyHere = (name: Words) => name.size > 0 && !others.some((words) => name.isSubsetOf(words))
  // One that was named keeps its name when it moves on, and a new snapshot finds it there.
  const namesThatMoved = (window.__zolvarNames ??= [])
  if (namesThatMoved.some((name) => name.isSubsetOf(staying) && isOnlyHere(name))) return undefined
  if (known.isNamed) namesThatMoved.push(known.words)

  // The agent is told of all that can be clicked there.
  for (const each of all.filter(({ item }) => item === known.item)) {
    const name = stayingOf(each)
    const isNamed = isOnlyHere(name)
    Object.assign(each, { text: textOf(each), words: isNamed ? name : wordsOf(each), isNamed })
  }
  return excerptsOf(before, now)
}

/** Long rows may begin alike. */
function excerptsOf(before: string, now: string) {
  const difference = [...before.split(''), ''].findIndex((letter, at) => letter !== now[at])
  const start = Math.max(0, difference - TOLD_LENGTH / 2)
  return { before: before.slice(start, start + TOLD_LENGTH), now: now.slice(start, start + TOLD_LENGTH) }
}

/** What the agent writes, and what the page works out at once from it, makes no other item of what lies around. */
export function followWriting(event: Event) {
  const field = event.composedPath()[0] as Element
  if (!matches(field, `${WITH_VALUE}, [contenteditable]`)) return
  const written = shownValueOf(field)
  const controls = Object.values(window.__zolvarKnown ?? top?.__zolvarKnown ?? {})
  const unchanged = controls.filter(
    (known) => known.item.contains(field) && [...known.words.difference(wordsOf(known))].every(isValue),
  )
  setTimeout(() => {
    if (shownValueOf(field) !== written) return // the list was drawn anew
    for (const known of unchanged)
      known.words = new Set([...wordsOf(known)].filter((word) => isValue(word) || known.words.has(word)))
  })
}

/**
 * Of several controls that read alike, each is known by the largest part of the page that holds none of the others. An
 * icon says nothing there, but the row around it does. One that has no like is known by its name, or in a list by its row.
 */
export function knownOf(alike: Element[]): Known[] {
  const parts = alike.flatMap((control) => [...partsAround(control)])
  const held = Map.groupBy(parts, (part) => part)
  const countIn = (part: Element | null) => held.get(part!)?.length
  /** No larger part holds just the same of them. */
  const isLargest = (part: Element) => countIn(part) !== countIn(part.parentElement) && countIn(part) !== alike.length
  return alike.map((control) => {
    const largest = partsAround(control).filter(isLargest)
    const readings = largest.map((item) => read({ control, item }))
    return readings.find(({ text }) => text) ?? read({ control, item: control.closest(ROW) ?? control })
  })
}

function* partsAround(control: Element) {
  for (let part: Element | null = control; part; part = part.parentElement) yield part
}

const read = (place: Place): Known => ({ ...place, text: textOf(place), words: wordsOf(place) })

/** Not by what the agent itself may write into it. */
export const nameOf = (control: Element) =>
  oneLine(matches(control, WRITTEN_INTO) ? ownLabelOf(control) || attributeOf(control, 'name') : labelOf(control))

const valuesIn = (item: Element) => [...item.querySelectorAll(WITH_VALUE)].map(shownValueOf).join(' ')

function textOf({ control, item }: Place) {
  const name = nameOf(control)
  const chosen = [...item.querySelectorAll(CHOSEN)].map(textIn)
  const around = item === control ? '' : oneLine(chosen.reduce((text, each) => text.replace(each, ''), textIn(item)))
  return oneLine([valuesIn(item), around.includes(name) ? '' : name, around].join(' '))
}

function wordsOf({ control, item }: Place): Words {
  const texts = {
    label: (control.textContent.trim() ? ownLabelOf(control) : nameOf(control)) ?? '',
    control: htmlTextIn(control),
    item: htmlTextIn(item),
    value: valuesIn(item),
  }
  const words = Object.entries(texts).flatMap(([place, text]) => [...text.matchAll(WORD)].map(([word]) => place + word))
  return new Set(words)
}

const isValue = (word: string) => word.startsWith('value')

/** Also what does not show: a menu that opens below the mouse is there before. */
const htmlTextIn = (element: Element) =>
  [...textNodesIn(element)].map((text) => (text.parentElement!.closest(CHOSEN) ? '' : text.data)).join(' ')

/** Those of its words that it still says. */
const stayingOf = (known: Known) => known.words.intersection(wordsOf(known))
