// What a user reads first on a long page, and the page's text has last: a dialog, or a word on what was just done.
import { oneLine } from '../../../foundation/base/unknown-value.ts'
import { matches } from './dom.page.ts'
import { isInView, shownTextIn } from './elements.page.ts'
import { TEXT_PREVIEW_LENGTH } from './text-preview.ts'
import { messagesShown } from './watchers.page.ts'

const FOREGROUND_LENGTH = 1000
/** By which a text is found again in the part of the page that is shown anyway. */
const BEGINNING = 60

/** In the middle of the window, whatever the page calls it. */
function layerInFront(): Element | null {
  let at = document.elementFromPoint(innerWidth / 2, innerHeight / 2)
  while (at && !matches(at, ':modal') && getComputedStyle(at).position !== 'fixed') at = at.parentElement
  return at
}

/** Far down the page it may be about another offer: "Sold out". What pops up often leaves the box around it behind. */
const isPartInView = (region: Element) => [region, ...region.querySelectorAll('*')].some(isInView)

export function foregroundNote(pageText: string): string | undefined {
  if (pageText.length <= TEXT_PREVIEW_LENGTH) return undefined
  const shown = oneLine(pageText.slice(0, TEXT_PREVIEW_LENGTH))
  const isNew = (text: string) => text !== '' && !shown.includes(text.slice(0, BEGINNING))
  const layer = layerInFront()
  const layerText = layer ? oneLine(shownTextIn(layer)) : ''
  const told = isNew(layerText) ? layer : null // else the whole page is one, and its messages still have to be told
  const messages = [...messagesShown()].flatMap(([region, text]) =>
    isPartInView(region) && !told?.contains(region) ? text : [],
  )
  const text = [layerText, ...messages].filter(isNew).join(' / ')
  return text ? `页面最前面显示着对话框或提示：「${text.slice(0, FOREGROUND_LENGTH)}」` : undefined
}
