// What a control is known by, and whether it still says that. Many pages draw a changed list into the elements that they
// have: once a mail is deleted, the next "Delete" is of the one behind it.
import { oneLine } from '../../../foundation/base/unknown-value.ts'
import { matches } from './dom.page.ts'
import { attributeOf, labelOf, ownLabelOf, shownValueOf, textIn } from './elements.page.ts'

/** Long rows may begin alike. */
const KNOWN_LENGTH = 300
const ROW = 'tr, li, [role=row], [role=listitem]'
const FIELD = 'input, select, textarea'
const WRITTEN_INTO = 'input:not([type=submit], [type=button]), textarea, [contenteditable]'

interface Item {
  item: Element
  /** The places of those fields in it whose values tell the items apart. */
  fields: number[]
}

export interface Known extends Item {
  control: Element
  /** What the item said when the agent last read of it: the values of those fields, then its words. */
  said: string[]
  /** What it said when a call was refused. The agent reads that before its next answer. */
  told?: { said: string[]; answer?: number }
  wasTold?: true
}

/** By the refs of the last snapshot. */
export type KnownControls = Record<string, Known>

/** For each of several controls the largest part of the page that holds none of the others. */
function itemsOf(alike: Element[]): Element[] {
  const held = new Map<Element, number>()
  for (const control of alike)
    for (let at: Element | null = control; at; at = at.parentElement) held.set(at, (held.get(at) ?? 0) + 1)
  return alike.map((control) => {
    let item = control
    while (item.parentElement && held.get(item.parentElement) === 1) item = item.parentElement
    return item
  })
}

const valuesIn = (item: Element) => [...item.querySelectorAll(FIELD)].map(shownValueOf)

/** Not by what the agent itself may write into it. */
export const nameOf = (control: Element) =>
  oneLine(matches(control, WRITTEN_INTO) ? ownLabelOf(control) || attributeOf(control, 'name') : labelOf(control))

/** Without what is chosen or written there. */
const wordsAround = (item: Element) =>
  [...item.querySelectorAll('select, [contenteditable]')].reduce(
    (text, field) => text.replace(textIn(field), ''),
    textIn(item),
  )

function readItem(control: Element, { item, fields }: Item): string[] {
  const values = valuesIn(item)
  const name = nameOf(control)
  const around = item === control ? '' : oneLine(wordsAround(item))
  return [...fields.map((at) => values[at] ?? ''), around.includes(name) ? '' : name, around]
}

export const textOf = (said: string[]) => oneLine(said.join(' ')).slice(0, KNOWN_LENGTH)

/** An icon says nothing: the row around it does. */
function withWords(control: Element, item: Element): Element {
  let at = item
  while (at.parentElement && !textOf(readItem(control, { item: at, fields: [] })) && !valuesIn(at).some(Boolean))
    at = at.parentElement
  return at
}

/** Of controls that read alike. One that has no like is known by its name, or in a list by its row. */
export function knownOf(alike: Element[]): Known[] {
  const parts = alike.length > 1 ? itemsOf(alike) : alike.map((control) => control.closest(ROW) ?? control)
  const items = parts.map((item, index) => withWords(alike[index]!, item))
  const values = items.map(valuesIn)
  const fields = [...(values[0] ?? []).keys()].filter((at) => new Set(values.map((each) => each[at])).size > 1)
  return items.map((item, index) => {
    const control = alike[index]!
    return { control, item, fields, said: readItem(control, { item, fields }) }
  })
}

/** What the agent writes into an item makes no other item of it. */
export function noteWritten(field: EventTarget | null, controls: KnownControls) {
  for (const { item, fields, said } of Object.values(controls)) {
    const at = fields.findIndex((place) => item.querySelectorAll(FIELD)[place] === field)
    if (at >= 0) said[at] = shownValueOf(field as Element)
  }
}

const wordsOf = (text: string) => text.replace(/[^\p{L}]+/gu, ' ').trim()

/** What the control was known by and what it says now, if that differs. It differs once: then the agent has read both. */
export function changeOf(
  known: Known,
  controls: KnownControls,
  answer?: number,
): { before: string; now: string } | undefined {
  const { control, item, told } = known
  // All calls of one answer were chosen before the first of them was refused.
  if (told && (!answer || told.answer !== answer))
    Object.assign(known, { said: told.said, wasTold: true, told: undefined })
  const said = readItem(control, known)
  const [before, now] = [textOf(known.said), textOf(said)]
  // A price that never rests costs one call more, and not each.
  if (now !== before && !(known.wasTold && wordsOf(now) === wordsOf(before))) {
    known.told = { said, answer }
    return { before, now }
  }
  // Who has read what an item says now knows that for all that can be clicked in it.
  if (known.wasTold && now === before)
    for (const each of Object.values(controls)) if (each.item === item) each.said = readItem(each.control, each)
  return undefined
}
