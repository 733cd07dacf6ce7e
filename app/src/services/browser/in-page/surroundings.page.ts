// Which item a control belongs to: of thirty "Delete" each says its row, and whether it still stands there.
import { oneLine } from '../../../foundation/base/unknown-value.ts'
import { ofElement } from './dom.page.ts'
import { isLaidOut, ownLabelOf, textIn } from './elements.page.ts'

const ITEM_LENGTH = 100

const childrenOf = (part: Element) => [...ofElement(part, 'children')]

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

/** The parts of the page that hold controls, with all beside them, and how each began when the page was last looked at. */
export type Parts = Map<Element, string>

/** Read without a layout, since all parts are asked. */
function beginningOf(part: Element): string {
  const texts = part.ownerDocument.createTreeWalker(part, NodeFilter.SHOW_TEXT)
  let text = ''
  while (text.length < ITEM_LENGTH && texts.nextNode())
    text = oneLine(`${text} ${texts.currentNode.nodeValue?.slice(0, 2 * ITEM_LENGTH)}`)
  return (text || ownLabelOf(part) || '').slice(0, ITEM_LENGTH)
}

export function partsWith(controls: Element[]): Parts {
  const parts: Parts = new Map()
  const around = new Set<Element>()
  for (const control of controls)
    for (let at = control.parentElement; at && !around.has(at); at = at.parentElement) {
      around.add(at)
      for (const part of childrenOf(at)) parts.set(part, beginningOf(part))
    }
  return parts
}

/** A price or "3 min ago" changes while its row stays. */
const wordsOf = (text: string) => text.replace(/[^\p{L}]+/gu, ' ').trim()

/** Chinese has no spaces between them. */
const WORDS = new Intl.Segmenter('zh', { granularity: 'word' })
const wordsIn = (text: string) => [...WORDS.segment(text)].flatMap((each) => (each.isWordLike ? each.segment : []))

/** Small numbers may be counts. */
const isName = (word: string) => /\p{L}|\d{4}/u.test(word)

/** Of each text the words that no other has. */
function ownWordsOf(texts: string[]): string[][] {
  const words = texts.map((text) => [...new Set(wordsIn(text))])
  const counts = Map.groupBy(words.flat(), (word) => word)
  return words.map((each) => each.filter((word) => counts.get(word)?.length === 1))
}

/** All beside the part. In a calendar the days are the items, not the weeks. */
function partsBeside(part: Element): Element[] {
  const row = part.parentElement!
  const rows = row.parentElement && !wordsOf(beginningOf(row)) ? childrenOf(row.parentElement) : [row]
  return rows.flatMap(childrenOf)
}

/** What the item said is beside it now, or what it says was. A state, such as "free", others have all along. */
function hasMoved(at: number, before: string[], now: string[]): boolean {
  const known = [before[at], now[at]]
  const isState = before.some((text, index) => text === now[index] && known.includes(text))
  const isTaken = before.some((text, index) => text !== now[index] && (text === now[at] || now[index] === before[at]))
  return before[at] !== now[at] && !isState && isTaken
}

/** Unlike when the page is translated. */
const standsAround = (list: Element[], parts: Parts) =>
  [...parts].every(([part, text]) => {
    const names = wordsIn(text).filter(isName)
    if (!names.length || list.some((item) => item.contains(part) || part.contains(item))) return true
    const now = beginningOf(part)
    return names.some((name) => now.includes(name))
  })

/**
 * What the item of a control said and says, if the control has come to stand for another one: many pages draw a changed
 * list into the elements that they have, so once a mail is deleted the next "Delete" is of the one behind it.
 */
export function changedItemOf(control: Element, parts: Parts): { before: string; now: string } | undefined {
  const name = parts.get(control)
  if (name === undefined) return undefined
  const hasName = beginningOf(control) === name
  const tag = control.localName
  const alike = [...parts.keys()].filter((each) => parts.get(each) === name && each.localName === tag)
  const removed = [...parts.keys()].filter((each) => !each.isConnected)

  function isOther(part: Element): boolean {
    const isItem = (each: Element) =>
      parts.has(each) &&
      each.localName === part.localName &&
      (each.localName === tag || each.getElementsByTagName(tag).length > 0)
    const shown = partsBeside(part).filter(isItem)
    const list = [...shown, ...removed.filter(isItem)]
    // "Refresh" is the same, whatever stands around it.
    if (hasName && !alike.some((each) => !part.contains(each) && list.some((item) => item.contains(each)))) return false
    const at = list.indexOf(part)
    const before = list.map((item) => parts.get(item)!)
    const now = list.map((item) => (isLaidOut(item) ? beginningOf(item) : ''))
    if (hasMoved(at, before, now) || hasMoved(at, before.map(wordsOf), now.map(wordsOf))) return true
    if (shown.length < 3) return false

    const [ownBefore, ownNow] = [ownWordsOf(before), ownWordsOf(now)]
    const lostBy = (index: number) => ownBefore[index]!.filter((word) => isName(word) && !now[index]!.includes(word))
    /** Nothing is left of the names that it alone had, and it alone has others. */
    const isReplaced = (_: unknown, index: number) =>
      lostBy(index).length > 0 &&
      lostBy(index).length === ownBefore[index]!.filter(isName).length &&
      ownNow[index]!.some(isName)
    const isMost = list.filter(isReplaced).length * 2 > shown.length
    // "Order 7" may be ready now. On another page somebody else may be of the same department.
    const isNumbered = ownBefore[at]!.some((word) => ownNow[at]!.includes(word))
    if (isMost ? !lostBy(at).length : isNumbered || !isReplaced(part, at)) return false
    // Its row has kept what most of them say.
    const isCommon = (word: string) => before.filter((text) => text.includes(word)).length * 2 > shown.length
    const common = wordsIn(before[at]!).filter((word) => isName(word) && isCommon(word))
    if (before[at] !== name && common.some((word) => now[at]!.includes(word))) return true
    return (hasName || isMost) && standsAround(shown, parts)
  }

  for (let part = control; part.parentElement; part = part.parentElement) {
    const [before, now] = [parts.get(part), beginningOf(part)]
    if (before !== undefined && before !== now && isOther(part)) return { before, now }
  }
  return undefined
}
