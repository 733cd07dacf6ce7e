// Which item a control belongs to: of thirty "Delete" each says its row, and whether it still stands there.
import { oneLine } from '../../../foundation/base/unknown-value.ts'
import { textIn } from './elements.page.ts'

const ITEM_LENGTH = 100

/** Controls that read alike, and the item of each when the page was last looked at. */
export interface AlikeControls {
  controls: Element[]
  items: string[]
}

/** For each of several controls the text of the largest part of the page that holds none of the others. */
export function itemsOf(alike: Element[]): string[] {
  const held = new Map<Element, number>()
  for (const control of alike)
    for (let at: Element | null = control; at; at = at.parentElement) held.set(at, (held.get(at) ?? 0) + 1)
  return alike.map((control) => {
    let item = control
    while (item.parentElement && held.get(item.parentElement) === 1) item = item.parentElement
    return oneLine(textIn(item)).slice(0, ITEM_LENGTH)
  })
}

/** A price or "3 min ago" changes while its row stays. */
const wordsOf = (text: string) => text.replace(/[^\p{L}]+/gu, ' ')

/**
 * The items that a control has come to stand for and stood for, if another one is there now: many pages draw a changed
 * list into the elements that they have, so once a mail is deleted the next "Delete" is of the one behind it.
 */
export function changedItemOf(control: Element, groups: AlikeControls[]): { before: string; now: string } | undefined {
  const group = groups.find(({ controls }) => controls.includes(control))
  if (!group) return undefined
  const left = group.controls.filter(({ isConnected }) => isConnected)
  const itemsNow = itemsOf(left)
  const [before, now] = [group.items[group.controls.indexOf(control)]!, itemsNow[left.indexOf(control)]!]
  /** Of two free seats one may become "mine", and the other is free still. */
  const isOnce = (text: string, texts: string[]) => texts.indexOf(text) === texts.lastIndexOf(text)
  const hasMoved =
    (before !== now && isOnce(before, group.items) && (group.items.includes(now) || itemsNow.includes(before))) ||
    (wordsOf(before) !== wordsOf(now) &&
      isOnce(wordsOf(before), group.items.map(wordsOf)) &&
      itemsNow.map(wordsOf).includes(wordsOf(before)))
  return hasMoved ? { before, now } : undefined
}
