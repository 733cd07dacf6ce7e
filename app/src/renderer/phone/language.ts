// The page's language: its texts and its times.
import { replyInEnglish, reportInEnglish, stepInEnglish } from '../../foundation/english/in-english.ts'
import { stored } from './stored.ts'
import { PHONE_TEXTS, type TextKey } from './texts.ts'

export const getLang = () => (stored('language') === 'en' ? 'en' : 'zh-CN')

export const t = (key: TextKey, n?: number) => PHONE_TEXTS[key][getLang() === 'en' ? 1 : 0].replace('{n}', String(n))

/** The computer words its failures, steps and closing notes in Chinese. */
const inEnglishPage = (translate: (text: string) => string) => (text: string) =>
  getLang() === 'en' ? translate(text) : text
export const phoneReport = inEnglishPage(reportInEnglish)
export const phoneStep = inEnglishPage(stepInEnglish)
export const phoneReply = inEnglishPage(replyInEnglish)

/** The time for today, the day for every other. */
export function shortTime(at?: number | string) {
  const date = new Date(at || Date.now())
  const locale = getLang() === 'en' ? 'en-US' : 'zh-CN'
  return date.toDateString() === new Date().toDateString()
    ? date.toLocaleTimeString(locale, { hour: '2-digit', minute: '2-digit' })
    : date.toLocaleDateString(locale, { month: 'numeric', day: 'numeric' })
}

/** Writes the texts that the markup names. */
export function labelPage() {
  document.documentElement.lang = getLang()
  function each(attribute: string, write: (element: HTMLElement, text: string) => unknown) {
    for (const element of document.querySelectorAll<HTMLElement>(`[${attribute}]`))
      write(element, t(element.getAttribute(attribute) as TextKey))
  }
  each('data-i18n', (element, text) => element.replaceChildren(text))
  each('data-i18n-title', (element, text) => Object.assign(element, { title: text, ariaLabel: text }))
  each('data-i18n-placeholder', (element, text) => Object.assign(element, { placeholder: text, ariaLabel: text }))
}
