// Which item a control belongs to: of thirty "Delete" each says its row, and whether it still stands there.
import { oneLine } from '../../../foundation/base/unknown-value.ts'
import { isLaidOut, labelOf, ownLabelOf, textIn } from './elements.page.ts'

const ITEM_LENGTH = 100

/** Of each listed control its name and item, and what the item said when the page was last looked at. */
export type ListedItems = Map<Element, { name: string; item: Element; text: string }>

export const itemTextOf = (item: Element) => oneLine(textIn(item) || ownLabelOf(item) || '').slice(0, ITEM_LENGTH)

/** For each of several controls the largest part of the page that holds none of the others. A single one is its own. */
export function itemsOf(alike: Element[]): Element[] {
  if (alike.length < 2) return alike
  const held = new Map<Element, number>()
  for (const control of alike)
    for (let at: Element | null = control; at; at = at.parentElement) held.set(at, (held.get(at) ?? 0) + 1)
  return alike.map((control) => {
    let item = control
    while (item.parentElement && held.get(item.parentElement) === 1) item = item.parentElement
    return item
  })
}

/** A price or "3 min ago" changes while its row stays. */
const wordsOf = (text: string) => text.replace(/[^\p{L}]+/gu, ' ').trim()

/** What the item said is another's now, or what it says was. A state, such as "free", others have all along. */
function hasMoved(at: number, before: string[], now: string[]): boolean {
  const known = [before[at], now[at]]
  const isState = before.some((text, index) => text === now[index] && known.includes(text))
  const isTaken = before.some((text, index) => text !== now[index] && (text === now[at] || now[index] === before[at]))
  return before[at] !== now[at] && !isState && isTaken
}

/**
 * What the item of a control said and says, if the control has come to stand for another one: many pages draw a changed
 * list into the elements that they have, so once a mail is deleted the next "Delete" is of the one behind it.
 */
export function changedItemOf(control: Element, listed: ListedItems): { before: string; now: string } | undefined {
  const rows = [...listed].filter(([{ localName }]) => localName === control.localName)
  const at = rows.findIndex(([each]) => each === control)
  if (at < 0) return undefined
  const before = rows.map(([, { text }]) => text)
  const now = rows.map(([, { item }]) => (isLaidOut(item) ? itemTextOf(item) : ''))
  const [wordsBefore, wordsNow] = [before.map(wordsOf), now.map(wordsOf)]

  /** What was filtered or sorted on a slow server: each row has its "Delete" still, and is another one. */
  function isOtherList(): boolean {
    const { name } = listed.get(control)!
    const alike = [...rows.keys()].filter((index) => rows[index]![1].name === name)
    return alike.length > 2 && labelOf(control) === name && alike.every((each) => wordsBefore[each] !== wordsNow[each])
  }
  const isOther = hasMoved(at, before, now) || hasMoved(at, wordsBefore, wordsNow) || isOtherList()
  return isOther ? { before: before[at]!, now: now[at]! } : undefined
}
